/*
 * Checks how stored launch picks are parsed, restored and reused for another session. The cases
 * start from one complete choice and spread small changes over it, so that a failing case points
 * at the changed member.
 */
import { expect, test } from 'vitest'
import {
  overridesFromSelection,
  parseLaunchOverrides,
  parseStoredLaunchChoice,
  restoreLaunchOverrides,
  withPresetAsSaved,
} from './launch-choice.ts'

/**
 * Holds what the parser always returns. `presetEdited` and `mcpServers` are absent because the
 * parser leaves them out when they are not set.
 */
const whole = {
  adapterIdOverride: 'one',
  accountId: 'work',
  modelId: 'large',
  modeId: null,
  configOverrides: { effort: 'high' },
  launchConfigOverrides: {},
  presetId: null,
}

// Only the boolean true marks a preset as edited, so the text 'true' is dropped, as is an empty
// `mcpServers`. A number for a model or an option refuses the whole choice instead.
test.each([
  { name: 'whole', stored: whole, expected: whole },
  { name: 'a number for a model', stored: { ...whole, modelId: 3 }, expected: null },
  { name: 'a number for an option', stored: { ...whole, configOverrides: { effort: 3 } }, expected: null },
  { name: 'details to drop', stored: { ...whole, presetEdited: 'true', mcpServers: {} }, expected: whole },
])('a stored choice: $name', ({ stored, expected }) => expect(parseLaunchOverrides(stored)).toEqual(expected))

test('a choice is restored with its account, and not at all without its agent', () => {
  expect(restoreLaunchOverrides(whole, [{ id: 'one' }])).toEqual(whole)
  expect(restoreLaunchOverrides(whole, [{ id: 'two' }])).toBeNull()
})

test.each([
  { name: 'is what was saved since', edited: {}, modelId: 'small' },
  { name: 'stays as it was changed', edited: { presetEdited: true as const }, modelId: 'large' },
])('a remembered preset $name', ({ edited, modelId }) => {
  const options = { modelId: 'small', modeId: null, configOverrides: {}, launchConfigOverrides: {} }
  const choice = { ...whole, presetId: 'p', ...edited }
  // The preset now holds 'small' and the choice 'large': the unedited choice takes 'small', the
  // edited one comes back unchanged.
  const now = withPresetAsSaved(choice, [{ id: 'p', name: 'Quick', adapterId: 'one', options }])
  expect(now).toMatchObject({ adapterIdOverride: 'one', accountId: 'work', presetId: 'p', modelId })
})

test('of a stored choice whose account can not be read, the rest stays', () => {
  expect(parseStoredLaunchChoice({ ...whole, accountId: 3 })).toMatchObject({ ...whole, accountId: null })
})

test('a session without picks of its own gets what was last used with its agent and account', () => {
  // `whole` has no `byAgent`, so parsing files the choice itself under agent 'one' and account
  // 'work'. Without the account the lookup uses another key and finds nothing.
  const choice = parseStoredLaunchChoice(whole)
  expect(overridesFromSelection({ adapterId: 'one', accountId: 'work' }, choice)).toEqual(whole)
  expect(overridesFromSelection({ adapterId: 'one' }, choice)).toMatchObject({ modelId: null, presetId: null })
  expect(overridesFromSelection({ adapterId: 'one', overrides: { modeId: 'plan' } }, choice).modeId).toBe('plan')
})
