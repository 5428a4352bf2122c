/*
 * Drives a real manager with a scripted agent through a turn that a usage limit cuts off, and
 * checks what the fallback setting makes of it. The shared opener starts a starter and its
 * delegate, and returns closures over that one delegate. A test cuts the turn, waits for the
 * outcome on the session record, then ends the limit by hand and counts the continuations that
 * reached the agent. The order matters, since a reset before the outcome is settled would race
 * with the decision.
 */
import { expect, test, vi } from 'vitest'
import { settings } from '#contract/settings/values.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { SessionInbox } from '../ports/session-inbox.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { openTestManager, scripted } from '../testing/test-manager.ts'
import { limitAccounts } from './testing/test-limits.ts'

/**
 * The text comes before the failure on purpose: its chunk uses up the accounts in openLimited, and
 * a turn with output is followed by the continuation text instead of its own prompt.
 */
const cutOff = [
  { do: 'say', text: 'Half.' },
  { do: 'fail', message: 'You have hit your usage limit', data: { errorKind: 'rate_limit' } },
] as const
/**
 * Matched as a part of the prompt text, and also used as a script key to choose how the agent
 * answers the continuation.
 */
const continuation = 'The usage limit has reset'

/** A delegate under the account "home", which runs out with the first words of each turn; so does "work". */
async function openLimited(policy: string, { prompts = {}, toldStarter = true } = {}) {
  const accounts = ['home', 'work'].map((id) => ({ id, label: id, isReady: true }))
  const tellSender = vi.fn<(to: string, about: string, text: string) => Promise<void>>(async () => {})
  const stateChanged = vi.fn<SessionInbox['stateChanged']>()
  // `starter` is declared further down. The closure reads it when called, so nothing may ask for
  // the starter to tell before that session has started.
  const inbox = { ...noInbox, stateChanged, tellSender, starterToTell: () => (toldStarter ? starter : undefined) }
  const opened = openTestManager({
    script: { prompts },
    adapter: { supportsMultiAccount: true },
    accounts: ['home', 'work', 'spare'],
    options: { accounts: { list: () => accounts, async readLogin() {}, noteMove() {} }, inbox },
  })
  const { agent, context, db, folder, manager } = opened
  // "spare" is known here but missing from the list that the manager gets, and it is never used
  // up, so the starter has no hold of its own and can still decide for its delegate.
  const hold = limitAccounts(context, [...accounts, { id: 'spare' }], [], Date.parse('2030-01-01'))
  // The accounts run out while the turn still speaks, so they are used up by the time the failure
  // is decided on. A continuation that says something after the reset uses them up again.
  context.events.on('session-update', ({ update }) => {
    if (update.type === 'session_update' && update.update.sessionUpdate === 'agent_message_chunk')
      hold(['home', 'work'])
  })
  // The policy is a plain string, so that a test can store a value that no mode matches.
  db.setSetting(settings['agents.limit-fallback'].key, JSON.stringify(policy))
  const place = { adapterId: scripted, worktreePath: folder }
  const starter: string = (await manager.startSession({ ...place, accountId: 'spare' })).sessionId
  vi.spyOn(context.live.acp.get(starter)!, 'hasWorkspaceMcp').mockReturnValue(true)
  // The role must be one that lets the starter decide; otherwise the outcome would carry no
  // `decidedBy`.
  const child = { accountId: 'home', startedBySessionId: starter, startedAs: 'delegate' } as const
  const { sessionId: id } = await manager.startSession({ ...place, ...child })
  const outcome = () => manager.findSessionRecord(id)?.limitOutcome
  const decided = (kind: string) => waitUntil(() => outcome()?.kind === kind, { what: kind })
  // The accounts are freed first, so that the hold is released when none of them is used up any
  // more.
  const reset = () => {
    hold([])
    manager.createQuotaHoldPort().getSession(id)!.releaseQuotaHold('reset')
  }
  /**
   * Counts the continuations that were queued. Prompts go out in order, so a last one shows what was queued before it.
   */
  const countContinuations = async () => {
    const chat = context.live.acp.get(id)!
    await chat.sendPrompt('say Last.', { afterTurn: true }).delivery
    const received = () => agent.received('session/prompt').map(({ params }) => JSON.stringify(params))
    // Waiting for the last prompt to arrive makes a count of 0 meaningful: a continuation queued
    // earlier would have been received by then.
    await waitUntil(() => received().at(-1)?.includes('say Last.'), { what: 'the last prompt' })
    return received().filter((text) => text.includes(continuation)).length
  }
  return {
    ...opened,
    id,
    tellSender,
    stateChanged,
    outcome,
    decided,
    reset,
    countContinuations,
    cut: () => manager.sendPrompt(id, { text: promptOf(...cutOff) }),
  }
}

