import type {
  ArchivePage,
  ArchiveRankRequest,
  ArchiveRequest,
  RankedArchive,
} from '#common/task-query/archive-search.ts'
import type { TaskTextMatch, TaskTextRequest } from '#common/task-query/text-match.ts'

export interface TaskSearchSignatures {
  /** Answers one list for each query, in the order of the queries. */
  'app.matchTaskText': (request: TaskTextRequest) => { answers: TaskTextMatch[][] }
  /** What a search of the dashboard finds in the archive, page by page. */
  'app.findArchivedTasks': (request: ArchiveRequest) => ArchivePage
  /** The archived tasks that fit a text best, as the palette ranks them. */
  'app.rankArchivedTasks': (request: ArchiveRankRequest) => RankedArchive
}
