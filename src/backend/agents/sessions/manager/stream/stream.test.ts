/*
 * Runs the stream's operations through a test manager with a scripted agent, or calls them
 * directly on its context. The tests follow updates into the stored log and out to readers, states
 * into the unseen mark and the inbox, and a live session's record into its row. Work put off with
 * `later` has not run when the triggering call returns, so some tests sleep for zero milliseconds
 * before they look.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { describe, expect, test, vi } from 'vitest'
import type { SessionState } from '#common/session/state.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { SessionInbox } from '../ports/session-inbox.ts'
import type { TranscriptFeeds } from '../ports/transcript-feeds.ts'
import { noInbox, noTranscriptFeeds, quietPorts } from '../testing/quiet-ports.ts'
import { openTestManager, scripted, transcript, type TestManagerSetup } from '../testing/test-manager.ts'
import { saveSessionRecord } from './persist-session.ts'

const at = '2026-01-01T00:00:00.000Z'
const row = { id: 's', adapterId: scripted, createdAt: at, lastActiveAt: at }

/**
 * Starts a scripted chat and hands out its live object too, so that a test can act on the session
 * behind the manager's back.
 */
async function startTalking(setup: TestManagerSetup = {}) {
  const test = openTestManager(setup)
  const { sessionId } = await test.manager.startSession({ adapterId: scripted, worktreePath: test.folder })
  return { ...test, sessionId, session: test.context.live.acp.get(sessionId)! }
}

test.each([
  { road: 'Orbiter', isStored: true },
  { road: 'child', isStored: false },
] as const)(
  'an update from an agent in its $road is stored before it is shown: $isStored',
  async ({ road, isStored }) => {
    const { manager, sessionId, settled, db, context, frames } = await startTalking({ road })
    const stored: boolean[] = []
    // Compares the number of stored rows with the update's number at the moment of the event: for
    // seq 3, three rows must already be there to give true.
    context.events.on('session-update', ({ seq }) => stored.push(db.getSessionUpdates(sessionId).length >= seq))
    await manager.sendPrompt(sessionId, { text: 'say hello' })
    await settled(sessionId, 'unread')
    // The set holds a single value only if all events agree, so one update that is stored too
    // early or too late fails the test.
    expect(new Set(stored)).toEqual(new Set([isStored]))
    // Whatever the order was, in the end the log holds the same updates as were shown, in the same
    // sequence.
    expect(db.getSessionUpdates(sessionId).map(({ update }) => update)).toEqual(frames.map(({ update }) => update))
  },
)

test('a log that can’t be written keeps what it has, and the user is told once', async () => {
  const first = await startTalking()
  const { sessionId } = first
  await first.manager.sendPrompt(sessionId, { text: 'say one' })
  await first.settled(sessionId, 'unread')
  const second = await first.restart()
  await second.manager.reconnectSession(sessionId)
  const stored = transcript(second, sessionId)
  // The error carries no SQLite busy code, so `storeUpdate` does not try a second time. It turns
  // off the session's history instead, which is why one call is counted below although the turn
  // has several updates.
  const append = vi.spyOn(second.context.db, 'appendSessionUpdate').mockImplementation(() => {
    throw new Error('disk I/O error')
  })

  await second.manager.sendPrompt(sessionId, { text: 'say two' })
  await second.settled(sessionId, 'running', 'unread')
  await second.settled(sessionId, 'unread')
  expect([transcript(second, sessionId), append.mock.calls.length]).toEqual([stored, 1])
  const { frames } = second
  // The one status frame is the message that `storeUpdate` records after the failure. It reaches
  // the readers but not the log.
  expect(frames.filter(({ update }) => update.type === 'status')).toHaveLength(1)
  expect(frames.at(-1)!.update.type).toBe('turn_complete')
  // The numbers of the stored log end here, so whoever reads along starts over.
  expect(frames.map(({ epoch }) => epoch === frames[0]!.epoch)).toEqual(frames.map((_, index) => index === 0))
})

