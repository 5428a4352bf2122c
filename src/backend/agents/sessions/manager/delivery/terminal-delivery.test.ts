/*
 * Tests how prompts reach agents that run in a terminal: refusal behind a staged prompt, holding
 * while the input line is occupied, first turns, staged submissions, sends during a launch, and
 * continuations after failures. Most tests use `openTerminal`, which builds a test manager around
 * stubbed terminals and puts a session directly among the live ones. What was sent is then read
 * from the `send` mock.
 */
import { expect, test, vi } from 'vitest'
import { noTerminalAgents } from '../testing/quiet-ports.ts'
import type { HeldTerminalSend, TerminalAgents, TerminalAgentSession } from '../ports/terminal-agents.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { openTestManager, scripted } from '../testing/test-manager.ts'
import { assertNoStagedPromptAhead } from './terminal-delivery.ts'

/** A session in a terminal, of which the test says what it answers. */
function openTerminal(answers: Partial<TerminalAgents> = {}, facts: Partial<TerminalAgentSession> = {}) {
  // `send` and `tellSender` succeed by default; a test makes `send` reject later to play a failed
  // delivery.
  const send = vi.fn<TerminalAgents['send']>(async () => {})
  const tellSender = vi.fn<(to: string, about: string, text: string) => Promise<void>>(async () => {})
  const terminals = { ...noTerminalAgents, send, ...answers }
  const opened = openTestManager({ options: { terminals, inbox: { ...noInbox, tellSender } } })
  const { context, db } = opened
  const at = '2026-01-01T00:00:00.000Z'
  db.saveSessionMetadata({ id: 't', adapterId: scripted, createdAt: at, lastActiveAt: at, label: 'Doors' })
  const session = {
    id: 't',
    adapterId: scripted,
    adapterName: 'Scripted agent',
    accountId: null,
    state: 'idle',
    activityConfirmed: true,
    toRecord: () => ({ id: 't', adapterId: scripted, accountId: null, state: 'idle' }),
    ...facts,
  } as TerminalAgentSession
  // Registered by hand, without a launch, so `sendPrompt` finds a terminal for `t` and types into
  // it instead of starting an agent.
  context.live.terminal.set('t', session)
  return { ...opened, session, send, tellSender }
}

const waiting = expect.stringContaining('An earlier prompt for Scripted agent is still waiting') as string
const notReady = expect.stringContaining('Scripted agent has not finished starting') as string
// A `typed` prompt stops only unattended sends, while a `blocking` one stops a person too. The
// last row differs from the third only in `pasteOnly`, which changes the reason given, not the
// refusal.
test.each([
  { ahead: 'none', unattended: true, refusal: undefined },
  { ahead: 'typed', unattended: false, refusal: undefined },
  { ahead: 'typed', unattended: true, refusal: waiting },
  { ahead: 'blocking', unattended: false, refusal: waiting },
  { ahead: 'typed', unattended: true, pasteOnly: true, refusal: notReady },
])('behind a staged prompt ($ahead), unattended: $unattended', ({ ahead, unattended, pasteOnly, refusal }) => {
  const retained = pasteOnly ? { retainedPrompt: { pasteOnly } } : {}
  const { context, session } = openTerminal({ stagedPromptAhead: () => ahead }, retained)
  // Stays undefined when nothing is thrown, so one comparison covers both the allowed and the
  // refused rows.
  let told: string | undefined
  try {
    assertNoStagedPromptAhead(context, session, unattended)
  } catch (err) {
    told = (err as Error).message
  }
  expect(told).toEqual(refusal)
})

