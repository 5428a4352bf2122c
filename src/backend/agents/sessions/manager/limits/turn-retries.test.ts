/*
 * Runs failed turns through a whole test manager with a scripted agent and checks how they are
 * retried. Each test sets the waits between retries: short ones let the series run out by itself,
 * while a minute keeps a retry pending so that the test can act first. Results are read in three
 * places: the session record, the notices stored in the database and the prompts that reached the
 * agent. The cases cover what is sent again, how tries are counted, what ends the retries and what
 * outlives a restart.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { settings } from '#contract/settings/values.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { AgentScript } from '#test/kit/agent/script.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openTestManager, scripted, transcript, type TestManager } from '../testing/test-manager.ts'
import { turnRetryPrompt } from './repeated-turn.ts'

/**
 * The tests expect this failure to be classed as 'overloaded', which is a kind that is tried
 * again.
 */
const overloaded = { do: 'fail', message: 'Overloaded', data: { status: 529 } } as const

/**
 * The number of waits is also the number of automatic tries, so [200, 200] gives maxAttempts 2.
 * The record comes as a function because each check needs a fresh lookup.
 */
async function openSession({
  waits,
  adapter,
  ...script
}: { waits: number[]; adapter?: Partial<AgentAdapter> } & AgentScript) {
  const opened = openTestManager({
    adapter,
    script,
    options: { times: { turnRetryWaitsMs: waits } },
  })
  const { sessionId: id } = await opened.manager.startSession({ adapterId: scripted, worktreePath: opened.folder })
  const record = () => opened.manager.findSessionRecord(id)!
  return { ...opened, id, record }
}

const noticesOf = ({ db }: TestManager, id: string) =>
  db.getSessionUpdates(id).flatMap(({ update }) => (update.type === 'status' && update.notice ? update.notice : []))
/**
 * Takes only the first text block of each prompt, in the order in which the agent received them.
 */
const promptsOf = (agent: { received(method: string): { params: Record<string, unknown> }[] }) =>
  agent.received('session/prompt').map(({ params }) => (params.prompt as { text: string }[])[0]!.text)

test('a turn that failed at work goes on after a while, and nobody is told of it', async () => {
  const opened = await openSession({
    waits: [200, 200],
    prompts: { [turnRetryPrompt]: [{ do: 'say', text: 'Done.' }] },
  })
  const { manager, context, agent, id, record, settled } = opened
  // The agent says something before it fails, so the retry must not repeat the request: walking
  // back through the log, repeatedTurn meets this output before any prompt and falls back to
  // turnRetryPrompt.
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'Half.' }, overloaded) })
  await settled(id, 'errored')
  expect(record()).toMatchObject({
    turnRetry: { phase: 'pending', attempt: 1, maxAttempts: 2, kind: 'overloaded' },
    lastError: { code: 'overloaded' },
  })
  // While a retry is pending, the failure is not marked as unseen.
  expect([record().unseen, context.unseen.has(id)]).toEqual([undefined, false])
  await settled(id, 'unread')
  expect(promptsOf(agent)[1]).toContain(turnRetryPrompt)
  expect(transcript(opened, id).slice(-2)).toEqual(['agent: Done.', 'ended: end_turn'])
  expect(noticesOf(opened, id)).toMatchObject([
    { kind: 'turn_retry_armed', attempt: 1, maxAttempts: 2, failure: 'overloaded' },
    { kind: 'turn_retry', attempt: 1, maxAttempts: 2 },
  ])
  expect(record()).not.toHaveProperty('turnRetry')
  expect(context.states.read(id)).not.toHaveProperty('turnRetries')
})

test('retries end after the last one, and go on when the user wants it', async () => {
  const opened = await openSession({ waits: [20, 20] })
  const { manager, agent, id, record } = opened
  const prompt = promptOf(overloaded)
  await manager.sendPrompt(id, { text: prompt })
  await waitUntil(() => record().turnRetryEnded, { what: 'the end' })
  // The agent had not begun, so it may not even know the prompt.
  expect(promptsOf(agent)).toEqual([prompt, prompt, prompt])
  expect(record()).toMatchObject({
    unseen: true,
    turnRetryEnded: { reason: 'exhausted', tries: 2, failure: 'overloaded' },
  })

  // Tries go on counting from the ended series: one by hand makes 3, and keepRetryingTurn adds a
  // fresh round of two to make 5. Only the first try of that round is marked manual.
  await manager.retryTurnNow(id)
  await waitUntil(() => record().turnRetryEnded?.tries === 3, { what: 'one more' })
  await manager.keepRetryingTurn(id)
  await waitUntil(() => record().turnRetryEnded?.tries === 5, { what: 'two more' })
  expect(noticesOf(opened, id).filter(({ kind }) => kind === 'turn_retry')).toMatchObject([
    { attempt: 1 },
    { attempt: 2 },
    { attempt: 3, manual: true },
    { attempt: 4, manual: true },
    { attempt: 5 },
  ])
  await manager.stopTurnRetry(id)
  expect(record()).not.toHaveProperty('turnRetryEnded')
})

