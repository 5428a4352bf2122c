/** Tokens of the last prompt; null where the agent didn't say. */
export interface PromptUsage {
  scope: 'turn_total' | 'last_request' | null
  input: number | null
  output: number | null
  thought: number | null
  cacheRead: number | null
  cacheWrite: number | null
}

/** What the agent read from its model's prompt cache. */
export interface PromptCacheReading {
  turnTotal?: CacheCounts & { partial?: true }
  lastRequest?: CacheCounts
}

export interface CacheCounts {
  input: number
  cacheRead: number
  cacheWrite: number
  /** ISO time. */
  at: string
}
