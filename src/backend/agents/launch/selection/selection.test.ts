/*
 * Follows a person's picks from stored JSON to a launch: parsing them, resolving them against
 * defaults and presets, fitting them to a model catalogue, and turning them into terminal
 * arguments. The tables share one small catalogue and one agent, whose values are chosen so that a
 * result shows which source it came from. Some tests chain two steps, feeding the output of one
 * function to the next, because the two have to agree on where an option belongs.
 */
import { describe, expect, test } from 'vitest'
import type { CapabilityWireRecord, ModelCatalog } from '#common/agents/capabilities.ts'
import { catalogForAccount } from '#common/agents/catalog-for-account.ts'
import type { SessionConfigOption } from '#common/session/acp.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { launchSelectOption, modelIdsOf } from '#common/agents/selection/config-options.ts'
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import { fitOverridesToCatalog, pruneConfigOverrides } from '#common/agents/selection/fit-overrides.ts'
import {
  normalizePresetOptions,
  parseAgentPresets,
  parseLaunchOverrides,
} from '#common/agents/selection/launch-options.ts'
import { matchCatalogValue } from '#common/agents/selection/match-catalog-value.ts'
import { configOptionToOverride, overridesFromConfigOptions } from './option-overrides.ts'
import { resolveConfigOptions } from '#common/agents/selection/resolve-config-options.ts'
import { resolveAgentSelection } from '#common/agents/selection/resolve-selection.ts'
import { assertTerminalOverrides, terminalOverrideArgs } from './terminal-overrides.ts'

const named = (...values: string[]) => values.map((value) => ({ value, name: value }))
/**
 * The first value is the current one, so `big`, `ask` and `low` act as defaults below.
 */
const select = (id: string, category: string, ...values: string[]): SessionConfigOption => ({
  type: 'select',
  id,
  name: id,
  category,
  currentValue: values[0]!,
  options: named(...values),
})
/**
 * The model option has the id `engine`, so code that looks for the id `model` instead of the
 * category fails here.
 */
const common = [select('engine', 'model', 'big', 'small', 'new'), select('mode', 'mode', 'ask', 'plan')]
const standard: SessionConfigOption[] = [
  ...common,
  select('effort', 'thought_level', 'low', 'high'),
  { type: 'boolean', id: 'fast', name: 'Fast', currentValue: false },
  launchSelectOption({ id: 'tier', name: 'Tier', values: named('short', 'long') }),
]
/**
 * Three cases of a model: `big` has every option, `small` lacks effort, fast and tier, and `new`
 * is offered by `engine` but has no option list at all.
 */
const catalog: ModelCatalog = {
  availableModes: [],
  currentModeId: 'ask',
  defaultModelId: 'big',
  configOptionsByModel: { big: standard, small: common },
}
const agent: AgentAdapter = { id: 'a', name: 'A', command: 'a', args: [] }

