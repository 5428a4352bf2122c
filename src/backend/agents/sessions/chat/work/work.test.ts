/*
 * Drives whole sessions against a scripted agent and checks how sub-agents, background work and
 * reports of the host change the session's state, its record and its transcript. Steps given to
 * `promptOf` play within a turn, while `report` hands beats straight to the client, so that their
 * effect can be asserted on the next line. Silence is simulated by passing a later `now` to
 * `reconcileDeferredWork`, or by faking `Date` where the watchdog makes the calls. The first group
 * runs once for each road.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { HostBeat, SubagentRelay } from '#backend/agents/adapters/members/chat.ts'
import { completeSubagentTask } from '#backend/agents/adapters/shared/subagent-tasks.ts'
import { verdictFromSession } from '#backend/tasks/automations/reports/verdicts.ts'
import { recordOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { AcpAgentSession } from '../agent-session.ts'
import { createClient } from '../agent/agent-requests.ts'
import type { ChatSessionCallbacks } from '../session-callbacks.ts'
import { openBackEnd, settled, transcriptOf, type Road } from '../testing/test-session.ts'
import { createSessionLivenessWatchdog } from '../watchdog/liveness-watchdog.ts'

const hostMethod = '_host/beats'
/**
 * Hands the beats on as they come, so that a test can write `HostBeat` values directly. Without
 * `reportsHostTurnState` and `subagentLifecycle`, `applyHostBeat` would ignore the levels and the
 * lifecycle messages.
 */
const adapter: Partial<AgentAdapter> = {
  reportsHostTurnState: true,
  subagentLifecycle: {
    handleLifecycleMessage: (held, message) => completeSubagentTask(held as Map<string, string>, message),
  },
  acpExtensions: {
    requests: {},
    notifications: { [hostMethod]: (params) => recordOf(params)!.beats as HostBeat[] },
  },
}
/**
 * A script step by which the agent itself sends the beats, in the middle of its turn.
 */
const beats = (...given: HostBeat[]) => ({ do: 'notify', method: hostMethod, params: { beats: given } }) as const
/** Reports beats of the host while the agent has no turn. */
const report = (session: AcpAgentSession, ...given: HostBeat[]) =>
  void createClient(session).extNotification!(hostMethod, { beats: given })

/**
 * The shared id `task` is what lets `ended` find the work that `started` began; only `started`
 * names the tool call.
 */
const task = (message: Record<string, unknown>): HostBeat => ({
  type: 'subagent-lifecycle',
  message: { type: 'system', task_id: 'task', ...message },
})
const started = task({ subtype: 'task_started', tool_use_id: 'call', subagent_type: 'scout' })
const ended = task({ status: 'completed' })
const level = (value: string): HostBeat => ({ type: 'host-turn-level', level: value })
const census = (...entries: unknown[]): HostBeat => ({ type: 'background-census', entries })
/**
 * `ambient` is left out, which `readCensus` takes as false.
 */
const scout = { taskId: 'scout', role: 'detached', agent: true, description: 'Look around' }
/** The ends of tool calls that the transcript tells of. */
const callsEndedIn = (log: readonly SessionUpdate[]) =>
  log.flatMap((entry) => {
    const update = entry.type === 'session_update' && entry.update
    // Whatever isn't `in_progress` counts as an end, an update without a status included.
    const hasEnded = update && update.sessionUpdate === 'tool_call_update' && update.status !== 'in_progress'
    return hasEnded ? [update] : []
  })
/**
 * With `unknown`, the file decides nothing: work is kept while the census lists it or its silence
 * is short, and let go otherwise.
 */
const nothingKnown = { check: async () => 'unknown' as const }

