/*
 * Runs the actions against a setting held in memory, which also counts the writes and collects the
 * usage reports. The tests go through the public methods, so they cover the edits, the storing and
 * the reports together.
 */
import { expect, test } from 'vitest'
import { promptPresets } from '#contract/prompts/presets.ts'
import type { UsageEventData } from '#contract/usage-events.ts'
import { createActions } from './actions.ts'

/**
 * The argument is the stored setting in its parsed form; leaving it out stands for a profile that
 * has never edited an action.
 */
function openActions(stored?: unknown) {
  const state = { stored, writes: 0, reports: [] as UsageEventData[] }
  const actions = createActions({
    db: { getSettingParsed: () => state.stored },
    settingsWriter: {
      // Parses the text again, so that the next read finds what a database would give back.
      set: (_key, text) => Object.assign(state, { stored: JSON.parse(text), writes: state.writes + 1 }),
    },
    telemetry: { track: (_event, data) => state.reports.push(data) },
  })
  return { actions, state }
}

/**
 * Takes the first and third presets, so that the tests have two different built-in actions.
 */
const [plan, , review] = promptPresets
const mine = { id: 'mine', title: 'Tidy', content: 'Tidy up.', targets: ['task'], agentConfig: {} }
const onPreset = (presetId: string) => ({ schemaVersion: 2, presetId, adapterId: 'codex', accountId: null })

// The cases are no action at all, content of white space only, the id of a custom action and the
// id of a built-in one.
test.each([
  { action: null, message: 'Invalid Action definition.' },
  { action: { ...mine, id: 'other', content: ' \n' }, message: 'Invalid Action definition.' },
  { action: mine, message: 'Action ID already exists.' },
  { action: { ...mine, id: review.id }, message: 'Action ID already exists.' },
])('a refused action changes nothing: $message', ({ action, message }) => {
  const { actions, state } = openActions({ custom: [mine], overrides: { [review.id]: { title: 'Look' } } })
  expect(() => actions.mutate({ kind: 'create', action })).toThrow(message)
  // The refusal comes before the write and the report, so neither has happened.
  expect([state.writes, state.reports]).toEqual([0, []])
})

test('a built-in action keeps only what was changed, and comes back', () => {
  const { actions, state } = openActions()
  // Whole definitions are saved, but only the member that differs from the preset ends up in
  // `overrides`.
  actions.save({ ...plan, content: 'Think first.' })
  actions.save({ ...review, title: 'Look' })
  expect(state.stored).toEqual({
    custom: [],
    overrides: { [plan.id]: { content: 'Think first.' }, [review.id]: { title: 'Look' } },
  })
  // Deleting a built-in action is reported but takes nothing away: the next line still finds it,
  // with its changed content.
  expect(actions.mutate({ kind: 'delete', actionId: plan.id }).changes).toEqual([{ operation: 'deleted', id: plan.id }])
  expect(actions.list()[0]).toEqual({ ...plan, content: 'Think first.' })
  actions.mutate({ kind: 'restore-default', actionId: plan.id })
  // The override of the other action outlives the restoring of this one.
  expect(actions.list().map(({ title }) => title)).toContain('Look')
  expect(actions.mutate({ kind: 'restore-all-defaults' }).changes).toEqual([
    { operation: 'restored-all-defaults', id: null },
  ])
  expect(actions.list()).toEqual(promptPresets)
})

test('replacing a preset moves the built-in and custom actions that use it, and no others', () => {
  // The built-in action uses 'old' only through its override. The entry 'junk' is no action and
  // has to be passed over without an error.
  const { actions } = openActions({
    custom: [
      { ...mine, agentConfig: onPreset('old') },
      'junk',
      { ...mine, id: 'other', agentConfig: onPreset('kept') },
    ],
    overrides: { [plan.id]: { agentConfig: onPreset('old') } },
  })
  const { changes } = actions.mutate({ kind: 'replace-preset', fromId: 'old', toId: 'new' })
  expect(changes).toEqual([plan.id, 'mine'].map((id) => ({ operation: 'updated', id })))
  // Built-in actions come first in the list. Those without a preset add nothing, so three ids
  // remain and 'kept' is untouched.
  expect(actions.list().flatMap(({ agentConfig }) => agentConfig.presetId ?? [])).toEqual(['new', 'new', 'kept'])
})

test("a report tells the agent's choice, and neither the id nor the words of a custom action", () => {
  const { actions, state } = openActions()
  actions.save({
    ...mine,
    agentConfig: { legacy: { adapterId: 'codex', modelId: 'big', configOverrides: { a: 'b' } } },
  })
  // The default preset without an adapter reads as an empty selection, so the origin is
  // 'inherited' although an override is stored.
  actions.save({ ...plan, title: 'Think', agentConfig: { ...onPreset('default'), adapterId: null } })
  expect(state.reports).toMatchObject([
    {
      operation: 'created',
      action: 'custom',
      isCustom: true,
      titleLength: 4,
      agentOrigin: 'action-pinned',
      adapterId: 'codex',
      modelId: 'big',
      configOptions: { a: 'b' },
      customCount: 1,
    },
    { operation: 'updated', action: plan.id, isCustom: false, agentOrigin: 'inherited', overriddenCount: 1 },
  ])
  // Searches the whole report, so that the id, title or content can't slip in under some other
  // member.
  expect(JSON.stringify(state.reports)).not.toMatch(/mine|Tidy/)
})