describe('stored picks', () => {
  const picks = { adapterId: 'a', accountId: null, modelId: 'm', configOverrides: {}, launchConfigOverrides: {} }
  const preset = { schemaVersion: 2, presetId: 'p', adapterId: null, accountId: null }

  // What can't be understood becomes an empty selection instead of an error. The presence of
  // `modeId` decides between the two shapes: without it, a record counts as legacy even with
  // `schemaVersion` 2, while a `modeId` of the wrong type, 7, becomes null and the record keeps
  // its shape. Among legacy options the number 1 is dropped and the boolean stays.
  test.each([
    ['text', {}],
    [{ ...preset, presetId: 'default' }, {}],
    [{ ...preset, modelId: 'm' }, preset],
    [{ schemaVersion: 2, ...picks }, { legacy: picks }],
    [
      { schemaVersion: 2, ...picks, modeId: 7 },
      { schemaVersion: 2, ...picks, modeId: null },
    ],
    [{ legacy: { adapterId: '', configOverrides: { a: 1, b: true } } }, { legacy: { configOverrides: { b: true } } }],
    [{ legacy: {}, adapterId: 'a' }, {}],
  ])('%j is read as %j', (stored, expected) => {
    expect(parseAgentSelection(stored)).toEqual(expected)
  })

  test('presets and overrides keep what fits', () => {
    const one = { id: 'p', name: ' First ', adapterId: 'a', options: { modelId: '', mcpServers: { s: 'on' } } }
    // Of four presets one is left: the second repeats the id `p`, and the first one wins;
    // `default` isn't accepted as an id; and a list isn't valid as `options`. In the survivor an
    // empty model becomes null, and `on`, which is no boolean, is dropped.
    expect(
      parseAgentPresets([one, { ...one, name: 'Second' }, { ...one, id: 'default' }, { ...one, id: 'q', options: [] }]),
    ).toEqual([
      {
        ...one,
        name: 'First',
        options: { modelId: null, modeId: null, configOverrides: {}, launchConfigOverrides: {} },
      },
    ])
    expect(['', '{', '{"configOverrides":{}}', '{"modeId":"plan","x":1}'].map(parseLaunchOverrides)).toEqual([
      undefined,
      undefined,
      undefined,
      { modeId: 'plan' },
    ])
  })

  // The preset `usual` and the stored options of agent `a` name different models, `saved anew` and
  // `big`, so the result tells which of them was used. Likewise `firstChoice` differs from the
  // default agent.
  const ground = {
    defaults: {
      adapterId: 'a',
      defaultPresetId: 'usual',
      optionsByAgent: { a: normalizePresetOptions({ modelId: 'big', configOverrides: { x: '1', y: '1' } }) },
      accountByAgent: { a: 'work', b: 'other' },
    },
    available: ['b', 'a'],
    presets: parseAgentPresets([
      { id: 'p', name: 'P', adapterId: 'b', options: { modeId: 'plan' } },
      { id: 'usual', name: 'Usual', adapterId: 'a', options: { modelId: 'saved anew' } },
    ]),
    firstChoice: 'b',
  }

  // A missing preset falls back to its agent's stored options (`default`), or to the bare agent
  // where none are stored (`agent`), but without an agent it is unavailable. A missing agent isn't
  // replaced by another. Legacy options are laid over the defaults one by one: `y: 2` over `x: 1,
  // y: 1` gives `x: 1, y: 2`.
  test.each([
    [{}, { adapterId: 'a', accountId: 'work', inherited: true, presetId: 'usual', options: { modelId: 'saved anew' } }],
    [preset, { adapterId: 'b', accountId: 'other', presetId: 'p', options: { modeId: 'plan' }, presetFallback: null }],
    [{ ...preset, adapterId: 'b', accountId: 'mine' }, { accountId: 'mine' }],
    [
      { ...preset, presetId: 'gone' },
      { is: 'unavailable', adapterId: null },
    ],
    [
      { ...preset, presetId: 'gone', adapterId: 'a' },
      { adapterId: 'a', options: { modelId: 'big' }, presetFallback: 'default' },
    ],
    [
      { ...preset, presetId: 'gone', adapterId: 'b' },
      { presetId: null, presetFallback: 'agent' },
    ],
    [
      { ...preset, presetId: 'default', adapterId: 'b' },
      { adapterId: 'b', presetFallback: null },
    ],
    [
      { schemaVersion: 2, ...picks, modeId: null, adapterId: 'gone' },
      { is: 'unavailable', adapterId: 'gone' },
    ],
    [
      { adapterId: 'gone', accountId: 'mine' },
      { is: 'unavailable', adapterId: 'gone' },
    ],
    [
      { configOverrides: { y: '2' } },
      { adapterId: 'a', accountId: 'work', inherited: false, options: { configOverrides: { x: '1', y: '2' } } },
    ],
  ])('%j resolves to %j', (stored, expected) => {
    expect(resolveAgentSelection(parseAgentSelection(stored), ground)).toMatchObject(expected)
  })

  test('the first agent there is stands in only for a person who has none yet', () => {
    const newcomer = { ...ground, defaults: { ...ground.defaults, adapterId: null } }
    expect(resolveAgentSelection({}, newcomer)).toMatchObject({ adapterId: 'b', inherited: true })
    expect(resolveAgentSelection({}, { ...newcomer, firstChoice: null })).toEqual({ is: 'none' })
  })
})

