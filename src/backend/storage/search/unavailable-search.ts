/*
 * Provides a search that has no index: questions get empty answers, hooks do nothing and file
 * requests are rejected. It keeps no state beyond the opening error, which is part of every status
 * it gives.
 */
import type { SearchRefusal, SessionMatchesAnswer, TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import { TranscriptFileNotHeldError, type TranscriptSearch } from './transcript-search.ts'

/** The search while its index can't be opened. */
export function createUnavailableTranscriptSearch(openError: string): TranscriptSearch {
  const status = (): TranscriptSearchStatus => ({
    available: false,
    activated: false,
    backfill: { running: false, sessionsDone: 0, sessionsTotal: 0 },
    openError,
  })
  const ignore = () => {}
  // Being async, it turns the throw into a rejected promise, as callers of the file operations
  // expect.
  const refuseFile = async (sessionId: string): Promise<never> => {
    throw new TranscriptFileNotHeldError(sessionId)
  }
  // The service copies this record over a live search, so each operation must be present here; one
  // left out would keep its former behaviour.
  return {
    start: ignore,
    close: async () => {},
    status,
    opened: async () => status(),
    matchSessions: async ({ queries }) => ({ answers: refuseQueries(queries, 'unavailable'), progress: status() }),
    sessionHits: async () => [],
    sessionMatches: async () => ({ anchors: [], truncated: false }),
    search: async () => ({ status: 'unavailable', sessions: [], nextCursor: null, progress: status() }),
    turnLanded: ignore,
    logRewritten: ignore,
    logCleared: ignore,
    beforeSessionsDeleted: ignore,
    bindTerminalConversation: ignore,
    terminalProcessEnded: ignore,
    terminalTurnLanded: ignore,
    fileSource: () => undefined,
    listFileSources: () => [],
    readFileWindow: refuseFile,
    probeFileWindow: refuseFile,
  }
}

/**
 * Gives one refusal for each query, in order, so two queries get two answers and an empty list
 * gets none.
 */
export const refuseQueries = (queries: string[], status: SearchRefusal): SessionMatchesAnswer[] =>
  queries.map(() => ({ status, sessions: [], ignored: [] }))
