/*
 * Checks how the history of a session is read in pages, by comparing pages with a read of the same
 * log without a budget. Most cases write their log straight into the database and read it through
 * the manager, with no agent started; one case runs a scripted agent through two restarts instead.
 * Readers carry an epoch and a row number from one answer to the next request, and the tests rely
 * on `seq` counting from 1 without gaps. Where such a log lacks its end, the answers hold made up
 * entries after the stored ones.
 */
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { planReviewMeta } from '#common/session/plan-review-mark.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openTestManager, scripted } from '../testing/test-manager.ts'

const at = '2026-01-01T00:00:00.000Z'
const agent = (update: object): SessionUpdate => ({ type: 'session_update', update: update as AcpSessionUpdate })
const prompt = (text: string, promptId?: string): SessionUpdate => ({ type: 'user_prompt', text, promptId })
/**
 * The text doubles as the message id unless one is given, so two equal texts without an id belong
 * to one message.
 */
const say = (text: string, messageId = text) =>
  agent({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text } })
const call = (toolCallId: string, status = 'completed', _meta?: object) =>
  agent({ sessionUpdate: 'tool_call', toolCallId, title: toolCallId, status, _meta })
const news = (toolCallId: string, status: string) => agent({ sessionUpdate: 'tool_call_update', toolCallId, status })
/**
 * The `_meta` that makes a tool call a step of the subagent under the given tool call.
 */
const inside = (parentToolCallId: string) => ({ orvane: { parentToolCallId } })
const ask = (requestId: string, toolCallId: string): SessionUpdate => ({
  type: 'permission_request',
  requestId,
  toolCall: { toolCallId },
  options: [],
})
const end: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }

/** A session whose log is stored and whose agent is gone. */
function openHistory(log: readonly SessionUpdate[]) {
  const { manager, db, folder } = openTestManager()
  db.saveSessionMetadata({ id: 's', adapterId: scripted, createdAt: at, lastActiveAt: at, lastState: 'idle' })
  // One transaction holds the whole log, so that 50,000 rows aren't committed one by one.
  db.transaction(() => {
    for (const update of log) db.appendSessionUpdate('s', update, at)
  })
  const latest = (budgetBytes?: number) => manager.getSessionHistory('s', undefined, { budgetBytes })
  return { manager, db, folder, latest, append: (update: SessionUpdate) => db.appendSessionUpdate('s', update, at) }
}

const seqs = (entries: readonly SequencedUpdate[] = []) => entries.map(({ seq }) => seq)

/** Turns of every kind, with some requests, subagents and queued prompts that stay open for long. */
function* longLog(rows: number): Generator<SessionUpdate> {
  // Request `early` is never answered and prompt `waits` is never sent. Both stay open to the end,
  // so a page that starts later has to bring rows 1 and 2 in its closure.
  yield ask('early', 'asks')
  yield { type: 'prompt_queued', promptId: 'waits' }
  // `row` starts at 2 because two rows have been yielded already.
  for (let row = 2, turn = 0; row < rows; turn++) {
    // A step's parent can lie far back: turn 250 adds a step to `c50`, a card raised 200 turns
    // earlier. In turns 0, 7, 14 and so on the call `c` never completes. The answer's length
    // varies with `turn % 40`, so that turns differ in size and page bounds fall at uneven places.
    const steps: SessionUpdate[] = [
      { type: 'prompt_queued', promptId: `p${turn}` },
      prompt(`Prompt ${turn}`, `p${turn}`),
      say(`Answer ${turn} `.repeat(turn % 40), `m${turn}`),
      call(`c${turn}`, 'in_progress'),
      call(`step${turn}`, 'completed', inside(`c${turn % 100}`)),
      ask(`r${turn}`, `c${turn}`),
      { type: 'permission_resolved', requestId: `r${turn}`, optionId: 'yes' },
      ...(turn % 7 === 0 ? [] : [news(`c${turn}`, 'completed')]),
      end,
    ]
    // `row` goes on counting past the limit while the rest of a turn is dropped, so the log has
    // exactly `rows` rows even if that cuts a turn short.
    for (const step of steps) if (row++ < rows) yield step
  }
}

