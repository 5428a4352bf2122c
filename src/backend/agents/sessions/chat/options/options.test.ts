/*
 * Tests how picks of model, mode and options travel from a launch or a user to the agent, and what
 * happens when the agent or an organisation won't have them. The sessions talk to a scripted
 * agent, whose log shows what was sent and in which order, while the session's own log shows what
 * the user is told. The picks at a launch come first, then those made while the session lives,
 * then reports of the model that answered, and last the limits of an organisation.
 */
import { describe, expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { OrganisationCaps } from '#backend/agents/launch/caps/organisation-caps.ts'
import { noOrganisation } from '#backend/agents/launch/testing/quiet-launching.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { promptOf, type ScriptedAgent } from '#test/kit/scripted-agent.ts'
import type { ChatSessionCallbacks } from '../session-callbacks.ts'
import { openBackEnd, settled, transcriptOf, type Road } from '../testing/test-session.ts'

/**
 * The first value is the current one, and names are the values in capitals, so that a test can
 * tell a name from a value. `more` is spread last and replaces what it repeats.
 */
const select = (id: string, values: string[], more: Partial<SessionConfigOption> = {}) => ({
  type: 'select' as const,
  id,
  name: id,
  currentValue: values[0]!,
  options: values.map((value) => ({ value, name: value.toUpperCase() })),
  ...more,
})
const models = select('model', ['steady', 'quick'], { category: 'model' })
const effort = select('effort', ['low', 'high'])
const fast = { type: 'boolean', id: 'fast', name: 'fast', currentValue: false }

/**
 * Reads the requests that set something out of the agent's log, in the order sent, whether or not
 * the agent then accepted them. An option gives 'effort=high', `set_mode` gives 'mode=code', and
 * the older model request gives 'legacy model=b'.
 */
const picksOf = (agent: ScriptedAgent) =>
  agent
    .log()
    .flatMap(({ kind, text }) => (kind === 'line' ? [JSON.parse(text) as { method?: string; params?: unknown }] : []))
    .filter(({ method = '' }) => /set_(mode|model|config_option)$/.test(method))
    .map(({ params }) => {
      const { configId, value, modeId, modelId } = params as Record<string, string | boolean | undefined>
      return `${String(configId ?? (modeId ? 'mode' : 'legacy model'))}=${String(value ?? modeId ?? modelId)}`
    })

const session = (configOptions: unknown[]) => ({ session: { configOptions } })

describe('what a launch asks for', () => {
  // `sent` is what must reach the agent, in this order, and `said` is what the log calls the
  // dropped picks. In the second case `fast` falls out because the text 'true' is no boolean, and
  // 'orvane.artifacts' goes unmentioned although it isn't sent either. In the third,
  // `modeConfigOptionId` makes `effort` carry the mode, so the dropped 'high' is reported as a
  // mode rather than as an option.
  test.each<{
    name: string
    overrides: LaunchOverrides
    adapter?: Partial<AgentAdapter>
    sent: string[]
    said?: string
  }>([
    {
      name: 'is set in the order in which it depends on each other',
      overrides: { configOverrides: { effort: 'high', fast: true }, modeId: 'code', modelId: 'quick' },
      sent: ['model=quick', 'mode=code', 'effort=high', 'fast=true'],
    },
    {
      name: 'is left out where the agent does not offer it',
      overrides: {
        modelId: 'gone',
        modeId: 'gone',
        configOverrides: { effort: 'gone', fast: 'true', other: 'x', 'orvane.artifacts': true },
      },
      sent: [],
      said: 'unknown model, unknown mode, unknown select config, invalid boolean config, unknown config',
    },
    {
      name: 'may carry the mode in an option',
      overrides: { configOverrides: { effort: 'high' } },
      adapter: { modeLevels: { modeConfigOptionId: 'effort', launchAs: {}, modes: {} } },
      sent: [],
      said: 'unknown mode',
    },
  ])('$name', async ({ overrides, adapter, sent, said = '' }) => {
    const { start, agent, lines } = openBackEnd({ script: session([models, effort, fast]), adapter })
    await start({ overrides })
    expect(picksOf(agent)).toEqual(sent)
    const dropped = lines.flatMap(({ message }) => /dropping (.*) override/.exec(message)?.[1] ?? [])
    expect(dropped.join(', ')).toBe(said)
  })

  test('refuses to go on without its model, or without the mode that restricts the agent', async () => {
    const restricted: Partial<AgentAdapter> = {
      requiresOwnCatalog: true,
      modeLevels: { refuseUnappliedRestriction: true, launchAs: {}, modes: { readonly: { rank: 0, level: 'plan' } } },
    }
    const { start } = openBackEnd({ script: session([models]), adapter: restricted })
    await expect(start({ overrides: { modelId: 'gone' } })).rejects.toMatchObject({
      reason: 'launch_refused',
      message:
        'Scripted agent model "gone" is unavailable in the agent\'s current model list. Select an available model or Default.',
    })
    await expect(start({ overrides: { modeId: 'readonly' } })).rejects.toMatchObject({ reason: 'runtime_unsupported' })
    const refuses = { answers: { 'session/set_mode': { error: { message: 'No' } } } }
    // Only 'plan' has an entry here. Its refusal therefore ends the start, since the agent would
    // run with more than was asked for, while the refusal of 'code' further down is put up with
    // and leaves the session in 'ask'.
    const strict = { ...restricted.modeLevels!, modes: { plan: { rank: 0, level: 'plan' as const } } }
    const { start: startRefusing, log } = openBackEnd({ script: refuses, adapter: { modeLevels: strict } })
    await expect(startRefusing({ overrides: { modeId: 'plan' } })).rejects.toThrow("won't run it unrestricted")
    expect(transcriptOf(log())).toEqual(['status: launch_pick_refused'])
    await expect(startRefusing({ overrides: { modeId: 'code' } })).resolves.toMatchObject({ currentModeId: 'ask' })
  })
})

describe.each<Road>(['child', 'Orbiter'])('picks of an agent in its %s', (road) => {
  test('are shown at once, sent once, and taken back when the agent refuses', async () => {
    const script = { ...session([models, effort]), answers: { 'session/set_mode': { error: { message: 'No' } } } }
    const { start, agent } = openBackEnd({ road, script })
    const chat = await start()
    chat.turnModelId = 'steady-1'
    // Both calls are made before either is awaited, so the second repeats a pick that is still
    // under way, and one request has to serve both.
    const both = [chat.setConfigOption('model', 'quick'), chat.setConfigOption('model', 'quick')]
    expect(chat.getCapabilitiesSnapshot()).toMatchObject({ currentModelId: 'quick' })
    await Promise.all(both)
    expect(picksOf(agent)).toEqual(['model=quick'])
    expect(chat.toRecord().configOptions).toMatchObject([{ currentValue: 'quick' }, { currentValue: 'low' }])
    expect(chat.turnModelId).toBeUndefined()

    const refused = chat.setMode('code')
    expect(chat.toRecord().currentModeId).toBe('code')
    await expect(refused).rejects.toThrow('No')
    expect(chat.toRecord().currentModeId).toBe('ask')
    await expect(chat.setConfigOption('orvane.artifacts', true)).rejects.toThrow(
      'The artifacts switch is applied by restarting the session',
    )
  })
})

test('an agent whose turn keeps its mode says so when it is restricted meanwhile, and only then', async () => {
  const modes = { ask: { rank: 1 }, code: { rank: 2 } }
  const adapter: Partial<AgentAdapter> = { modeLevels: { launchAs: {}, modes, holdsForTurn: true } }
  const { start, log } = openBackEnd({ adapter })
  const chat = await start({ overrides: { modeId: 'code' } })
  const notices = () => log().flatMap((update) => (update.type === 'status' && update.notice ? [update.message] : []))
  // The turn runs for 300 ms so that the mode is changed inside it. Going from rank 2 to rank 1
  // then brings the notice.
  chat.sendPrompt(promptOf({ do: 'wait', ms: 300 }))
  await settled(chat, 'running')
  await chat.setMode('ask')
  const notice = 'Scripted agent stays in Code until this turn ends. Stop the turn to restrict it at once.'
  expect(notices()).toEqual([notice])
  // Raising the mode again says nothing, and neither does the same restriction once the turn has
  // ended, as no turn holds the old mode any more. The list therefore stays at one notice.
  await chat.setMode('code')
  await settled(chat, 'unread')
  await chat.setMode('ask')
  expect(notices()).toEqual([notice])
})

test('a pick that the agent takes without a word stays', async () => {
  // A null result carries no options to take the new state from, so the session has to keep the
  // pick that it already shows.
  const answers = { 'session/set_config_option': { result: null } }
  const { start } = openBackEnd({ script: { ...session([models]), answers } })
  const chat = await start()
  await chat.setConfigOption('model', 'quick')
  expect(chat.currentModelId).toBe('quick')
})

test('a refused model gives the turn its model back, unless another one was picked meanwhile', async () => {
  const refusal = { 'session/set_config_option': { error: { message: 'No' } } }
  const { start } = openBackEnd({ script: { ...session([models]), answers: refusal } })
  const chat = await start()
  chat.turnModelId = 'steady-1'
  await expect(chat.setConfigOption('model', 'quick')).rejects.toThrow('No')
  expect(chat).toMatchObject({ turnModelId: 'steady-1', currentModelId: 'steady' })
  // The second pick is made before the first is refused. Giving 'steady-1' back at that point
  // would undo the clearing that belongs to the newer pick, so `turnModelId` has to stay
  // undefined. `allSettled` lets a refusal pass without failing the test.
  const [first, second] = [chat.setConfigOption('model', 'quick'), chat.setConfigOption('model', 'steady')]
  await Promise.allSettled([first, second])
  expect(chat).toMatchObject({ turnModelId: undefined, currentModelId: 'steady' })
})

test('an agent of the older kind gets its model the older way', async () => {
  const legacy = { currentModelId: 'a', availableModels: [{ modelId: 'a' }, { modelId: 'b', name: 'B' }] }
  // -32601 is JSON-RPC's code for an unknown method. After it the same pick goes out a second
  // time, as the older model request, which is why two requests are expected below.
  const answers = { 'session/set_config_option': { error: { message: 'No such method', code: -32601 } } }
  const { start, agent } = openBackEnd({ script: { session: { configOptions: null, models: legacy }, answers } })
  const chat = await start({ overrides: { modelId: 'b' } })
  expect(picksOf(agent)).toEqual(['model=b', 'legacy model=b'])
  expect(chat.getCapabilitiesSnapshot()).toMatchObject({
    currentModelId: 'b',
    agentDefaultModelId: 'a',
    uniformModelOptions: true,
    configOptions: [{ id: 'model', currentValue: 'b', options: [{ name: 'a' }, { name: 'B' }] }],
  })
})

test('a turn that another model answers is told of, by names that differ', async () => {
  const adapter: Partial<AgentAdapter> = {
    resolvedModelReport: {
      turnModelMetaKey: 'own/model',
      originMetaKey: 'own/origin',
      autonomousOriginKinds: ['task'],
    },
  }
  // Cut to five letters, 'quick' and 'quick-2' share the name 'quick', so the last notice has to
  // tell them apart by their ids.
  const same = {
    ...models,
    options: ['steady', 'quick', 'quick-2'].map((value) => ({ value, name: value.slice(0, 5) })),
  }
  const { start, log } = openBackEnd({ script: session([same]), adapter })
  const chat = await start()
  const answer = async (meta: Record<string, unknown>) => {
    const { delivery } = chat.sendPrompt(promptOf({ do: 'end', answer: { _meta: meta } }))
    await delivery
    await settled(chat, 'unread')
    chat.markRead()
  }
  await answer({ 'own/model': 'steady' })
  // The kind 'task' is listed in `autonomousOriginKinds`, so this turn's model isn't told of, and
  // it doesn't count as the last one either: the notice that follows still says 'from stead'.
  await answer({ 'own/model': 'quick', 'own/origin': { kind: 'task' } })
  await answer({ 'own/model': 'quick' })
  await answer({ 'own/model': 'quick-2' })
  const notices = log().flatMap((update) => (update.type === 'status' ? [update.message] : []))
  expect(notices).toEqual(['Model changed from stead to quick.', 'Model changed from quick to quick-2.'])
})

describe('an organisation that allows less', () => {
  const lowering = { level: 'edit' as const, orgName: 'Acme' }
  // Lowers 'code' to the given mode, where null means that the agent has none that is allowed.
  // Among the options it touches `effort` at 'high' alone and brings it to 'low'.
  const organisation = (to: string | null): OrganisationCaps => ({
    ...noOrganisation,
    planModeLowering: (_adapter, modeId) => (modeId === 'code' ? { ...lowering, from: 'code', to } : undefined),
    listOptionsAboveCap: (_adapter, options) =>
      options.flatMap(({ id, currentValue }) => {
        if (id !== 'effort' || currentValue !== 'high') return []
        const names = { from: 'High', to: 'Low' }
        return [
          { optionId: id, toValue: 'low', lowering: { ...lowering, from: 'effort:high', to: 'effort:low', names } },
        ]
      }),
  })
  const noticesOf = (log: ReturnType<typeof openBackEnd>['log']) =>
    log().flatMap((update) => (update.type === 'status' ? [update.message] : []))

  test.each<Road>(['child', 'Orbiter'])('lowers modes at the launch, and options that its %s raises', async (road) => {
    const { start, agent, log } = openBackEnd({ road, script: session([models, effort]) })
    const chat = await start({ services: { organisation: organisation('ask') }, overrides: { modeId: 'code' } })
    expect(chat.toRecord().currentModeId).toBe('ask')
    const raise = (value: string) =>
      promptOf({
        do: 'update',
        update: { sessionUpdate: 'config_option_update', configOptions: [models, { ...effort, currentValue: value }] },
      })
    chat.sendPrompt(raise('high'))
    await settled(chat, 'unread')
    // 'code' is sent first and lowered to 'ask' afterwards. The option is lowered in response to
    // the agent's own report, which may happen after the turn has settled, hence the waiting.
    await vi.waitFor(() => expect(picksOf(agent)).toEqual(['mode=code', 'mode=ask', 'effort=low']))
    await vi.waitFor(() =>
      expect(noticesOf(log)).toEqual([
        'Acme allows up to edit, so Scripted agent switched from Code to Ask.',
        'Acme allows up to edit, so Scripted agent switched from High to Low.',
      ]),
    )
  })

  test('says so when the agent cannot be lowered, and holds back new MCP servers', async () => {
    const onModeLoweringFailed = vi.fn<NonNullable<ChatSessionCallbacks['onModeLoweringFailed']>>()
    const { start, log, agent } = openBackEnd()
    const chat = await start({
      callbacks: { onModeLoweringFailed },
      services: { organisation: organisation(null) },
      overrides: { modeId: 'code' },
    })
    expect(onModeLoweringFailed).toHaveBeenCalledExactlyOnceWith({
      adapterId: 'scripted',
      strategy: 'acp',
      phase: 'launch',
      reason: 'no_allowed_mode',
      fromModeId: 'code',
      toModeId: null,
      maxLevel: 'edit',
    })
    // This is true although nothing is resumed: the organisation's limit is checked before the
    // question whether there is a conversation to resume, and true tells the caller that it
    // needn't start the agent anew.
    expect(chat.reapplyMcp(() => {})).toBe(true)
    expect(agent.received('session/resume')).toEqual([])
    expect(noticesOf(log)).toEqual([
      "Acme allows up to edit, but Scripted agent was unable to switch from Code. It's still running in Code.",
      'Acme allows up to edit. MCP changes apply after you switch to edit or lower and restart the session.',
    ])
  })
})
