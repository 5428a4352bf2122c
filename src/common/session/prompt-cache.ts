/** What an agent read from its model's prompt cache. */
export interface PromptCacheReading {
  /** The sum of all turns. `partial`: the first ones were not seen. */
  turnTotal?: CacheCounts & { partial?: true }
  /** The sum of all requests that the last prompt led to. */
  lastTurn?: CacheCounts
  lastRequest?: CacheCounts
  /** How long after the last request the cache is kept. */
  lifetime?: CacheLifetime
}

export interface CacheCounts {
  input: number
  cacheRead: number
  cacheWrite: number
  /** ISO time. */
  at: string
}

export interface CacheLifetime {
  minutes: number
  /** A part of the cache is kept this long. */
  maxMinutes?: number
  /** The session's own requests don't tell: other sessions of its account had this lifetime. */
  likely?: true
}