describe.each<Road>(['child', 'Orbiter'])('an agent in its %s', (road) => {
  test('is at work as long as its sub-agent is', async () => {
    const { start, log } = openBackEnd({ road, adapter })
    const session = await start()
    // `outcome: 'none'` leaves the call open, so the prompt ends while the sub-agent's task is
    // still held. That task alone keeps the session at `running`.
    session.sendPrompt(
      promptOf({ do: 'tool', toolCallId: 'call', call: { title: 'Scout' }, outcome: 'none' }, beats(started)),
    )
    await waitUntil(() => transcriptOf(log()).includes('ended: end_turn'), { what: 'the end of the turn' })
    expect(session.state).toBe('running')
    // No prompt is pending, so this pass does look for silent sub-agents, but the last sign of
    // this one is only moments old.
    await session.reconcileDeferredWork(nothingKnown)
    expect(session.state).toBe('running')
    report(session, ended)
    await settled(session, 'unread')
    expect(callsEndedIn(log())).toMatchObject([{ toolCallId: 'call', status: 'completed' }])
  })

  test('dies with all that it asked and had begun', async () => {
    const { start, log, agent } = openBackEnd({ road, adapter })
    const session = await start()
    const question = (id: string, method: string, params: object) =>
      `${JSON.stringify({ jsonrpc: '2.0', id, method, params: { sessionId: session.acpSessionId, ...params } })}\n`
    // Written as raw JSON-RPC lines, so that both questions stand open at the same time, with
    // nothing in the script waiting for an answer.
    const text =
      question('a', 'session/request_permission', { toolCall: { toolCallId: 'p', title: 'Look' }, options: [] }) +
      question('b', 'elicitation/create', { mode: 'form', message: 'Which?', requestedSchema: { type: 'object' } })
    const shell = { claudeCode: { toolResponse: { backgroundTaskId: 'shell' } } }
    const update = { sessionUpdate: 'tool_call', title: 'Serve', toolCallId: 't', _meta: shell }
    session.sendPrompt(
      promptOf({ do: 'update', update }, beats(started, census(scout)), { do: 'print', text }, { do: 'hang' }),
    )
    await waitUntil(() => session.pendingAttention.size === 2, { what: 'both questions' })
    // The two are the shell, known from the `_meta` of its tool call, and the scout of the census.
    // The task from `started` is held too, but isn't listed here.
    expect(session.toRecord().backgroundTasks).toHaveLength(2)
    process.kill(agent.log()[0]!.pid, 'SIGKILL')
    await settled(session, 'errored')
    // The keys must be gone from the record, not merely hold empty lists.
    expect(session.toRecord()).not.toHaveProperty('pendingRequests')
    expect(session.toRecord()).not.toHaveProperty('backgroundTasks')
    expect([session.hasPendingPermission(), session.hasBackgroundWork()]).toEqual([false, false])
    // Both questions are closed before the error is told, so the transcript doesn't end with a
    // question that nobody can answer.
    expect(transcriptOf(log()).slice(-3)).toEqual([
      'permission: abandoned',
      'elicitation_resolved',
      expect.stringContaining('error: Agent process exited'),
    ])
  })

  test('tells of its news when the helpers that it left behind are done', async () => {
    const { start } = openBackEnd({ road, adapter })
    const session = await start()
    // `readCensus` keeps one of these three: `x` has no role, and the string is no record.
    session.sendPrompt(promptOf(beats(census(scout, { taskId: 'x' }, 'nonsense')), { do: 'say', text: 'Later.' }))
    // The turn ends in `idle` and not in `unread`, because a detached agent is still at work and
    // the news is held back for it.
    await settled(session, 'idle')
    expect(session.toRecord().backgroundTasks).toEqual([{ taskId: 'scout', description: 'Look around' }])
    // An empty census removes the last detached agent, so `releaseUnreadHold` ends the hold and
    // turns `idle` into `unread` within the same call.
    report(session, census())
    expect(session.state).toBe('unread')
    expect(session.toRecord()).not.toHaveProperty('backgroundTasks')
  })

  test('has no more news once they were read, though a server that it started runs on', async () => {
    const { start } = openBackEnd({ road, adapter })
    const session = await start()
    // Without `agent: true` this is a plain process, which may run on for ever and so must not
    // hold back news.
    const server = { taskId: 'server', role: 'detached', description: 'Serve' }
    session.sendPrompt(promptOf(beats(census(scout, server)), { do: 'say', text: 'Done.' }))
    await settled(session, 'idle')
    // There is no verdict yet while the scout works, even though the turn is over and the session
    // idle.
    expect(verdictFromSession(session.toRecord(), true)).toBe(undefined)
    // The scout is gone from the list and the server stays. That is enough to release the news.
    report(session, census(server))
    expect(session.state).toBe('unread')
    session.markRead()
    // Reading the news completes the session, although the server is still in the census.
    expect(verdictFromSession(session.toRecord(), true)).toEqual({ verdict: 'complete' })
  })

  test('is followed through turns that its host begins by itself', async () => {
    const { start, log } = openBackEnd({ road, adapter })
    const session = await start()
    // Before the first prompt, a busy host doesn't put the session to work.
    report(session, level('busy'))
    expect(session.state).toBe('initialized')
    // The host says `busy` during the prompt and doesn't take it back before the end. The turn
    // must come to rest all the same.
    session.sendPrompt(promptOf(beats(level('busy')), { do: 'say', text: 'Done.' }))
    await settled(session, 'unread')
    session.markRead()

    const says = (update: Record<string, unknown>): HostBeat => ({
      type: 'session-update',
      notification: { sessionId: session.acpSessionId, update },
    })
    // The prompt left the level at `busy`, so it is brought down first. The second beat then
    // begins a turn of the host's own, and the resting session goes to `running`.
    report(session, level('idle'), level('busy'))
    expect(session.state).toBe('running')
    // Tidying up is no news.
    report(session, says({ sessionUpdate: 'compaction_update' }), level('idle'))
    // A host turn that only compacted goes back to rest without making the session unread.
    expect(session.state).toBe('idle')
    const text = { type: 'text', text: 'By the way' }
    // The same kind of turn, but with text from the agent in it, does count as news.
    report(session, level('busy'), says({ sessionUpdate: 'agent_message_chunk', content: text }), level('idle'))
    expect(session.state).toBe('unread')
    expect(transcriptOf(log()).at(-1)).toMatch(/^closed turn|By the way/)
  })
})

