/*
 * Prepares the first prompt of a session and sees it delivered. One function collects the task's
 * own files as attachments and lists those it left out. The other starts the session with text and
 * attachments, sends the prompt separately when the start neither delivered nor kept it, and sums
 * up the result in one word for the caller.
 */
import { statSync } from 'node:fs'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import { maxPromptAttachments, type PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

export interface FirstPromptFiles {
  attachments?: PromptAttachment[]
  leftOut: { name: string; reason: 'missing' | 'over_limit' }[]
}

/** The files that were copied into the task, as the first prompt names them. */
export function taskFilesForFirstPrompt(db: AppDatabase, taskId: string, logger: ScopedLogger): FirstPromptFiles {
  // Only live bindings count, and of those only files that this very task owns. The empty array
  // lets flatMap drop a binding in another state or one whose resource is gone.
  const files = db
    .getTaskFsResourceBindings(taskId)
    .flatMap(({ resourceId, bindingState }) => (bindingState === 'live' && db.getFsResource(resourceId)) || [])
    .filter(({ kind, ownerTaskId }) => kind === 'file' && ownerTaskId === taskId)
  // A directory at the path counts as missing too. A group without files is absent from the
  // result, hence the defaults.
  const { present = [], missing = [] } = Object.groupBy(files, ({ path }) =>
    statSync(path, { throwIfNoEntry: false })?.isFile() ? 'present' : 'missing',
  )
  // Splice shortens the present files to the cap in place and returns the overflow. Missing files
  // were set apart before, so they take up no slot.
  const dropped = present.splice(maxPromptAttachments)
  if (missing.length > 0) {
    logger.warn('task file missing on disk, left out of the first prompt', { taskId, count: missing.length })
  }
  if (dropped.length > 0) {
    const facts = { taskId, cap: maxPromptAttachments, dropped: dropped.length }
    logger.warn('task files exceeded the per-prompt cap, dropped the rest', facts)
  }
  const attachments = present.map(({ name, mimeType, path }) => ({
    name,
    mimeType: mimeType ?? 'application/octet-stream',
    path,
  }))
  return {
    ...(attachments.length > 0 && { attachments }),
    leftOut: [
      ...missing.map(({ name }) => ({ name, reason: 'missing' as const })),
      ...dropped.map(({ name }) => ({ name, reason: 'over_limit' as const })),
    ],
  }
}

export type PromptDelivery = 'sent' | 'queued' | 'waiting_for_user' | 'failed'

export async function startSessionWithPrompt(
  {
    agent,
    logger,
  }: { agent: Pick<AgentSessionManager, 'findSessionRecord' | 'sendPrompt' | 'startSession'>; logger: ScopedLogger },
  request: StartSessionRequest,
  text: string,
  attachments: PromptAttachment[] | undefined,
  origin?: SessionOrigin,
) {
  const { sessionId, promptDelivered, promptRetained } = await agent.startSession({
    ...request,
    initialPrompt: text,
    attachments,
    initialPromptOrigin: origin,
  })
  const record = agent.findSessionRecord(sessionId)
  const hasFailed = record?.state === 'errored' && record.lastError?.code !== undefined
  // Sending after the start had delivered or kept the prompt would give it to the session twice.
  // The send is not awaited, so its failure reaches only the log.
  if (!promptDelivered && !promptRetained && !hasFailed) {
    agent
      .sendPrompt(sessionId, { text, attachments, origin })
      .catch((err: unknown) => logger.warn('first prompt to a started session failed', { sessionId, err }))
  }
  // Launch obstacles come before the terminal's own status: while there are some, a kept prompt
  // reads as queued.
  const waitsForUser = !record?.launchObstacles && record?.terminalPromptDelivery?.status === 'waiting_for_user'
  const held = waitsForUser ? 'waiting_for_user' : 'queued'
  const promptDelivery: PromptDelivery = hasFailed ? 'failed' : promptRetained ? held : 'sent'
  return { sessionId, promptDelivery }
}