test('a retry that was due while the machine slept does not count', async () => {
  const { manager, agent, db, id, record } = await openSession({ waits: [20] })
  let sleptMs = 0
  // The mock takes the time from a new Date, since a call to Date.now in here would call the mock
  // again.
  using _clock = vi.spyOn(Date, 'now').mockImplementation(() => new Date().getTime() + sleptMs)
  // Bound before the spy is set, so the replacement can still reach the real method.
  const store = db.setSessionTurnRetry.bind(db)
  // Only the first store moves the clock. The 20 ms wait then seems to end about 20 seconds late,
  // as after a sleep.
  using _store = vi.spyOn(db, 'setSessionTurnRetry').mockImplementationOnce((...args) => {
    // Right after the first wait has begun.
    sleptMs = 20_000
    return store(...args)
  })
  const prompt = promptOf(overloaded)
  await manager.sendPrompt(id, { text: prompt })
  await waitUntil(() => record().turnRetryEnded, { what: 'the end' })
  // With a single wait, one counted retry would give two prompts. The third shows that the late
  // retry used up no try.
  expect(promptsOf(agent)).toEqual([prompt, prompt, prompt])
})

// An empty readTurnPrompts plays an agent whose own history has none of the prompts. The expected
// retry is the same in all three cases.
test.each([
  { agent: 'keeps what it had not read', adapter: {}, dies: false },
  { agent: 'forgets what it had not read', adapter: { readTurnPrompts: async () => [] }, dies: false },
  { agent: 'has ended since', adapter: { readTurnPrompts: async () => [] }, dies: true },
])('all that came into a turn without an answer goes again once to an agent that $agent', async ({ adapter, dies }) => {
  // With steering, messages sent during a turn join it instead of waiting for the next.
  const initialize = { _meta: { steering: { supported: true } } }
  const opened = await openSession({ waits: [60_000], adapter, initialize })
  const { manager, context, agent, folder, id, settled, record } = opened
  const allSent = join(folder, 'all-sent')
  // The file holds the turn open until every message has been steered into it.
  const prompt = promptOf({ do: 'wait-for-file', path: allSent }, overloaded)
  const origin = { kind: 'session', sessionId: 'other', via: 'session_send' } as const
  await manager.sendPrompt(id, { text: prompt })
  await settled(id, 'running')
  const sent = [{ text: 'say more' }, { text: 'say most' }, { text: 'say else', origin }]
  for (const [index, each] of sent.entries()) {
    await manager.sendPrompt(id, each)
    // Waiting for each message in turn fixes their order in the log, on which the expected text
    // depends.
    await waitUntil(() => context.live.acp.get(id)!.inFlightPrompt?.steered.length === index + 1, { what: each.text })
  }
  writeFileSync(allSent, '')
  await settled(id, 'errored')
  if (dies) {
    process.kill(record().process!.pid)
    await waitUntil(() => record().lastError?.code === 'process_gone', { what: 'the end of the agent' })
  }
  // The automatic retry is a minute away, so what follows comes from this call.
  await manager.retryTurnNow(id)
  await waitUntil(() => promptsOf(agent).length === 3, { what: 'the retry' })
  // Prompts are joined by sender: the three texts of the user become one prompt, and the one from
  // the other session follows separately. With the first sending that makes three.
  expect(promptsOf(agent).slice(1)).toEqual([
    `${prompt}\n\nsay more\n\nsay most`,
    expect.stringMatching(/session:other.*say else/s),
  ])
})