describe('against a catalogue', () => {
  // Without a model, options are checked against those of `big`, the default. In the first row
  // nothing survives: the model, mode and effort aren't offered, and `tier` is a launch-time
  // option in the wrong member; so the result is undefined, not an empty object. The options of
  // `new` can't be checked, hence `any` stays. The text `true` becomes a boolean for `fast`.
  test.each<[LaunchOverrides, LaunchOverrides | undefined]>([
    [{ modelId: 'old', modeId: 'wild', configOverrides: { effort: 'max', tier: 'long' } }, undefined],
    [{ modelId: 'small', configOverrides: { effort: 'low' } }, { modelId: 'small' }],
    [
      { modelId: 'new', configOverrides: { any: 'x' } },
      { modelId: 'new', configOverrides: { any: 'x' } },
    ],
    [
      { configOverrides: { fast: 'true' }, mcpServers: { s: false } },
      { configOverrides: { fast: true }, mcpServers: { s: false } },
    ],
    [{ launchConfigOverrides: { effort: 'low', tier: 'long' } }, { launchConfigOverrides: { tier: 'long' } }],
  ])('%j fits as %j', (overrides, expected) => {
    expect(fitOverridesToCatalog(catalog, overrides)).toEqual(expected)
  })

  test('what cannot be checked is kept, and a conversion counts as a change', () => {
    const overrides = { modelId: 'old', launchConfigOverrides: { effort: 'low' } }
    const unverified = { ...catalog, configOptionsByModel: { old: [] }, launchOptionsUnverified: true }
    expect(fitOverridesToCatalog(unverified, overrides)).toEqual(overrides)
    // The result tells whether something changed: `true` fits as it is, while the text has to be
    // converted.
    expect([true, 'true'].map((fast) => pruneConfigOverrides({ fast }, standard, false))).toEqual([false, true])
  })

  test.each([
    ['maker/Opus', 'maker/Opus'],
    ['OPUS', 'maker/Opus'],
    ['Large one (1M context)', 'large'],
    ['x-opus-large-4', 'large'],
    ['x-two-part-1', null],
    ['default', null],
  ])('%s means %s', (reported, expected) => {
    // Case and a note in brackets don't matter, and a value may be found as a part of a longer
    // reported id. `two-part` has a hyphen of its own and isn't found that way, and `default`
    // gives null although it is offered.
    const offered = [...named('default', 'maker/Opus', 'two-part'), { value: 'large', name: 'Large One' }]
    expect(matchCatalogValue(reported, offered)).toBe(expected)
  })

  test('options show the overrides, then what the selection may change', () => {
    const overrides = { modeId: 'plan', configOverrides: { effort: 'high' }, launchConfigOverrides: { tier: 'long' } }
    // Overrides win over the selection for mode and effort. No override names a model, so `odd` is
    // taken from the selection, added at the end of the offered models, and shown with the options
    // of the default model.
    const shown = resolveConfigOptions(catalog, overrides, { modelId: 'odd', modeId: 'wild', effortId: 'max' })
    expect(shown.configOptions.map(({ currentValue }) => currentValue)).toEqual(['odd', 'plan', 'high', false, 'long'])
    expect([shown.currentModeId, modelIdsOf(shown.configOptions).at(-1)]).toEqual(['plan', 'odd'])
    // `the-small-2` is matched to `small`, which has no options besides model and mode, so the way
    // back yields no `configOverrides`.
    const { configOptions } = resolveConfigOptions(catalog, {}, { modelId: 'the-small-2', modeId: 'plan' })
    expect(overridesFromConfigOptions(configOptions, null)).toEqual({ modelId: 'small', modeId: 'plan' })
  })

  test.each([
    ['engine', 'small', { modelId: 'small' }],
    ['mode', 'plan', { modeId: 'plan' }],
    ['effort', 'high', { configOverrides: { effort: 'high' } }],
    ['tier', 'long', { launchConfigOverrides: { tier: 'long' } }],
  ])('%s, changed to %s, is an override that the next launch keeps', (id, value, expected) => {
    const override = configOptionToOverride({ cached: () => catalog }, agent, id, value, null, undefined)
    // Fitting must return the override unchanged. Were `tier` put under `configOverrides`, the fit
    // would drop it and the person's change would be lost at the next launch.
    expect([override, fitOverridesToCatalog(catalog, override)]).toEqual([expected, expected])
  })

  test.each([
    { account: 'a', more: {}, expected: { defaultModelId: 'small', catalogAccountKey: 'a', catalogIsFallback: false } },
    { account: null, more: {}, expected: { defaultModelId: 'small', catalogAccountKey: 'a', catalogIsFallback: true } },
    {
      account: null,
      more: { requiresOwnCatalog: true },
      expected: { defaultModelId: null, launchOptionsUnverified: true },
    },
    { account: null, more: { modelCatalogs: {} }, expected: { defaultModelId: 'big', catalogIsFallback: false } },
  ])('account $account with $more sees $expected', ({ account, more, expected }) => {
    // `more` is spread last so that it can replace `modelCatalogs`. The outer catalogue defaults
    // to `big` and that of account `a` to `small`: without an account, the catalogue of `a` stands
    // in and is marked as a fallback, unless the agent requires its own or there are no account
    // catalogues.
    const record = { ...catalog, modelCatalogs: { a: { ...catalog, defaultModelId: 'small' } }, ...more }
    expect(catalogForAccount(record as unknown as CapabilityWireRecord, account)).toMatchObject(expected)
  })
})

test('a terminal gets what it can carry, in order, and refuses the rest', () => {
  const terminal: AgentAdapter = {
    ...agent,
    terminalModeArgs: (mode) => [`mode=${mode}`],
    terminalConfigArgs: (id, value) => [`${id}=${value}`],
    terminalConfigOptionIds: ['effort'],
    terminalLaunchModelOptionId: 'engine',
  }
  const overrides = {
    modelId: 'm',
    modeId: 'plan',
    configOverrides: { fast: true, effort: 'low' },
    launchConfigOverrides: { engine: 'e' },
  }
  const withModel = { ...terminal, terminalModelArgs: (model: string) => [`model=${model}`] }
  // `fast` is left out silently, and `engine` is carried though it isn't among the listed ids.
  // Once the model has arguments of its own, `engine` gives way to it.
  expect(terminalOverrideArgs(terminal, overrides)).toEqual(['mode=plan', 'effort=low', 'engine=e'])
  expect(terminalOverrideArgs(withModel, overrides)).toEqual(['mode=plan', 'model=m', 'effort=low'])
  expect(() => assertTerminalOverrides(terminal, overrides)).toThrow('"model"')
  expect(() => assertTerminalOverrides(withModel, overrides)).toThrow('"fast"')
})
