import type { SessionStreamFrame } from '#common/session/stream.ts'

/** What a page keeps for each session while it reads the history. */
export interface ReadState {
  /** Identifies the current read. A read that finds another token here is out of date. */
  token: object
  /** Resolves when the running read has ended. */
  running: Promise<void> | null
  /** Frames that came during a read, or after a gap. */
  buffer: SessionStreamFrame[]
  /** The frame that couldn't be applied, and that the next read has to reach. */
  demanded: SessionStreamFrame | null
  /**
   * The log ended before updates that the page has. When a second read confirms that, the page's stream is replaced.
   */
  isDoubted: boolean
}

const states = new Map<string, ReadState>()

export function readStateOf(sessionId: string): ReadState {
  const state = states.get(sessionId) ?? { token: {}, running: null, buffer: [], demanded: null, isDoubted: false }
  states.set(sessionId, state)
  return state
}

export const isReadingHistory = (sessionId: string): boolean => Boolean(states.get(sessionId)?.running)

/** Drops the waiting frames and the running read of a session whose history was replaced. */
export const forgetSessionReads = (sessionId: string): void => void states.delete(sessionId)
