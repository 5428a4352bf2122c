/*
 * Runs a test manager against a scripted agent and follows picks of modes, options and MCP servers
 * to three places: the agent's log, the overrides in the database and the session's record.
 * `openSession` gives the tests a started session with readers for these. The tests differ mainly
 * in when a pick arrives: while the agent runs, starts, rests, has crashed or is being replaced.
 * Files, mocks and unawaited promises hold those moments open, so the order of the steps in a test
 * matters.
 */
import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openTestManager, scripted, type TestManagerSetup } from '../testing/test-manager.ts'

/**
 * The first value is the chosen one. Without a category the key is left out altogether instead of
 * being undefined.
 */
const select = (id: string, category: string | undefined, values: string[]) => ({
  type: 'select',
  id,
  name: id,
  ...(category && { category }),
  currentValue: values[0],
  options: values.map((value) => ({ value, name: value })),
})
/**
 * The agent begins with the mode `ask`, the model `small` and the effort `low`; the expectations
 * below count on these. Effort has no category, so it is stored under its own id in
 * `configOverrides`, while the model goes to `modelId`.
 */
const offered = {
  modes: { currentModeId: 'ask', availableModes: ['ask', 'plan', 'edit'].map((id) => ({ id, name: id })) },
  configOptions: [select('model', 'model', ['small', 'large']), select('effort', undefined, ['low', 'high'])],
}

/**
 * A test's own script is laid over the offered session, and `start` over the request, so a test
 * names only what differs.
 */
async function openSession({ script, ...setup }: TestManagerSetup = {}, start = {}) {
  const opened = openTestManager({ script: { session: offered, ...script }, ...setup })
  const { manager, folder, agent, db } = opened
  const { sessionId: id } = await manager.startSession({ adapterId: scripted, worktreePath: folder, ...start })
  return {
    ...opened,
    id,
    // Counts the agent processes that were started: 1 after opening, and one more for each new
    // agent.
    starts: () => agent.log().filter(({ kind }) => kind === 'start').length,
    // Reads the row anew at each call, so a test can compare before and after.
    stored: () => db.getSessionMetadata(id)!.overrides,
    record: () => manager.findSessionRecord(id)!,
  }
}

test('picks reach the running agent, and hold for the next one', async () => {
  const { manager, id, stored, record, agent, starts } = await openSession()
  // Somebody in a hurry doesn't wait for the agent's answer.
  await Promise.all([manager.setSessionMode(id, 'plan'), manager.setSessionConfigOption(id, 'effort', 'high')])
  // Both picks must survive although neither waited for the other: a write from a stale copy of
  // the overrides would lose one.
  expect(stored()).toEqual({ modeId: 'plan', configOverrides: { effort: 'high' } })
  expect(record()).toMatchObject({ currentModeId: 'plan' })
  // `toMatchObject` compares the lengths of arrays too, so each pick must have been sent exactly
  // once.
  expect([agent.received('session/set_mode'), agent.received('session/set_config_option')]).toMatchObject([
    [{ params: { modeId: 'plan' } }],
    [{ params: { configId: 'effort', value: 'high' } }],
  ])
  // With no agent running, the pick can only be kept. The reconnect starts the second process,
  // which has to come up with `edit`.
  await manager.stopSession(id)
  await manager.setSessionMode(id, 'edit')
  await manager.reconnectSession(id)
  expect(record()).toMatchObject({ currentModeId: 'edit' })
  expect(starts()).toBe(2)
})

