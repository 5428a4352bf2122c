/*
 * Runs a real test manager with a scripted agent through what happens when an account reaches its
 * usage limit: waiting, asking, moving to another account, and going on after a restart.
 * `openSession` starts a session under "home" and returns `hold`, which sets the accounts that
 * have nothing left. A typical test sends a prompt, calls `hold` while the turn still works, and
 * polls the session record until the outcome shows. The order matters: an account that is limited
 * before the prompt is sent makes the prompt wait in the queue, so no turn is cut off.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import { sessionDisplayState } from '#common/session/activity.ts'
import { isOver, isResting, type SessionState } from '#common/session/state.ts'
import { settings } from '#contract/settings/values.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import {
  openTestManager,
  scripted,
  transcript,
  type TestManager,
  type TestManagerSetup,
} from '../testing/test-manager.ts'
import { limitAccounts } from './testing/test-limits.ts'

/**
 * The clock time in this message has no part in what the tests expect. Their outcomes carry
 * `releaseAt`, which is set through `limitAccounts`.
 */
const usedUp = {
  do: 'fail',
  message: "You've hit your limit · resets 4:34pm (UTC)",
  data: { errorKind: 'rate_limit' },
} as const
/** Work that lasts long enough for the account to run out meanwhile. */
const work = { do: 'wait', ms: 150 } as const
/**
 * Far enough ahead that no reset arrives by itself in the middle of a test.
 */
const releaseAt = Date.parse('2030-01-01')

/** A session of an agent with the accounts "home" and "work", of which `limited` have nothing left. */
async function openSession({
  limited = [] as string[],
  others = ['home', 'work'],
  start = {},
  road = 'child' as TestManagerSetup['road'],
} = {}) {
  // These objects are shared by the account list, `readLogin`, the limits and the tests, so a
  // changed `isReady` is seen by all of them at once.
  const accounts = others.map((id) => ({ id, label: `At ${id}`, isReady: true }))
  const tellSender = vi.fn<(to: string, about: string, text: string) => Promise<void>>(async () => {})
  const moves: object[] = []
  const states: SessionState[] = []
  const opened = openTestManager({
    road,
    adapter: { supportsMultiAccount: true },
    accounts: others,
    options: {
      accounts: {
        list: () => accounts,
        // Stands for a completed sign-in: reading the login makes the account ready, which matters
        // only to a test that set `isReady` to false before.
        readLogin: async (_adapterId, id) => void (accounts.find((account) => account.id === id)!.isReady = true),
        noteMove: (move) => moves.push(move),
      },
      inbox: {
        ...noInbox,
        tellSender,
        // `id` is declared further down, so this may be called only after the first session has
        // started. An earlier call would throw.
        starterToTell: (): string => id,
        stateChanged: (_id, { state }) => void states.push(state),
      },
    },
  })
  const { context, manager, folder } = opened
  // Set up before the session starts, so that the accounts in `limited` count from its first
  // moment. Each later call of `hold` names the whole new set, and an empty list lifts the limits.
  const hold = limitAccounts(context, accounts, limited, releaseAt)
  const { sessionId: id } = await manager.startSession({
    adapterId: scripted,
    worktreePath: folder,
    accountId: 'home',
    ...start,
  })
  // `record` is a function because a test needs the present record at each check, not the one from
  // the start.
  return { ...opened, id, hold, moves, states, accounts, tellSender, record: () => manager.findSessionRecord(id)! }
}

