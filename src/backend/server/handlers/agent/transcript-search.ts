import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { readArgument, requireText } from '#backend/server/handlers/request-checks.ts'

/** Finds what was said in all conversations, and reads it where an agent program keeps it. */
export const createTranscriptSearchHandlers = ({ search }: Pick<BackendServices, 'search'>) =>
  ({
    searchTranscripts: (request) => search.search(readArgument(searchRequest, request)),
    searchTranscriptMatches: (request) => search.matchSessions(readArgument(matchesRequest, request)),
    transcriptSearchOpened: () => search.opened(),
    transcriptSearchStatus: () => search.status(),
    searchSessionTranscript: (sessionId, query) =>
      search.sessionMatches(requireText(sessionId, 'sessionId'), readArgument(z.string(), query)),
    readTranscriptFileWindow: (sessionId, request) =>
      search.readFileWindow(requireText(sessionId, 'sessionId'), request),
  }) satisfies HandlerSet<'agent'>

const searchRequest = z.object({
  query: z.string(),
  filters: z
    .object({ adapterId: z.string().optional(), repoId: z.string().optional(), taskId: z.string().optional() })
    .optional(),
  cursor: z.string().nullish(),
})

const matchesRequest = z.object({ queries: z.array(z.string()), sessionIds: z.array(z.string()).nullish() })