// The last row stores a value that is no known mode, which limitFallbackOf reads as "ask": nothing
// is queued, and 0 continuations arrive.
test.each([
  { policy: 'wait', kind: 'waiting', personWaits: false, received: 1 },
  { policy: 'ask', kind: 'ask', personWaits: false, received: 0 },
  { policy: 'ask', kind: 'ask', personWaits: true, received: 1 },
  { policy: 'of a later version', kind: 'ask', personWaits: false, received: 0 },
])('"$policy", person waits $personWaits: the agent gets $received continuations at the reset', async (row) => {
  const { manager, id, cut, decided, reset, countContinuations } = await openLimited(row.policy)
  await cut()
  await decided(row.kind)
  // Without a waiting person this is plain `false` and the manager is not called, so one
  // comparison serves both cases.
  const waited = row.personWaits && (await manager.continueSessionAfterReset(id)).queued
  expect(waited).toBe(row.personWaits)
  const isWaiting = () => manager.findSessionRecord(id)?.limitWaiting !== undefined
  expect(isWaiting()).toBe(row.received > 0)
  reset()
  expect(await countContinuations()).toBe(row.received)
})

// The second cut-off has `continuation` set, so it settles as "ask" although the policy is still
// "wait". The second reset then adds nothing, and the count stays at 1.
test('a continuation that meets the next limit is not continued again', async () => {
  const { cut, decided, reset, countContinuations } = await openLimited('wait', { prompts: { [continuation]: cutOff } })
  await cut()
  await decided('waiting')
  reset()
  await decided('ask')
  reset()
  expect(await countContinuations()).toBe(1)
})

test('a turn that fails after the reset is told as any other, and no longer as one of the limit', async () => {
  const prompts = { [continuation]: [{ do: 'fail', message: 'Broken' }] } as const
  const { manager, id, cut, decided, reset, outcome, stateChanged } = await openLimited('wait', { prompts })
  await cut()
  await decided('waiting')
  reset()
  const news = { state: 'errored', landedQuietly: false }
  // The failure passes holdsStateChange because the session has gone on since the decision. It
  // reaches the inbox as news, and the old outcome is gone.
  await vi.waitFor(() => expect(stateChanged.mock.lastCall).toMatchObject([id, news]))
  expect([outcome(), manager.findSessionRecord(id)?.unseen]).toEqual([undefined, true])
})

test.each([
  { isOwed: true, kind: 'no-room', outlook: 'It continues by itself' },
  { isOwed: false, kind: 'ask', outlook: 'Nothing continues it by itself' },
])('without room on any account the starter hears "$outlook"', async ({ isOwed, kind, outlook }) => {
  const { context, id, cut, decided, tellSender } = await openLimited('automatic')
  // The chat then queues no continuation of its own, so isOwedAtReset finds nothing owed, and the
  // report to the starter says so.
  if (!isOwed) vi.spyOn(context.live.acp.get(id)!.callbacks, 'continuesAfterLimit').mockReturnValue(false)
  await cut()
  await decided(kind)
  // The two rows reach the starter by different roads: "ask" through `decidedBy` when the decision
  // settles, "no-room" through the state change that was held back until then.
  await vi.waitFor(() => expect(tellSender.mock.calls[0]?.[2]).toContain(outlook))
})

test('a starter that the inbox would not tell decides nothing', async () => {
  const { cut, decided, outcome } = await openLimited('ask', { toldStarter: false })
  await cut()
  await decided('ask')
  // The key is left out of the outcome altogether when no starter decides, hence a check for the
  // property and not for its value.
  expect(outcome()).not.toHaveProperty('decidedBy')
})

test('a move that was meant for another account than the session has by now moves nothing', async () => {
  const { manager, id } = await openLimited('ask')
  await manager.continueSessionAs(id, 'work', { fromAccountId: 'spare' })
  expect(manager.findSessionRecord(id)?.accountId).toBe('home')
  // The same move with the right source account goes through, which shows that the first call was
  // refused for its `fromAccountId` alone.
  await manager.continueSessionAs(id, 'work', { fromAccountId: 'home' })
  expect(manager.findSessionRecord(id)?.accountId).toBe('work')
})