test.each([
  { policy: 'wait', does: 'waits for the reset', outcome: { kind: 'waiting', releaseAt }, unseen: undefined },
  { policy: 'ask', does: 'asks the user', outcome: { kind: 'ask', releaseAt }, unseen: true },
  {
    policy: 'automatic',
    does: 'goes on elsewhere',
    outcome: { kind: 'moved', toAccountId: 'work' },
    unseen: undefined,
  },
])('with the setting "$policy", work that a limit cut off $does', async ({ policy, outcome, unseen }) => {
  // Only this test's last case moves the session. The other two must leave it with an outcome that
  // names the reset, and only "ask" marks it as unseen, because there a person has to act.
  const opened = await openSession({ road: 'Orbiter' })
  const { manager, db, id, record, hold, agent } = opened
  // Settings are stored as JSON, so the plain word needs its quotes. Other tests write them out,
  // as in '"automatic"'.
  db.setSetting(settings['agents.limit-fallback'].key, JSON.stringify(policy))
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'Half.' }, work, usedUp) })
  // Comes after the prompt was accepted and within the 150 ms of `work`, so the turn runs into the
  // limit instead of being held back.
  hold(['home'])
  // "deciding" is a passing outcome, so the wait goes on until another one has taken its place.
  await waitUntil(() => record().limitOutcome && record().limitOutcome?.kind !== 'deciding', { what: 'an outcome' })
  expect(record()).toMatchObject({ limitOutcome: outcome })
  expect(record().unseen).toBe(unseen)
  if (policy !== 'automatic') return
  // The first prompt is the one that was cut off, the second carries the work on under the other
  // account.
  await waitUntil(() => agent.received('session/prompt').length === 2, { what: 'the work to go on' })
  expect(record()).toMatchObject({
    accountId: 'work',
    lastAccountMove: { fromAccountId: 'home', trigger: 'automatic' },
  })
  expect(db.getSessionUpdates(id).map(({ update }) => 'message' in update && update.message)).toContain(
    'Switched from At home to At work after a usage limit.',
  )
  expect(opened.moves).toMatchObject([{ sessionId: id, fromAccountId: 'home', toAccountId: 'work' }])
  await opened.settled(id, 'unread')
  // Neither the cut-off turn nor the end of the old agent may look like a rest or an end to those
  // who follow the session. They hear of one rest, after the work is done.
  expect(opened.states.filter((state) => isResting(state) || isOver(state))).toEqual(['unread'])
})

test('a session that is stopped while it waits for a reset leaves it to the person how to go on', async () => {
  const { manager, db, id, record, hold } = await openSession()
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'Half.' }, work, usedUp) })
  hold(['home'])
  await waitUntil(() => record().limitOutcome?.kind === 'waiting', { what: 'the wait' })
  await manager.stopSession(id)
  // After the stop nothing is left in the queue that the reset could send. The move below can
  // still take up the work that was cut off.
  expect(db.getSessionPendingPrompts(id)).toEqual([])
  const moved = await manager.continueSessionAs(id, 'work', { resumeWork: true })
  expect(moved).toMatchObject({ resumedWork: true })
})

test.each([
  { when: 'no other account is there', others: ['home'], outcome: { kind: 'waiting', noOtherAccount: true } },
  { when: 'all accounts are used up', others: ['home', 'work'], outcome: { kind: 'no-room' } },
])('a session stays, and is not called failed, when $when', async ({ others, outcome }) => {
  const { manager, db, id, record, hold } = await openSession({ others })
  db.setSetting(settings['agents.limit-fallback'].key, '"automatic"')
  await manager.sendPrompt(id, { text: promptOf(work, usedUp) })
  // Limits every account of the case: "home" alone in the first, both in the second. So no case
  // has an account with room, and they differ only in whether another one exists.
  hold(others)
  await waitUntil(() => record().limitOutcome?.kind === outcome.kind, { what: outcome.kind })
  expect(record()).toMatchObject({ accountId: 'home', limitOutcome: { ...outcome, releaseAt } })
  // The turn did fail, but a session that only lacks quota is shown as idle, not as failed.
  expect(sessionDisplayState(record())).toBe('idle')
})

