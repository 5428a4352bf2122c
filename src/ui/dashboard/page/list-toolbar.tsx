import { useCompactLayout } from '#ui/foundation/compact-layout.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAppCommand } from '#ui/shell/commands/app-command.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { useTaskGroups } from '#ui/tasks/data/task-groups.ts'
import { useQueryText } from '../filters/query/use-query-text.ts'
import { DashboardSearchField } from '../filters/search-field.tsx'
import { useTaskFilterSource } from '../filters/use-filter-source.ts'
import { ViewOptionsMenu, type ViewOptionsProps } from '../filters/view-options-menu.tsx'
import { ViewOptionsSheet } from '../filters/view-options-sheet.tsx'
import { taskGroupings, type TaskGroupBy } from '../model/grouping/task-sections.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'
import { useQueryNames } from '../model/search/use-query-names.ts'
import { taskSortModes, type TaskSortMode } from '../model/task-order.ts'
import type { DashboardLayout } from './dashboard-search.ts'
import styles from './page.module.css'

export interface TaskListView {
  layout: 'rows' | 'columns'
  /** In the person's own groups of tasks, where there are some. */
  together: boolean
  groupBy: TaskGroupBy
  sort: TaskSortMode
  search: TaskSearch
}

export type TaskListChanges = Partial<Omit<TaskListView, 'layout'>> & { layout?: DashboardLayout }

interface ListToolbarProps {
  view: TaskListView
  onChange: (changes: TaskListChanges) => void
}

/** Which tasks are shown, and in which order. */
export function ListToolbar({ view: { groupBy, layout, sort, together, search }, onChange }: ListToolbarProps) {
  const t = useTranslation()
  const { data: groups = [] } = useTaskGroups()
  const source = useTaskFilterSource(useQueryNames(), search, sort)
  const query = useQueryText(search, source.context, (next) => onChange({ search: next }))
  useAppCommand('toggle-your-groups', () => onChange({ together: !together }), { enabled: groups.length > 0 })
  const { filters = [], anyOf = [], ...words } = search
  return (
    <div className={styles.toolbar}>
      <DashboardSearchField {...query} source={source} className={styles.search} />
      <ViewOptions
        layout={layout}
        onLayoutChange={(next) => onChange({ layout: next })}
        list={{
          groupBy: {
            value: groupBy,
            options: taskGroupings.map((value) => ({ value, label: t(`dashboard.groupBy.${value}`) })),
            onChange: (value) => onChange({ groupBy: taskGroupings.find((each) => each === value) ?? groupBy }),
          },
          yourGroups:
            groups.length > 0
              ? { on: together, colors: groups.map(({ color }) => color), onChange: (on) => onChange({ together: on }) }
              : undefined,
          sort: {
            value: sort,
            options: taskSortModes.map((value) => ({ value, label: t(`dashboard.sort.${value}`) })),
            onChange: (value) => onChange({ sort: taskSortModes.find((each) => each === value) ?? sort }),
          },
          filterCount: filters.length + anyOf.length,
          filters: () => ({
            groups: source.groups(),
            selected: filters,
            onChange: (next) => onChange({ search: { ...search, filters: next } }),
            anyOf,
            onClearAll: () => onChange({ search: words }),
            context: source.context,
          }),
        }}
      />
    </div>
  )
}

const layouts: readonly DashboardLayout[] = ['rows', 'columns', 'graph']

/** How a tab of tasks is laid out, and the keys for it; in a list also what it shows. */
export function ViewOptions(props: Omit<ViewOptionsProps, 'layouts'>) {
  const { onLayoutChange } = props
  const hasGraph = 'agent-graph' in useFlows()
  const isCompact = useCompactLayout()
  useAppCommand('dashboard-layout-list', () => onLayoutChange('rows'))
  useAppCommand('dashboard-layout-board', () => onLayoutChange('columns'))
  useAppCommand('dashboard-layout-graph', () => onLayoutChange('graph'), { enabled: hasGraph })
  const Options = isCompact ? ViewOptionsSheet : ViewOptionsMenu
  return <Options {...props} layouts={hasGraph ? layouts : layouts.slice(0, 2)} />
}
