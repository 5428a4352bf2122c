/*
 * Checks, with small made-up agents, how an organisation's cap limits launches and how freely one
 * agent may start another. The first group runs launches, lowerings and picks against a policy
 * that caps at one level. The second group works out how free a starting session is, then expects
 * a mode and an effort for the agent that such a session starts. Both groups share the agents, the
 * catalog and the policy builder at the top, which the tests read but don't change.
 */
import { describe, expect, test } from 'vitest'
import type { ModelCatalog } from '#common/agents/capabilities.ts'
import type { OrgAgentPolicy } from '#common/records/org-agent-policy.ts'
import { permissionRank, type PermissionLevel } from '#common/records/permission-level.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { ModeLevels } from '#backend/agents/adapters/members/management.ts'
import { launchSelectOption } from '#common/agents/selection/config-options.ts'
import { capLaunchPicks } from './org-policy.ts'
import { createOrganisationCaps } from './organisation-caps.ts'
import { describeStarterSession } from './starter.ts'
import { resolveTargetEffort, type TargetEffortRequest } from './target-effort.ts'
import { resolveTargetMode, type TargetModeRequest } from './target-mode.ts'

const allowAll = { id: 'allow_all', value: 'on' }

/** An agent with one mode for each level, called like the level with `-mode` behind. */
function agentWith(name: string, levels: PermissionLevel[], more: Partial<ModeLevels> = {}): AgentAdapter {
  const modes = Object.fromEntries(levels.map((level) => [`${level}-mode`, { level, rank: permissionRank(level) }]))
  // Entries in more.launchAs join those made from the levels or replace them, so Bold keeps its
  // entry for edit and gains one for full.
  const launchAs = {
    ...Object.fromEntries(levels.map((level) => [level, { modeId: `${level}-mode` }])),
    ...more.launchAs,
  }
  // The order of the spreads matters. What is in more may replace a default such as
  // liveModeObservable, but the merged launchAs comes last, or a partial one in more would wipe
  // out the entries made from the levels.
  const modeLevels = { modeConfigOptionId: 'mode', liveModeObservable: { acp: true }, ...more, modes, launchAs }
  return { id: name, name, command: name, args: [], terminalModeArgs: (id) => [id], modeLevels }
}
/**
 * Has a mode for every level, yet launchCandidates leaves out full-mode because it ranks above
 * auto. A start that has to pick from the candidates tops out at auto-mode.
 */
const rich = agentWith('Rich', ['plan', 'ask', 'edit', 'auto', 'full'])
/**
 * Full access here is edit-mode plus allow_all, so that candidate ranks as full although its mode
 * alone ranks as edit.
 */
const bold = agentWith('Bold', ['edit'], {
  permissionOptions: [allowAll.id],
  launchAs: { full: { modeId: 'edit-mode', configOption: allowAll } },
})
/**
 * Without modeLevels, levelsOf gives undefined for a chat and for a terminal alike.
 */
const plain: AgentAdapter = { id: 'Plain', name: 'Plain', command: 'plain', args: [] }

const capped = (maxPermissionLevel: PermissionLevel | null, more: Partial<OrgAgentPolicy> = {}) => ({
  orgName: 'Acme',
  policy: { enforceAgents: false, agents: {}, blockCustomAgents: false, maxPermissionLevel, ...more },
})
const choice = (id: string, category: string, ...values: string[]) =>
  launchSelectOption({
    id,
    name: 'Choice',
    category,
    values: values.map((value) => ({ value, name: value.toUpperCase() })),
  })
/**
 * The caps tests know this catalog for Rich alone, so Bold and Plain fall back to the unknown
 * default mode there. The effort cases rely on big having two levels and small having none.
 */
const catalog: ModelCatalog = {
  availableModes: [{ id: 'auto-mode', name: 'Auto' }],
  currentModeId: 'auto-mode',
  defaultModelId: 'big',
  configOptionsByModel: { big: [choice('effort', 'thought_level', 'low', 'high')], small: [] },
}