test.each([
  { does: 'goes on elsewhere once that has ended', waits: false, outcome: 'moved', accountId: 'work' },
  { does: 'stays when told to wait for the reset', waits: true, outcome: 'waiting', accountId: 'home' },
])('a session with work in the background $does', async ({ waits, outcome, accountId }) => {
  const { manager, context, db, id, record, hold } = await openSession()
  db.setSetting(settings['agents.limit-fallback'].key, '"automatic"')
  const session = context.live.acp.get(id)!
  // Background work can't be ended by a move without loss, so the outcome stays "deferred" for as
  // long as this returns true.
  const hasBackgroundWork = vi.spyOn(session, 'hasBackgroundWork').mockReturnValue(true)
  await manager.sendPrompt(id, { text: promptOf(work, usedUp) })
  hold(['home'])
  await waitUntil(() => record().limitOutcome?.kind === 'deferred', { what: 'the move to wait' })
  // Said while the move is still deferred. It replaces the automatic move, so the end of the
  // background work must no longer lead to "work".
  if (waits) await manager.continueSessionAfterReset(id)
  hasBackgroundWork.mockReturnValue(false)
  // Changing what the mock returns tells nobody. The announcement makes the manager look at the
  // deferred move again.
  session.announceState()
  await waitUntil(() => record().limitOutcome?.kind === outcome, { what: outcome })
  expect(record()).toMatchObject({ accountId })
})

test('a move that waits for work in the background is made by the next back end', async () => {
  const { context, db, id, manager, record, hold, accounts, restart } = await openSession({ road: 'Orbiter' })
  db.setSetting(settings['agents.limit-fallback'].key, '"automatic"')
  // Stays true until the restart. The mock sits on the session object of the first back end, so
  // the next one gets an object that answers for itself.
  vi.spyOn(context.live.acp.get(id)!, 'hasBackgroundWork').mockReturnValue(true)
  await manager.sendPrompt(id, { text: promptOf(work, usedUp) })
  hold(['home'])
  await waitUntil(() => record().limitOutcome?.kind === 'deferred', { what: 'the move to wait' })
  const next = await restart()
  // The new back end has its own context, which knows nothing of the limits set through the old
  // `hold`.
  limitAccounts(next.context, accounts, ['home'], releaseAt)
  await next.manager.recoverOrbiterSessions()
  // Follows the recovery of the sessions, since the move concerns a session that the new manager
  // must have taken over first.
  next.manager.resumeDeferredMoves()
  const moved = () => next.manager.findSessionRecord(id)?.limitOutcome?.kind === 'moved'
  await waitUntil(moved, { what: 'the move' })
  expect(next.manager.findSessionRecord(id)).toMatchObject({ accountId: 'work' })
  // The entry for the begun move has to go once it is made, or a later start would find it again.
  expect(next.db.listBegunWork('deferred-move')).toEqual([])
})

test('a session whose limit ends before its work in the background goes on where it is', async () => {
  const opened = await openSession()
  const { manager, context, db, id, record, hold, moves, settled } = opened
  db.setSetting(settings['agents.limit-fallback'].key, '"automatic"')
  const session = context.live.acp.get(id)!
  const hasBackgroundWork = vi.spyOn(session, 'hasBackgroundWork').mockReturnValue(true)
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'Half.' }, work, usedUp) })
  hold(['home'])
  await waitUntil(() => record().limitOutcome?.kind === 'deferred', { what: 'the move to wait' })
  // The limit is lifted first and the session told second. With the limit still in place, the
  // released session would meet it again.
  hold([])
  session.releaseQuotaHold({ onReset: true })
  await settled(id, 'unread')
  hasBackgroundWork.mockReturnValue(false)
  session.announceState()
  // Also ends when a move was made, so a wrong move fails at the check of the account below and
  // not by running out of time.
  await waitUntil(() => !record().limitOutcome || moves.length > 0, { what: 'an end' })
  expect(record()).toMatchObject({ accountId: 'home' })
})

test('a session that works for another one leaves the decision to that', async () => {
  const opened = await openSession()
  const { manager, id, folder, hold, tellSender, db, context } = opened
  vi.spyOn(context.live.acp.get(id)!, 'hasWorkspaceMcp').mockReturnValue(true)
  // The delegate runs under "work" while its starter is under "home". Holding only "work"
  // therefore cuts off the delegate and leaves the starter able to decide.
  const child = await manager.startSession({
    adapterId: scripted,
    worktreePath: folder,
    accountId: 'work',
    startedBySessionId: id,
    startedAs: 'delegate',
  })
  db.setSetting(settings['agents.limit-fallback'].key, '"ask"')
  await manager.sendPrompt(child.sessionId, { text: promptOf(work, usedUp) })
  hold(['work'])
  await waitUntil(() => tellSender.mock.calls.length > 0, { what: 'the starter to be told' })
  // The arguments are who is told, about which session, and the text.
  expect(tellSender.mock.calls[0]).toEqual([
    id,
    child.sessionId,
    expect.stringContaining('was cut off by a usage limit'),
  ])
  // The outcome is still "ask", but `decidedBy` names the starter as the one who is asked.
  expect(manager.findSessionRecord(child.sessionId)).toMatchObject({ limitOutcome: { kind: 'ask', decidedBy: id } })
})

