/*
 * Settles which period and filters the insights show, and makes the query out of them. The address
 * comes first, then the stored choice, then the default period. Both setters write to the store
 * and to the address, so the two agree after a change.
 */
import { useMemo } from 'react'
import type { InsightsQuery } from '#common/insights/query-request.ts'
import { ownTimeZone } from '#common/insights/time-buckets.ts'
import { recordOf, textsOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { useNextDeadlineNow } from '#ui/shell/hooks/use-next-deadline-now.ts'
import { filtersOfTokens } from './filter-tokens.ts'
import { defaultPeriod, isInsightsPeriod, rangeOfPeriod, type InsightsPeriod } from './period.ts'

interface InsightsChoice {
  period: InsightsPeriod | null
  filters: readonly string[]
}

/** What the last visit looked at, for an address that says nothing. */
const storedChoice = createStoredValue<InsightsChoice>('insights', (stored) => {
  const { period, filters } = recordOf(stored) ?? {}
  return {
    period: isInsightsPeriod(period) ? period : null,
    filters: textsOf(filters),
  }
})

export interface InsightsSearch {
  period?: string
  insightsFilters?: readonly string[]
}

export interface InsightsPeriodChoice {
  period: InsightsPeriod
  filterTokens: readonly string[]
  query: InsightsQuery
  setPeriod: (period: InsightsPeriod) => void
  setFilterTokens: (tokens: readonly string[]) => void
}

/** `navigate` changes these parts of the address; a part that is undefined goes. */
export function useInsightsPeriod(
  search: InsightsSearch,
  navigate: (changes: { [Name in keyof InsightsSearch]: InsightsSearch[Name] | undefined }) => void,
): InsightsPeriodChoice {
  const stored = usePageValue(storedChoice)
  const period = isInsightsPeriod(search.period) ? search.period : (stored.period ?? defaultPeriod)
  // An empty list in the address still counts as a choice; only a missing one falls back to the
  // store.
  const filterTokens = search.insightsFilters ?? stored.filters
  const now = useNextDeadlineNow((time) => [rangeOfPeriod(period, time).to])
  // A record that stays the same as long as its content does: each new one would be asked for anew.
  const { from, to } = rangeOfPeriod(period, now)
  // `from` and `to` are compared by value, `filterTokens` by identity. A list built anew on each
  // render would defeat the memo.
  const query = useMemo(
    () => ({ range: { from, to }, filters: filtersOfTokens(filterTokens), timeZone: ownTimeZone() }),
    [from, to, filterTokens],
  )
  return {
    period,
    filterTokens,
    query,
    setPeriod(next) {
      // Both parts are stored though only one changes, since the filters may so far have stood in
      // the address alone.
      storedChoice.update(() => ({ period: next, filters: filterTokens }))
      navigate({ period: next })
    },
    setFilterTokens(tokens) {
      // An empty list leaves the address, so the store has to be emptied too, or the old filters
      // would come back from there.
      storedChoice.update(() => ({ period, filters: tokens }))
      navigate({ insightsFilters: tokens.length > 0 ? tokens : undefined })
    },
  }
}
