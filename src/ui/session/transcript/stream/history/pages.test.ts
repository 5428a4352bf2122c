/*
 * Checks how a transcript that is read in pages grows, and how three ways of reading meet: the
 * live stream, a separate view around a distant row, and the panel of one subagent. Apart from the
 * last test, an observer triggers the first read of a numbered test log, and the loaders are then
 * called by hand. Rows are compared as text outlines, while the record of reads shows which
 * requests were made. Entries count from 1, and the expected numbers follow from that.
 */
import { QueryObserver } from '@tanstack/react-query'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { receiveSessionStreamFrame } from '../receive-frame.ts'
import { shownRows } from '../shown-rows.ts'
import type { AnchoredTranscriptView, SubagentPanelData } from '../stream-state.ts'
import { createTestLog } from '../testing/test-backend.ts'
import { call, end, inside, news, outline, prompt, say } from '../testing/test-updates.ts'
import { sessionViewAnchor } from '../../reading/reading-place.ts'
import { loadLaterAnchoredHistory, openSessionHistoryAround } from './anchored-view.ts'
import { loadEarlierSessionHistory } from './earlier-pages.ts'
import { cachedStream, fetchSessionStream, sessionStreamQuery } from './live-stream.ts'
import { fetchSubagentPanel, loadEarlierSubagentPanel } from './subagent-panels.ts'

/** Turns of four entries each. */
const turns = (count: number): SessionUpdate[] =>
  Array.from({ length: count }, (_, turn) => [
    prompt(`${turn}`),
    call(`call-${turn}`, { status: 'completed' }),
    say(`answer ${turn}`),
    end(),
  ]).flat()

/**
 * Subscribing an observer starts the first read and keeps the query in use until the test ends.
 * The view anchor lives outside the query client, so clearing the client alone would leave it set
 * for the next test.
 */
async function openLog(updates: SessionUpdate[], pageRows: number) {
  const log = createTestLog(updates, { pageRows })
  const unsubscribe = new QueryObserver(log.queryClient, sessionStreamQuery(log.reader)).subscribe(() => {})
  onTestFinished(() => {
    unsubscribe()
    log.queryClient.clear()
    sessionViewAnchor.set('session', null)
  })
  await vi.waitFor(() => expect(cachedStream(log.reader)).toBeDefined())
  // Drops the first read from the record, so that a test sees only the requests it causes itself.
  log.reads.length = 0
  return { log, reader: log.reader, rows: () => outline(shownRows(cachedStream(log.reader)!)) }
}

/**
 * Gives undefined while no anchored view was ever stored, and null once one has been left. The
 * tests tell the two apart.
 */
const viewOf = ({ queryClient }: ReturnType<typeof createTestLog>) =>
  queryClient.getQueryData<AnchoredTranscriptView | null>(queryKeys.sessionStreamAnchored('session'))

describe('the live transcript', () => {
  test('grows by earlier pages up to the beginning', async () => {
    const { log, reader, rows } = await openLog(turns(5), 8)
    // Five turns make 20 entries, and a page of 8 holds 13 to 20, which are turns 3 and 4. The
    // entry that ends a turn has no row, so a turn gives three rows.
    expect(rows()).toEqual([
      'user: 3',
      'call-3 completed',
      'agent: answer 3',
      'user: 4',
      'call-4 completed',
      'agent: answer 4',
    ])
    expect(cachedStream(reader)).toMatchObject({ baseSeq: 12, turnsBefore: 3 })
    // The page before 12 brings 5 to 12 and leaves four entries unread, hence 'loaded'. The next
    // one brings 1 to 4 and reaches the beginning.
    await expect(loadEarlierSessionHistory(reader)).resolves.toBe('loaded')
    expect(rows()[0]).toBe('user: 1')
    await expect(loadEarlierSessionHistory(reader)).resolves.toBe('complete')
    expect(rows()).toHaveLength(15)
    // At the beginning the answer comes without a request, so only two reads are recorded.
    await expect(loadEarlierSessionHistory(reader)).resolves.toBe('complete')
    expect(log.reads).toEqual(['before 12', 'before 4'])
  })

  test('shows of what came before only what still matters', async () => {
    const before: SessionUpdate[] = [
      prompt('old'),
      call('asked', { status: 'completed' }),
      call('plan', { kind: 'switch_mode', status: 'completed' }),
      call('long', { status: 'in_progress' }),
      { type: 'permission_request', requestId: 'r', toolCall: { toolCallId: 'asked' }, options: [] },
      end(),
    ]
    // The page holds only entries 7 and 8. The call 'asked' shows nevertheless, because the open
    // permission request names it.
    const { log, reader, rows } = await openLog([...before, prompt('new'), say('Yes')], 2)
    expect(rows()).toEqual(['asked completed', 'permission open', 'user: new', 'agent: Yes'])
    // Both calls lie before the loaded page. The failure of the switch_mode call brings up a row,
    // while the other call stays hidden until its own page is loaded.
    for (const frame of log.append(news('plan', { status: 'failed' }), news('long', { status: 'failed' }))) {
      receiveSessionStreamFrame(log.queryClient, frame)
    }
    expect(rows()).toEqual(['asked completed', 'plan failed', 'permission open', 'user: new', 'agent: Yes'])
    // Once the pages are loaded, the failures that came in earlier must appear on the original
    // calls, in the order of the log.
    while ((await loadEarlierSessionHistory(reader)) === 'loaded');
    expect(rows().slice(0, 4)).toEqual(['user: old', 'asked completed', 'plan failed', 'long failed'])
  })

  test('stays as it is when a page brings nothing earlier, and is read anew when the log is a new one', async () => {
    const { log, reader } = await openLog(turns(5), 8)
    // Answers with the baseSeq that the stream already has, so nothing is gained. The epoch is
    // looked up at each call, so the change further down shows in this answer too.
    const getSessionHistoryEarlier = async () => ({ epoch: log.epoch, lastSeq: 20, updates: [], baseSeq: 12 })
    Object.assign(log.agent, { getSessionHistoryEarlier })
    const before = cachedStream(reader)
    await expect(loadEarlierSessionHistory(reader)).resolves.toBe('stopped')
    expect(cachedStream(reader)).toBe(before)
    log.epoch = 'new'
    await expect(loadEarlierSessionHistory(reader)).resolves.toBe('stopped')
    await vi.waitFor(() => expect(cachedStream(reader)?.epoch).toBe('new'))
  })
})

