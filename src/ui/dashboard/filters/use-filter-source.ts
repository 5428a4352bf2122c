import { useMemo } from 'react'
import { buildTaskQueryContext, type TaskQueryContext } from '#common/task-query/context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'
import type { QueryNames } from '../model/search/use-query-names.ts'
import type { TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import { branchGroup, taskFacetGroups, type FilterGroup } from './facet-groups.ts'

export interface FilterSource {
  context: TaskQueryContext
  /** Counted when somebody first asks: rows change all the time, and menus are mostly closed. */
  groups: () => readonly FilterGroup[]
  /** Groups with too many values for a menu: only who types the group's name is offered them. */
  typedGroups: () => readonly FilterGroup[]
}

/** What tasks can be filtered by, for the search field and the menu. */
export function useTaskFilterSource(names: QueryNames, search: TaskSearch, sortMode: TaskSortMode): FilterSource {
  const t = useTranslation()
  const rows = useDashboardRows()
  const { filters, anyOf } = search
  const context = useMemo(() => {
    const adapterIds = names.agentNames && [...names.agentNames.keys()]
    return buildTaskQueryContext('tasks', { ...names, adapterIds }, filters, 'related', anyOf)
  }, [names, filters, anyOf])
  // Counting takes time, and what is looked for changes with each word.
  const counted = useMemo(() => {
    let groups: readonly FilterGroup[] | undefined
    const live = () => rows?.filter(({ bucket }) => bucket !== 'archived') ?? []
    return {
      groups: () => (groups ??= taskFacetGroups(t, live(), { names, sortMode })),
      typedGroups: () => [branchGroup(t, live())],
    }
  }, [t, rows, names, sortMode])
  return useMemo(() => ({ context, ...counted }), [context, counted])
}
