import { z } from 'zod'
import { isRecord } from '#common/json/read.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { readArgument, requireText } from '#backend/server/handlers/request-checks.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'
import { reportFailure } from './carried-items.ts'
import { promptAttachments, readIds } from './prompt-arguments.ts'

/** New sessions, and conversations that are taken over. */
export const createStartHandlers = ({ agent, reviewItems }: Pick<BackendServices, 'agent' | 'reviewItems'>) =>
  ({
    async startSession(given) {
      const request = readStartRequest(given)
      const started = await agent.startSession(request)
      const { initialPromptId = null, firstTurnReviewItemIds: ids } = request
      if (ids && started.promptDelivered) {
        reportFailure('startSession', () => reviewItems.markSent(started.sessionId, ids, initialPromptId))
      }
      return started
    },
    startPanelSession(request) {
      const { connection } = currentRequestContext()
      return agent.startPanelSession({
        ...readArgument(panelRequest, request),
        asker: connection?.principal,
        callerId: connection?.connectionId,
      })
    },
    setPanelLocation: (sessionId, location) => agent.setPanelLocation(requireText(sessionId, 'sessionId'), location),
    continueConversation: (input) => agent.continueConversation(input),
    async discardImportedSession(sessionId) {
      await agent.discardImportedSession(requireText(sessionId, 'sessionId'))
      return undefined
    },
  }) satisfies HandlerSet<'agent'>

const options = z.record(z.string(), z.union([z.string(), z.boolean()]))

/** What a page may ask of a start. Everything else that a request can hold is for the back end alone to say. */
const startRequest = z.object({
  adapterId: z.string().min(1),
  accountId: z.string().nullish(),
  strategy: z.enum(['acp', 'terminal']).optional(),
  overrides: z
    .object({
      modelId: z.string().optional(),
      modeId: z.string().optional(),
      configOverrides: options.optional(),
      launchConfigOverrides: options.optional(),
      mcpServers: z.record(z.string(), z.boolean()).optional(),
    })
    .optional(),
  preset: z.string().optional(),
  sessionId: z.string().optional(),
  initialPrompt: z.string().optional(),
  initialPromptId: z.string().optional(),
  attachments: promptAttachments.optional(),
  taskId: z.string().nullish(),
  repoId: z.string().optional(),
  worktreeId: z.string().optional(),
  worktreePath: z.string().optional(),
  taskContext: z.boolean().optional(),
  sourceSessionId: z.string().optional(),
  sourceLastSeq: z.int().min(0).optional(),
  sourceEpoch: z.string().optional(),
  startedFrom: z.object({ surface: z.string() }).optional(),
  launchKey: z.string().optional(),
  forkedFromSessionId: z.string().optional(),
  forkAddedBy: z.string().optional(),
})

/** The same of a chat of the docked assistant. */
const panelRequest = startRequest
  .pick({
    adapterId: true,
    accountId: true,
    overrides: true,
    preset: true,
    sessionId: true,
    initialPrompt: true,
    initialPromptId: true,
    attachments: true,
    sourceSessionId: true,
    sourceLastSeq: true,
    sourceEpoch: true,
  })
  .extend({ origin: z.string().optional(), location: z.unknown().optional() })

function readStartRequest(request: unknown): StartSessionRequest {
  const data = readArgument(startRequest, request)
  const reviewItemIds = readIds(isRecord(request) ? request.reviewItemIds : undefined)
  return {
    ...data,
    origin: data.sourceSessionId ? 'from-session' : 'manual-sibling',
    composerFirstTurn: true,
    ...(reviewItemIds && { firstTurnReviewItemIds: reviewItemIds }),
  }
}
