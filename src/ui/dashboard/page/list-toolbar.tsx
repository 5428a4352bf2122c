/*
 * Draws the bar above a list of tasks: the search field and the options for layout, grouping,
 * order and filters. It keeps no view or search itself; both come in as props, and changes go out
 * through `onChange` and `onSearch`. The options are a memoised part of their own that gets the
 * filters but not the typed words, and it changes the search by handing over a function that is
 * applied to the latest one. `ViewOptions` adds the layout commands and picks the sheet or the
 * menu.
 */
import { memo, useCallback } from 'react'
import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import { DashboardSearchField } from '../filters/search-field.tsx'
import { useTaskFilterSource, type FilterSource } from '../filters/use-filter-source.ts'
import { ViewOptionsMenu, type ViewOptionsProps } from '../filters/view-options-menu.tsx'
import { ViewOptionsSheet } from '../filters/view-options-sheet.tsx'
import { taskGroupings, type TaskListGrouping } from '../model/grouping/task-sections.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'
import { useQueryNames } from '../model/search/use-query-names.ts'
import { taskSortModes, type TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import type { DashboardLayout } from './dashboard-search.ts'
import styles from './page.module.css'

export interface TaskListView {
  layout: 'rows' | 'columns'
  /** In the person's own groups of tasks, where there are some, and in each of them by `groupBy`. */
  together: boolean
  groupBy: TaskListGrouping
  sort: TaskSortMode
}

/**
 * A list is only rows or columns, but a change may also lead away to the graph, hence the wider
 * `layout`.
 */
export type TaskListChanges = Partial<Omit<TaskListView, 'layout'>> & { layout?: DashboardLayout }

interface ListToolbarProps {
  view: TaskListView
  search: TaskSearch
  onSearch: (search: TaskSearch) => void
  onChange: (changes: TaskListChanges) => void
}

/** No grouping within the person's own groups. */
const groupsAlone = 'none'

/** Which tasks are shown, and in which order. */
export const ListToolbar = memo(function ListToolbar({ view, search, onSearch, onChange }: ListToolbarProps) {
  const { filters, anyOf } = search
  const t = useTranslation()
  const source = useTaskFilterSource(useQueryNames(), search, view.sort)
  const latest = useLatest(search)
  // Reads the search when called, not when drawn. The callback thus stays the same while `search`
  // changes, and a filter chosen after more typing doesn't bring back older words.
  const update = useCallback((change: SearchUpdate) => onSearch(change(latest.current)), [latest, onSearch])
  return (
    <div className={styles.toolbar}>
      <DashboardSearchField
        label={t('dashboard.search.label')}
        search={search}
        source={source}
        onSearch={onSearch}
        className={styles.search}
      />
      <TaskViewOptions
        view={view}
        filters={filters}
        anyOf={anyOf}
        source={source}
        onSearch={update}
        onChange={onChange}
      />
    </div>
  )
})

type SearchUpdate = (search: TaskSearch) => TaskSearch

interface TaskViewOptionsProps extends Pick<TaskSearch, 'filters' | 'anyOf'> {
  view: TaskListView
  source: FilterSource
  onSearch: (update: SearchUpdate) => void
  onChange: (changes: TaskListChanges) => void
}

/**
 * Shared constants, because a `[]` written as the default would be a new array at each render.
 */
const noFilters: readonly string[] = []
const noAlternatives: NonNullable<TaskSearch['anyOf']> = []

/** Nothing of them follows the words that somebody types. */
const TaskViewOptions = memo(function TaskViewOptions(props: TaskViewOptionsProps) {
  const { view, filters = noFilters, anyOf = noAlternatives, source, onSearch, onChange } = props
  const { groupBy, layout, sort, together } = view
  const t = useTranslation()
  const { data: groups = [] } = useTaskGroups()
  const hasGroups = groups.length > 0
  // `groupBy: 'groups'` means the person's groups without a grouping inside, and shows them even
  // while `together` is false. With no groups at all it has no effect.
  const areGroupsAlone = hasGroups && groupBy === 'groups'
  const showsGroups = hasGroups && (together || areGroupsAlone)
  // Switching must also leave `groupBy: 'groups'`, or the groups would stay on: with `together`
  // false and that grouping, switching off sends `together: false` and `groupBy: 'inbox'`.
  const showGroups = (on: boolean) => onChange({ together: on, ...(groupBy === 'groups' && { groupBy: 'inbox' }) })
  useAppCommand('toggle-your-groups', () => showGroups(!showsGroups), { enabled: hasGroups })
  // The menu's own value: a stored grouping that isn't among its options shows as `none` for
  // groups alone, otherwise as `inbox`.
  const grouping = taskGroupings.find((each) => each === groupBy) ?? (areGroupsAlone ? groupsAlone : 'inbox')
  function chooseGrouping(value: string): void {
    // The menu's `none` is stored as `groups`, the reverse of the mapping above. `together` can be
    // false here because that grouping shows the groups by itself.
    if (value === groupsAlone) onChange({ groupBy: 'groups', together: false })
    // Whoever sees their groups goes on seeing them.
    else onChange({ groupBy: taskGroupings.find((each) => each === value) ?? groupBy, together: showsGroups })
  }
  return (
    <ViewOptions
      layout={layout}
      onLayoutChange={(next) => onChange({ layout: next })}
      list={{
        groupBy: {
          value: grouping,
          options: [
            ...taskGroupings.map((value) => ({ value, label: t(`dashboard.groupBy.${value}`) })),
            ...(hasGroups ? [{ value: groupsAlone, label: t('dashboard.groupBy.groupsAlone') }] : []),
          ],
          onChange: chooseGrouping,
        },
        yourGroups: hasGroups
          ? { on: showsGroups, colors: groups.map(({ color }) => color), onChange: showGroups }
          : undefined,
        sort: {
          value: sort,
          options: taskSortModes.map((value) => ({ value, label: t(`dashboard.sort.${value}`) })),
          // A value that is no known sort mode leaves the order as it is.
          onChange: (value) => onChange({ sort: taskSortModes.find((each) => each === value) ?? sort }),
        },
        filterCount: filters.length + anyOf.length,
        // A function, so `source.groups()` runs only when the filters are asked for, not at each
        // render.
        filters: () => ({
          groups: source.groups(),
          selected: filters,
          onChange: (next) => onSearch((search) => ({ ...search, filters: next })),
          anyOf,
          // Takes both kinds of filter out of the latest search and keeps the rest, such as the
          // typed words.
          onClearAll: () => onSearch(({ filters: _filters, anyOf: _anyOf, ...words }) => words),
          context: source.context,
        }),
      }}
    />
  )
})

/**
 * The graph must stay last: without that flow, `slice(0, 2)` below cuts it off and leaves rows and
 * columns.
 */
const layouts: readonly DashboardLayout[] = ['rows', 'columns', 'graph']

/** How a tab of tasks is laid out, and the keys for it; in a list also what it shows. */
export function ViewOptions(props: Omit<ViewOptionsProps, 'layouts'>) {
  const { onLayoutChange } = props
  // Decides both whether the graph is offered as a layout and whether its command is enabled, so
  // the two agree.
  const hasGraph = 'agent-graph' in useFlows()
  const isCompact = useCompactLayout()
  useAppCommand('dashboard-layout-list', () => onLayoutChange('rows'))
  useAppCommand('dashboard-layout-board', () => onLayoutChange('columns'))
  useAppCommand('dashboard-layout-graph', () => onLayoutChange('graph'), { enabled: hasGraph })
  // Sheet and menu are different components, so crossing the compact limit mounts the other one
  // afresh and drops any local state.
  const Options = isCompact ? ViewOptionsSheet : ViewOptionsMenu
  return <Options {...props} layouts={hasGraph ? layouts : layouts.slice(0, 2)} />
}
