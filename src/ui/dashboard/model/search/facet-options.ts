/*
 * Counts how many rows have each value of each facet, and turns the counts into the options of the
 * task filters. taskFacetOptions passes each row as a group of its own to facetValueCounts, then
 * gives some facets a fixed order and adds known values that no row has. The other facets keep the
 * order in which their values first turn up in the rows.
 */
import { taskStages } from '#common/records/task-stage.ts'
import { taskFacetValues, type TaskRowContext } from '#common/task-query/match.ts'
import { activityValues, noValue } from '#common/task-query/vocabulary.ts'
import type { TaskGroup } from '#common/tasks/organising.ts'
import { groupTaskRows } from '../grouping/task-sections.ts'
import { taskRowComparator, type TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { toFilterRow } from './task-filters.ts'

export interface FacetOption {
  value: string
  count: number
}

/** For each facet its values, with how many of the groups of rows have them. A value counts once in a group. */
export function facetValueCounts<Row, Facet extends string>(
  groups: readonly (readonly Row[])[],
  facets: readonly Facet[],
  valuesOf: (row: Row, facet: Facet) => readonly string[],
): Record<Facet, FacetOption[]> {
  const optionsOf = (facet: Facet) => {
    const counts = new Map<string, number>()
    for (const rows of groups) {
      // The Set makes a value count once for a group: [[a, a], [a]] gives a the count 2, not 3.
      for (const value of new Set(rows.flatMap((row) => valuesOf(row, facet)))) {
        counts.set(value, (counts.get(value) ?? 0) + 1)
      }
    }
    return [...counts].map(([value, count]) => ({ value, count }))
  }
  return Object.fromEntries(facets.map((facet) => [facet, optionsOf(facet)])) as Record<Facet, FacetOption[]>
}

export const taskListFacets = [
  'activity',
  'progress',
  'starred',
  'taskGroup',
  'repo',
  'agent',
  'session',
  'terminal',
  'linked',
] as const
export type TaskListFacet = (typeof taskListFacets)[number]

interface TaskFacetOptions {
  taskGroups: readonly TaskGroup[] | undefined
  sortMode: TaskSortMode
  context: TaskRowContext
  /** The agents, which are offered also while no task has them. */
  agentIds: readonly string[]
}

/** In the given order, and behind it what that doesn't have. */
function inOrder(options: readonly FacetOption[], order: readonly string[]): FacetOption[] {
  // A value outside the order ranks behind the last one in it. The sort is stable, so such values
  // keep their order among themselves.
  const rank = ({ value }: FacetOption) => (order.includes(value) ? order.indexOf(value) : order.length)
  return options.toSorted((one, other) => rank(one) - rank(other))
}

/**
 * Adds at the end, with a count of 0, so the order of calls matters: taskGroup is sorted
 * afterwards, while repo is sorted before and keeps its unused repositories last.
 */
const withMissing = (options: readonly FacetOption[], values: readonly string[]): FacetOption[] => [
  ...options,
  ...values.filter((value) => !options.some((option) => option.value === value)).map((value) => ({ value, count: 0 })),
]

/** What the tasks of a list can be filtered by. */
export function taskFacetOptions(
  rows: readonly DashboardTaskRow[],
  { taskGroups, sortMode, context, agentIds }: TaskFacetOptions,
): Record<TaskListFacet, FacetOption[]> {
  const counts = facetValueCounts(
    rows.map((row) => [toFilterRow(row)]),
    taskListFacets,
    (row, facet) => taskFacetValues(row, facet, context),
  )
  const { repoNames, blockedTerminalTaskIds } = context
  const nameOf = (id: string) => repoNames.get(id) ?? id
  const sections = groupTaskRows(rows, 'repository', sortMode, taskRowComparator(sortMode), { blockedTerminalTaskIds })
  const knownRepos = [...repoNames.keys()].toSorted((one, other) => nameOf(one).localeCompare(nameOf(other)))
  // Without task groups this is undefined and taskGroup offers nothing, whatever was counted. An
  // empty list still offers the values that rows have.
  const groupIds = taskGroups?.map(({ id }) => id)
  return {
    ...counts,
    activity: inOrder(counts.activity, activityValues),
    progress: inOrder(counts.progress, taskStages),
    taskGroup: groupIds ? inOrder(withMissing(counts.taskGroup, groupIds), [...groupIds, noValue.group]) : [],
    repo: withMissing(
      inOrder(
        counts.repo,
        sections.map(({ key }) => key),
      ),
      knownRepos,
    ),
    agent: withMissing(counts.agent, agentIds),
  }
}
