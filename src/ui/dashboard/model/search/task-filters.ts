import { readIdQuery } from '#common/task-query/id-query.ts'
import { compileFilter, taskFacets, type TaskFilterRow, type TaskRowContext } from '#common/task-query/match.ts'
import { searchTerms } from '#common/task-query/search-terms.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { distinct, readToken, type TaskFilterState } from '#common/task-query/tokens.ts'
import type { DashboardTaskRow } from '../task-rows.ts'
import { noHits, type SearchHits, type SearchPlace } from './search-request.ts'

/** What a tab or an address asks of its tasks. */
export type TaskSearch = Partial<TaskFilterState>

interface SearchOptions {
  searchIn?: TaskFilterState['searchIn']
  /** What the back end found in notes, files, links and conversations. */
  asyncSearchHits?: SearchHits
  /** The task of the session whose id is searched for; also of one that the rows don't have. */
  sessionTaskId?: string | undefined
}

type Test = (row: DashboardTaskRow) => boolean

export function dashboardSearchMatcher(
  text: string,
  { searchIn = [], asyncSearchHits = noHits, sessionTaskId }: SearchOptions = {},
): Test {
  const wanted = readIdQuery(text)
  if (wanted?.kind === 'task') return ({ id }) => id.toLowerCase().startsWith(wanted.id)
  if (wanted) {
    return ({ id, sessions }) =>
      id === sessionTaskId || sessions.some((session) => session.id.toLowerCase().startsWith(wanted.id))
  }
  const terms = searchTerms(text)
  if (terms.length === 0) return () => true
  const isEverywhere = searchIn.length === 0
  const inName = isEverywhere || searchIn.includes('name')
  return ({ id, title, repoText }) => {
    if (asyncSearchHits.has(id)) return true
    if (!inName) return false
    const name = foldLetters(title)
    return terms.every((term) => name.includes(term) || (isEverywhere && foldLetters(repoText).includes(term)))
  }
}

/** Rows are filtered for each tab, and stay the same objects while nothing in them changes. */
const filterRows = new WeakMap<DashboardTaskRow, TaskFilterRow>()

export const toFilterRow = (row: DashboardTaskRow): TaskFilterRow => filterRows.getOrInsertComputed(row, writeFilterRow)

function writeFilterRow({ id, task, sessions, stage, stageUnderlying }: DashboardTaskRow): TaskFilterRow {
  const { worktreeEntries, plannedPlaces = [], groupId, issueLinks, prLinks, starred } = task
  return {
    id,
    repoIds: distinct([...worktreeEntries, ...plannedPlaces].map(({ repoId }) => repoId)),
    branches: distinct([
      ...worktreeEntries.flatMap(({ branch }) => branch ?? []),
      ...plannedPlaces.flatMap(({ branchName }) => branchName ?? []),
    ]),
    stage: stage === 'archived' ? stageUnderlying : stage,
    sessions,
    groupId,
    linked: issueLinks.length + prLinks.length > 0,
    starred: starred === true,
  }
}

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
