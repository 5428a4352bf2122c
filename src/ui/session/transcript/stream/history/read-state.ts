import type { SessionStreamFrame } from '#common/session/stream.ts'

/** What a page keeps beside a session's stream while it reads the history. */
export interface ReadState {
  /** A read that finds another one is out of date. */
  token: object
  /** Completes with the read that is under way. */
  running: Promise<void> | null
  /** Frames that came during a read, and those behind a gap. */
  buffer: SessionStreamFrame[]
  /** The frame that could not be applied, and that the next read has to reach. */
  demanded: SessionStreamFrame | null
  /** The log ended before what the page knows; seen twice, the log is right. */
  isDoubted: boolean
}

const states = new Map<string, ReadState>()

export function readStateOf(sessionId: string): ReadState {
  const state = states.get(sessionId) ?? { token: {}, running: null, buffer: [], demanded: null, isDoubted: false }
  states.set(sessionId, state)
  return state
}

export const isReadingHistory = (sessionId: string): boolean => Boolean(states.get(sessionId)?.running)

/** What waits, and the read that is under way, belong to a history that is no longer true. */
export const forgetSessionReads = (sessionId: string): void => void states.delete(sessionId)