test('a log of 50,000 rows, read page by page in both directions, is the whole log', async () => {
  const rows = 50_000
  const budgetBytes = 64 * 1024
  const { manager, db, latest } = openHistory([...longLog(rows)])
  const whole = await latest()
  // The two updates beyond the stored rows are made up: one abandons request `early`, the other
  // closes the turn for the process.
  expect([whole.lastSeq, whole.updates.length]).toEqual([rows + 2, rows + 2])
  const { epoch } = whole
  if (!epoch) throw new Error('no epoch')

  const backwards = [await latest(budgetBytes)]
  // `earlier` is null once a page starts at row 0, which ends the loop. Each request hands back
  // the `beforeSeq` of the page before it.
  for (let page = backwards[0]!; page.earlier; page = backwards.at(-1)!) {
    backwards.push(await manager.getSessionHistoryEarlier('s', { epoch, ...page.earlier, budgetBytes }))
  }
  expect(backwards.length).toBeGreaterThan(50)
  // Pages were collected from the latest to the oldest, so they are reversed before joining. A gap
  // or an overlap between two pages would show here.
  expect(backwards.toReversed().flatMap(({ updates }) => updates)).toEqual(whole.updates)

  // Reading forwards starts around the first row. The stored log has no `logId`, so null is what
  // matches it.
  const { rowId } = db.getSessionUpdateIndex('s')[0]!
  const forwards = [await manager.getSessionHistoryAround('s', { around: { rowId, logId: null }, budgetBytes })]
  for (let page = forwards[0]!; page.later; page = forwards.at(-1)!) {
    forwards.push(await manager.getSessionHistoryAround('s', { later: { epoch, ...page.later }, budgetBytes }))
  }
  expect(forwards.length).toBeGreaterThan(50)
  expect(forwards.flatMap(({ updates }) => updates)).toEqual(whole.updates)

  for (const { updates, closure = [], baseSeq = 0, turnsBefore } of backwards.filter((page) => page.earlier)) {
    expect(updates[0]!.update.type).toBe('user_prompt')
    expect(updates.reduce((sum, { update }) => sum + JSON.stringify(update).length, 0)).toBeLessThan(budgetBytes + 1024)
    expect(seqs(closure)).toEqual(expect.arrayContaining([1, 2]))
    // `baseSeq` is the number of rows before the page, so the slice holds just the updates with
    // `seq` 1 to `baseSeq`.
    expect(turnsBefore).toBe(
      whole.updates.slice(0, baseSeq).filter(({ update }) => update.type === 'user_prompt').length,
    )
  }
})

describe('a session that nobody can continue any more', () => {
  const question: SessionUpdate = { type: 'elicitation_request', requestId: 'q', message: '' }
  const plan = call('plan', 'in_progress', planReviewMeta({ requestId: 'p' }))
  const closed = { type: 'turn_closed', scope: 'process', outcome: 'failed' } as const
  const gone = '~closed:process:failed'
  // Settlements come in the order in which the requests were first raised, and the closing of the
  // turn comes last. The answer to `old` has no request before it and must add nothing.
  const cases: { name: string; log: SessionUpdate[]; added: object[]; epoch?: string }[] = [
    { name: 'has its open turn closed', log: [prompt('Go'), say('I')], added: [closed], epoch: gone },
    { name: 'that ended with an error needs no more', log: [prompt('Go'), { type: 'error', message: '' }], added: [] },
    { name: 'that was stopped needs no more', log: [prompt('Go'), closed], added: [] },
    {
      name: 'has its open requests settled',
      log: [prompt('Go'), ask('r', 'c'), question, plan, { type: 'permission_resolved', requestId: 'old' }],
      added: [
        { type: 'permission_resolved', requestId: 'r', outcome: 'abandoned' },
        { type: 'elicitation_resolved', requestId: 'q', outcome: 'abandoned' },
        {
          update: {
            toolCallId: 'plan',
            status: 'failed',
            _meta: planReviewMeta({ requestId: 'p', outcome: 'cancelled' }),
          },
        },
        closed,
      ],
      epoch: gone,
    },
  ]
  test.each(cases)('$name', async ({ log, added, epoch: suffix = '' }) => {
    const { latest, append, manager } = openHistory(log)
    const { epoch, lastSeq, updates } = await latest(1_000_000)
    // Matching arrays also compares their lengths, so an empty `added` proves that nothing was
    // made up. Made up entries carry no time.
    expect(updates.slice(log.length).map(({ at: time, update }) => ({ time, update }))).toMatchObject(
      added.map((update) => ({ time: null, update })),
    )
    expect([lastSeq, epoch!.endsWith(suffix)]).toEqual([log.length + added.length, true])
    // What is really added takes the place of what was made up.
    append(prompt('Next'))
    // With a log of two rows, the made up end had `seq` 3, which the new prompt now takes. A
    // reader going on after 3 would miss that prompt, so the epoch must have changed and the
    // answer starts again at 1.
    const next = await manager.getSessionHistory('s', { epoch: epoch!, sinceSeq: lastSeq }, { budgetBytes: 1_000_000 })
    expect(next.updates[0]!.seq).toBe(1)
  })
})