test('what an agent says right behind a message of no effect is told in its place', async () => {
  const { start, log } = openBackEnd({ road: 'Orbiter', adapter })
  const session = await start()
  const line = (method: string, params: object) =>
    `${JSON.stringify({ jsonrpc: '2.0', method, params: { sessionId: session.acpSessionId, ...params } })}\n`
  const say = (text: string) =>
    line('session/update', { update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } } })
  // Puts a notification that no handler knows before each word, which makes six messages in a
  // single print. `readHostBeats` answers the unknown ones with an empty list, and the words
  // around them must keep their order.
  const text = ['one ', 'two ', 'three '].map((word) => line('_own/nothing', {}) + say(word)).join('')
  session.sendPrompt(promptOf({ do: 'print', text }))
  await settled(session, 'unread')
  // The first line, the user's prompt, is cut off. The three chunks are joined into one line, so a
  // word out of place would show.
  expect(transcriptOf(log()).slice(1)).toEqual(['agent: one two three ', 'ended: end_turn'])
  // The stored updates must agree with what was emitted, entry by entry.
  expect(session.updates.snapshot().log.map(({ update }) => update)).toEqual(log())
})

test('a command in the background has ended when its host lists it no more', async () => {
  const { start } = openBackEnd({ adapter })
  const session = await start()
  const shell = { taskId: 'shell', role: 'detached', description: 'npm start' }
  // Carries the same id as the census entry, which ties tool call `t` to that task.
  const _meta = { claudeCode: { toolResponse: { backgroundTaskId: 'shell' } } }
  const update = { sessionUpdate: 'tool_call', title: 'Terminal', toolCallId: 't', _meta }
  // The census comes before the call that names its task. The record must still show one task and
  // not two, with the description from the census instead of the title `Terminal`.
  session.sendPrompt(promptOf(beats(census(shell)), { do: 'update', update }))
  await settled(session, 'unread')
  expect(session.toRecord().backgroundTasks).toEqual([{ taskId: 'shell', description: 'npm start' }])
  // Nothing reports an end of the tool call itself; its absence from the list is enough.
  report(session, census())
  expect(session.toRecord()).not.toHaveProperty('backgroundTasks')
})