/**
 * The plainest case, in which the turn had produced nothing. The cases below change one field each
 * and so show what that field decides.
 */
const cutoff: LimitCutoff = {
  at: 1,
  accountId: 'home',
  producedOutput: false,
  requeued: false,
  promptText: 'say again',
  continuation: false,
}

test.each([
  { name: 'the prompt again when nothing had come of it', cutoff, sent: ['say again'] },
  {
    name: 'the wish to go on when it was at work',
    cutoff: { ...cutoff, producedOutput: true },
    sent: ['Continue where'],
  },
  { name: 'nothing when the prompt waits in the queue', cutoff: { ...cutoff, requeued: true }, sent: [] },
])('after a move the agent gets $name', async ({ cutoff: stored, sent }) => {
  const { manager, db, id, agent, record } = await openSession()
  // Written straight to the database, so the test needs no turn that fails. What the move sends
  // depends on this entry alone.
  db.setSessionLimitCutoff(id, stored)
  const moved = await manager.continueSessionAs(id, 'work', { resumeWork: true })
  expect(moved).toEqual({ sessionId: id, releasedHeldPrompts: 0, resumedWork: sent.length > 0 })
  expect(record()).toMatchObject({ accountId: 'work', lastAccountMove: { toAccountId: 'work', trigger: 'user' } })
  // The second move finds the cut-off already used. If it were still there, the list of prompts
  // below would hold the same work twice.
  await manager.continueSessionAs(id, 'home', { resumeWork: true, stopLiveWork: true })
  const prompts = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
  // Compares the whole list, so an empty `sent` proves that the agent got no prompt at all.
  expect(prompts).toEqual(sent.map((text) => expect.stringContaining(text) as string))
})

test('after a move the agent goes on with its work before what was written since', async () => {
  const opened = await openSession()
  const { manager, db, folder, id, settled } = opened
  db.setSetting(settings['agents.limit-fallback'].key, '"ask"')
  // A file ends the wait here instead of a fixed time, so the next prompt is sure to arrive while
  // the turn still runs.
  const path = join(folder, 'used-up')
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'Half.' }, { do: 'wait-for-file', path }, usedUp) })
  await settled(id, 'running')
  opened.hold(['home'])
  // Written during the turn and after the account ran out, so it has to wait in the queue behind
  // the work that is about to be cut off.
  await manager.sendPrompt(id, { text: 'say next' })
  writeFileSync(path, '')
  await settled(id, 'errored')
  await manager.continueSessionAs(id, 'work', { resumeWork: true })
  await settled(id, 'unread')
  // The last five rows show the order: the wish to go on and its end come first, then the waiting
  // prompt with its answer.
  expect(transcript(opened, id).slice(-5)).toEqual([
    expect.stringContaining('Continue where you stopped.'),
    'ended: end_turn',
    'user: say next',
    'agent: next',
    'ended: end_turn',
  ])
})

/**
 * A step that returns this hangs for good, which freezes a move at that point as if the back end
 * had ended there.
 */
const never = () => new Promise<never>(() => {})