describe('an organisation', () => {
  const caps = (active: ReturnType<typeof capped> | null) =>
    createOrganisationCaps({ activePolicy: () => active, catalogOf: (id) => (id === rich.id ? catalog : undefined) })
  const tooFree = "Auto isn't allowed by Acme. Pick Edit files or lower."

  // The last column is the refusal under an edit cap. The constructor row guards the own-property
  // lookup, as a plain index into modes would find what every object inherits. The row before it
  // shows that plan-mode in modeId doesn't hide auto-mode in the launch options.
  test.each<[AgentAdapter, SessionStrategy, LaunchOverrides, string | null]>([
    [rich, 'acp', { modeId: 'edit-mode' }, null],
    [rich, 'acp', { modeId: 'auto-mode' }, tooFree],
    [rich, 'acp', { modeId: 'plan-mode', launchConfigOverrides: { mode: 'auto-mode' } }, tooFree],
    [rich, 'acp', { modeId: 'constructor' }, "constructor isn't allowed by Acme. Pick Edit files or lower."],
    // A chat is lowered as it starts; a terminal would run in its default mode.
    [rich, 'acp', {}, null],
    [rich, 'terminal', {}, tooFree],
    [bold, 'terminal', {}, "The default mode isn't allowed by Acme. Pick Edit files or lower."],
    [
      bold,
      'acp',
      { configOverrides: { allow_all: true } },
      "allow_all isn't allowed by Acme. Turn it off to continue.",
    ],
    [plain, 'acp', {}, 'Acme allows up to Edit files. Plain has no mode at that level or lower in Chat.'],
  ])('case %#', (adapter, strategy, overrides, refusal) => {
    const launchUnder = (active: ReturnType<typeof capped> | null) => {
      try {
        caps(active).assertAllowed(adapter, strategy, overrides)
        return null
      } catch (err) {
        return (err as Error).message
      }
    }
    // A cap of full counts as no cap, just like having no policy, so both let through what edit
    // refuses.
    expect([capped('edit'), capped('full'), null].map(launchUnder)).toEqual([refusal, null, null])
  })

  test('blocks the agents that its list leaves out', () => {
    const enforced = caps(capped(null, { enforceAgents: true, agents: { Rich: { enabled: true } } }))
    expect(() => enforced.assertAllowed(rich, 'acp')).not.toThrow()
    expect(() => enforced.assertAllowed(plain, 'acp')).toThrow("Plain isn't allowed by Acme.")
    // A custom id takes the agent out of the list's hands, so blockCustomAgents alone decides.
    const own = { ...plain, id: 'custom:a' }
    expect(() => caps(capped(null, { blockCustomAgents: true })).assertAllowed(own, 'acp')).toThrow('Acme')
  })

  test('lowers what runs above its cap, and puts picks back', () => {
    const active = capped('edit')
    // Candidates are tried from the freest down: auto-mode is above edit, then edit-mode fits and
    // is taken.
    expect(caps(active).planModeLowering(rich, 'full-mode')).toMatchObject({ to: 'edit-mode', level: 'edit' })
    expect(caps(capped('plan')).planModeLowering(bold, 'edit-mode')).toMatchObject({ to: null })
    expect(caps(active).listOptionsAboveCap(bold, [choice('allow_all', '', 'on', 'off')])).toMatchObject([
      { toValue: 'off', lowering: { from: 'allow_all:on', to: 'allow_all:off', names: { from: 'ON', to: 'OFF' } } },
    ])
    const cap = (picks: LaunchOverrides, stored: LaunchOverrides) =>
      capLaunchPicks({ adapter: bold, strategy: 'acp', picks, stored, active })
    const wild = { modeId: 'wild', configOverrides: { allow_all: 'on' } }
    // The stored mode sits in the mode option instead of modeId, and is found because the stored
    // overrides are folded first.
    expect(cap(wild, { configOverrides: { mode: 'edit-mode', allow_all: 'off' } })).toEqual({
      modeId: 'edit-mode',
      configOverrides: { allow_all: 'off' },
    })
    // The fallback is as unfit as the pick, so the mode and the option both drop out and nothing
    // is left.
    expect(cap(wild, wild)).toBeUndefined()
    const tame = { modeId: 'edit-mode' }
    expect(cap(tame, {})).toBe(tame)
  })
})