test('a prompt that waited while the one before it failed is tried again together with that one', async () => {
  const opened = await openSession({ waits: [60_000] })
  const { manager, agent, folder, id, settled } = opened
  const bothSent = join(folder, 'both-sent')
  const first = promptOf({ do: 'wait-for-file', path: bothSent }, overloaded)
  await manager.sendPrompt(id, { text: first })
  await settled(id, 'running')
  // Sent while the first turn is still open and without steering, so it waits in the queue and
  // becomes a turn of its own.
  await manager.sendPrompt(id, { text: promptOf(overloaded) })
  writeFileSync(bothSent, '')
  await settled(id, 'errored')
  await manager.retryTurnNow(id)
  await waitUntil(() => promptsOf(agent).length === 3, { what: 'the retry' })
  // Walking back, repeatedTurn takes the second prompt, then reaches the error of the first turn.
  // As the second was queued before that error, it goes on and takes the first prompt too.
  expect(promptsOf(agent)).toEqual([first, promptOf(overloaded), `${first}\n\n${promptOf(overloaded)}`])
})

test.each([
  {
    name: 'a message of the user',
    // A new message leaves no ended state on the record, though the notice still gives 'message'
    // as the reason.
    act: (manager, id) => manager.sendPrompt(id, { text: 'say new' }),
    ended: undefined,
  },
  {
    name: 'the wish to stop them',
    act: (manager, id) => manager.stopTurnRetry(id),
    ended: { reason: 'stopped', tries: 0 },
  },
  {
    name: 'the end of the session',
    act: (manager, id) => manager.stopSession(id),
    ended: { reason: 'stopped', tries: 0 },
  },
] satisfies {
  name: string
  act(manager: TestManager['manager'], id: string): Promise<unknown>
  ended: object | undefined
}[])('retries end with $name', async ({ act, ended }) => {
  const opened = await openSession({ waits: [60_000] })
  const { manager, id, record, settled, agent } = opened
  // The wait of a minute never runs out here, hence the 0 tries in the expected endings.
  await manager.sendPrompt(id, { text: promptOf(overloaded) })
  await settled(id, 'errored')
  await act(manager, id)
  await waitUntil(() => !record().turnRetry, { what: 'the end' })
  const shown = record().turnRetryEnded
  expect(shown && { reason: shown.reason, tries: shown.tries }).toEqual(ended)
  expect(noticesOf(opened, id).at(-1)).toMatchObject({
    kind: 'turn_retry_ended',
    reason: ended ? 'stopped' : 'message',
  })
  expect(promptsOf(agent).filter((text) => text.includes(turnRetryPrompt))).toEqual([])
})

test.each([
  { what: 'a failure that stays', step: { do: 'fail', message: 'No such model' } as const, isOn: true },
  { what: 'anything where the user does not want it', step: overloaded, isOn: false },
])('$what is not tried again', async ({ step, isOn }) => {
  const { manager, db, id, record, settled } = await openSession({ waits: [10] })
  // Settings are stored as text. This must happen before the prompt, as the failure follows at
  // once.
  db.setSetting(settings['agents.overload-retry'].key, String(isOn))
  await manager.sendPrompt(id, { text: promptOf(step) })
  await settled(id, 'errored')
  // With no retry to wait for, the failure counts as unseen right away.
  expect(record()).toMatchObject({ unseen: true })
  expect(record()).not.toHaveProperty('turnRetry')
})

test('a retry that waited when its back end ended shows how it ended, and its failure is news', async () => {
  // The first retry comes almost at once and fails, while the second is still waiting at the
  // restart. That is why one try is counted.
  const first = await openSession({ waits: [1, 60_000] })
  const { manager, id, record } = first
  await manager.sendPrompt(id, { text: promptOf(overloaded) })
  await waitUntil(() => record().turnRetry?.attempt === 2, { what: 'the second retry' })
  const second = await first.restart()
  const ended = { reason: 'restart', tries: 1, failure: 'overloaded' }
  expect(second.manager.findSessionRecord(id)).toMatchObject({ turnRetryEnded: ended, unseen: true })
  expect(noticesOf(second, id).at(-1)).toMatchObject({ kind: 'turn_retry_ended', ...ended })

  // Another restart must leave the stored ending as it was.
  const third = await second.restart()
  expect(third.manager.findSessionRecord(id)).toMatchObject({ turnRetryEnded: ended })
  // The ending also has to remain usable: a retry by hand still starts from it after two restarts.
  await third.manager.retryTurnNow(id)
  await waitUntil(() => noticesOf(third, id).some((notice) => notice.kind === 'turn_retry' && notice.manual), {
    what: 'the retry',
  })
})
