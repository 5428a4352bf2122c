/*
 * Drives a session's turns from prompt to rest and checks what they leave in the session's fields,
 * the transcript and the callbacks. Most tests start a session on a scripted agent, send a prompt
 * whose steps tell that agent what to do, and wait for a state before they read anything, because
 * a turn ends asynchronously. A few work without a prompt and call the functions for updates,
 * state and stream on the session directly. What a test needs to be different is passed as adapter
 * members, services or callbacks when the back end or the session is opened.
 */
import { expect, test, vi } from 'vitest'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { forwardedMessageMethod, readHostNotification } from '#backend/agents/adapters/claude-code/host-messages.ts'
import { createPiAdapter } from '#backend/agents/adapters/pi/pi.ts'
import { AdapterAuthRequiredError } from '#backend/agents/launch/launch-errors.ts'
import type { QuotaHolds } from '#backend/agents/launch/quota-holds.ts'
import type { AgentSignIns } from '#backend/agents/launch/sign-ins.ts'
import { createRememberedSignIns, noQuotaHolds } from '#backend/agents/launch/testing/quiet-accounts.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { AcpClient } from '#backend/agents/sessions/acp/acp-client.ts'
import { applySessionUpdate } from '../agent/apply-update.ts'
import type { ChatSessionCallbacks } from '../session-callbacks.ts'
import { setState } from '../state-changes.ts'
import { replayAcceptedSteeringUpdates } from '../queue/steering-window.ts'
import { closeStream } from '../stream.ts'
import { openBackEnd, settled, transcriptOf } from '../testing/test-session.ts'

const usage = { totalTokens: 9, inputTokens: 5, outputTokens: 3, cachedReadTokens: 1 }
/**
 * The reported usage has no counts for these two, so they are expected as null, which keeps "not
 * told" apart from zero.
 */
const unknown = { thought: null, cacheWrite: null }

// Both turns report the same usage, so the rows differ by how it is read: as turn totals it adds
// up (5 + 5 = 10 input, 1 + 1 = 2 cache reads), as the last request it stays at 5 and 1. Without a
// declared kind the scope is null, and the empty object puts no demand on the cache.
test.each<[reportsAs: AgentAdapter['acpPromptUsage'], scope: string | null, cache: object]>([
  ['turn-total', 'turn_total', { turnTotal: { input: 10, cacheRead: 2, cacheWrite: 0 } }],
  ['last-request', 'last_request', { lastRequest: { input: 5, cacheRead: 1, cacheWrite: 0 } }],
  [undefined, null, {}],
])('usage that is reported as %s', async (acpPromptUsage, scope, cache) => {
  const { start } = openBackEnd({ adapter: { acpPromptUsage } })
  const session = await start()
  for (let turn = 0; turn < 2; turn++) {
    session.sendPrompt(promptOf({ do: 'end', answer: { usage } }))
    await settled(session, 'unread')
    session.markRead()
  }
  // The counts of the last prompt are those of its own answer in all three rows. They are not
  // summed over the two turns; only the scope says how to read them.
  expect(session.lastPromptUsage).toEqual({ scope, input: 5, output: 3, cacheRead: 1, ...unknown })
  expect(session.promptCache).toMatchObject(cache)
})

test('plan usage is asked of the agent, and never again when it has no answer to give', async () => {
  // The two results mean different things: null says that the agent answered and has no plan
  // usage, which becomes 'none', while undefined stands for an answer that can't be read.
  const parse = (answer: unknown) => ((answer as { none?: true }).none ? null : undefined)
  const sessionPlanUsage = { extMethod: '_plan/usage', parse }
  const answers = { '_plan/usage': { result: { none: true } } }
  const session = await openBackEnd({ adapter: { sessionPlanUsage }, script: { answers } }).start()
  await expect(session.readPlanUsage()).resolves.toEqual({ kind: 'none' })

  // This agent has no scripted answer for the method. Both reads give 'unsupported', yet the agent
  // is asked once, so the session must remember the first outcome.
  const { start, agent } = openBackEnd({ adapter: { sessionPlanUsage } })
  const other = await start()
  for (let time = 0; time < 2; time++) await expect(other.readPlanUsage()).resolves.toEqual({ kind: 'unsupported' })
  expect(agent.received('_plan/usage')).toHaveLength(1)
})

