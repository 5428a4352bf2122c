/*
 * Passes searches of conversations, and reads of their stored files, on to the search service. The
 * schemas check only the shape of a request; what a query, cursor or filter matches is decided by
 * the service.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** Requests for searching all conversations, and for reading them where an agent program stores them. */
export const createTranscriptSearchHandlers = ({ search }: Pick<BackendServices, 'search'>) =>
  ({
    searchTranscripts: checked([searchRequest], (request) => search.search(request)),
    searchTranscriptMatches: checked([matchesRequest], (request) => search.matchSessions(request)),
    // This request and the next take no arguments, so they need no schema.
    transcriptSearchOpened: () => search.opened(),
    transcriptSearchStatus: () => search.status(),
    searchSessionTranscript: checked([id, z.string()], (sessionId, query) => search.sessionMatches(sessionId, query)),
    readTranscriptFileWindow: checked([id, windowRequest], (sessionId, request) =>
      search.readFileWindow(sessionId, request),
    ),
  }) satisfies HandlerSet<'agent'>

/**
 * A first search can leave out the cursor or send null. The filters are optional one by one, so
 * `{}` is valid too.
 */
const searchRequest = z.object({
  query: z.string(),
  filters: z
    .object({ adapterId: z.string().optional(), repoId: z.string().optional(), taskId: z.string().optional() })
    .optional(),
  cursor: z.string().nullish(),
})

/**
 * Null and a missing list of sessions both pass, and reach the service as they came.
 */
const matchesRequest = z.object({ queries: z.array(z.string()), sessionIds: z.array(z.string()).nullish() })

/**
 * The offset is a whole number from 0 up. A missing budget gets no default here.
 */
const windowRequest = z.object({
  fileId: z.int(),
  offset: z.int().min(0),
  direction: z.enum(['around', 'before', 'after']),
  budgetBytes: z.number().optional(),
})
