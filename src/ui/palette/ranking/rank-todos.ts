import { fuzzyRankTyped } from '#common/text/fuzzy-rank.ts'
import { createTypedFilter } from '#common/text/typed-filter.ts'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { DashboardItem } from '#ui/dashboard/model/items.ts'

export interface TodoEntry {
  title: string
  /** `#12`, `ABC-12`. */
  ref: string
  url?: string
  item: DashboardItem
}

export interface TodoMatch {
  item: TodoEntry
  score: number
  indices: readonly number[]
}

const mostTodos = 20

const bareReference = (ref: string): string => ref.replace(/^[#!]/, '').toLowerCase()

const filterByReference = createTypedFilter()

function matchReference(reference: string, entries: readonly TodoEntry[]): TodoMatch[] {
  const wanted = bareReference(reference)
  const begun = filterByReference(entries, wanted, ({ ref }) => bareReference(ref).startsWith(wanted))
  const { exact = [], others = [] } = Object.groupBy(begun, ({ ref }) =>
    bareReference(ref) === wanted ? 'exact' : 'others',
  )
  return [...exact, ...others].slice(0, mostTodos).map((item) => ({ item, score: 1, indices: [] }))
}

/** `#12`, `12` or `ABC-12`. */
export const isReference = (query: string): boolean => /^#?(?:\d+|[a-z][a-z\d]*-\d+)$/i.test(query.trim())

export function rankPaletteTodos(query: string, entries: readonly TodoEntry[]): TodoMatch[] {
  const text = query.trim()
  if (text === '') return []
  if (/^https?:\/\//i.test(text)) {
    return entries
      .filter(({ url, item }) => url !== undefined && linkUrlKey(url, item.kind) === linkUrlKey(text, item.kind))
      .map((item) => ({ item, score: 1, indices: [] }))
  }
  if (/^#./.test(text)) return matchReference(text.slice(1), entries)
  const byTitle = fuzzyRankTyped(text, entries, ({ title }) => title, { limit: mostTodos })
  if (!isReference(text)) return byTitle
  const byReference = matchReference(text, entries)
  const others = byTitle.filter(({ item }) => !byReference.some((match) => match.item === item))
  return [...byReference, ...others].slice(0, mostTodos)
}