test('what doesn’t fit the log is answered with its latest page', async () => {
  const { manager, db } = openHistory([...longLog(400)])
  const budgetBytes = 4096
  const around = (request: object) => manager.getSessionHistoryAround('s', { ...request, budgetBytes })
  const latest = await manager.getSessionHistory('s', undefined, { budgetBytes })
  expect(latest.baseSeq).toBeGreaterThan(300)
  // Holds a position for each kind of request; only the epoch keeps it from fitting.
  const old = { epoch: 'old', beforeSeq: 100, afterSeq: 100, sinceSeq: 100 }
  // Index 99 is row 100, the anchor expected at the end.
  const { rowId } = db.getSessionUpdateIndex('s')[99]!
  const answers = await Promise.all([
    manager.getSessionHistoryEarlier('s', { ...old, budgetBytes }),
    manager.getSessionHistory('s', old, { budgetBytes }),
    // Whoever was away for so long that a page can't hold the news begins anew.
    manager.getSessionHistory('s', { epoch: latest.epoch!, sinceSeq: 100 }, { budgetBytes }),
    around({ later: old }),
    around({ around: { rowId, logId: 'old' } }),
    around({ around: { rowId: 1e9, logId: null } }),
    around({ around: { rowId: 'x', logId: null } }),
    around({}),
  ])
  for (const page of answers) expect(page).toEqual(latest)
  expect(await around({ around: { rowId, logId: null } })).toMatchObject({ anchorSeq: 100 })
})

test('a log of which a row is damaged is read as a whole', async () => {
  const { latest, folder } = openHistory([prompt('One'), say('lost'), say('Two'), end])
  const db = openSqliteConnection(join(folder, 'app.db'))
  // The unreadable row is left out and later rows move up: `Two` gets `seq` 2, and the made up end
  // gets 4.
  db.exec(`UPDATE session_updates SET update_json = '{' WHERE id = 2`)
  db.close()
  const { updates } = await latest(1_000_000)
  expect(updates.map(({ seq, update }) => [seq, update.type])).toEqual([
    [1, 'user_prompt'],
    [2, 'session_update'],
    [3, 'turn_complete'],
    [4, 'turn_closed'],
  ])
})

test('a live session is read in pages as well, and its readers go on after a restart', async () => {
  const first = openTestManager()
  const { sessionId } = await first.manager.startSession({ adapterId: scripted, worktreePath: first.folder })
  const endsOf = () => first.frames.filter(({ update }) => update.type === 'turn_complete').length
  for (const [turn, word] of ['one', 'two', 'three'].entries()) {
    await first.manager.sendPrompt(sessionId, { text: promptOf({ do: 'say', text: word.repeat(400), chunk: 400 }) })
    // The next prompt waits for this turn's end, so that the turns don't overlap.
    await waitUntil(() => endsOf() === turn + 1, { what: 'the end of the turn' })
  }
  const read = ({ manager }: Pick<typeof first, 'manager'>, budgetBytes?: number) =>
    manager.getSessionHistory(sessionId, undefined, { budgetBytes })
  const whole = await read(first)
  const page = await read(first, 1500)
  expect(page.baseSeq).toBeGreaterThan(0)
  expect(page.updates).toEqual(whole.updates.slice(page.baseSeq))
  const { epoch, earlier } = page
  // Without a budget, this one request returns everything before the page.
  const before = await first.manager.getSessionHistoryEarlier(sessionId, { epoch: epoch!, ...earlier! })
  expect([...before.updates, ...page.updates]).toEqual(whole.updates)

  const second = await first.restart()
  await second.manager.reconnectSession(sessionId)
  const resumed = await read(second, 1500)
  const third = await second.restart()
  await third.manager.reconnectSession(sessionId)
  const { epoch: known, lastSeq } = resumed
  // The epoch has to outlast the restart, or `sinceSeq` would no longer count and the reader would
  // be sent to the latest page.
  expect(await third.manager.getSessionHistory(sessionId, { epoch: known!, sinceSeq: lastSeq })).toMatchObject({
    epoch: known,
  })
})