test.each([
  {
    when: 'before its agent starts again',
    road: 'child' as const,
    hang: ({ launching }: TestManager['context']) => vi.spyOn(launching.gate, 'admit'),
  },
  {
    when: 'before its agent hears that it may go on',
    road: 'Orbiter' as const,
    hang: ({ prompts }: TestManager['context']) => vi.spyOn(prompts, 'handFirstPrompt'),
  },
])('a move that ends with the back end $when goes on with the next one', async ({ road, hang }) => {
  const { manager, context, db, id, accounts, agent, restart } = await openSession({ road })
  db.setSessionLimitCutoff(id, cutoff)
  const reached = hang(context).mockImplementation(never)
  // Not awaited, because the move can't finish. The empty `catch` keeps a rejection during the
  // restart from failing the test run.
  manager.continueSessionAs(id, 'work', { resumeWork: true }).catch(() => {})
  await waitUntil(() => reached.mock.calls.length > 0, { what: 'the move' })

  const next = await restart()
  limitAccounts(next.context, accounts, [], releaseAt)
  await next.manager.recoverOrbiterSessions()
  await next.manager.resumeAccountMoves()
  await next.settled(id, 'unread')
  expect(next.manager.findSessionRecord(id)).toMatchObject({ accountId: 'work' })
  // One prompt in all: the interrupted move had not sent it yet, and the resumed one neither loses
  // nor repeats it.
  expect(agent.received('session/prompt')).toHaveLength(1)
  expect(next.db.listBegunWork('account-move')).toEqual([])
})

test('an account takes a conversation as soon as somebody has signed in to it', async () => {
  const { manager, id, accounts, record } = await openSession()
  // The second account is "work". The move succeeds only because `readLogin` makes this same
  // object ready again.
  accounts[1]!.isReady = false
  await manager.continueSessionAs(id, 'work')
  expect(record()).toMatchObject({ accountId: 'work' })
})

test('an agent that waits to start under its account makes room for that of another, which gets its prompts', async () => {
  const { manager, context, id, agent, record, settled } = await openSession()
  // Stopped first, so that the next prompt has to start an agent and passes through the gate that
  // is mocked below.
  await manager.stopSession(id)
  vi.spyOn(context.launching.gate, 'admit').mockImplementation(async (adapter, accountId, { signal, onWait }) => {
    if (accountId !== 'home') return adapter
    onWait([{ fact: 'secrets', reason: 'Locked.' }])
    // The start under "home" ends only by its abort signal. Without this rejection it would hang
    // even after the move had called it off.
    return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)))
  })
  for (const text of ['say one', 'say two']) await manager.sendPrompt(id, { text })
  expect(record()).toMatchObject({ state: 'spawning', launchObstacles: [{ reason: 'Locked.' }] })
  await manager.continueSessionAs(id, 'work')
  await settled(id, 'unread')
  expect(record().accountId).toBe('work')
  // Joined into one text, so the check holds whether the two prompts arrive together or one by
  // one. Only their order counts.
  expect(
    agent
      .received('session/prompt')
      .map(({ params }) => JSON.stringify(params.prompt))
      .join(),
  ).toMatch(/one.*two/)
})

test('a move keeps to its rules', async () => {
  const { manager, id, agent, record, settled } = await openSession()
  await expect(manager.continueSessionAs(id, 'unknown')).rejects.toThrow("This account can't take this conversation.")
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'At work.' }, { do: 'hang' }) })
  await settled(id, 'running')
  // Work that is under way protects the session from a move unless the caller passes
  // `stopLiveWork`, and the refusal leaves the account as it was.
  await expect(manager.continueSessionAs(id, 'work')).rejects.toMatchObject({ code: 'session_busy' })
  expect(record().accountId).toBe('home')
  const moving = manager.continueSessionAs(id, 'work', { stopLiveWork: true, resumeWork: true })
  // Called without waiting for the move, so both are under way together. The stop has to win: no
  // work is resumed and no second agent starts.
  const stopping = manager.stopSession(id)
  expect(await moving).toMatchObject({ resumedWork: false })
  await stopping
  expect(record().state).toBe('terminated')
  expect(agent.log().filter(({ kind }) => kind === 'start')).toHaveLength(1)
})

