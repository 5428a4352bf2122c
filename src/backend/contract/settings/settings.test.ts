/*
 * Checks the settings catalogue as a whole, then the functions that judge, parse and place single
 * values. The catalogue tests share one list, built at load for two agents and with the
 * non-production settings included. The tables after them run real setting types through
 * `validateSettingValue` and JSON texts through `parsePreference`. The last tests cover the split
 * between device and environment, and the way back from a per-agent key to its agent.
 */
import { describe, expect, test } from 'vitest'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { agentSettingKey, parseAgentSettingKey } from './agent-keys.ts'
import { findSetting, listSettings, settingLabel, settingScope } from './catalog.ts'
import { parsePreference } from './preferences.ts'
import { validateSettingValue } from './validate.ts'
import { settings, type SettingId } from './values.ts'

const adapters = [
  { id: 'claude-code', name: 'Claude Code' },
  { id: 'codex', name: 'Codex' },
]
const adapterIds = adapters.map(({ id }) => id)
/**
 * `production: false` keeps the rows marked `nonProduction`, so the checks below cover them too,
 * and the production test has a full list to compare with.
 */
const entries = listSettings({ adapterIds, production: false })

describe('the catalogue', () => {
  test('has each id, alias and storage key once, and accepts its own defaults', () => {
    // Aliases count as ids here because `findSetting` matches either and returns the first hit, so
    // a duplicate would hide the later entry.
    const ids = entries.flatMap(({ id, aliases = [] }) => [id, ...aliases])
    const values = entries.filter((entry) => entry.kind === 'value')
    expect(new Set(ids).size).toBe(ids.length)
    expect(new Set(values.map(({ key }) => key)).size).toBe(values.length)
    // A key must start with a lower-case letter and hold no hyphen or underscore. The agent's id
    // is part of its keys, so `claude-code` is cut out first: `agentSettings.claude-code.homePath`
    // is tested as `agentSettings..homePath`. Another hyphenated adapter in the list would need
    // the same exception.
    expect(values.filter(({ key }) => !/^[a-z]/.test(key) || /[-_]/.test(key.replace('claude-code', '')))).toEqual([])
    // Comparing with `undefined` skips rows without a default but still checks a default of
    // `false`, `0` or empty text.
    const refused = values.filter(
      ({ type, defaultValue }) => defaultValue !== undefined && validateSettingValue(type, defaultValue) !== null,
    )
    expect(refused).toEqual([])
  })

  test('puts the rows of each agent after the looks, and the places last', () => {
    const order = entries.map(({ id }) => id)
    const at = (id: string) => order.indexOf(id)
    expect(at('agents.claude-code.enabled')).toBe(at('appearance.seasonal-touches') + 1)
    // Seven is the row count of `agentSettingRows`, six values and one place, so adding a row
    // there changes this line and the next.
    expect(at('agents.codex.enabled')).toBe(at('agents.claude-code.enabled') + 7)
    expect(at('general.language')).toBe(at('agents.codex.enabled') + 7)
    expect(at('notifications.replies.desktop')).toBe(at('agents.updates-restart-notice') + 1)
    expect(at('notifications.sound')).toBe(at('notifications.offers.in-app') + 1)
    // Searching from the end matters, because each agent's account order is a place too and stands
    // among the values further up.
    expect(entries.findLastIndex(({ kind }) => kind === 'value')).toBe(at('account.profile') - 1)
  })

  test('leaves unfinished settings out of production builds', () => {
    const production = listSettings({ adapterIds, production: true })
    const missing = entries.filter(({ id }) => !findSetting(production, id))
    expect(missing.map(({ id }) => id)).toEqual(['agents.token-usage', 'agents.browser'])
  })

  // Case is ignored and aliases count, but the whole id must match: `voice` finds nothing although
  // ids begin with it.
  test.each([
    { asked: 'Agents.Auto-Continue', found: 'agents.limit-fallback' },
    { asked: 'voice.enable', found: 'voice.models' },
    { asked: 'voice', found: undefined },
  ])('finds $found for $asked', ({ asked, found }) => {
    expect(findSetting(entries, asked)?.id).toBe(found)
  })

  // `agents.sync` shares the start `agents.` with the per-agent ids, yet gets no agent name
  // because no adapter has the id `sync`.
  test.each([
    { id: 'agents.codex.enabled', label: 'Codex: Offer this agent' },
    { id: 'agents.sync', label: 'Let agents update branches' },
    { id: 'notifications.replies.desktop', label: 'Replies, Desktop' },
    { id: 'notifications.replies.in-app', label: 'Replies, In Orvane' },
  ])('labels $id as "$label"', ({ id, label }) => {
    expect(settingLabel(findSetting(entries, id)!, adapters, translateToEnglish)).toBe(label)
  })
})

