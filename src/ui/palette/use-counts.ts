/*
 * Keeps a stored count for each key that was chosen, for use in ranking, and limits how many keys
 * it remembers.
 */
import { finiteNumberOf, recordOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'

/** How often each command was chosen, and each task opened from the palette. */
const storedUses = createStoredValue<Readonly<Record<string, number>>>('paletteUses', (stored) =>
  Object.fromEntries(
    Object.entries(recordOf(stored) ?? {}).flatMap(([key, value]) => {
      const count = finiteNumberOf(value)
      // Drops zeros as well as values that aren't finite numbers, so a damaged entry costs only
      // itself.
      return count ? [[key, count]] : []
    }),
  ),
)

const mostUses = 500

export const useUseCounts = () => new Map(Object.entries(usePageValue(storedUses)))

export function countUse(key: string): void {
  // The key is taken out and added again at the end, which keeps the entries in order of last use.
  // `slice(-499)` holds on to the latest 499 others, so with the new one there are at most 500,
  // and the key unused for longest goes first.
  storedUses.update(({ [key]: count = 0, ...others }) =>
    Object.fromEntries([...Object.entries(others).slice(1 - mostUses), [key, count + 1]]),
  )
}
