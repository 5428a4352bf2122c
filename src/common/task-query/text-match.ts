import type { SearchSource } from './tokens.ts'

export interface TaskTextQuery {
  query: string
  sources: string[]
}

export interface TaskTextRequest {
  queries: TaskTextQuery[]
  /** Finds only tasks that are not archived. */
  isOpen?: boolean | undefined
}

export interface TaskTextMatch {
  taskId: string
  /** Where the query matched. */
  sources: SearchSource[]
}