describe('a session that comes to another state', () => {
  // `told` counts calls to the inbox. A repeated state returns early in `routeState`, so running,
  // running, idle makes 2. An end is unseen only if it breaks off work and nobody asked for it:
  // running to terminated marks the session, idle to disconnected does not.
  const cases: { states: SessionState[]; unseen: boolean; during?: 'stop' | 'sleep' | 'shutdown'; told: number }[] = [
    { states: ['running', 'running', 'idle'], unseen: false, told: 2 },
    { states: ['running', 'unread'], unseen: true, told: 2 },
    { states: ['running', 'terminated'], unseen: true, told: 2 },
    { states: ['running', 'terminated'], unseen: false, during: 'stop', told: 2 },
    { states: ['running', 'terminated'], unseen: false, during: 'sleep', told: 1 },
    { states: ['running', 'disconnected'], unseen: false, during: 'shutdown', told: 0 },
    { states: ['idle', 'disconnected'], unseen: false, told: 2 },
    { states: ['errored'], unseen: true, told: 1 },
  ]
  test.each(cases)('$states during $during: unseen $unseen', async ({ states, unseen, during, told }) => {
    const stateChanged = vi.fn<SessionInbox['stateChanged']>()
    const { context } = openTestManager({ options: { inbox: { ...noInbox, stateChanged } } })
    const { operations } = context
    // A sleep begins both operations here: 'stop' keeps the end from being marked as unseen, and
    // 'sleep' keeps it from the inbox, which leaves the 1 call for 'running'.
    if (during === 'stop' || during === 'sleep') operations.begin('s', 'stop')
    if (during === 'sleep') operations.begin('s', 'sleep')
    if (during === 'shutdown') operations.beginShutdown()
    for (const state of states) context.stream.routeState('s', state)
    // `routeState` sets the unseen mark at once but calls the inbox through `later`, so the calls
    // can be counted only after this pause.
    await sleep(0)
    expect([context.unseen.has('s'), stateChanged.mock.calls.length]).toEqual([unseen, told])
  })
})

test('that a session rests is no news as long as agents that it left at work go on', async () => {
  const stateChanged = vi.fn<SessionInbox['stateChanged']>()
  const inbox = { ...noInbox, stateChanged }
  const { manager, sessionId, session, settled } = await startTalking({ options: { inbox } })
  const worker = { taskId: 't', role: 'detached', agent: true, ambient: false, description: 'Look around' } as const
  // The worker must be known before the turn ends, since the rest is judged by who is still at
  // work then. That makes the session settle as 'idle' and not as 'unread'.
  session.tracker.replaceCensus([worker], Date.now())
  await manager.sendPrompt(sessionId, { text: 'say done' })
  await settled(sessionId, 'idle')
  expect(stateChanged.mock.lastCall).toMatchObject([sessionId, { state: 'idle', landedQuietly: true }])
  // They end with it, and another agent of the session knows nothing of them.
  stateChanged.mockClear()
  // A restart normally holds back the end of an agent that rested. The rest was noted in
  // `heldRests`, though, so `tellInbox` counts this end as the end of work and reports it.
  await manager.restartSession(sessionId)
  expect(stateChanged.mock.calls).toContainEqual([sessionId, { state: 'terminated', landedQuietly: false }])
})

test.each([
  { name: 'what a program writes of a turn after it has reported its end', before: 'running', updates: 3 },
  { name: 'what it wrote while the back end was closed', before: 'spawning', updates: 0 },
] as const)('$name is searched too', ({ before, updates }) => {
  // Catches what the manager passes to the feed, so that the test can play the program's
  // transcript itself.
  let follow!: Parameters<TranscriptFeeds['start']>[0]
  const terminalTurnLanded = vi.fn<(sessionId: string) => void>()
  const feeds = { ...noTranscriptFeeds, start: (feed: typeof follow) => void (follow = feed) }
  const { context, manager } = openTestManager({
    options: { feeds, search: { ...quietPorts.search, terminalTurnLanded } },
  })
  const conversation = { conversationId: 'c', worktreePath: '/', accountId: null, newProcess: true }
  manager.bindTerminalConversation({ ...row, ...conversation, state: before, resumedByFreshLaunch: false })
  // The call count adds up over both rounds: 0 after the first state, then 1 after 'unread',
  // although two passes follow it.
  for (const state of [before, 'unread'] as const) {
    vi.spyOn(context.live.terminal, 'get').mockReturnValue({ ...row, state } as never)
    for (let each = 0; each < updates; each++) {
      follow.callbacks.onLiveUpdate({ type: 'turn_complete', stopReason: 'end_turn' }, at)
    }
    for (let each = 0; each < 2; each++) follow.callbacks.onPass({ path: '', size: 1 })
    expect(terminalTurnLanded).toHaveBeenCalledTimes(state === 'unread' ? 1 : 0)
  }
})