describe('an agent that starts an agent', () => {
  test('is as free as its live mode, else its pinned one, else a default that is known', () => {
    const modeOf = (strategy: SessionStrategy, overrides?: LaunchOverrides) =>
      describeStarterSession(
        rich,
        { stored: { overrides }, listed: { strategy, currentModeId: 'ask-mode' } },
        'auto-mode',
      ).starter.modeId
    const pinned = { configOverrides: { mode: 'plan-mode' } }
    // Rich's live mode can be observed in a chat only, so the listed ask-mode is ignored in a
    // terminal. The pinned mode counts there, and without one the default stays unknown, as Rich
    // has no terminalKnownDefaults.
    expect([modeOf('acp', pinned), modeOf('terminal', pinned), modeOf('terminal')]).toEqual([
      'ask-mode',
      'plan-mode',
      null,
    ])
    const stored = { overrides: { configOverrides: { allow_all: 'on' } } }
    expect(describeStarterSession(bold, { stored, listed: undefined }, null).starter.configOption).toEqual(allowAll)
  })

  test('is not free by a mode in which its own program may still ask', () => {
    const modeLevels = { permissionOptions: [allowAll.id], liveModeObservable: { terminal: true } }
    const agent = agentWith('Pilot', ['ask', 'edit', 'full'], modeLevels)
    const modeIn = (currentModeId: string) => {
      const listed = { strategy: 'terminal', currentModeId } as const
      return describeStarterSession(agent, { stored: { overrides: { modeId: 'ask-mode' } }, listed }, null).starter
        .modeId
    }
    // edit-mode is believed as listed. full-mode is not, because Pilot has permissionOptions, so
    // the pinned ask-mode stands in.
    expect([modeIn('edit-mode'), modeIn('full-mode')]).toEqual(['edit-mode', 'ask-mode'])
  })

  const launch = (level: string, more = {}) => ({ kind: 'launch', modeId: `${level}-mode`, level, ...more })
  const approval = (level: string, more = {}) => ({ kind: 'needs-approval', modeId: `${level}-mode`, level, ...more })
  const refused = (message: string) => ({ kind: 'refused', message })
  const another = 'agent from agent_list.'
  const modeCapped = { modeCapped: true }

  // The first column is the level of the starter's mode. Naming a freer mode needs approval, as
  // when edit names auto, but naming one above the organisation's cap is refused. A target with no
  // mode as low as the starter's needs approval too: Bold begins at edit, so a plan starter can't
  // launch it alone.
  test.each<[string | null, Partial<TargetModeRequest>, object]>([
    ['plan', {}, launch('plan')],
    ['full', { strategy: 'terminal' }, launch('full')],
    ['full', { active: capped('edit') }, launch('edit', modeCapped)],
    // A mode that isn't known ranks lowest, and inherits no default.
    [null, {}, launch('plan', modeCapped)],
    ['odd', { named: 'ask' }, approval('ask')],
    ['full', { preferTargetDefault: true }, launch('auto')],
    ['ask', { preferTargetDefault: true }, launch('ask', modeCapped)],
    ['edit', { named: 'auto' }, approval('auto')],
    ['full', { named: 'full' }, launch('auto', modeCapped)],
    [
      'full',
      { named: 'auto', active: capped('ask') },
      refused('mode:"auto" isn\'t allowed by Acme. Use mode:"ask" or lower.'),
    ],
    ['plan', { target: bold }, approval('edit')],
    ['auto', { target: bold }, launch('edit')],
    ['auto', { target: bold, named: 'full' }, approval('full', { modeId: 'edit-mode', configOption: allowAll })],
    [
      'auto',
      { target: bold, named: 'plan' },
      refused(
        `Bold has no read-only mode, so mode:"plan" can't be honoured. Use mode:"edit", or pick another ${another}`,
      ),
    ],
    [
      'auto',
      { target: bold, active: capped('ask') },
      refused(`Bold has no mode at or below ask, the most that Acme allows. Pick another ${another}`),
    ],
    [
      'auto',
      { target: agentWith('Wild', ['full']) },
      refused(`Wild has no mode Orvane can launch, so it can't start there on its own. Pick another ${another}`),
    ],
    ['full', { target: plain, defaultModeId: null }, { kind: 'launch', modeId: null, level: null }],
    [
      'plan',
      { target: { ...rich, terminalModeArgs: undefined }, strategy: 'terminal' },
      approval('full', { modeId: 'auto-mode' }),
    ],
    [
      'full',
      { target: plain, named: 'ask' },
      refused(
        `Plain has no modes Orvane can set, so mode:"ask" can't be honoured. Omit mode, or pick another ${another}`,
      ),
    ],
    [
      'full',
      { target: plain, active: capped('auto') },
      refused(`Plain has no modes Orvane can set, and Acme allows up to auto. Pick another ${another}`),
    ],
  ])('in %s, case %#', (level, request, expected) => {
    // Null stays null for a mode that isn't known, while odd becomes odd-mode, an id for which
    // Rich has no rank.
    const starter = { adapter: rich, modeId: level && `${level}-mode`, strategy: 'acp' as const }
    const base = { starter, target: rich, defaultModeId: 'auto-mode', preferTargetDefault: false, active: null }
    expect(resolveTargetMode({ ...base, strategy: 'acp', ...request })).toEqual(expected)
  })

  const effort = (value: string | null, more = {}) => ({ kind: 'launch', value, ...more })
  // The flag marks an effort that was dropped. With a catalog that can be verified, max on big is
  // flagged because big doesn't offer it, while small has no levels to lose and isn't flagged.
  const defaulted = effort(null, { effortDefaulted: true })

  // An inherited effort that doesn't fit gives way to the default, while a named one is refused
  // with a reason. If the catalog can't be verified, a named max goes through unchecked.
  test.each<[Partial<TargetEffortRequest>, object]>([
    [{}, effort('high')],
    [{ starterEffort: 'max' }, defaulted],
    [{ modelId: 'small' }, effort(null)],
    [{ launchCarriesEffort: false }, defaulted],
    [{ verifiable: false, named: 'max' }, effort('max')],
    [{ verifiable: false, modelId: 'small' }, defaulted],
    [{ named: 'max' }, refused('effort "max" is not offered by big. Allowed: low, high. Pass one of those as effort.')],
    [
      { launchCarriesEffort: false, named: 'low' },
      refused('Rich takes no effort when it runs in a terminal, so effort:"low" can\'t be honoured. Drop effort.'),
    ],
    [
      { modelId: 'small', named: 'low' },
      refused(
        'small has no effort levels Orvane can verify, so effort:"low" can\'t be honoured. Drop effort, or pick another model from agent_list.',
      ),
    ],
  ])('effort with %j', (request, expected) => {
    const base = { target: rich, catalog, modelId: 'big', starterModelId: 'big', starterEffort: 'high' }
    expect(resolveTargetEffort({ ...base, launchCarriesEffort: true, verifiable: true, ...request })).toEqual(expected)
  })
})