test('a title is asked for until there is one, but not all the time', async () => {
  const sessions: { sessionId: string; cwd: string; title?: string }[] = []
  const { start } = openBackEnd()
  const session = await start({ services: { limits: { titleRetryMs: 150 } } })
  // The mock hands out the same array each time, so changing the title of its entry further down
  // changes what the next read finds.
  const listSessions = vi.fn<AcpClient['listSessions']>(async () => ({ sessions }))
  session.connection!.listSessions = listSessions
  // Codex calls a conversation by the beginning of its first prompt.
  const title = '<orvane-context> The <orvane-task-resources> block below lists…'
  // The same unusable title also arrives as an update. It must not count as resolved, or the fetch
  // that follows would have no reason to ask the agent.
  applySessionUpdate(session, { sessionUpdate: 'session_info_update', title }, Date.now())
  sessions.push({ sessionId: session.getAcpSessionId()!, cwd: '/', title })
  await expect(session.tryFetchTitle()).resolves.toBe(false)
  // This second try falls within the 150 ms of `titleRetryMs`, so it gives false without another
  // call to the agent. The count of one below depends on that.
  await expect(session.tryFetchTitle()).resolves.toBe(false)
  expect(listSessions).toHaveBeenCalledTimes(1)
  sessions[0]!.title = 'Mend the door'
  // Nothing here asks for the title again: the session makes the second read by itself once the
  // retry time is over.
  await waitUntil(() => session.hasResolvedTitle, { what: 'the second read' })
  expect(session.toRecord().label).toBe('Mend the door')
  expect(listSessions).toHaveBeenCalledTimes(2)
})

test('a turn that nobody ended is closed once, and only where there was one', () => {
  const { create, log } = openBackEnd()
  const session = create()
  // With nothing recorded yet there is no stream to close, so the log has to stay empty.
  closeStream(session, 'process')
  expect(log()).toEqual([])
  session.recordUpdate({ type: 'user_prompt', text: 'Do it' })
  setState(session, 'running')
  setState(session, 'idle')
  // No stop reason has been set at this point, so the turn is closed as failed. The next one is
  // closed after 'end_turn' was set and comes out as completed.
  closeStream(session, 'turn')
  session.lastStopReason = 'end_turn'
  // A notice can stand in for a user prompt, as it does when a turn goes on after a limit, so it
  // has to open a turn that can be closed.
  session.recordUpdate({ type: 'status', state: 'running', notice: { kind: 'limit_continue' } })
  closeStream(session, 'turn')
  closeStream(session, 'process')
  // Closing the process again must add nothing: the two calls leave a single line in the log.
  closeStream(session, 'process')
  expect(transcriptOf(log()).filter((line) => line.startsWith('closed'))).toEqual([
    'closed turn: failed',
    'closed turn: completed',
    'closed process: failed',
  ])
})

const chunk = (sessionUpdate: 'agent_message_chunk' | 'user_message_chunk', text: string) => ({
  update: { sessionUpdate, content: { type: 'text' as const, text } },
  at: Date.now(),
})

// In the first row the agent's echo of 'mine' marks the place of the prompt, between 'a' and 'b'.
// In the second there is no echo, so the prompt goes before everything that was buffered.
test.each([
  ['where the agent repeats it', [chunk('agent_message_chunk', 'a'), chunk('user_message_chunk', 'mine')]],
  ['before all when it does not', []],
])('a prompt that was handed over stands %s', async (_name, before) => {
  const { start, log } = openBackEnd()
  const session = await start()
  session.steeringUpdateBuffer = [...before, chunk('agent_message_chunk', 'b')]
  const mine: SessionUpdate = { type: 'user_prompt', text: 'mine' }
  // The callback writes the prompt at the place that the replay picks. The echo itself must not
  // show, or 'user: mine' would stand there twice.
  replayAcceptedSteeringUpdates(session, () => session.recordUpdate(mine))
  session.updates.flush()
  expect(transcriptOf(log())).toEqual([...(before.length > 0 ? ['agent: a'] : []), 'user: mine', 'agent: b'])
})