test('a stored log gets a name that lasts until it is compacted, and what came since it was read is added', () => {
  const { context, db } = openTestManager()
  // An empty log is given no name, so there is no `logId` in the answer.
  expect(context.stream.readStoredLog('s')).toEqual({ rows: [] })
  const say = (text: string): SessionUpdate => ({ type: 'user_prompt', text })
  db.appendSessionUpdate('s', say('one'), at)
  const { logId, rows } = context.stream.readStoredLog('s')
  expect(rows).toEqual([{ update: say('one'), at }])
  // The first row of this fresh database has id 1, so only 'two' counts as added since this read.
  const read = { logId: logId!, rows, lastRowId: 1 }
  db.appendSessionUpdate('s', say('two'), at)
  const both = [...rows, { update: say('two'), at }]
  expect(context.stream.readStoredLog('s', { read })).toEqual({ logId, rows: both })
  // With an id that doesn't match, the earlier read is dropped and the whole log is read again.
  // The empty `rows` prove it: had they been used, 'one' would be missing.
  expect(context.stream.readStoredLog('s', { read: { ...read, logId: 'replaced', rows: [] } })).toEqual({
    logId,
    rows: both,
  })
  expect(context.stream.readStoredLog('s', { wantsName: false })).toEqual({ rows: both })

  // Failing to name the log costs only the name; the rows must still come back.
  vi.spyOn(db, 'ensureSessionUpdateLogId').mockImplementation(() => {
    throw new Error('locked')
  })
  expect(context.stream.readStoredLog('s')).toEqual({ rows: both })
})

test('a live session writes over its row only what is its own to change', async () => {
  const { sessionId, session, manager, settled, db } = await startTalking()
  const stored = () => db.getSessionMetadata(sessionId)!
  await manager.sendPrompt(sessionId, { text: 'say one' })
  await settled(sessionId, 'unread')
  expect(stored()).toMatchObject({
    lastState: 'unread',
    unseen: true,
    hasMessages: true,
    label: 'Say one',
    resumeHandle: session.acpSessionId,
  })

  // Stands for other operations that change the row while the session lives. Account and strategy
  // are not among the live members, so the next save must leave them; `forkPending` is cleared
  // because the session has a resume handle.
  db.updateSessionMetadata(sessionId, { accountId: 'moved', strategy: 'terminal', forkPending: true })
  session.markRead()
  await sleep(0)
  const kept = { accountId: 'moved', strategy: 'terminal', resumeHandle: session.acpSessionId, forkPending: false }
  expect(stored()).toMatchObject({ ...kept, lastState: 'idle' })
  // 'disconnected' is an ended state, for which `storedState` gives undefined, so the row keeps
  // 'idle' to go on from.
  await session.terminate({ asDisconnected: true })
  await sleep(0)
  expect(stored()).toMatchObject({ ...kept, lastState: 'idle' })
})

// The platform's session id on the row, with no live object under 's', makes `saveSessionRecord`
// refuse. The id 'new' has neither row nor outside session and is saved whole.
test('the row of a conversation that runs outside is left alone', () => {
  const { context, db } = openTestManager()
  db.saveSessionMetadata({ ...row, label: 'Theirs', platformSessionId: 'c' })
  expect(saveSessionRecord(context, { ...row, label: 'Ours' })).toBe(false)
  expect(db.getSessionMetadata('s')?.label).toBe('Theirs')
  expect(saveSessionRecord(context, { ...row, id: 'new', label: 'Ours' })).toBe(true)
})
