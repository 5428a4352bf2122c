import type { SearchSource } from './tokens.ts'

export interface TaskTextQuery {
  query: string
  sources: string[]
}

export interface TaskTextMatch {
  taskId: string
  /** Where the query matched. */
  sources: SearchSource[]
}
