import type { ReactNode } from 'react'
import type { QuerySegment } from '#common/task-query/vocabulary.ts'
import { noValue } from '#common/task-query/vocabulary.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { taskSectionLabel } from '../model/grouping/section-labels.ts'
import { taskFacetOptions, taskListFacets, type TaskListFacet } from '../model/search/facet-options.ts'
import { toFilterRow } from '../model/search/task-filters.ts'
import type { QueryNames } from '../model/search/use-query-names.ts'
import type { TaskSortMode } from '#ui/tasks/rows/task-order.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'

export interface FilterOption {
  value: string
  /** Without one, the group's `labelOf` tells it. */
  label?: string
  count?: number
  /** The colour of a group of tasks. */
  color?: string | null
  /** The filter that the value stands for, where that isn't the group's key with the value. */
  token?: string
  /** Why a git host's items can't be trusted to be all. */
  warning?: ReactNode
}

/** All that a list can be filtered by in one respect. */
export interface FilterGroup {
  /** The facet, with its scope where it has one. */
  key: string
  label: string
  options: readonly FilterOption[]
  labelOf?: (value: string) => string
  /** The heading below which it stands in the menu. */
  section?: string
  excludable?: boolean
  /** The group has one value, which is there or not: the menu shows no list for it. */
  isFlag?: boolean
  action?: { label: string; icon?: ReactNode; onSelect: () => void }
}

/** The name of a group where its section isn't seen. */
export const fullGroupLabel = ({ label, section }: Pick<FilterGroup, 'label' | 'section'>): string =>
  section === undefined ? label : `${section}: ${label}`

export const optionToken = ({ key }: Pick<FilterGroup, 'key'>, { value, token }: FilterOption): string =>
  token ?? `${key}:${value}`

export const optionLabel = ({ labelOf }: FilterGroup, { value, label }: FilterOption): string =>
  label ?? labelOf?.(value) ?? value

/** How the menu shows a facet of a list. */
export const segmentAttributes = (segment: QuerySegment, key: string): Pick<FilterGroup, 'excludable' | 'isFlag'> => ({
  excludable: true,
  ...(flags[segment].includes(key) && { isFlag: true }),
})

const flags: Record<QuerySegment, readonly string[]> = {
  tasks: ['starred', 'terminal', 'linked'],
  todo: ['reviewRequest'],
  sessions: [],
}

/** The branches on which the tasks' agents work, the most used first. */
export function branchGroup(t: Translator, rows: readonly DashboardTaskRow[]): FilterGroup {
  const counts = new Map<string, number>()
  for (const row of rows) {
    for (const branch of toFilterRow(row).branches) counts.set(branch, (counts.get(branch) ?? 0) + 1)
  }
  const options = [...counts].map(([value, count]) => ({ value, count }))
  return {
    key: 'branch',
    label: t('dashboard.search.branch'),
    options: options.toSorted((one, other) => other.count - one.count || one.value.localeCompare(other.value)),
  }
}

interface TaskFacetSource {
  names: QueryNames
  sortMode: TaskSortMode
}

/** What the tasks of a list can be filtered by, as the filter menu and the search field offer it. */
export function taskFacetGroups(
  t: Translator,
  rows: readonly DashboardTaskRow[],
  { names, sortMode }: TaskFacetSource,
): FilterGroup[] {
  const { taskGroups, repoNames, agentNames } = names
  const options = taskFacetOptions(rows, {
    taskGroups,
    sortMode,
    context: names,
    agentIds: [...(agentNames?.keys() ?? [])],
  })
  const labels: Record<TaskListFacet, (value: string) => string> = {
    activity: (value) => taskSectionLabel(t, 'activity', value, repoNames),
    progress: (value) => taskSectionLabel(t, 'progress', value, repoNames),
    starred: () => t('dashboard.filter.starred'),
    taskGroup(value) {
      if (value === noValue.group) return t('dashboard.group.ungrouped')
      const group = taskGroups?.find(({ id }) => id === value)
      return group?.name ?? t(taskGroups ? 'dashboard.filter.removedGroup' : 'dashboard.filter.taskGroup')
    },
    repo: (value) => (value === noValue.repo ? t('dashboard.group.noRepo') : (repoNames.get(value) ?? value)),
    agent: (value) => agentNames?.get(value) ?? value,
    session: (value) => t(value === 'live' ? 'dashboard.filter.session.live' : 'dashboard.filter.session.has'),
    terminal: () => t('dashboard.filter.terminal.has'),
    linked: () => t('dashboard.filter.linked.hasWork'),
  }
  const colors = new Map(taskGroups?.map(({ id, color }) => [id, color]))
  return taskListFacets.map((key) => ({
    key,
    label: t(`dashboard.filter.${key}`),
    options:
      key === 'taskGroup'
        ? options[key].map((option) => ({ ...option, color: colors.get(option.value) ?? null }))
        : options[key],
    labelOf: labels[key],
    ...segmentAttributes('tasks', key),
  }))
}
