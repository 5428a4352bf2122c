/*
 * Ties the insights to the address of the dashboard and hands the resulting choice to both the
 * view and its filter bar.
 */
import { useNavigate, useSearch } from '@tanstack/react-router'
import type { SearchOf } from '#ui/foundation/routes/page-directory.ts'
import { useInsightsPeriod } from './data/use-insights-period.ts'
import { InsightsFilterBar } from './filter-bar.tsx'
import { InsightsView } from './insights-view.tsx'

/** The segment of the dashboard. Its address keeps what is looked at. */
export default function InsightsSegment() {
  // Undefined when the route isn't matched; the choice then comes from the store or the default.
  const search: SearchOf<'dashboard'> | undefined = useSearch({ from: '/dashboard', shouldThrow: false })
  const navigate = useNavigate()
  const choice = useInsightsPeriod(search ?? {}, (changes) => {
    void navigate({
      to: '/dashboard',
      // Laid over the current search, so its other parts stay.
      search: (before: SearchOf<'dashboard'>) => ({ ...before, ...changes }),
      replace: true,
    })
  })
  return <InsightsView {...choice} filterBar={<InsightsFilterBar choice={choice} />} />
}