describe('history around a row', () => {
  const target = (rowId: number, members = {}) => ({ rowId, logId: 'log', ...members })
  const always = () => true

  test('that is loaded is brought into sight', async () => {
    const { log, reader } = await openLog(turns(5), 8)
    // Entry 14 lies in the live page of 13 to 20, so no request is made. The view anchor moves to
    // the row, and no anchored view is created.
    await expect(openSessionHistoryAround(reader, target(14, { seq: 14 }), always)).resolves.toBe('in-live')
    expect(log.reads).toEqual([])
    await expect(openSessionHistoryAround(reader, target(15), always)).resolves.toBe('in-live')
    expect([viewOf(log), sessionViewAnchor.get('session')]).toEqual([undefined, 15])
  })

  test('is shown beside the live transcript, and joins it when it meets it', async () => {
    const { log, reader, rows } = await openLog(turns(8), 8)
    // The live page holds 25 to 32, and the window around row 10 ends at 13. Entries 14 to 24 are
    // missing between them, so the window needs a view of its own.
    await expect(openSessionHistoryAround(reader, target(10), always)).resolves.toBe('anchored')
    const view = () => outline(shownRows(viewOf(log)!.state))
    expect(view()[0]).toBe('user: 2')
    expect(viewOf(log)).toMatchObject({ anchorSeq: 10, anchorRowId: 10, later: { afterSeq: 13 } })
    // While an anchored view is open, the earlier page goes to that view. The live rows still
    // begin with turn 6 afterwards.
    await expect(loadEarlierSessionHistory(reader)).resolves.toBe('complete')
    expect(view()[0]).toBe('user: 0')
    // Eight more entries after 13 end at 21, the prompt of turn 5, which is still short of 25.
    await expect(loadLaterAnchoredHistory(reader)).resolves.toBe('loaded')
    expect(view().at(-1)).toBe('user: 5')
    expect(rows()[0]).toBe('user: 6')

    // Eight entries after 21 would run to 29 and so meet the live page. The view is given up and
    // its rows join the live stream: 8 turns of three rows make 24.
    await expect(loadLaterAnchoredHistory(reader)).resolves.toBe('rejoined')
    expect(viewOf(log)).toBeNull()
    expect(rows()).toHaveLength(24)
    expect(cachedStream(reader)).toMatchObject({ baseSeq: 0, lastSeq: 32 })
  })

  test('whose window reaches the live transcript becomes part of it', async () => {
    const { log, reader, rows } = await openLog(turns(5), 8)
    // Row 11 lies before the live page of 13 to 20, but a window of up to 20 entries closes the
    // gap.
    log.pageRows = 20
    await expect(openSessionHistoryAround(reader, target(11), always)).resolves.toBe('in-live')
    expect(rows()[0]).toBe('user: 0')
    expect(sessionViewAnchor.get('session')).toBe(11)
  })

  test('is left when the row is gone, somebody wants another one, or the log is a new one', async () => {
    const { log, reader } = await openLog(turns(8), 8)
    await expect(openSessionHistoryAround(reader, target(10), () => false)).resolves.toBe('stale')
    await openSessionHistoryAround(reader, target(10), always)
    log.epoch = 'new'
    await expect(loadLaterAnchoredHistory(reader)).resolves.toBe('stopped')
    expect([viewOf(log), sessionViewAnchor.get('session')]).toEqual([null, null])
    await expect(loadLaterAnchoredHistory(reader)).resolves.toBe('stopped')

    sessionViewAnchor.set('session', 3)
    // An answer without entries means that the row is gone. The anchor set just above has to be
    // cleared then, as nothing could be shown at it.
    const getSessionHistoryAround = async () => ({ epoch: 'new', lastSeq: 32, updates: [] })
    const agent = { ...log.agent, getSessionHistoryAround }
    await expect(openSessionHistoryAround({ ...reader, agent }, target(10), always)).resolves.toBe('stale')
    expect(sessionViewAnchor.get('session')).toBeNull()
  })
})