test('a turn that the agent ends like any other has failed when its thread says so', async () => {
  const onTurnFailed = vi.fn<ChatSessionCallbacks['onTurnFailed']>()
  const { start, log } = openBackEnd()
  const session = await start({ callbacks: { onTurnFailed } })
  const info = (codex: object) => ({
    do: 'update' as const,
    update: { sessionUpdate: 'session_info_update', _meta: { codex } },
  })
  // What it has tried again by itself tells the cause, whatever it says in the end.
  const retry = info({ error: { willRetry: true, codexErrorInfo: 'serverOverloaded' } })
  // The agent still ends this turn with an ordinary answer. `followTurn` treats it as failed only
  // because a failure was noted on the turn while it ran.
  const failed = info({ threadStatus: { type: 'systemError' } })
  session.sendPrompt(promptOf(retry, failed, { do: 'say', text: 'I give up.\n\n' }))
  await settled(session, 'errored')
  // The agent's last words become the error, with the trailing line breaks trimmed. They don't
  // appear as an agent line as well, which would tell the same thing twice.
  expect(transcriptOf(log()).slice(-2)).toEqual(['session_info_update', 'error: I give up.'])
  expect(onTurnFailed.mock.lastCall?.[1]).toMatchObject({ error: { code: 'overloaded' }, resting: true })

  // A new prompt clears the last error, and the failure belonged to the old turn, so the same
  // session can finish normally again.
  session.sendPrompt(promptOf({ do: 'say', text: 'Here I am.' }))
  await settled(session, 'unread')
  expect(transcriptOf(log()).slice(-2)).toEqual(['agent: Here I am.', 'ended: end_turn'])
})

test('while Claude Code asks its model again, the session tells why it waits', async () => {
  const acpExtensions = { requests: {}, notifications: { [forwardedMessageMethod]: readHostNotification } }
  const session = await openBackEnd({ adapter: { acpExtensions } }).start()
  const refused = { type: 'system', subtype: 'api_retry', attempt: 2, retry_delay_ms: 60_000 }
  const retryOf = async (error_status: number, error: string) => {
    const params = { message: { ...refused, error_status, error } }
    // The hanging step keeps the turn open after the notification; `retrying` is then read before
    // the turn is cancelled.
    session.sendPrompt(promptOf({ do: 'notify', method: forwardedMessageMethod, params }, { do: 'hang' }))
    await waitUntil(() => session.toRecord().retrying, { what: 'the retry' })
    const { retrying } = session.toRecord()
    await session.cancel()
    await settled(session, 'idle')
    return retrying
  }
  expect(await retryOf(429, 'rate_limit')).toMatchObject({ kind: 'rate_limited', attempt: 2 })
  expect(await retryOf(401, 'authentication_failed')).toMatchObject({ status: 401, message: 'authentication failed' })
  session.sendPrompt(promptOf({ do: 'hang' }))
  await settled(session, 'running')
  // `beginTurn` resets `retrying`, so a new turn doesn't show why the one before it had to wait.
  expect(session.toRecord().retrying).toBeUndefined()
})

test('what the bridge of Pi says as it starts is not told as the words of the agent', async () => {
  const { isBridgeMessage } = createPiAdapter({} as AdapterHost)
  const { start, log } = openBackEnd({ adapter: { isBridgeMessage } })
  const session = await start()
  const text = 'pi v1.10.0\n---\n\n## Context\n- /a/AGENTS.md\n'
  const greeting = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } }
  // The agent's own sentence starts with the same words as the greeting. Matching on that
  // beginning alone would swallow a real answer.
  session.sendPrompt(promptOf({ do: 'update', update: greeting }, { do: 'say', text: 'pi v1.10.0 is what I am.' }))
  await settled(session, 'unread')
  expect(transcriptOf(log()).slice(-2)).toEqual(['agent: pi v1.10.0 is what I am.', 'ended: end_turn'])
})

