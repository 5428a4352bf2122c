import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { SearchPlace } from './search-request.ts'
import type { TaskFilterState } from './tokens.ts'

export const archiveOrders = ['updated', 'created', 'name'] as const
export type ArchiveOrder = (typeof archiveOrders)[number]

export interface ArchiveRequest {
  /** What to look for. An empty search gives the whole archive. */
  search: Partial<TaskFilterState>
  order: ArchiveOrder
  /** The last task of the page before. */
  after?: string | undefined
}

/** Some tasks of the archive, with what pages know of each task in their lists. */
export interface ArchivedTasks {
  tasks: TaskSummary[]
  stages: StoredTaskStage[]
}

export interface ArchivePage extends ArchivedTasks {
  /** How many the search finds, on all pages. */
  total: number
  /** How many have the words, but not what the filters ask for. */
  hidden: number
  /** Where the words were found, by task id. */
  places: Record<string, SearchPlace[]>
  isLast: boolean
}

export interface ArchiveRankRequest {
  query: string
  /** The `linkUrlKey` of an issue or pull request: tasks that hold it come first. */
  linkedKey?: string | undefined
  /** How often tasks were chosen, by `taskUseKey`. */
  uses: Record<string, number>
}

export interface RankedArchive extends ArchivedTasks {
  /** The ids of sessions, by task id. */
  sessionIds: Record<string, string[]>
  /** Matches behind those. */
  more: number
}
