/*
 * Remembers which sections are folded, in the page and in `localStorage`. `values` holds one page
 * value for each key, so components with the same key fold together.
 */
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { parseJson } from '#common/json/read.ts'

type Sections = ReadonlySet<string>

const values = new Map<string, PageValue<Sections>>()

function readStored(key: string): Sections {
  // Stored data that isn't an array gives an empty set, and entries that aren't strings are
  // dropped.
  const stored = parseJson(localStorage.getItem(key) ?? '')
  return new Set(Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [])
}

/** Which sections the person has folded, for good. */
export function useCollapsedSections(storageKey: string): { collapsed: Sections; toggle: (id: string) => void } {
  const key = `orvane.${storageKey}`
  const value = values.getOrInsertComputed(key, () => createPageValue(readStored(key)))
  return {
    collapsed: usePageValue(value),
    toggle(id) {
      // The symmetric difference adds an id that is missing and removes one that is there.
      const next = value.read().symmetricDifference(new Set([id]))
      // The page changes before storage does, so folding works even if the write fails.
      value.set(next)
      try {
        localStorage.setItem(key, JSON.stringify([...next]))
      } catch (err) {
        reportError(err)
      }
    },
  }
}