test('an agent that was allowed everything with its mode asks again after it got another one at rest', async () => {
  // `edit` lets the agent do everything, `ask` ranks below it. `effort` is declared as an option
  // that bears on permissions.
  const modes = { edit: { rank: 4, level: 'full' as const }, ask: { rank: 1, level: 'ask' as const } }
  const modeLevels = { launchAs: {}, modes, permissionOptions: ['effort'] }
  const overrides = { modeId: 'edit', configOverrides: { effort: 'high' } }
  const { manager, id, stored } = await openSession({ adapter: { modeLevels } }, { overrides })
  await manager.stopSession(id)
  // A pick that has nothing to do with permissions leaves the mode and `effort` alone.
  await manager.setSessionConfigOption(id, 'model', 'large')
  expect(stored()).toMatchObject(overrides)
  await manager.setSessionMode(id, 'ask')
  // Going down to `ask` also drops `effort`, which could otherwise keep the permissions wide. The
  // model stays.
  expect(stored()).toEqual({ modeId: 'ask', modelId: 'large' })
})

test('an agent that is being started has all picks before its first prompt', async () => {
  using gate = temporaryFolder()
  const isOpen = join(gate.path, 'open')
  // Holds the agent in its start until the file exists, so that the picks below arrive before it
  // is ready.
  const script = { session: offered, start: [{ do: 'wait-for-file' as const, path: isOpen }] }
  const { manager, folder, agent, settled } = openTestManager({ script })
  const id = randomUUID()
  const request = { adapterId: scripted, worktreePath: folder, sessionId: id, initialPrompt: 'say hello' }
  const started = manager.startSession({ ...request, overrides: { modelId: 'large', modeId: 'edit' } })
  // The log's first entry shows that the process runs. Picking earlier would test a session
  // without a process.
  await waitUntil(() => agent.log().length > 0, { what: 'the agent' })
  // Replaces all picks of the request, so the model `large` must not reach the agent later.
  await manager.applySessionPreset(id, { id: 'careful', applied: { modeId: 'ask' } })
  await manager.setSessionConfigOption(id, 'effort', 'high')
  await manager.setSessionMode(id, 'plan')
  expect(manager.findSessionRecord(id)).toMatchObject({ state: 'spawning', currentModeId: 'plan' })
  writeFileSync(isOpen, '')
  await started
  await settled(id, 'unread')
  const sent = agent.log().filter(({ text }) => /"session\/(set_|prompt)/.test(text))
  // Only the last state is sent: `plan` without the `ask` and `edit` before it, then the effort,
  // and the prompt after both.
  expect(sent.map(({ text }) => (JSON.parse(text) as { params: object }).params)).toMatchObject([
    { modeId: 'plan' },
    { configId: 'effort', value: 'high' },
    { prompt: expect.anything() },
  ])
})

test.each([
  { event: 'a refused start', start: { overrides: { modeId: 'readonly' } } },
  { event: 'a crash', start: { overrides: { modeId: 'edit' } } },
])('picks after $event are shown, and hold for the next agent', async ({ start }) => {
  const modes = { readonly: { rank: 0, level: 'plan' as const } }
  const strict = { modeLevels: { refuseUnappliedRestriction: true, launchAs: {}, modes } }
  const { manager, id, record, settled } = await openSession({ adapter: strict }, start)
  // Renamed, because `process` would hide the global whose `kill` is needed next. A refused start
  // has left no process to kill.
  const { process: running } = record()
  if (running) process.kill(running.pid, 'SIGKILL')
  await settled(id, 'errored')
  await manager.setSessionMode(id, 'plan')
  await manager.setSessionConfigOption(id, 'model', 'large')
  // The effort was not picked and stays at the agent's `low`. The same values are expected before
  // and after the restart.
  const picked = { currentModeId: 'plan', configOptions: [{ currentValue: 'large' }, { currentValue: 'low' }] }
  expect(record()).toMatchObject({ state: 'errored', ...picked })
  await manager.restartSession(id)
  expect(record()).toMatchObject({ process: { pid: expect.any(Number) }, ...picked })
})

test('a mode to which the agent went by itself holds when a prompt starts it again after a crash', async () => {
  const { manager, id, record, settled } = await openSession()
  const update = { sessionUpdate: 'current_mode_update', currentModeId: 'plan' }
  // The agent reports the mode by itself and then dies, so no call to the manager has ever picked
  // `plan`.
  await manager.sendPrompt(id, { text: promptOf({ do: 'update', update }, { do: 'die', code: 1 }) })
  await settled(id, 'errored')
  await manager.sendPrompt(id, { text: 'say hello' })
  expect(record()).toMatchObject({ process: { pid: expect.any(Number) }, currentModeId: 'plan' })
})

test('a pick counts for an agent that is about to be started for a stored conversation', async () => {
  const probeAbsence = vi.fn<() => Promise<string>>(async () => 'unknown')
  const externalTranscripts = { probeAbsence } as unknown as AgentAdapter['externalTranscripts']
  const start = { initialPrompt: 'say hello' }
  const { manager, id, record, settled } = await openSession({ adapter: { externalTranscripts } }, start)
  await settled(id, 'unread')
  await manager.stopSession(id)
  // Replaced only after the stop, so that the pick falls into the reconnect: the manager asks
  // about the stored conversation and has not started the agent yet.
  probeAbsence.mockImplementation(async () => {
    await manager.setSessionMode(id, 'plan')
    return 'unknown'
  })
  await manager.reconnectSession(id)
  expect(record()).toMatchObject({ process: { pid: expect.any(Number) }, currentModeId: 'plan' })
})

test('an agent that has outlived its back end gets what is picked before the next one has found it', async () => {
  const { id, agent, restart } = await openSession({ road: 'Orbiter' })
  const { manager } = await restart()
  // Not awaited, so that the pick comes while the new manager is still looking for the running
  // agent.
  const recovered = manager.recoverOrbiterSessions()
  await manager.setSessionMode(id, 'plan')
  await recovered
  expect(agent.received('session/set_mode')).toMatchObject([{ params: { modeId: 'plan' } }])
})

test('overrides that are taken back leave the choice to the agent, in one go and without a restart', async () => {
  const start = { overrides: { modelId: 'large', modeId: 'plan', configOverrides: { effort: 'high' } } }
  const { manager, id, stored, agent, starts } = await openSession({}, start)
  // The start has sent options of its own for `large` and `high`. They are cut off below.
  const before = agent.received('session/set_config_option').length
  // The overrides are replaced as a whole: model and effort are missing here, so both go back to
  // what the agent had chosen, `small` and `low`.
  await manager.setSessionOverrides(id, { modeId: 'edit' })
  const options = agent.received('session/set_config_option').slice(before)
  expect(options.map(({ params }) => [params.configId, params.value])).toEqual([
    ['model', 'small'],
    ['effort', 'low'],
  ])
  expect(agent.received('session/set_mode').at(-1)!.params).toMatchObject({ modeId: 'edit' })
  expect([stored(), starts()]).toMatchObject([{ modeId: 'edit' }, 1])
})

test('what only a new agent takes gives the session one, and is forgotten when that fails', async () => {
  const { manager, id, stored, record, starts, context } = await openSession()
  await manager.setSessionOverrides(id, { launchConfigOverrides: { profile: 'a' } })
  expect([starts(), stored()]).toMatchObject([2, { launchConfigOverrides: { profile: 'a' } }])
  await manager.setSessionMode(id, 'edit')
  // Changes the mode together with something that needs a new agent. That agent must come up with
  // `plan`, not with the `edit` picked before.
  await manager.setSessionOverrides(id, { modeId: 'plan', launchConfigOverrides: { profile: 'c' } })
  expect([record().currentModeId, stored()?.modeId]).toEqual(['plan', 'plan'])
  const before = stored()
  // Without a launch command no new agent can start, which makes the next change fail.
  vi.spyOn(context.chat.launchCommands, 'buildLaunchCommand').mockReturnValue(null)
  await expect(manager.setSessionOverrides(id, { launchConfigOverrides: { profile: 'b' } })).rejects.toThrow(
    'not found',
  )
  // The profile `c` and the mode `plan` are still stored; nothing of the failed `b` remains.
  expect(stored()).toEqual(before)
})

test('the way back to a model that the agent names only while it is chosen stays, and takes a new agent', async () => {
  const { manager, id, stored, record, starts, context, settled } = await openSession()
  await manager.setSessionConfigOption(id, 'model', 'large')
  // The agent no longer names `small`, as if it had been offered only while it was chosen.
  const configOptions = [select('model', 'model', ['large', 'huge'])]
  const update = { sessionUpdate: 'config_option_update', configOptions }
  await manager.sendPrompt(id, { text: promptOf({ do: 'update', update }) })
  await settled(id, 'unread')
  const modelsOf = ({ configOptions: [model] = [] } = record()) => model?.type === 'select' && model.options
  // `small` is kept from the earlier list and stands before those that the agent names now.
  expect(modelsOf()).toMatchObject([{ value: 'small' }, { value: 'large' }, { value: 'huge' }])

  // Refuses one call only, so it has to be set up again for each pick.
  const refuse = () => vi.spyOn(context.live.acp.get(id)!, 'setConfigOption').mockRejectedValueOnce(new Error('No'))
  refuse()
  await expect(manager.setSessionConfigOption(id, 'model', 'huge')).rejects.toThrow('No')
  refuse()
  await manager.setSessionConfigOption(id, 'model', 'small')
  // The refusal of `huge`, which the agent names itself, was passed on and started nothing. That
  // of `small` led to the second agent.
  expect([starts(), record().configOptions?.[0]?.currentValue, stored()]).toEqual([2, 'small', { modelId: 'small' }])
})

test('artifacts are switched with a new agent, and stay on once a conversation has them', async () => {
  const { manager, id, starts, settled, context } = await openSession()
  const turn = (isOn: boolean) => manager.setSessionConfigOption(id, 'orvane.artifacts', isOn)
  await turn(true)
  await turn(true)
  // The second `turn(true)` changes nothing, so there is one new agent and not two.
  expect([starts(), context.live.acp.get(id)!.artifactsOn]).toEqual([2, true])
  // Left running, so that the switch meets a session in the middle of its restart.
  const restart = manager.restartSession(id)
  await expect(turn(false)).rejects.toMatchObject({ code: 'session_restarting' })
  await restart
  // Gives the conversation a turn with artifacts on; from then on they can't be switched off.
  await manager.sendPrompt(id, { text: 'say hello' })
  await settled(id, 'unread')
  await expect(turn(false)).rejects.toMatchObject({ code: 'session_artifacts_locked' })
})

const adapter = { mcp: { launchState: true } } as unknown as Partial<AgentAdapter>

test('MCP servers are switched for one session, by a new agent where the running one takes no others', async () => {
  const plain = await openSession()
  await expect(plain.manager.setSessionMcpServer(plain.id, 'docs', true)).rejects.toThrow('cannot switch MCP servers')

  const script = { initialize: { agentCapabilities: { loadSession: true, sessionCapabilities: {} } } }
  const { manager, id, stored, starts, settled } = await openSession({ adapter, script })
  // The turn goes on for 300 ms after its text, long enough for the switches to arrive while the
  // agent works.
  await manager.sendPrompt(id, { text: promptOf({ do: 'say', text: 'At work.' }, { do: 'wait', ms: 300 }) })
  await settled(id, 'running')
  for (const name of ['docs', 'mail', 'files']) await manager.setSessionMcpServer(id, name, false)
  // All three switches are stored at once, but the running turn is not cut off: there is still one
  // agent.
  expect([stored(), starts()]).toEqual([{ mcpServers: { docs: false, mail: false, files: false } }, 1])
  // One new agent takes all three switches together.
  await waitUntil(() => starts() === 2, { what: 'a new agent once the turn is over' })
  await settled(id, 'idle')

  await manager.stopSession(id)
  // `null` takes a switch back instead of setting it. With the last one gone no overrides are
  // left, and a session at rest starts no agent for it.
  for (const name of ['docs', 'mail', 'files']) await manager.setSessionMcpServer(id, name, null)
  expect([stored(), starts()]).toEqual([undefined, 2])
})
