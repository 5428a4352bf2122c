import type { TaskTextMatch, TaskTextQuery } from '#common/task-query/text-match.ts'

export interface TaskSearchSignatures {
  /** One list for each query, in their order. */
  'app.matchTaskText': (request: { queries: TaskTextQuery[] }) => { answers: TaskTextMatch[][] }
}
