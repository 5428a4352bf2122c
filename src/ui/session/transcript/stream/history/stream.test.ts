/*
 * Runs the live stream against a test log, with frames, resets and missed deliveries arriving
 * through the same event wiring that the page uses. One long random run compares the final rows
 * with a fold of the whole history, and the smaller tests fix single rules: when a read starts,
 * how a gap is closed, when shown rows may be replaced, and how long a subscription lasts. The
 * record of reads matters as much as the rows, since needless requests would leave the rows
 * unchanged.
 */
import { QueryObserver } from '@tanstack/react-query'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { wireSessionStreamEvents } from '#ui/foundation/events/session-streams.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { sessionStreams } from '../session-streams.ts'
import { shownRows } from '../shown-rows.ts'
import type { SessionStreamState, SubagentPanelData } from '../stream-state.ts'
import { startSessionStreamSubscriptions } from '../subscriptions.ts'
import { createTestLog, frameOf } from '../testing/test-backend.ts'
import { call, end, inside, news, numbered, outline, prompt, say, think } from '../testing/test-updates.ts'
import { loadEarlierSessionHistory } from './earlier-pages.ts'
import { foldHistoryPage } from './fold-history.ts'
import { cachedStream, sessionStreamQuery } from './live-stream.ts'
import { fetchSubagentPanel } from './subagent-panels.ts'

/** A page that shows the session of the log, with all that reaches it from the back end. */
function openPage(log: ReturnType<typeof createTestLog>) {
  // Stands in for the transport: acquire notes which sessions are subscribed, and the cursor
  // listener is kept so that a test can report missed frames itself. Nothing is read until show()
  // adds an observer; what show() returns takes the observer away again.
  const { queryClient, reader } = log
  const { events, emit } = createEventHub()
  let cursor = (_: { sessionId: string }) => {}
  const subscribed: string[] = []
  const subscriptions = startSessionStreamSubscriptions(queryClient, {
    acquire(sessionId) {
      subscribed.push(sessionId)
      // Removes one entry per release, so a session acquired twice and released once would remain
      // visible in the list.
      return () => void subscribed.splice(subscribed.indexOf(sessionId), 1)
    },
    onCursor(listener) {
      cursor = listener
      return () => {}
    },
  })
  wireSessionStreamEvents({ events }, queryClient, sessionStreams)
  const show = () => new QueryObserver(queryClient, sessionStreamQuery(reader)).subscribe(() => {})
  onTestFinished(() => {
    subscriptions.dispose()
    queryClient.clear()
  })
  return {
    emit,
    show,
    subscribed,
    push: (...frames: SessionStreamFrame[]) => frames.forEach((frame) => emit('session-update', frame)),
    missed: () => cursor({ sessionId: 'session' }),
    /** Once nothing is being read. */
    async stream(): Promise<SessionStreamState> {
      // Waits for all queries of the client, panels included, so that rows aren't compared in the
      // middle of a read.
      await vi.waitFor(() => expect(queryClient.isFetching()).toBe(0))
      return cachedStream(reader)!
    },
  }
}

const rowsOf = (stream: SessionStreamState) => shownRows(stream)

/** The same numbers in every run. */
function createRandom(seed: number) {
  // Each call advances the seed, and the result runs from 0 to below - 1. From seed 7 the first
  // step gives 1282168116, about 0.597 of 2 ** 31, so random(60) would be 35.
  return (below: number) => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31
    return Math.floor((seed / 2 ** 31) * below)
  }
}

