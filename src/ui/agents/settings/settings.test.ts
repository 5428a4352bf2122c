/*
 * Checks the plain functions behind the agent picker and the preset menu: how rows are built and
 * labelled, what switching accounts leads to, which picks survive a catalog, and how presets are
 * offered and saved. Nothing is rendered; small helpers build accounts, rows and options, and the
 * results are compared as data. Several fixtures are shared, so a change to one reaches other
 * tests: picks serves both the catalog test and the preset 'Careful'.
 */
import { expect, test, vi } from 'vitest'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import { normalizePresetOptions, type AgentPreset } from '#common/agents/selection/launch-options.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { AccountCapabilities } from '#ui/work/agents/adapter-capabilities.ts'
import {
  buildAgentAccountOptions,
  decodeAgentOption,
  encodeAgentOption,
  resolveAccountSwitchContinuation,
} from '#ui/work/agents/agent-options.ts'
import { agentPickerRowLabel, buildAgentPickerRows } from '#ui/work/agents/picker-rows.ts'
import { buildPresetGroup, buildSavePresetProps, noPresetValue } from './presets.ts'
import { defaultedSelectionFields, reconcileCatalogSelection } from './selection.ts'

const account = (id: string, more: Partial<ListedAgentAccount> = {}): ListedAgentAccount => ({
  id,
  baseAdapterId: 'one',
  isCli: id === 'cli',
  label: '',
  login: `${id}@example.com`,
  ...more,
})
/**
 * The agent's id is its name in lower case, so 'One' fits the baseAdapterId 'one' of the accounts
 * above.
 */
const optionsOf = (name: string, accounts: ListedAgentAccount[], topLabel?: string) =>
  buildAgentAccountOptions({
    agent: { id: name.toLowerCase(), name },
    accounts,
    // The label is used only for an account whose login is null or undefined.
    loginLabel: ({ login, label }) => login ?? label,
    topLabel,
  })

const one = optionsOf('One', [account('cli'), account('work', { label: 'Work' })])
/**
 * An agent with no accounts still yields one option, which the label test reads as two[0].
 */
const [two, three] = [optionsOf('Two', []), optionsOf('Three', [])]

test('agents with several accounts stand apart, and a search finds each by its agent', () => {
  // Reduces each row to its form, or to its kind for dividers and headings, so the whole order
  // compares as one list.
  const shape = (querying: boolean) =>
    buildAgentPickerRows([two, one, three], querying).map((row) => (row.kind === 'row' ? row.form : row.kind))
  // Two comes first as 'flat'. A divider and a heading then open the block of One with its two
  // accounts, and another divider parts it from Three.
  expect(shape(false)).toEqual(['flat', 'divider', 'heading', 'indented', 'indented', 'divider', 'flat'])
  // A search drops headings and dividers, so both accounts of One are 'qualified' and name their
  // agent themselves.
  expect(shape(true)).toEqual(['flat', 'qualified', 'qualified', 'flat'])
  // Without an agent that has several accounts there are no dividers, just one row for each agent.
  expect(buildAgentPickerRows([two, three], false)).toHaveLength(2)
})

test('above several accounts, the agent can stand for whichever is its default', () => {
  // With a topLabel, an extra option comes before the accounts; the one for 'work' is third and
  // isn't needed here.
  const [top, cli] = optionsOf('One', [account('cli'), account('work')], 'Default account')
  expect(decodeAgentOption(top!.value)).toEqual({ adapterId: 'one', accountId: null })
  expect(decodeAgentOption(cli!.value)).toEqual({ adapterId: 'one', accountId: 'cli' })
})

test.each([
  { name: 'the program’s own login', option: one[0]!, form: 'indented', label: ['', 'CLI', 'cli@example.com'] },
  { name: 'a named account', option: one[1]!, form: 'indented', label: ['', 'Work', 'work@example.com'] },
  {
    name: 'a named account that a search found',
    option: one[1]!,
    form: 'qualified',
    label: ['One', 'Work', 'work@example.com'],
  },
  { name: 'an agent without accounts', option: two[0]!, form: 'flat', label: ['', 'Two', ''] },
] as const)('$name reads as $label', ({ option, form, label }) => {
  // A missing lead or status becomes an empty string, so each case can list three parts.
  const { lead, primary, status } = agentPickerRowLabel({ option, form, adapterName: 'One' })
  expect([lead ?? '', primary, status ?? '']).toEqual(label)
})

const rowOf = (id: string, state: 'available' | 'current' | 'no-login' | 'ineligible') => ({
  account: account(id),
  accountId: id,
  state,
})
/**
 * One row for each state. 'now' is the account in use, 'out' needs a sign-in first, and 'own'
 * can't take over the conversation.
 */
const rows = [rowOf('now', 'current'), rowOf('free', 'available'), rowOf('out', 'no-login'), rowOf('own', 'ineligible')]

test.each([
  { picked: ['one', 'now'], kind: 'current' },
  { picked: ['one', 'free'], kind: 'same-conversation', signInFirst: false },
  { picked: ['one', 'out'], kind: 'same-conversation', signInFirst: true },
  { picked: ['one', 'own'], kind: 'new-session' },
  { picked: ['two', 'free'], kind: 'new-session' },
])('picking $picked means $kind', ({ picked: [adapterId = '', accountId = ''], ...expected }) => {
  const now = encodeAgentOption({ adapterId: 'one', accountId: 'now' })
  // In the last case 'free' is picked at agent 'two': although that account is available to 'one',
  // another agent means a new session.
  const picked = encodeAgentOption({ adapterId, accountId })
  // Only the fields that a case names are compared, so the cases without signInFirst say nothing
  // about it.
  expect(resolveAccountSwitchContinuation('one', now, picked, rows)).toMatchObject(expected)
})