test.runIf(process.platform === 'linux')(
  'a shell in the background is shown until nothing writes to its file',
  async () => {
    const { start, log, folder, lines } = openBackEnd({ adapter })
    const session = await start()
    const output = join(folder, 'claude-1', 'shell.output')
    mkdirSync(join(folder, 'claude-1'))
    writeFileSync(output, '')
    // The child opens the file for appending and then writes nothing to it, while the interval
    // keeps it running. The shell must thus count as alive by the open file, not by fresh output.
    const writer = spawn(process.execPath, [
      '-e',
      `require('fs').openSync(${JSON.stringify(output)}, 'a'); console.log(1); setInterval(() => {}, 1e6)`,
    ])
    onTestFinished(() => void writer.kill('SIGKILL'))
    // The child prints only after `openSync` has returned, so its first output proves that the
    // file is open.
    await new Promise((resolve) => writer.stdout.once('data', resolve))
    const meta = { claudeCode: { toolResponse: { backgroundTaskId: 'shell' } } }
    // The call itself is reported as completed, but the task id in `_meta` says that its command
    // runs on, and the raw output names the file to watch.
    const left = {
      sessionUpdate: 'tool_call_update',
      toolCallId: 't',
      status: 'completed',
      rawOutput: `Output: ${output}.`,
      _meta: meta,
    }
    session.sendPrompt(
      promptOf(
        { do: 'tool', toolCallId: 't', call: { title: 'npm run dev' }, outcome: 'none' },
        { do: 'update', update: left },
      ),
    )
    await settled(session, 'unread')
    // No census was sent here, so the description is the title of the call.
    expect(session.toRecord().backgroundTasks).toEqual([{ taskId: 'shell', description: 'npm run dev' }])

    const logger = session.logger
    const watchdog = createSessionLivenessWatchdog({ listSessions: () => [session], logger, intervalMs: 50 })
    onTestFinished(() => watchdog.dispose())
    // The spy lets the test wait until the watchdog has finished a whole pass. Otherwise the next
    // assertion could hold merely because nobody had looked yet.
    const reconcile = vi.spyOn(session, 'reconcileDeferredWork')
    await vi.waitFor(() => expect(reconcile.mock.settledResults[0]?.type).toBe('fulfilled'))
    expect(session.hasBackgroundWork()).toBe(true)
    // With the writer gone nothing holds the file open, and the checker can tell that the work is
    // done.
    writer.kill('SIGKILL')
    await waitUntil(() => !session.hasBackgroundWork(), { what: 'the end of the shell' })
    expect(session.toRecord()).not.toHaveProperty('backgroundTasks')
    // `completed` shows that the end was seen in the file; work let go for its silence would be
    // `failed`.
    expect(callsEndedIn(log()).at(-1)).toMatchObject({ toolCallId: 't', status: 'completed' })
    expect(lines.filter(({ message }) => message.startsWith('watchdog'))).toEqual([])
  },
)

test('work that went silent is let go, but not while a prompt is ahead', async () => {
  const { start, log, folder } = openBackEnd({ adapter })
  const session = await start()
  const looked = join(folder, 'looked')
  const update = {
    sessionUpdate: 'tool_call',
    title: 'Serve',
    toolCallId: 't',
    _meta: { claudeCode: { toolResponse: { backgroundTaskId: 'shell' } } },
  }
  // The last step keeps the prompt in flight until `looked` exists, so the first pass below runs
  // with a prompt pending.
  session.sendPrompt(promptOf({ do: 'update', update }, beats(started), { do: 'wait-for-file', path: looked }))
  await waitUntil(() => session.heldSubagentTasks.size > 0, { what: 'the sub-agent' })
  // 3e10 milliseconds are about 347 days, far more silence than any work is granted.
  const inAYear = Date.now() + 3e10
  // As a prompt is pending, `keepAlive` stamps the sub-agent and the shell with this future time
  // instead of letting them go.
  await session.reconcileDeferredWork(nothingKnown, inAYear)
  mkdirSync(looked)
  await waitUntil(() => session.inFlightPrompt === null, { what: 'the end of the turn' })
  // The turn is over, yet the sub-agent still holds the session at `running`.
  expect([session.state, session.hasBackgroundWork()]).toEqual(['running', true])

  // What the host still lists is not gone.
  report(session, census({ taskId: 'shell', role: 'detached', description: 'Serve' }))
  // Silence now counts from `inAYear`, the stamp of the pass before, so the time must lie well
  // beyond it. Doubling it leaves a gap as long as `inAYear` itself.
  await session.reconcileDeferredWork(nothingKnown, inAYear * 2)
  // The sub-agent is let go, which lands the turn. The shell was silent just as long, but the
  // census still lists it.
  expect([session.state, session.hasBackgroundWork()]).toEqual(['unread', true])
  report(session, census())
  expect(session.hasBackgroundWork()).toBe(false)
  // The two ends differ: the sub-agent was given up for its silence and failed, while the shell
  // left the census and counts as completed.
  expect(callsEndedIn(log())).toMatchObject([
    { toolCallId: 'call', status: 'failed', _meta: { orvane: { subagent: true, interrupted: true } } },
    { toolCallId: 't', status: 'completed' },
  ])
})

