import { sessionBucket } from '#common/attention/session-buckets.ts'
import type { TaskRowContext } from '#common/task-query/match.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { TabStatus } from '#ui/shell/frame/tabs/strip-overflow.ts'
import {
  searchRequestKey,
  searchRequestOf,
  type AsyncSearchAnswer,
  type LeftOutSource,
  type SearchRequest,
} from '#common/task-query/search-request.ts'
import { applyDashboardFilters, hasFilters } from '../model/search/task-filters.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { readDashboardTabState } from './tab-state.ts'

/** The most pressing thing that any of these tasks wants. */
export function statusOfRows(rows: readonly DashboardTaskRow[]): TabStatus | undefined {
  const found = new Set(
    rows.flatMap(({ task, sessions }) => (task.status === 'archived' ? [] : sessions.map(sessionBucket))),
  )
  if (found.has('blocked')) return 'answer'
  if (found.has('failed')) return 'failed'
  if (found.has('unread')) return 'unread'
  return found.has('working') ? 'working' : undefined
}

export interface TabFigures {
  /** The status of each tab, by its id. */
  statuses: ReadonlyMap<string, TabStatus>
  /** How many tasks each tab selects. One that shows all has no count. */
  counts: ReadonlyMap<string, number>
  /** What couldn't be searched: such a tab has no figures. */
  notes: ReadonlyMap<string, readonly LeftOutSource[]>
}

interface TabFiguresOptions {
  showCounts: boolean
  context: TaskRowContext
  asyncAnswers: ReadonlyMap<string, AsyncSearchAnswer>
}

/** Somebody may be typing into the open tab. Its words change what is listed, and nothing in the strip. */
export function withoutWords(tab: DashboardView): DashboardView {
  const { q: _q, searchIn: _searchIn, ...state } = tab.state
  return { ...tab, state }
}

/** What the tabs' own searches ask of the back end. */
export const tabSearchRequests = (tabs: readonly DashboardView[]): SearchRequest[] =>
  tabs.flatMap(({ type, state }) => {
    const { q, searchIn } = readDashboardTabState(type, state)
    return (type === 'tasks' && searchRequestOf(q, searchIn)) || []
  })

/** What each tab's own tasks want, and how many they are. */
export function dashboardTabStatuses(
  tabs: readonly DashboardView[],
  rows: readonly DashboardTaskRow[],
  { showCounts, context, asyncAnswers }: TabFiguresOptions,
): TabFigures {
  const statuses = new Map<string, TabStatus>()
  const counts = new Map<string, number>()
  const notes = new Map<string, readonly LeftOutSource[]>()
  // Lists show archived tasks only when they are asked to.
  const live = rows.filter(({ bucket }) => bucket !== 'archived')
  for (const { id, type, state } of tabs) {
    if (type !== 'tasks') continue
    const search = readDashboardTabState(type, state)
    const request = searchRequestOf(search.q, search.searchIn)
    const answer = request && asyncAnswers.get(searchRequestKey(request))
    if (answer && !answer.pending) notes.set(id, answer.leftOut)
    // Where words are too short, the list itself shows no more than is counted here.
    const isUnread = answer?.leftOut.some(({ reason }) => reason !== 'too-short')
    if (request && (!answer || answer.pending || isUnread)) continue
    const isFiltering = hasFilters(search) || search.q !== undefined
    const shown = isFiltering
      ? applyDashboardFilters(live, { search, context, ...(answer && { asyncSearchHits: answer.hits }) })
      : live
    const status = statusOfRows(shown)
    if (status) statuses.set(id, status)
    if (showCounts && isFiltering) counts.set(id, shown.length)
  }
  return { statuses, counts, notes }
}