test('a message that nobody waits for gives way to the person, and its sender learns when it is given up', async () => {
  const held: { message: HeldTerminalSend; atHead: boolean }[] = []
  let isOccupied = true
  // The stub reads `isOccupied` at each call, so the test can occupy and clear the input line
  // between deliveries.
  const { manager, send, tellSender, context, db } = openTerminal({
    isInputOccupied: () => isOccupied,
    // Collects what is held instead of waiting for the line to clear; the test itself calls `send`
    // or `drop` on each entry.
    holdUnattendedSend: (_, message, { atHead }) => void held.push({ message, atHead }),
  })
  const [onHeld, onDropped] = [vi.fn<() => void>(), vi.fn<(id: string) => void>()]
  const message = 'Look at the hinges.'
  const deliver = (via: 'session_send' | 'session_start') =>
    manager.sendPrompt('t', {
      text: message,
      unattended: true,
      origin: { kind: 'session', sessionId: 'sender', via },
      onHeld,
      onDropped,
    })
  await deliver('session_send')
  // The line is still occupied, so this attempt is held again. As a replay it goes to the head of
  // the queue, and `onHeld` is not called a second time: one call, with `atHead` false and then
  // true.
  await held[0]!.message.send()
  expect([onHeld.mock.calls.length, held.map(({ atHead }) => atHead)]).toEqual([1, [false, true]])

  isOccupied = false
  // Now the line is free but typing fails, so the held prompt is dropped and its sender is told,
  // under the session's label `Doors`.
  send.mockRejectedValue(new Error('the terminal is gone'))
  await held[1]!.message.send()
  await vi.waitFor(() => expect(tellSender).toHaveBeenCalled())
  expect(tellSender.mock.calls).toEqual([['sender', 't', expect.stringContaining(`to Doors was not delivered`)]])
  expect(tellSender.mock.calls[0]![2]).toContain(`It began: "${message}"`)

  isOccupied = true
  await deliver('session_start')
  // A message that came by `session_start` calls `onDropped` as well, but its sender gets no
  // notice. That makes two drops and still one notice.
  held.at(-1)!.message.drop()
  await new Promise(setImmediate)
  expect([onDropped.mock.calls.length, tellSender.mock.calls.length]).toEqual([2, 1])

  // As after a restart that the program did not outlive.
  await deliver('session_send')
  context.live.terminal.delete('t')
  // Presents the work noted in this run as if it had been cut off, so the resume below finds the
  // held prompt without a real restart.
  vi.spyOn(db, 'listCutOffWork').mockImplementation((kind) => db.listBegunWork(kind))
  await manager.resumeCutOffPrompts()
  await vi.waitFor(() => expect(tellSender).toHaveBeenCalledTimes(2))
  // The note of a held prompt has to go once its sender is told, or a later resume would report it
  // again.
  expect(db.listBegunWork('prompt')).toEqual([])
})

// The stub gives the same hold before and after the attempt. With `none`, the send is tried and
// rejects, yet the start is still returned, with neither flag set.
test.each([
  { hold: 'delivered', fails: false, answer: { promptDelivered: true } },
  { hold: 'held', fails: false, answer: { promptRetained: true } },
  { hold: 'held', fails: true, answer: { promptRetained: true } },
  { hold: 'none', fails: true, answer: {} },
])('a first prompt that is $hold, after a failure: $fails', async ({ hold, fails, answer }) => {
  const { context, send } = openTerminal({ firstTurnHold: () => hold })
  if (fails) send.mockRejectedValue(new Error('not yet'))
  expect(await context.delivery.holdFirstTerminalTurn({ sessionId: 't' }, { text: 'Begin' })).toEqual({
    sessionId: 't',
    ...answer,
  })
})

// Without a claim, or with a released one, nothing is settled. Both kinds of claimed prompt are
// settled as successful, but only the one that isn't `pasteOnly` goes through `send`.
test.each([
  { claim: undefined, answer: false, settled: undefined },
  { claim: 'released' as const, answer: true, settled: undefined },
  { claim: { pasteOnly: true }, answer: true, settled: true },
  { claim: { pasteOnly: false }, answer: true, settled: true },
])('a staged prompt that is $claim is submitted: $answer', async ({ claim, answer, settled }) => {
  const settle = vi.fn<TerminalAgents['settleStagedSubmission']>()
  const { manager, session, send } = openTerminal({
    // A blocking prompt would refuse an ordinary send, so this also shows that a staged submission
    // passes its own barrier.
    stagedPromptAhead: () => 'blocking',
    claimStagedTerminalPrompt: () =>
      typeof claim === 'object'
        ? { session, payload: { prompt: 'as written' }, authoredPrompt: 'as sent', ...claim }
        : claim,
    pasteStagedInput: async () => true,
    settleStagedSubmission: settle,
  })
  expect(await manager.submitStagedTerminalPrompt('t', 'd')).toBe(answer)
  expect(settle.mock.calls.map(([, succeeded]) => succeeded)).toEqual(settled === undefined ? [] : [settled])
  // The program gets the authored prompt as text, while the payload's prompt travels along as
  // `authoredText`.
  const sent = typeof claim === 'object' && !claim.pasteOnly ? [['as sent', { authoredText: 'as written' }]] : []
  expect(send.mock.calls.map(([, text, { staged }]) => [text, staged])).toEqual(sent)
})