test('a sub-agent is still at work after the machine has slept', async () => {
  const { start } = openBackEnd({ adapter })
  const session = await start()
  session.sendPrompt(promptOf(beats(started), { do: 'say', text: 'Wait.' }))
  await waitUntil(() => session.lastStopReason === 'end_turn', { what: 'the end of the turn' })
  const { logger } = session
  const watchdog = createSessionLivenessWatchdog({ listSessions: () => [session], logger, intervalMs: 20 })
  onTestFinished(() => watchdog.dispose())
  const reconcile = vi.spyOn(session, 'reconcileDeferredWork')
  // Clearing the spy first makes index 1 the second pass since this call, so the test doesn't go
  // on with results from before the clock moved.
  const looksTwice = () => {
    reconcile.mockClear()
    return vi.waitFor(() => expect(reconcile.mock.settledResults[1]?.type).toBe('fulfilled'))
  }
  await looksTwice()
  // Only `Date` is faked, so the timer of the watchdog keeps its real pace. To it, the jump of one
  // hour between two passes looks like a machine that slept.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000, shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  await looksTwice()
  // Silence is counted from the awakening at the earliest, so the hour asleep isn't held against
  // the sub-agent.
  expect(session.state).toBe('running')
})

test('work in the background outlives the back end, and is still let go when it went silent', async () => {
  const { start } = openBackEnd({ road: 'Orbiter', adapter })
  const first = await start()
  const shell = { claudeCode: { toolResponse: { backgroundTaskId: 'shell' } } }
  const update = { sessionUpdate: 'tool_call', title: 'Serve', toolCallId: 't', _meta: shell }
  first.sendPrompt(promptOf({ do: 'update', update }, beats(started), { do: 'say', text: 'Wait.' }))
  await waitUntil(() => first.lastStopReason === 'end_turn', { what: 'the end of the turn' })
  const { state, backgroundTasks } = first.toRecord()
  // The list names the shell alone; what keeps the state at `running` is the sub-agent's task.
  expect([state, backgroundTasks]).toEqual(['running', [{ taskId: 'shell', description: 'Serve' }]])
  await first.detachOrbiter()
  const second = await start({ orbiterReattach: true })
  // The second session must take up both: the shell in the list, and the held task that shows in
  // the state.
  expect(second.toRecord()).toMatchObject({ state, backgroundTasks })
  // One minute of silence is within the limits, so nothing changes.
  await second.reconcileDeferredWork(nothingKnown, Date.now() + 60_000)
  expect(second.toRecord()).toMatchObject({ state, backgroundTasks })
  // 1e9 milliseconds are more than eleven days. That is past the limits for the sub-agent and the
  // shell alike, and the session comes to rest.
  await second.reconcileDeferredWork(nothingKnown, Date.now() + 1e9)
  expect(second.state).toBe('unread')
  expect(second.toRecord()).not.toHaveProperty('backgroundTasks')
})

test('a host that started anew has lost its sub-agents', async () => {
  const { start, log } = openBackEnd({ adapter })
  const onHostProcessStarted = vi.fn<(id: string) => void>()
  const session = await start({ callbacks: { onHostProcessStarted } })
  session.sendPrompt(promptOf(beats(started), { do: 'say', text: 'Wait.' }))
  await waitUntil(() => transcriptOf(log()).includes('ended: end_turn'), { what: 'the end of the turn' })
  // `handleHostProcessStarted` empties the held tasks and fails their calls within one settlement,
  // so the state is `unread` as soon as the report returns.
  report(session, { type: 'host-process-started' })
  expect(session.state).toBe('unread')
  expect(onHostProcessStarted).toHaveBeenCalledExactlyOnceWith(session.id)
  expect(callsEndedIn(log())).toMatchObject([{ toolCallId: 'call', status: 'failed' }])
})