/** A session in which everything happens that the transcript shows. */
function createLife(random: (below: number) => number) {
  // The acts are functions, so they see the count of the moment. Message ids change every nine
  // counts (9 to 17 give m1), which lets nearby chunks join. Permission answers and queued prompts
  // use nearby numbers and may therefore name something that never existed or comes only later.
  let count = 0
  const calls: string[] = []
  // Picks one of the last four calls. Before the first call it gives 'call-0', an id that is never
  // created because counting starts at 1, so news of an unknown call occurs too.
  const some = () => calls[Math.max(0, calls.length - 1 - random(4))] ?? 'call-0'
  const acts: (() => SessionUpdate)[] = [
    () => prompt(`Prompt ${count}`, { promptId: `p${count}`, steered: random(4) === 0 }),
    () => say(`word${count} `, `m${Math.floor(count / 9)}`),
    () => say(`${count} `, `m${Math.floor(count / 9)}`),
    () => say(`alone ${count} `),
    () => say(`\n\n`, `m${count}`),
    () => say(`of a subagent ${count} `, `s${count % 3}`, inside(some())),
    () => think(`thought ${count} `),
    () => {
      // The id is added before some() chooses a parent, so a call can even be named as its own
      // parent.
      calls.push(`call-${count}`)
      return call(`call-${count}`, { status: 'pending', _meta: random(3) === 0 ? inside(some()) : undefined })
    },
    () => news(some(), { status: ['in_progress', 'completed', 'failed'][random(3)] }),
    () => news(some(), { _meta: { terminal_output_delta: { data: `line ${count}\n` } } }),
    () => ({ type: 'permission_request', requestId: `r${count}`, toolCall: { toolCallId: some() }, options: [] }),
    () => ({ type: 'permission_resolved', requestId: `r${count - random(9)}`, optionId: 'yes' }),
    () => ({ type: 'prompt_queued', promptId: `p${count + random(9)}`, text: 'later' }),
    () => end(['end_turn', 'cancelled'][random(2)]),
    () => ({ type: 'error', message: `Overloaded ${count}` }),
    () => ({ type: 'status', state: 'errored', notice: { kind: 'turn_retry_armed', failure: 'overloaded' } }),
    () => ({ type: 'status', state: 'running', notice: { kind: 'turn_retry', attempt: 1 } }),
  ]
  return (): SessionUpdate => {
    count++
    return acts[random(acts.length)]!()
  }
}

test.each([
  { name: 'the whole history', pageRows: Infinity },
  { name: 'pages of the history', pageRows: 400 },
])('frames that are lost, doubled and out of order end in the rows of $name', async ({ pageRows }) => {
  // A fixed seed makes a failure repeatable. It also fixes what happens at count 2500, where a
  // lost frame would skip the rewriting of the log.
  const random = createRandom(7)
  const live = createLife(random)
  const log = createTestLog([prompt('Begin')], { pageRows })
  const page = openPage(log)
  page.show()
  await page.stream()

  let late: SessionStreamFrame[] = []
  for (let count = 0; count < 5000; count++) {
    const frames = log.append(live())
    // Of 60 values, 0 loses the frame, 1 holds it back until after the next delivered one, and 2
    // delivers it twice. Lost and held frames together make about one in 30, or some 167 of the
    // 5000.
    const fate = random(60)
    if (fate === 0) continue
    if (fate === 1) late.push(...frames)
    else {
      page.push(...frames, ...late, ...(fate === 2 ? frames : []))
      late = []
    }
    if (count === 2500) {
      // The log was written anew, and shorter.
      log.epoch = 'another'
      // The 2502 entries so far lose their first 100 and are numbered from 1 again, so old numbers
      // now mean other entries. Only the new epoch tells the two logs apart.
      log.rows = numbered(log.rows.slice(100).map(({ update }) => update))
    }
    // Answers come between the frames.
    if (random(10) === 0) await new Promise((resolve) => setImmediate(resolve))
  }
  // If the last frames were lost, no later frame would reveal the gap, so the page has to be told.
  page.missed()

  let stream = await page.stream()
  expect(stream).toMatchObject({ epoch: 'another', lastSeq: log.rows.length })
  // A paged stream holds only the end of the log, so it is extended to the beginning before it is
  // compared with the whole.
  while (pageRows < Infinity && (await loadEarlierSessionHistory(log.reader)) === 'loaded');
  stream = cachedStream(log.reader)!
  log.pageRows = Infinity
  const history = await log.agent.getSessionHistory('session')
  // Folds the full history in one step from nothing. This is the reference for the stream that was
  // pieced together.
  const rebuilt = foldHistoryPage(undefined, history, 'session').state
  expect(rowsOf(stream)).toEqual(rowsOf(rebuilt))
  expect(stream.queuedPrompts).toEqual(rebuilt.queuedPrompts)
  expect(stream.baseSeq ?? 0).toBe(0)
  // Reading again is the exception.
  expect(log.reads.length).toBeLessThan(600)
})

