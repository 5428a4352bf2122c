/*
 * Checks how advanced rows are filtered, counted and ordered, and how typed drafts become setting
 * values. The definitions come from the real contract, so a changed default, key or range there
 * can break these cases.
 */
import { expect, test } from 'vitest'
import { settings } from '#contract/settings/values.ts'
import { parseSettingDraft } from '../frame/setting-draft.ts'
import { groupAdvancedRows, type AdvancedRow } from './advanced-rows.ts'

const rowOf = (id: 'tasks.tabs' | 'terminal.font-size' | 'agents.sync', name: string, areaId: string): AdvancedRow => ({
  entry: { kind: 'value', id, ...settings[id] },
  name,
  description: undefined,
  areaId,
  areaTitle: areaId === 'advanced-developer' ? 'A developer' : areaId,
})
/**
 * Listed in the reverse of the expected order. "A developer" would come first by title, so its
 * last place shows that the special rule works.
 */
const rows = [
  rowOf('agents.sync', 'Sync', 'advanced-developer'),
  rowOf('terminal.font-size', 'Size', 'Terminal'),
  rowOf('tasks.tabs', 'Ábacos', 'Tasks'),
]
/**
 * Keyed by storage key, not by id. The font size counts as changed, the false equals its default,
 * and Sync has no entry.
 */
const stored: Record<string, unknown> = { 'terminal.fontSize': 14, 'taskDetail.tabsEnabled': false }

test.each([
  {
    name: 'areas come by title, the developer’s last',
    query: '',
    changedOnly: false,
    shown: 'Tasks 0, Terminal 1, A developer 0',
  },
  { name: 'a stored default is no change', query: '', changedOnly: true, shown: 'Terminal 1' },
  { name: 'the filter knows names and ids', query: 'abac', changedOnly: false, shown: 'Tasks 0' },
  { name: 'an area without rows is gone', query: 'fontsize', changedOnly: false, shown: 'Terminal 1' },
])('$name', ({ query, changedOnly, shown }) => {
  const areas = groupAdvancedRows(rows, (key) => stored[key], { query, changedOnly, locale: 'en' })
  expect(areas.map(({ title, changed }) => `${title} ${changed}`).join(', ')).toBe(shown)
})

// A bare null refuses the draft, while { value: null } accepts it as null: an empty text is fine
// for the tasks root but not for the font size.
test.each([
  ['terminal.font-size', ' 12.5 ', { value: 12.5 }],
  ['terminal.font-size', '99', null],
  ['terminal.font-size', '', null],
  ['defaults.tasks-root', '', { value: null }],
  ['tasks.branch-prefix', '-D', null],
] as const)('%s takes "%s" as %j', (id, draft, parsed) => {
  expect(parseSettingDraft(settings[id].type, draft)).toEqual(parsed)
})
