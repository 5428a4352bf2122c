import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { requireText } from '#backend/server/handlers/request-checks.ts'

/** What was said in sessions. */
export const createHistoryHandlers = ({ agent, artifactPreview }: Pick<BackendServices, 'agent' | 'artifactPreview'>) =>
  ({
    getSessionHistory: (sessionId, since, options) =>
      agent.getSessionHistory(requireText(sessionId, 'sessionId'), since, options),
    getSessionHistoryEarlier: (sessionId, before) =>
      agent.getSessionHistoryEarlier(requireText(sessionId, 'sessionId'), before),
    getSessionHistoryAround: (sessionId, request) =>
      agent.getSessionHistoryAround(requireText(sessionId, 'sessionId'), readHistoryRequest(request)),
    getSubagentHistory: (sessionId, toolCallId, before, options) =>
      agent.getSubagentHistory(
        requireText(sessionId, 'sessionId'),
        requireText(toolCallId, 'toolCallId'),
        before,
        options,
      ),
    openArtifactPreview: (sessionId, toolCallId) =>
      artifactPreview.open(requireText(sessionId, 'sessionId'), requireText(toolCallId, 'toolCallId')),
  }) satisfies HandlerSet<'agent'>

const place = { budgetBytes: z.number().optional() }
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

/** What can't be read asks for nothing in particular. */
const readHistoryRequest = (request: unknown) => historyRequest.safeParse(request).data ?? {}