test.each<{ id: SettingId; value: unknown; reason: string | null }>([
  { id: 'terminal.font-size', value: 12.5, reason: null },
  { id: 'terminal.font-size', value: 33, reason: 'must be a number from 8 to 32' },
  { id: 'terminal.font-size', value: '12', reason: 'must be a number from 8 to 32' },
  { id: 'terminal.font-size', value: Number.NaN, reason: 'must be a number from 8 to 32' },
  { id: 'repositories.worktree-idle-days', value: 2.5, reason: 'must be a whole number from 1 to 365' },
  { id: 'insights.retention-days', value: 100, reason: 'must be one of: 30, 90, 180, 365, 730' },
  { id: 'terminal.rich-input', value: 'true', reason: 'must be true or false' },
  { id: 'general.default-editor', value: null, reason: null },
  {
    id: 'general.default-editor',
    value: 'ed',
    reason: expect.stringMatching(/^must be one of: .*, or null for none$/),
  },
  { id: 'diff.style', value: null, reason: 'must be one of: unified, split' },
  { id: 'voice.dictation-language', value: 'fra', reason: null },
  { id: 'voice.dictation-language', value: 'EN', reason: 'is not an accepted value' },
  { id: 'voice.dictation-language', value: 'Castilian', reason: 'must be at most 8 characters' },
  { id: 'voice.dictation-language', value: 7, reason: 'must be text' },
  { id: 'defaults.tasks-root', value: null, reason: null },
  { id: 'defaults.tasks-root', value: '/tasks\0', reason: 'must be a folder or file path, or null to use the default' },
  { id: 'appearance.dark-theme', value: 'night-owl-2', reason: null },
  { id: 'appearance.dark-theme', value: '../night', reason: 'is not an accepted value' },
  { id: 'code.font-family', value: "'Fira Code', Menlo, monospace", reason: null },
  { id: 'code.font-family', value: 'x; color: red', reason: 'is not an accepted value' },
  { id: 'tasks.branch-prefix', value: 'álex/fix-', reason: null },
  { id: 'tasks.branch-prefix', value: '', reason: null },
  ...['-D', '/a', 'a b/', 'a..b', 'a//b', '.a/', 'a.lock/', 'a~', 'a\n', 'a@{'].map((value) => ({
    id: 'tasks.branch-prefix' as const,
    value,
    reason: 'is not an accepted value',
  })),
])('$id with $value: $reason', ({ id, value, reason }) => {
  // `toEqual` is needed because one expected reason is a `stringMatching` matcher, which `toBe`
  // would compare by identity.
  expect(validateSettingValue(settings[id].type, value)).toEqual(reason)
})

// Accepted values come wrapped in an object, which keeps a stored `null` apart from a refusal. The
// padded rate would parse to 1, which is in range, but its 4097 characters exceed the limit of
// 4096. `agents.sync` is refused for its key, which has no guard.
test.each([
  { key: 'themeMode', text: '"dark"', accepted: { value: 'dark' } },
  { key: 'themeMode', text: 'dark', accepted: null },
  { key: 'editor.default', text: 'null', accepted: { value: null } },
  { key: 'readAloud.kokoroVoice', text: '"bm_lewis"', accepted: { value: 'bm_lewis' } },
  { key: 'readAloud.kokoroVoice', text: '"bm_louis"', accepted: null },
  { key: 'theme.windowColor', text: '"#1E1e2E"', accepted: { value: '#1E1e2E' } },
  { key: 'theme.windowColor', text: '"#fff"', accepted: null },
  { key: 'hotkeys.overrides', text: '{"new-task":["Mod+N"]}', accepted: { value: { 'new-task': ['Mod+N'] } } },
  { key: 'hotkeys.overrides', text: '{"new-task":"Mod+N"}', accepted: null },
  { key: 'readAloud.rate', text: `${' '.repeat(4096)}1`, accepted: null },
  { key: 'agents.sync', text: 'true', accepted: null },
])('as a preference of the device, $key accepts $text: $accepted', ({ key, text, accepted }) => {
  expect(parsePreference(key, text)).toEqual(accepted)
})

test.each([
  { id: 'appearance.mode', scope: 'device-preferences' },
  { id: 'composer.send-key', scope: 'device-preferences' },
  { id: 'agents.sync', scope: 'environment' },
] as const)('$id belongs to: $scope', ({ id, scope }) => {
  expect(settingScope(settings[id])).toBe(scope)
})

// The id holds a dot itself, so the parser must split at the last one: its greedy first group
// takes `custom:my.agent v2` and leaves `strategy` as the name.
test('the agent can be read back from a per-agent key, whatever its id holds', () => {
  const key = agentSettingKey('custom:my.agent v2', 'strategy')
  expect(parseAgentSettingKey(key)).toEqual({ adapterId: 'custom:my.agent v2', name: 'strategy' })
  expect(parseAgentSettingKey('agents.defaultStrategy')).toBeNull()
})
