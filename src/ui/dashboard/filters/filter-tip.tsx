/*
 * Shows what a tab's stored state filters by: its name, the first few values as badges, and the
 * notes of the caller. `readDashboardTabState` supplies the filters, from which a query context is
 * built; with that and the facet groups, `listFacetSelection` gives the values to show.
 */
import { Filter } from 'lucide-react'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useQueryNames } from '../model/search/use-query-names.ts'
import { readDashboardTabState } from '../tabs/tab-state.ts'
import { taskFacetGroups } from './facet-groups.ts'
import { listFacetSelection } from './facet-selection.ts'
import styles from './filters.module.css'

/**
 * Further values are only counted: of 8, 6 are shown as badges and the text behind them speaks of
 * 2 more.
 */
const mostListed = 6

/**
 * An empty list of filters still counts as one; only a missing list gives `false`.
 */
export const hasFilterTip = ({ type, state }: DashboardView): boolean =>
  readDashboardTabState(type, state).filters !== undefined

interface FilterTipProps {
  tab: DashboardView
  /** Why it shows no figures. */
  notes: readonly string[]
}

/** What a tab filters by, for whoever rests on it. */
export function FilterTip({ tab: { name, type, state }, notes }: FilterTipProps) {
  const t = useTranslation()
  const names = useQueryNames()
  const { filters = [], todoScope } = readDashboardTabState(type, state)
  // While `agentNames` is missing, that missing value is passed on, which is not the same as an
  // empty list of ids.
  const adapterIds = names.agentNames && [...names.agentNames.keys()]
  const context = buildTaskQueryContext(type, { ...names, adapterIds }, filters, todoScope)
  // Their names are all that is needed of them.
  const groups = type === 'tasks' ? taskFacetGroups(t, [], { names, sortMode: 'updated' }) : []
  const items = listFacetSelection(groups, filters, context)
  // Zero or negative if all of them fit, in which case the text for the rest is left out.
  const more = items.length - mostListed
  return (
    <span className={styles.tip}>
      {name}
      {items.length > 0 && (
        <span className={styles.tipItems}>
          <Filter aria-hidden className={iconClass('sm')} />
          {items.slice(0, mostListed).map(({ value, excluded, token }) => (
            <Badge key={token} variant="outline" size="compact">
              {excluded ? t('dashboard.filter.excludedValue', { value }) : value}
            </Badge>
          ))}
          {more > 0 && t('dashboard.filter.tipMore', { count: `${more}` })}
        </span>
      )}
      {notes.map((note) => (
        <span key={note}>{note}</span>
      ))}
    </span>
  )
}