test('a turn has failed when the agent has only written that down', async () => {
  // `followTurn` calls this only after an 'end_turn' for which the turn itself has no failure. Its
  // text is wrapped in a plain error, so 'overloaded' has to be worked out from the message.
  const readTurnFailure = async () => '503: {"type":"made_up"}'
  const { start, log } = openBackEnd({ adapter: { readTurnFailure } })
  const session = await start()
  session.sendPrompt(promptOf({ do: 'say', text: 'Wait.' }))
  await settled(session, 'errored')
  expect(transcriptOf(log()).slice(-2)).toEqual(['agent: Wait.', 'error: 503: {"type":"made_up"}'])
  expect(session.lastError?.code).toBe('overloaded')
})

test.each([
  'API Error: Connection error.',
  'API Error: Unable to connect to API (ENOTFOUND)',
  'stream disconnected before completion: error sending request for url (https://api.example.com)',
])('a turn that has lost the network counts as one that may work later: %s', async (message) => {
  const session = await openBackEnd().start()
  session.sendPrompt(promptOf({ do: 'fail', message }))
  await settled(session, 'errored')
  expect(session.lastError).toMatchObject({ code: 'server_error', message })
})

// `looks` is how often one failure has the account examined, and `onceFound` is the code expected
// when the account really is in that condition. The last row expects no look at all and the same
// code both times.
test.each([
  { name: 'of a spent plan', message: 'write failed: quota exceeded', looks: 1, onceFound: 'quota_exhausted' },
  { name: 'of a sign-out', message: 'GET /invoices: 401 Unauthorized', looks: 1, onceFound: 'auth_failed' },
  { name: 'of a busy server', message: 'The log says: 503, overloaded', looks: 0, onceFound: 'program_error' },
])('an error that only speaks $name has the account looked at, and counts as that once it is so', async (told) => {
  const { message, looks, onceFound } = told
  const { start, adapter } = openBackEnd()
  const onAuthFailure = vi.fn<ChatSessionCallbacks['onAuthFailure']>()
  const refusal = new AdapterAuthRequiredError(adapter.id, adapter.name, [], message)
  let [isSo, isSpent, asked] = [false, false, 0]
  const quotaHolds: QuotaHolds = {
    ...noQuotaHolds,
    // A hold appears only after a refresh has copied `isSo` into `isSpent`, so the session can't
    // learn of the spent plan without looking.
    holdFor: () => (isSpent ? { releaseAt: null } : null),
    async refreshForLimit() {
      asked++
      isSpent = isSo
    },
  }
  const checkSignIn: AgentSignIns['checkSignIn'] = async () => {
    asked++
    return isSo ? { is: 'no', refusal } : { is: 'yes' }
  }
  const signIns = { ...createRememberedSignIns(), checkSignIn }
  const session = await start({ callbacks: { onAuthFailure }, services: { quotaHolds, signIns } })
  // The same message fails twice. The first time the account is in order and the error stays a
  // 'program_error'; `isSo` is then set, and the second failure must get the code of the row.
  for (const code of ['program_error', onceFound]) {
    session.sendPrompt(promptOf({ do: 'fail', message }))
    // The state alone would not do, because the session is still 'errored' from the first round
    // when the second begins.
    await waitUntil(() => session.state === 'errored' && session.lastError?.code === code, { what: code })
    isSo = true
  }
  // Two failures make two looks in the first two rows and none in the third. `onAuthFailure` stays
  // uncalled even when the sign-out is confirmed.
  expect([asked, onAuthFailure.mock.calls]).toEqual([2 * looks, []])
})

// The detail may be a bare string or an object with a `message`. Either way it replaces the
// general "Internal error" in the transcript.
test.each([{ data: 'Unauthorized (401) from the model' }, { data: { message: 'Unauthorized (401) from the model' } }])(
  'a failure is told in the words that the agent gives beside it: $data',
  async ({ data }) => {
    const { start, log } = openBackEnd()
    const session = await start()
    session.sendPrompt(promptOf({ do: 'fail', message: 'Internal error', data }))
    await settled(session, 'errored')
    expect(transcriptOf(log()).at(-1)).toBe('error: Unauthorized (401) from the model')
  },
)