test('a prompt for a program that is still being started is typed into that one, and starts no other', async () => {
  // The launch stays pending until the test resolves it, which keeps the start under way while the
  // prompt is sent.
  const started = Promise.withResolvers<TerminalAgentSession>()
  const launch = vi.fn<TerminalAgents['launch']>(() => started.promise)
  const send = vi.fn<TerminalAgents['send']>(async () => {})
  const { manager, folder } = openTestManager({
    adapter: { terminalCommand: 'a', defaultStrategy: 'terminal' },
    options: { terminals: { ...noTerminalAgents, launch, send } },
  })
  const sessionId = crypto.randomUUID()
  const starting = manager.startSession({ adapterId: scripted, worktreePath: folder, sessionId })
  await vi.waitFor(() => expect(launch).toHaveBeenCalled())
  const sending = manager.sendPrompt(sessionId, { text: 'And the hinges.' })
  // Gives the send a turn of the event loop to reach its wait. If it didn't wait for the start, it
  // could launch a second program here.
  await new Promise(setImmediate)
  const facts = { id: sessionId, adapterId: scripted, state: 'idle' }
  started.resolve({ ...facts, toRecord: () => facts } as TerminalAgentSession)
  await Promise.all([starting, sending])
  expect([launch.mock.calls.length, send.mock.calls.map(([, text]) => text)]).toEqual([1, ['And the hinges.']])
})

test('an agent in a terminal goes on after a failure that passes, and after a usage limit that resets', async () => {
  const { manager, context, session, send, db, folder } = openTerminal({}, { turnFailure: { message: 'Busy' } })
  // One retry after 10 ms keeps the test short.
  context.times.turnRetryWaitsMs = [10]
  const reports = context.limits.createTerminalTurnReports()
  reports.onTurnFailed(session, true)
  await vi.waitFor(() => expect(send).toHaveBeenCalled())
  expect(send.mock.calls[0]![2].origin).toEqual({ kind: 'orvane', reason: 'turn_retry' })

  // Stands in for a usage limit with a known release, so the cut-off turn is stored as waiting
  // until 5.
  const hold = vi.spyOn(context.launching.quotaHolds, 'holdFor').mockReturnValue({ releaseAt: 5 })
  const turn = { producedOutput: true, promptText: 'Mend it', continuation: false }
  reports.onLimitTurn(session, turn)
  expect(db.getSessionMetadata('t')).toMatchObject({
    limitCutoff: { ...turn, continueAtReset: { releaseAt: 5 } },
    limitOutcome: { kind: 'waiting', releaseAt: 5 },
  })
  hold.mockRestore()
  expect(await manager.deliverContinuationsAfterReset(scripted, 'own/scripted')).toBe('ok')
  expect(send.mock.calls.at(-1)![2]).toMatchObject({ origin: { reason: 'limit_continue' }, resetWait: true })
  // The stored cutoff goes with the delivery, so the same turn is not continued twice.
  expect(db.getSessionMetadata('t')).not.toHaveProperty('limitCutoff')

  db.addFsResource({ kind: 'folder', path: folder, name: 'Doors' })
  const limitCutoff = { at: 1, accountId: null, requeued: false, ...turn, continueAtReset: { releaseAt: 5 } }
  db.updateSessionMetadata('t', { worktreePath: folder, limitCutoff })
  expect(await manager.deliverContinuationsAfterReset(scripted, 'own/scripted')).toBe('ok')
  // The count stays at two, the retry and the first continuation: this second wait, stored with a
  // worktree path, is cleared without another prompt.
  expect([send.mock.calls.length, db.getSessionResetWaits()]).toEqual([2, []])
})
