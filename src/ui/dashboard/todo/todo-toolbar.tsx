/*
 * Lays out the controls above the to-do list and reports each change as a partial view, holding no
 * view state of its own. The search field and the view options share one filter source, built from
 * the items by `useTodoFilterSource`. That source pairs a query context with facet groups, which
 * are worked out when first asked for.
 */
import { useMemo, type ReactNode } from 'react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { findPullRequestConnection } from '#ui/providers/data/connections/connection-choice.ts'
import { DashboardSearchField } from '../filters/search-field.tsx'
import type { FilterSource } from '../filters/use-filter-source.ts'
import { ViewOptionsMenu } from '../filters/view-options-menu.tsx'
import { ViewOptionsSheet } from '../filters/view-options-sheet.tsx'
import { milestoneOfItem } from '../items/item-facts.ts'
import { itemGroupings, type ItemGroupBy } from '../items/item-sections.ts'
import { isProviderItem, type TodoItem } from '../items/todo-item.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'
import { useQueryNames } from '../model/search/use-query-names.ts'
import { itemSortModes, type ItemSortMode } from '../page/dashboard-search.ts'
import { CreatePullRequestButton } from './create-pull-request-button.tsx'
import { ProviderFailureLine } from './notices.tsx'
import type { ProviderReadFailure } from './read-failures.ts'
import { RefreshTodoButton } from './refresh-gate.tsx'
import { TodoScopeMenu, type TodoScopeMenuProps } from './scope-menu.tsx'
import { todoFacetGroups } from './todo-facets.ts'
import styles from './todo.module.css'

export interface TodoView {
  search: TaskSearch
  groupBy: ItemGroupBy
  sort: ItemSortMode
}

interface TodoToolbarProps {
  view: TodoView
  onViewChange: (changes: Partial<TodoView>) => void
  /** All that there is to filter. */
  items: readonly TodoItem[]
  connected: readonly ProviderSummary[]
  failures: readonly ProviderReadFailure[]
  /**
   * A dependency of the filter source: each new value discards the computed facet groups, so it
   * should not differ on every render.
   */
  now: number
  scopeMenu: TodoScopeMenuProps
  isRefreshing: boolean
  onRefresh: () => void
}

/** Which items are listed, and in which order. */
export function TodoToolbar(props: TodoToolbarProps) {
  const { view, onViewChange, scopeMenu, isRefreshing, onRefresh } = props
  const { search, groupBy, sort } = view
  const t = useTranslation()
  const source = useTodoFilterSource(props)
  // Both components take the same props, so a prop added below has to suit the menu and the sheet.
  const Options = useCompactLayout() ? ViewOptionsSheet : ViewOptionsMenu
  // `words` is the search without either kind of filter. Clearing all filters passes it on as the
  // new search, which keeps the typed text.
  const { filters = [], anyOf = [], ...words } = search
  // Looks at GitHub's summary alone; if no connection is found, the button for creating a pull
  // request is not drawn.
  const connectionId = findPullRequestConnection(props.connected.find(({ id }) => id === 'github'))
  return (
    <div className={styles.toolbar}>
      <DashboardSearchField
        label={t('dashboard.todo.search')}
        search={search}
        source={source}
        onSearch={(next) => onViewChange({ search: next })}
        className={styles.search}
      />
      <TodoScopeMenu {...scopeMenu} />
      <Options
        layout="rows"
        layouts={onlyRows}
        onLayoutChange={ignore}
        list={{
          groupBy: {
            value: groupBy,
            options: itemGroupings.map((value) => ({ value, label: t(`dashboard.groupBy.${value}`) })),
            // The lookup narrows the menu's value to a known grouping, and an unknown one leaves
            // the current grouping in place.
            onChange: (value) => onViewChange({ groupBy: itemGroupings.find((each) => each === value) ?? groupBy }),
          },
          yourGroups: undefined,
          sort: {
            value: sort,
            options: itemSortModes.map((value) => ({ value, label: t(`dashboard.todo.sort.${value}`) })),
            onChange: (value) => onViewChange({ sort: itemSortModes.find((mode) => mode === value) ?? sort }),
          },
          filterCount: filters.length + anyOf.length,
          // A function, so that opening the options, and not each render of the toolbar, pays for
          // the facet groups.
          filters: () => ({
            groups: source.groups(),
            selected: filters,
            // The spread keeps the text and `anyOf`, since `onViewChange` receives the search as a
            // whole.
            onChange: (next) => onViewChange({ search: { ...search, filters: next } }),
            anyOf,
            onClearAll: () => onViewChange({ search: words }),
            context: source.context,
          }),
        }}
      />
      <RefreshTodoButton isRefreshing={isRefreshing} onRefresh={onRefresh} />
      {connectionId !== undefined && <CreatePullRequestButton connectionId={connectionId} />}
    </div>
  )
}

/**
 * The one layout on offer, which is why the callback for changing it does nothing.
 */
const onlyRows = ['rows'] as const
const ignore = () => {}

function useTodoFilterSource({ view, items, connected, failures, now, scopeMenu }: TodoToolbarProps): FilterSource {
  const t = useTranslation()
  const { agentNames } = useQueryNames()
  // Taken out so that the memos depend on this field and not on the `scopeMenu` object around it.
  const { scope } = scopeMenu.scope
  // Left undefined when absent: a default of `[]` here would be a new array on each render and
  // defeat both memos.
  const { filters, anyOf } = view.search
  const context = useMemo(() => {
    // Items without a milestone add nothing, and the set below removes repeats: titles v1, v1 and
    // v2 become v1 and v2.
    const titles = items.filter(isProviderItem).flatMap((item) => milestoneOfItem(item)?.title ?? [])
    // Stays undefined while there are no agent names, which is different from an empty list.
    const adapterIds = agentNames && [...agentNames.keys()]
    return buildTaskQueryContext('todo', { adapterIds, milestoneNames: [...new Set(titles)] }, filters, scope, anyOf)
  }, [items, agentNames, filters, anyOf, scope])
  return useMemo(() => {
    // Belongs to one run of the memo. The first call to `groups` fills it and later calls reuse
    // it, until a changed dependency starts again with an empty one.
    let groups: ReturnType<FilterSource['groups']> | undefined
    const read = () => {
      const warnings = new Map<string, ReactNode>()
      // Keyed by provider, so a second failure of the same provider would replace the first.
      for (const failure of failures) warnings.set(failure.providerId, <ProviderFailureLine failure={failure} />)
      return todoFacetGroups(t, items, { now, scope, connected, warnings, selected: filters ?? [] })
    }
    return { context, groups: () => (groups ??= read()), typedGroups: () => [] }
  }, [context, t, items, now, scope, connected, failures, filters])
}