// No adapter members are given, because child runs are followed through their hooks and not
// through what the agent reports.
test('an agent program that the agent started keeps the session at work', async () => {
  const { start } = openBackEnd()
  const onSubagentRunEnded = vi.fn<NonNullable<ChatSessionCallbacks['onSubagentRunEnded']>>()
  const session = await start({ callbacks: { onSubagentRunEnded } })
  session.sendPrompt('say hi')
  await settled(session, 'unread')
  const child = { adapterId: 'other', adapterName: 'Other' }
  const note = (type: string) => session.noteSubagentHook(child, { type, sessionId: 'c' }).change
  // The array is filled from left to right, so the state is read after the hook has been noted.
  expect([note('prompt_submitted'), session.state]).toEqual(['started', 'running'])
  expect([note('activity'), note('session_end'), session.state]).toEqual(['unchanged', 'ended', 'unread'])
  // The same conversation runs two more times, to end once by an explicit call and once by
  // silence. With the `session_end` above, each way of ending is tried.
  note('prompt_submitted')
  session.endSubagentRun('other', 'c')
  note('prompt_submitted')
  await session.reconcileDeferredWork(nothingKnown, Date.now() + 1e9)
  expect(session.state).toBe('unread')
  // Each run is reported exactly once, whichever way it ended.
  expect(onSubagentRunEnded.mock.calls.map(([, run]) => run.conversationId)).toEqual(['c', 'c', 'c'])
})

describe('messages for a sub-agent', () => {
  const relay: SubagentRelay = {
    resolve: 'bridge-background',
    stop: 'bridge',
    forwardInstruction: () => 'Pass it on.',
  }
  const origin = { kind: 'subagent', action: 'message', toolCallId: 'call', name: 'Scout' } as const

  test.each([
    { name: 'go to the agent that can pass them on', answer: { backgrounded: true, agentId: 'a1' }, isSent: true },
    { name: 'are dropped when nobody is there any more', answer: { backgrounded: false }, isSent: false },
  ])('$name', async ({ answer, isSent }) => {
    // Answers the address lookup. With `backgrounded: false` it yields no address, and the message
    // is dropped.
    const answers = { '_orvane/subagent/address': { result: answer } }
    const { start, agent, log } = openBackEnd({ script: { answers }, adapter: { subagentRelay: relay } })
    const session = await start()
    // The delivery resolves for a dropped message too, with `dispatched: false`, and doesn't
    // reject.
    await expect(session.sendPrompt('say faster', { origin }).delivery).resolves.toMatchObject({ dispatched: isSent })
    if (isSent) await settled(session, 'unread')
    const prompts = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
    // The agent gets the instruction along with the message, while the transcript below shows only
    // what the user wrote. For a dropped message the agent receives no prompt at all.
    expect(prompts.map((prompt) => prompt.includes('Pass it on.'))).toEqual(isSent ? [true] : [])
    expect(transcriptOf(log())[0]).toBe(isSent ? 'user: say faster' : 'dropped: subagent-gone')
  })

  test('a sub-agent is stopped the way that its agent knows', async () => {
    const send = vi.fn<() => void>()
    // Each call opens a session of its own, since the road for a stop is set by the adapter.
    const stopWith = async (subagentRelay: SubagentRelay | undefined, result = {}) => {
      const answers = { '_orvane/subagent/stop': { result } }
      const session = await openBackEnd({ script: { answers }, adapter: { subagentRelay } }).start()
      return session.runSubagentStop('call', send)
    }
    await expect(stopWith(relay, { stopped: true })).resolves.toEqual({ outcome: 'stopped' })
    // The default answer `{}` doesn't say `stopped: true`, and so counts as not running.
    await expect(stopWith(relay)).resolves.toEqual({ outcome: 'not-running' })
    // The bridge road doesn't fall back on a prompt, even when it finds nothing to stop.
    expect(send).not.toHaveBeenCalled()
    // Here the agent is asked by a prompt, so the outcome can only be `requested`.
    await expect(stopWith({ ...relay, stop: 'parent' })).resolves.toEqual({ outcome: 'requested' })
    expect(send).toHaveBeenCalledOnce()
    await expect(stopWith(undefined)).rejects.toMatchObject({ name: 'SubagentRelayError' })
  })
})