describe('a subagent’s panel', () => {
  // The steps share one message id, so their texts join into a single row.
  const step = (words: string, id = 'sub') => say(words, 's', inside(id))
  const key = queryKeys.subagentPanel('session', 'sub')

  async function openPanel(updates: SessionUpdate[]) {
    const { log, reader } = await openLog(updates, Infinity)
    // With an infinite staleTime the panel isn't read again because of its age, which leaves the
    // later reads to invalidation.
    const options = { queryKey: key, queryFn: () => fetchSubagentPanel(reader, 'sub'), staleTime: Infinity }
    onTestFinished(new QueryObserver(log.queryClient, options).subscribe(() => {}))
    const panel = () => log.queryClient.getQueryData<SubagentPanelData>(key)!
    await vi.waitFor(() => expect(panel()).toBeDefined())
    const push = (...more: SessionUpdate[]) =>
      log.append(...more).forEach((frame) => receiveSessionStreamFrame(log.queryClient, frame))
    // The stream also holds entries to which the subagent's own refer, so the comparison is
    // limited to rows under 'sub/'.
    const steps = () => outline(panel().stream.messages).filter((line) => line.startsWith('sub/'))
    return { log, reader, panel, push, steps }
  }

  test('shows its own part of the log, follows it, and reads on where frames are missing', async () => {
    const { log, push, steps } = await openPanel([
      prompt('Go'),
      call('sub'),
      step('One'),
      say('Meanwhile'),
      step(' two'),
    ])
    expect(steps()).toEqual(['sub/agent: One two'])
    push(step(' three'))
    expect(steps()).toEqual(['sub/agent: One two three'])
    // Entry 7 is stored but not delivered, so entry 8 doesn't fit a panel that ends at 6. The
    // panel catches up from the session's history since 6, which is why the subagent's own history
    // is read only once in all.
    log.append(step(' four'))
    push(step(' five'))
    await vi.waitFor(() => expect(steps()).toEqual(['sub/agent: One two three four five']))
    expect(log.reads.filter((read) => read.startsWith('subagent'))).toHaveLength(1)
  })

  test('that found nothing is read once more when its subagent does something', async () => {
    const { log, push, panel, steps } = await openPanel([prompt('Go'), call('sub')])
    expect(panel()).toMatchObject({ served: false, retried: false })
    // A step of another subagent must not use up the single retry; only the step with the parent
    // 'sub' causes the second read.
    push(step('Not mine', 'other'))
    push(step('Mine'))
    await vi.waitFor(() => expect(steps()).toEqual(['sub/agent: Mine']))
    expect(panel()).toMatchObject({ served: true, retried: true })
    expect(log.reads.filter((read) => read.startsWith('subagent'))).toHaveLength(2)
  })

  test('grows by the earlier part of a long run', async () => {
    const second = say('Two', 'other', inside('sub'))
    const { log, reader, steps } = await openPanel([prompt('Go'), call('sub'), step('One'), say('Meanwhile'), second])
    log.pageRows = 1
    // Without a cached panel the fetch can't just catch up, so it asks for the subagent's history
    // again, now with pages of one entry.
    log.queryClient.removeQueries({ queryKey: key })
    log.queryClient.setQueryData(key, await fetchSubagentPanel(reader, 'sub'))
    expect(steps()).toEqual(['sub/agent: Two'])
    await expect(loadEarlierSubagentPanel(reader, 'sub')).resolves.toBe('complete')
    expect(steps()).toEqual(['sub/agent: One', 'sub/agent: Two'])
    await expect(loadEarlierSubagentPanel(reader, 'sub')).resolves.toBe('complete')
  })

  test('shows what its subagent left open as ended with the turn', async () => {
    // The step never gets a final status of its own. The cancelled turn closes it, and it shows as
    // failed and interrupted.
    const running = call('step', { status: 'in_progress', _meta: inside('sub') })
    const { steps } = await openPanel([prompt('Go'), call('sub'), running, end('cancelled'), prompt('Next')])
    expect(steps()).toEqual(['sub/step failed interrupted'])
  })
})

test('a busy session can’t keep a read going', async () => {
  const log = createTestLog([prompt('Hi')])
  // Each answer is old by the time it arrives.
  const getSessionHistory = async () => {
    log.reads.push('read')
    // The reported lastSeq is 2, 3, 4 and so on, while the entries stop at 1, so the answer never
    // seems to have caught up. The fourth read has to be the last, and its result is used as it
    // is.
    return { epoch: 'log', lastSeq: log.reads.length + 1, updates: log.rows.slice(0, 1) }
  }
  const stream = await fetchSessionStream({ ...log.reader, agent: { ...log.agent, getSessionHistory } })
  expect(outline(stream.messages)).toEqual(['user: Hi'])
  expect(log.reads).toHaveLength(4)
})
