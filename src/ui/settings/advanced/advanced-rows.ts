/*
 * Turns the flat list of settings into titled areas for the advanced page. Each row is matched
 * against the query, compared with its stored value and put into its area, and the sorting comes
 * last. Nothing is kept between calls, and the rows passed in aren't altered.
 */
import type { SettingDefinition } from '#contract/settings/definitions.ts'
import { toSearchWords } from '../search/search-settings.ts'

export interface AdvancedRow {
  entry: SettingDefinition
  name: string
  description: string | undefined
  areaId: string
  areaTitle: string
}

export interface AdvancedArea {
  id: string
  title: string
  rows: (AdvancedRow & { changed: boolean })[]
  /** How many of its rows are changed. */
  changed: number
}

/** Always comes last. */
export const developerArea = 'advanced-developer'

/** A stored value that equals the default changes nothing. */
export const isSettingChanged = ({ defaultValue }: Pick<SettingDefinition, 'defaultValue'>, stored: unknown): boolean =>
  stored !== undefined && JSON.stringify(stored) !== JSON.stringify(defaultValue)

export function groupAdvancedRows(
  rows: readonly AdvancedRow[],
  readStored: (key: string) => unknown,
  { query, changedOnly, locale }: { query: string; changedOnly: boolean; locale: string },
): AdvancedArea[] {
  const wanted = toSearchWords(query)
  const areas = new Map<string, AdvancedArea>()
  for (const row of rows) {
    const words = toSearchWords([row.name, row.entry.key, row.entry.id, row.areaTitle, row.description].join(' '))
    // Each word of the query must begin some word of the row, in any order: "abac" finds "Ábacos".
    // An empty query keeps every row.
    if (!wanted.every((word) => words.some((each) => each.startsWith(word)))) continue
    const changed = isSettingChanged(row.entry, readStored(row.entry.key))
    if (changedOnly && !changed) continue
    // An area comes into being with its first row that passes both filters, so none is empty, and
    // its count covers shown rows only.
    const area = areas.get(row.areaId) ?? { id: row.areaId, title: row.areaTitle, rows: [], changed: 0 }
    areas.set(row.areaId, area)
    area.rows.push({ ...row, changed })
    if (changed) area.changed += 1
  }
  const { compare } = new Intl.Collator(locale)
  for (const area of areas.values()) area.rows.sort((a, b) => compare(a.name, b.name))
  const isLast = ({ id }: AdvancedArea) => Number(id === developerArea)
  // The developer area gives 1 and the others 0, so 1 - 0 puts it last; a difference of 0 leaves
  // the order to the titles.
  return [...areas.values()].sort((a, b) => isLast(a) - isLast(b) || compare(a.title, b.title))
}