const model = {
  id: 'model',
  name: 'Model',
  category: 'model',
  type: 'select',
  currentValue: 'swift',
  options: [{ value: 'swift', name: 'Swift' }],
} as SessionConfigOption
/**
 * Offers the single mode 'ask' and, through the model option, the single model 'swift'.
 */
const catalog = {
  availableModes: [{ id: 'ask', name: 'Ask' }],
  currentModeId: null,
  configOptionsByModel: { __default__: [model] },
  defaultModelId: null,
  catalogAccountKey: '',
  catalogIsFallback: false,
} as unknown as AccountCapabilities
/**
 * The catalog above knows the mode 'ask' but not the model 'gone', so exactly one of the two picks
 * can be dropped.
 */
const picks = normalizePresetOptions({ modelId: 'gone', modeId: 'ask' })
const settled = { isProbing: false, terminalLaunch: false, presetChosen: false }

test('picks that an account lacks are dropped, unless nobody can tell what it has', () => {
  expect(reconcileCatalogSelection(catalog, picks, settled)).toEqual({
    modelId: null,
    modeId: 'ask',
    configOverrides: {},
  })
  // Null means that nothing has to change: 'swift' and 'ask' are both on offer.
  expect(reconcileCatalogSelection(catalog, { ...picks, modelId: 'swift' }, settled)).toBeNull()
  // Neither a fallback catalog nor a running probe proves that 'gone' is missing, so the pick is
  // left alone.
  expect(reconcileCatalogSelection({ ...catalog, catalogIsFallback: true }, picks, settled)).toBeNull()
  expect(reconcileCatalogSelection(catalog, picks, { ...settled, isProbing: true })).toBeNull()
})

test('a field follows the agent’s default until something was picked or seen', () => {
  const fields = (state: Parameters<typeof defaultedSelectionFields>[0], pending = {}) =>
    defaultedSelectionFields(state, { configOptions: [model] }, catalog, null, pending)
  // True means that the field follows the agent's default.
  expect(fields({})).toEqual({ model: true, mode: true, effort: true })
  expect(fields({ overrides: { modelId: 'swift' } })).toMatchObject({ model: false, mode: true })
  // Pending picks are keyed by field, as 'model', whereas overrides use 'modelId'; either one ends
  // the default.
  expect(fields({}, { model: 'swift' })).toMatchObject({ model: false })
  expect(fields({ observed: { effortId: 'high' } })).toMatchObject({ effort: false })
  // Once the state has options of its own, there is no answer at all, rather than three times
  // false.
  expect(fields({ ownOptions: [model] })).toBeUndefined()
})

const presets: AgentPreset[] = [{ id: 'p', name: 'Careful', adapterId: 'one', options: picks }]

test('presets are offered for their own agent, and "none" is told as such', () => {
  const onPresetChange = vi.fn<(id: string | null) => void>()
  const labels = { label: 'Preset', none: 'None', changed: (name: string) => `${name} (changed)` }
  const group = (adapterId: string, presetId: string | null) =>
    buildPresetGroup({ presets, adapterId, presetId, dirty: true, labels, onPresetChange })
  expect(group('two', 'p')).toBeUndefined()
  // An id that no preset has falls back to none, even though dirty is set.
  expect(group('one', 'gone')).toMatchObject({ selected: noPresetValue })
  // An edit changes just the label; the selected value stays 'p'.
  expect(group('one', 'p')).toMatchObject({ selected: 'p', selectedLabel: 'Careful (changed)' })
  // The menu needs a string for "none", so the group turns noPresetValue back into null for its
  // owner.
  group('one', 'p')!.onSelect(noPresetValue)
  expect(onPresetChange).toHaveBeenCalledWith(null)
})

test('a preset is stored under a new name, or over the one that is applied', async () => {
  const stored: AgentPreset[][] = []
  const props = buildSavePresetProps({
    adapterId: 'one',
    adapterName: 'One',
    presets,
    current: presets[0],
    options: () => normalizePresetOptions({ modelId: 'swift' }),
    // persist gets a function from the old list to the new one. It is applied to the same presets
    // each time, so the second save doesn't build on the first.
    persist: async (change) => stored.push(change(presets)),
    afterOverwrite() {},
    afterCreate() {},
  })
  // Names are compared without outer spaces and without regard to case, so ' careful ' clashes
  // with 'Careful'.
  expect([props.isNameTaken(' careful '), props.isNameTaken('Fast')]).toEqual([true, false])
  await props.save()
  await props.save(' Fast ')
  // save() without a name overwrites 'Careful', whose model goes from 'gone' to 'swift'. save('
  // Fast ') trims the name and appends a preset, leaving 'Careful' at 'gone'.
  expect(stored.map((list) => list.map(({ name, options }) => [name, options.modelId]))).toEqual([
    [['Careful', 'swift']],
    [
      ['Careful', 'gone'],
      ['Fast', 'swift'],
    ],
  ])
})