test.each([
  { answer: { result: { compacting: true, until: null, pending: 0 } }, awake: true, scheduled: false },
  { answer: { result: { compacting: false, until: 2000, pending: 2 } }, awake: true, scheduled: true },
  { answer: { result: { compacting: false, until: 500, pending: null } }, awake: false, scheduled: true },
  { answer: { result: null }, awake: false, scheduled: true },
  { answer: 'never' as const, awake: false, scheduled: true },
])('an agent that answers $answer: awake $awake, work $scheduled', async ({ answer, awake, scheduled }) => {
  // One extension method serves both questions, and each `parse` takes its own part of the answer.
  const members: Partial<AgentAdapter> = {
    idleCompactionState: {
      extMethod: '_own/state',
      // For a null answer there is no record to take apart, so this throws. `ask` catches it and
      // treats the answer as unreadable.
      parse: (given) => {
        const { compacting, until } = recordOf(given) as { compacting: boolean; until: number | null }
        return { compacting, scheduledUntil: until }
      },
    },
    scheduledWork: {
      extMethod: '_own/state',
      // Gives undefined for a null answer, which `ask` also takes as unreadable. Work then counts
      // as scheduled, whereas compaction counts as not due.
      parse: (given) => recordOf(given) as { pending: number | null } | undefined,
    },
  }
  const { start } = openBackEnd({ script: { answers: { '_own/state': answer } }, adapter: members })
  // An agent that never answers has to be waited out, so its limit is short. The others get a
  // minute, so that a slow machine doesn't turn an answer into a timeout.
  const patience = answer === 'never' ? 50 : 60_000
  const session = await start({ services: { limits: { idleCompactionMs: patience, scheduledWorkMs: patience } } })
  // The time is 1000: compaction due at 2000 is still ahead and keeps the agent awake, one due at
  // 500 is past. `pending: null` counts as work, `0` doesn't.
  expect([await session.keepAwakeForIdleCompaction(1000), await session.hasScheduledWork()]).toEqual([awake, scheduled])
})

test('an agent is told to trust its own worktree alone, and only when somebody does', async () => {
  // Says no, so that a grant can't come from the agent's own list of trusted folders.
  const trustsItself = vi.fn<() => boolean>(() => false)
  const { start, log, folder } = openBackEnd({
    adapter: {
      terminalFolderTrusted: trustsItself,
      acpExtensions: {
        notifications: {},
        requests: {
          '_own/trust': {
            kind: 'folder-trust',
            unreadable: 'no folder',
            // Null stands for an unreadable request, which `handleExtensionRequest` answers with
            // an error that carries `no folder`.
            read: (params) => {
              const { workspace, cwd, configKinds } = recordOf(params)!
              return typeof workspace === 'string' ? { workspace, cwd: String(cwd), configKinds } : null
            },
            // Turns down a trailing slash, to show that the adapter can refuse a folder that has
            // passed the other checks.
            refused: (_env, workspace) => workspace.endsWith('/'),
            wire: (trusted) => ({ trusted }),
          },
        },
      },
    },
  })
  const session = await start()
  const ask = async (params: Record<string, unknown>) => {
    session.sendPrompt(promptOf({ do: 'request', method: '_own/trust', params }, { do: 'say', text: '{answer}' }))
    // The request without a folder ends in an error, so both ends are waited for.
    await settled(session, 'unread', 'errored')
    // Takes the session out of `unread`, so that the next question waits for an end of its own.
    session.markRead()
    return transcriptOf(log()).findLast((line) => /^(agent|error)/.test(line))
  }
  const yes = 'agent: {"trusted":true}'
  const no = 'agent: {"trusted":false}'
  // The workspace must be the worktree itself, but the agent may stand in a folder below it.
  expect(await ask({ workspace: folder, cwd: join(folder, 'src') })).toBe(yes)
  // The path begins with the worktree's name but leads out of it, so comparing beginnings wouldn't
  // do.
  expect(await ask({ workspace: folder, cwd: `${folder}/../else` })).toBe(no)
  expect(await ask({ workspace: join(folder, '..'), cwd: folder })).toBe(no)
  // `relative` finds no difference between this and the worktree, so it is the adapter's `refused`
  // that says no.
  expect(await ask({ workspace: `${folder}/`, cwd: folder })).toBe(no)
  expect(await ask({ workspace: 'src', cwd: 'src' })).toBe(no)
  // Even the granted request was settled without asking the agent's own list.
  expect(trustsItself).not.toHaveBeenCalled()
  expect(await ask({})).toContain('no folder')
})
