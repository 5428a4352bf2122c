/*
 * Turns a page's request for a session into a call of the agent service. A start for a task first
 * gets its planned places made, is then checked, and is followed by the launch; other starts go
 * straight to the agent. The schemas drop members they don't list, so the origin of a plain start
 * and the asker of a panel start are set here and not by the page. Comments of review items are
 * put into the prompt before the start, and the items are marked as sent after it.
 */
import { z } from 'zod'
import { assertMayStartIn, followStart } from '#backend/tasks/launch/hold-task.ts'
import { materializePlannedPlaces } from '#backend/tasks/launch/planned-places.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'
import { placeComments, reportFailure } from './carried-items.ts'
import { launchOverrides, sessionPreset } from './pick-arguments.ts'
import { distinctIds, promptAttachments } from './prompt-arguments.ts'

/** Requests for new sessions, and for taking over conversations. */
export const createStartHandlers = ({
  agent,
  reviewItems,
  commentLines,
  launchParts,
}: Pick<BackendServices, 'agent' | 'reviewItems' | 'commentLines' | 'launchParts'>) =>
  ({
    startSession: checked([startRequest], async ({ reviewItemIds: ids, ...request }) => {
      const { taskId } = request
      // Awaited before the start, because its repository, worktree and path replace those of the
      // request. Without a task it stays undefined, and the place that the page named counts.
      const home = taskId ? await materializePlannedPlaces(launchParts, taskId) : undefined
      if (taskId) assertMayStartIn(launchParts, taskId)
      const { initialPrompt, worktreePath } = request
      // Not awaited here, so that `followStart` can take the start while it is still under way.
      // Later members win: `home` and `origin` must come after the spread request. With ids but no
      // prompt, no comments are placed, yet the ids still go along as `firstTurnReviewItemIds`.
      const starting = agent.startSession({
        ...request,
        ...(ids &&
          initialPrompt && {
            initialPrompt: await placeComments(
              { reviewItems, commentLines },
              initialPrompt,
              ids,
              home?.worktreePath ?? worktreePath,
            ),
          }),
        ...(home && { repoId: home.repoId, worktreeId: home.worktreeId, worktreePath: home.worktreePath }),
        origin: request.sourceSessionId ? 'from-session' : 'manual-sibling',
        composerFirstTurn: true,
        ...(ids && { firstTurnReviewItemIds: ids }),
      })
      const started = await (taskId ? followStart(launchParts, taskId, starting) : starting)
      // A start can succeed without its prompt being delivered or retained, and then the items
      // must not count as sent. The marking goes through `reportFailure` and isn't awaited.
      if (ids && (started.promptDelivered || started.promptRetained)) {
        reportFailure('startSession', () =>
          reviewItems.markSent(started.sessionId, ids, request.initialPromptId ?? null),
        )
      }
      return started
    }),
    startPanelSession: checked([panelRequest], (request) => {
      // Who asks is read from the request's context and spread last. A request without a
      // connection has an undefined asker.
      const { connection, callerId } = currentRequestContext()
      return agent.startPanelSession({ ...request, asker: connection?.principal, callerId })
    }),
    setPanelLocation: checked([id, z.unknown()], (sessionId, location) =>
      agent.setPanelLocation(sessionId, location, currentRequestContext().callerId),
    ),
    continueConversation: (input) => agent.continueConversation(input),
    discardImportedSession: checked([id], async (sessionId) => {
      // Awaited so that a failure reaches the page, while whatever the service returns is kept
      // from it.
      await agent.discardImportedSession(sessionId)
      return undefined
    }),
  }) satisfies HandlerSet<'agent'>

/** What a page may ask of a start. All other members can be set only by the back end. */
const startRequest = z.object({
  adapterId: z.string().min(1),
  accountId: z.string().nullish(),
  strategy: z.enum(['acp', 'terminal']).optional(),
  overrides: launchOverrides.optional(),
  preset: sessionPreset.optional(),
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
  reviewItemIds: distinctIds.optional(),
})

/** What a page may ask of a chat of the docked assistant. */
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
