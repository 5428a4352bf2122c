/*
 * Finds to-dos by address, by reference or by title. `rankPaletteTodos` tries these in that order:
 * an address or a text with a leading `#` or `!` is settled by exact means alone, while a text
 * that merely could be a reference is looked up both ways, with the reference matches first.
 */
import { fuzzyRankTyped } from '#common/text/fuzzy-rank.ts'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { findByReference, readReference } from '#common/task-query/references.ts'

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

/**
 * Both sides of a comparison go through this: `#7` becomes `7`, and `MY_BOAT-4` becomes
 * `my_boat-4`.
 */
const bareReference = (ref: string): string => ref.replace(/^[#!]/, '').toLowerCase()

function matchReference(reference: string, entries: readonly TodoEntry[]): TodoMatch[] {
  const found = findByReference(entries, bareReference(reference), ({ ref }) => [bareReference(ref)])
  return found.slice(0, mostTodos).map((item) => ({ item, score: 1, indices: [] }))
}

export function rankPaletteTodos(query: string, entries: readonly TodoEntry[]): TodoMatch[] {
  const text = query.trim()
  if (text === '') return []
  if (/^https?:\/\//i.test(text)) {
    return entries
      .filter(({ url, item }) => url !== undefined && linkUrlKey(url, item.kind) === linkUrlKey(text, item.kind))
      .map((item) => ({ item, score: 1, indices: [] }))
  }
  // A sign needs something after it. A lone `#` goes on to the titles.
  if (/^[#!]./.test(text)) return matchReference(text.slice(1), entries)
  const byTitle = fuzzyRankTyped(text, entries, ({ title }) => title, { limit: mostTodos })
  if (!readReference(text)) return byTitle
  const byReference = matchReference(text, entries)
  // Compares the entries themselves, so a to-do found by reference isn't repeated for its title.
  const others = byTitle.filter(({ item }) => !byReference.some((match) => match.item === item))
  return [...byReference, ...others].slice(0, mostTodos)
}