describe('a stream', () => {
  test('is read before its first frame, and takes each frame once', async () => {
    const log = createTestLog([prompt('Hi')])
    const page = openPage(log)
    // Nobody shows the session yet, so the frame causes no read. Its text comes later with the
    // history.
    page.push(...log.append(say('unheard')))
    expect(log.reads).toEqual([])
    page.show()
    // The read is under way, and its answer knows only the first of the two.
    const [frame] = log.append(say(' of'))
    page.push(frame!, frame!)
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi', 'agent: unheard of'])
    // Repeats a frame that was already applied, together with a new one. Neither needs another
    // read, so 'latest' remains the only one.
    page.push(frame!, ...log.append(say('!')))
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi', 'agent: unheard of!'])
    expect(log.reads).toEqual(['latest'])
  })

  test('reads on until it has reached the frame that came behind a gap', async () => {
    const log = createTestLog([prompt('Hi')])
    const page = openPage(log)
    page.show()
    await page.stream()
    const frames = log.append(say('a'), say('b'), say('c'))
    // The back end stores what it has pushed a moment later.
    const stored = log.rows
    // The stream ends at 1 and is given frame 4. The read since 1 finds only entry 2, which is
    // short of 4, so a second read since 2 has to fetch the rest.
    log.rows = stored.slice(0, 2)
    log.onTheWay = async () => void (log.rows = stored)
    page.push(frames[2]!)
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi', 'agent: abc'])
    expect(log.reads).toEqual(['latest', 'since 1', 'since 2'])
  })

  test('keeps what it shows when an answer lags behind, and reads again a moment later', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const log = createTestLog([prompt('Hi')])
    const page = openPage(log)
    page.show()
    await page.stream()
    page.push(...log.append(say('a'), say('b')))
    const stored = log.rows
    // The page has entries up to 3, but the log now answers with 1 only. One such answer isn't
    // enough to take rows away.
    log.rows = stored.slice(0, 1)
    page.missed()
    // The log doesn't hold entry 4 yet, so its frame is built by hand. It arrives during the
    // doubtful read and isn't shown until the log has caught up.
    page.push(frameOf('log', { ...numbered([say('c')], 4)[0]! }))
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi', 'agent: ab'])
    log.rows = [...stored, ...numbered([say('c')], 4)]
    await vi.advanceTimersByTimeAsync(1000)
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi', 'agent: abc'])

    // A log that stays shorter has really lost something.
    log.rows = log.rows.slice(0, 1)
    // The first short answer only raises doubt. The read a second later confirms it, and then the
    // rows are replaced.
    page.missed()
    await page.stream()
    await vi.advanceTimersByTimeAsync(1000)
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi'])
  })

  test('of a session that keeps no log has no rows, and is read once', async () => {
    const log = createTestLog()
    const getSessionHistory = async () => {
      log.reads.push('none')
      // A null epoch stands for a session without a log. Such an answer is final, so the empty
      // result must not lead to more reads.
      return { epoch: null, lastSeq: 0, updates: [], transcriptStatus: 'unreadable' }
    }
    Object.assign(log.agent, { getSessionHistory })
    const page = openPage(log)
    page.show()
    expect(await page.stream()).toMatchObject({ messages: [], epoch: null, transcriptStatus: 'unreadable' })
    expect(log.reads).toEqual(['none'])
  })

  test.each([
    { reason: 'clear', atOnce: [], reads: ['latest'] },
    { reason: 'reconnect', atOnce: ['user: Hi'], reads: ['latest', 'since 1'] },
  ])('is reset by $reason', async ({ reason, atOnce, reads }) => {
    const log = createTestLog([prompt('Hi')])
    const page = openPage(log)
    page.show()
    await page.stream()
    page.emit('session-reset', { sessionId: 'session', reason })
    // Checked before anything is awaited, so this is what the reset itself does: 'clear' empties
    // the rows and reads nothing, while 'reconnect' keeps them and catches up since 1.
    expect(outline(rowsOf(cachedStream(log.reader)!))).toEqual(atOnce)
    await page.stream()
    expect(log.reads).toEqual(reads)
    // The next frame leads to the whole of the new log.
    log.epoch = 'new'
    log.rows = []
    log.append(prompt('Again'))
    // Only the second entry is delivered. Its new epoch makes the page read the log from the
    // start, which also brings 'Again'.
    page.push(...log.append(say('Yes')))
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Again', 'agent: Yes'])
  })

  test('forgets a read that began before its history was replaced', async () => {
    const log = createTestLog([prompt('Old')])
    const page = openPage(log)
    const gate = Promise.withResolvers<void>()
    // Holds the first read at the gate. The function is swapped back right after show(), so the
    // second read isn't held up.
    log.onTheWay = () => gate.promise
    page.show()
    log.onTheWay = async () => {}
    log.epoch = 'new'
    log.rows = numbered([prompt('New')])
    page.emit('session-history-changed', { sessionId: 'session' })
    // The gate opens only once the second read has begun, so the old read ends after it was
    // superseded. Its answer must not bring back 'Old'.
    await vi.waitFor(() => expect(log.reads).toHaveLength(2))
    gate.resolve()
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: New'])
  })
})

