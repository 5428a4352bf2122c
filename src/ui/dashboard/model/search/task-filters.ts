import {
  compileFilter,
  taskFacets,
  toFilterRow as filterRowOf,
  type TaskFilterRow,
  type TaskRowContext,
} from '#common/task-query/match.ts'
import { dashboardSearchMatcher, type SearchOptions } from '#common/task-query/search-matcher.ts'
import { noHits, type SearchHits, type SearchPlace } from '#common/task-query/search-request.ts'
import { readToken, type TaskFilterState } from '#common/task-query/tokens.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'

/** What a tab or an address asks of its tasks. */
export type TaskSearch = Partial<TaskFilterState>

/** Rows are filtered for each tab, and stay the same objects while nothing in them changes. */
const filterRows = new WeakMap<DashboardTaskRow, TaskFilterRow>()

export const toFilterRow = (row: DashboardTaskRow): TaskFilterRow =>
  filterRows.getOrInsertComputed(row, ({ task, sessions, stage, stageUnderlying }) =>
    filterRowOf(task, { sessions, stage: stage === 'archived' ? stageUnderlying : stage }),
  )

/** Where the words of a search stand, by the ids of the rows that don't show them themselves. */
export function hiddenSearchPlaces(
  rows: readonly DashboardTaskRow[],
  { q = '', searchIn }: TaskSearch,
  hits: SearchHits,
): ReadonlyMap<string, readonly SearchPlace[]> {
  if (hits.size === 0) return noHits
  const showsWords = dashboardSearchMatcher(q, { ...(searchIn && { searchIn }) })
  return new Map(
    rows.flatMap((row) => {
      const places = hits.get(row.id)
      return places && !showsWords(row) ? [[row.id, places] as const] : []
    }),
  )
}

export const hasFilters = ({ filters = [], anyOf = [] }: TaskSearch): boolean => filters.length + anyOf.length > 0

/** The groups that a search asks for by their names: they are shown also when nothing stands in them. */
export function searchedTaskGroups({ q = '', filters = [] }: TaskSearch): ReadonlySet<string> {
  if (q.trim() !== '') return noGroups
  const tokens = filters.flatMap((token) => readToken(token) ?? [])
  return new Set(tokens.flatMap(({ facet, exclude, value }) => (facet === 'taskGroup' && !exclude ? [value] : [])))
}
const noGroups: ReadonlySet<string> = new Set()

export interface DashboardFilterOptions extends Omit<SearchOptions, 'searchIn'> {
  search: TaskSearch
  context: TaskRowContext
}

/** The rows that a search shows. */
export function applyDashboardFilters(
  rows: readonly DashboardTaskRow[],
  { search, context, ...options }: DashboardFilterOptions,
): readonly DashboardTaskRow[] {
  const { q = '', searchIn, filters = [], anyOf = [] } = search
  const isFound = dashboardSearchMatcher(q, { ...options, ...(searchIn && { searchIn }) })
  const passes = hasFilters(search) ? compileFilter({ filters, anyOf }) : undefined
  return rows.filter((row) => isFound(row) && (passes?.(taskFacets(toFilterRow(row), context)) ?? true))
}

export interface SearchMatchCounts {
  /** What the filters alone would show. */
  afterFilters: number
  /** What the text alone would. */
  searchMatches: number
  /** What the text finds, and the filters hide. */
  searchMatchesHidden: number
}

export function searchMatchCounts(
  rows: readonly DashboardTaskRow[],
  { search, ...options }: DashboardFilterOptions,
  shown: number,
): SearchMatchCounts {
  const total = rows.length
  const { q = '', searchIn } = search
  if (!hasFilters(search)) return { afterFilters: total, searchMatches: shown, searchMatchesHidden: 0 }
  if (q.trim() === '') return { afterFilters: shown, searchMatches: total, searchMatchesHidden: 0 }
  const countOf = (only: TaskSearch) => applyDashboardFilters(rows, { ...options, search: only }).length
  const searchMatches = countOf({ q, ...(searchIn && { searchIn }) })
  return {
    afterFilters: countOf({ ...search, q: '' }),
    searchMatches,
    searchMatchesHidden: searchMatches - shown,
  }
}