test('whoever waits for a session hears that its agent ended only when no other one follows', async () => {
  const { manager, context, id, states, settled } = await openSession()
  await manager.sendPrompt(id, { text: 'say done' })
  await settled(id, 'unread')
  await manager.continueSessionAs(id, 'work')
  await manager.restartSession(id)
  // The move and the restart each ended an agent, but another followed, so no end was reported.
  expect(states.filter((state) => isOver(state))).toEqual([])

  const session = context.live.acp.get(id)!
  // Taken before the spy replaces the method, so that the mock can still end the agent for real.
  const terminate = session.terminate.bind(session)
  let stopping: Promise<void> | undefined
  vi.spyOn(session, 'terminate').mockImplementationOnce((options) => {
    // Places the stop exactly where the move ends its old agent, the moment at which the end could
    // be reported twice or not at all.
    stopping = manager.stopSession(id)
    return terminate(options)
  })
  await manager.continueSessionAs(id, 'home')
  await stopping
  await waitUntil(() => states.some((state) => isOver(state)), { what: 'the report' })
  expect(states.filter((state) => isOver(state))).toEqual(['terminated'])
})

test('prompts that wait for a limit are sent once the session has another account', async () => {
  const opened = await openSession()
  const { manager, id, hold, record, settled, db } = opened
  // Here the limit comes before the prompt, so no turn starts and the prompt is held in the queue
  // with its release time.
  hold(['home'])
  await manager.sendPrompt(id, { text: 'say hello' })
  expect(record()).toMatchObject({ limitHeld: true })
  expect(db.getSessionPendingPrompts(id)).toMatchObject([{ quotaHold: { releaseAt } }])
  expect(await manager.continueSessionAs(id, 'work')).toMatchObject({ releasedHeldPrompts: 1 })
  await settled(id, 'unread')
  expect(transcript(opened, id)).toContain('agent: hello')
})

test('prompts wait for the reset again when the other account could not take the session', async () => {
  const { manager, id, hold, record, settled, db, folder, context } = await openSession()
  hold(['home'])
  await manager.sendPrompt(id, { text: 'say hello' })
  const broken = { command: `${folder}/none`, args: [], env: {} } as never
  // Fails one launch only. The reconnect further down gets the real command again.
  vi.spyOn(context.chat.launchCommands, 'buildLaunchCommand').mockReturnValueOnce(broken)
  await expect(manager.continueSessionAs(id, 'work')).rejects.toThrow('ENOENT')
  // The failed move must put the hold back with its old release time, and the session back under
  // "home", or the prompt would wait for nothing.
  expect(db.getQuotaHeldSessions()).toEqual([{ sessionId: id, releaseAt }])
  expect(manager.createQuotaHoldPort().sessionScope(id)).toMatchObject({ accountId: 'home' })
  // The limit is gone before its time, and nobody told a session that didn't run.
  hold([])
  await manager.reconnectSession(id)
  await settled(id, 'unread')
  expect(record()).toMatchObject({ accountId: 'home' })
})

test('a resting session goes on at the reset when that is wanted, and can be kept from it', async () => {
  const first = await openSession()
  const { id } = first
  expect(await first.manager.continueSessionAfterReset(id)).toEqual({ queued: false })
  await first.manager.sendPrompt(id, { text: 'say one' })
  await first.settled(id, 'unread')
  // After the restart the session rests without having been cut off, so going on at the reset is
  // purely the user's wish.
  const second = await first.restart()
  limitAccounts(second.context, [{ id: 'home' }], ['home'], releaseAt)
  expect(await second.manager.continueSessionAfterReset(id)).toEqual({ queued: true })
  expect(second.db.getSessionPendingPrompts(id)).toMatchObject([{ limitContinue: true, quotaHold: { releaseAt } }])

  // A further restart shows that the wish is kept in the database: the new manager reports the
  // wait and can cancel it.
  const { manager, db, context } = await second.restart()
  limitAccounts(context, [{ id: 'home' }], ['home'], releaseAt)
  expect(manager.findSessionRecord(id)).toMatchObject({ limitWaiting: { releaseAt } })
  expect(await manager.cancelContinueAfterReset(id)).toEqual({ cancelled: true })
  expect(db.getSessionPendingPrompts(id)).toEqual([])
  // The second call finds nothing left to cancel and says so instead of failing.
  expect(await manager.cancelContinueAfterReset(id)).toEqual({ cancelled: false })
})
