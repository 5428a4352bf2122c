/*
 * Serves a session's history as pages after, before or around a place in it, and also a subagent's
 * history and artifact previews. Cursors pair an epoch with a sequence number. How strictly input
 * is read differs by request: a malformed `since` cursor counts as none, whereas a malformed
 * `before` cursor is refused.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'

/** Requests about what was said in sessions. */
export const createHistoryHandlers = ({ agent, artifactPreview }: Pick<BackendServices, 'agent' | 'artifactPreview'>) =>
  ({
    getSessionHistory: checked(
      [id, optional(sinceCursor).catch(undefined), optional(budget)],
      (sessionId, since, options) => agent.getSessionHistory(sessionId, since, options),
    ),
    getSessionHistoryEarlier: checked([id, earlierCursor], (sessionId, before) =>
      agent.getSessionHistoryEarlier(sessionId, before),
    ),
    getSessionHistoryAround: checked([id, z.unknown()], (sessionId, request) =>
      agent.getSessionHistoryAround(sessionId, readHistoryRequest(request)),
    ),
    getSubagentHistory: checked(
      [id, id, optional(earlierCursor), optional(budget)],
      (sessionId, toolCallId, before, options) => agent.getSubagentHistory(sessionId, toolCallId, before, options),
    ),
    openArtifactPreview: checked([id, id], (sessionId, toolCallId) => artifactPreview.open(sessionId, toolCallId)),
  }) satisfies HandlerSet<'agent'>

/**
 * Spread into several schemas below, so that a page's size limit has the same name and type in
 * each.
 */
const place = { budgetBytes: z.number().optional() }
const budget = z.object(place)
const sinceCursor = z.object({ epoch: z.string(), sinceSeq: z.number() })
const earlierCursor = z.object({ epoch: z.string(), beforeSeq: z.number(), ...place })
/**
 * Each field falls back by itself, so one bad part does not discard the others: with `rowId: 1.5`,
 * `around` becomes undefined while a valid `later` is kept. The whole parse fails just when the
 * request is not an object.
 */
const historyRequest = z.object({
  around: z
    .object({ rowId: z.int(), logId: z.string().nullable(), ...place })
    .optional()
    .catch(undefined),
  later: z
    .object({ epoch: z.string(), afterSeq: z.number(), ...place })
    .optional()
    .catch(undefined),
  budgetBytes: z.number().optional().catch(undefined),
})

/** Reads a request for history. An invalid one counts as empty. */
const readHistoryRequest = (request: unknown) => historyRequest.safeParse(request).data ?? {}