describe('subscriptions', () => {
  test('outlast a short look elsewhere, and what was released is read again', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const log = createTestLog([prompt('Hi')])
    const page = openPage(log)
    let hide = page.show()
    await page.stream()
    hide()
    // After 20 seconds out of sight the subscription still stands. Showing the session again must
    // also cancel the pending release, or the 60 seconds that follow would end it.
    await vi.advanceTimersByTimeAsync(20_000)
    hide = page.show()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(page.subscribed).toEqual(['session'])
    expect(log.reads).toEqual(['latest'])

    hide()
    await vi.advanceTimersByTimeAsync(60_000)
    expect(page.subscribed).toEqual([])
    // The frame comes while the session is released and isn't shown. The next show() has to read
    // since 1, although a stream is still cached.
    page.push(...log.append(say('unseen')))
    page.show()
    expect(outline(rowsOf(await page.stream()))).toEqual(['user: Hi', 'agent: unseen'])
    expect(log.reads).toEqual(['latest', 'since 1'])

    // Starting the subscriptions of a second page ends those of the first, even though its
    // transcript is still observed. The second has none because it shows nothing.
    const other = openPage(createTestLog())
    expect([page.subscribed, other.subscribed]).toEqual([[], []])
  })

  test('the panel of a subagent shows what happened while its session was released', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    const step = (words: string) => say(words, 's', inside('sub'))
    const log = createTestLog([prompt('Hi'), call('sub'), step('One')])
    const { queryClient, reader } = log
    const page = openPage(log)
    const queryKey = queryKeys.subagentPanel('session', 'sub')
    const panel = { queryKey, queryFn: () => fetchSubagentPanel(reader, 'sub'), staleTime: Infinity }
    const show = () => [page.show(), new QueryObserver(queryClient, panel).subscribe(() => {})]
    const hidden = show()
    await page.stream()
    for (const hide of hidden) hide()
    await vi.advanceTimersByTimeAsync(60_000)
    // The step is stored but never delivered. The infinite staleTime would keep the old panel, so
    // the text can appear only if showing the session again also renews its panels.
    log.append(step(' two'))
    show()
    await page.stream()
    expect(outline(queryClient.getQueryData<SubagentPanelData>(queryKey)!.stream.messages)).toContain(
      'sub/agent: One two',
    )
  })

  test('a session that leaves the list is forgotten once nobody looks at it', async () => {
    const log = createTestLog([prompt('Hi')])
    const { queryClient, reader } = log
    sessionStreams.start(queryClient, { acquire: () => () => {}, onCursor: () => () => {} })
    const list = (...ids: string[]) =>
      queryClient.setQueryData(
        queryKeys.agentSessions(),
        ids.map((id) => ({ id })),
      )
    const hide = new QueryObserver(queryClient, sessionStreamQuery(reader)).subscribe(() => {})
    await vi.waitFor(() => expect(cachedStream(reader)).toBeDefined())
    list('session')
    // The session leaves the list while it is still observed, so its stream stays. After hide(),
    // the next change of the list removes it.
    list()
    expect(cachedStream(reader)).toBeDefined()
    hide()
    list('other')
    expect(cachedStream(reader)).toBeUndefined()
    queryClient.clear()
  })
})
