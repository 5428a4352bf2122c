import type { TransferredPrompt } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { materializeInlineAttachment } from '#backend/storage/attachments/attachment-files.ts'
import { isRecord } from '#common/json/read.ts'
import { isInlineAttachment, isPromptAttachment, type PromptAttachment } from '#common/session/attachments.ts'
import type { StoredPendingPrompt } from '#common/session/pending-prompts.ts'
import type { PromptsRoom } from './prompts-room.ts'

/** Restores the stored queue of a session, for its next object. */
export function restoreQueuedPrompts(
  room: PromptsRoom,
  id: string,
): { hasRows: boolean; prompts: TransferredPrompt[] } {
  const { db, logger } = room
  const rows = db.getSessionPendingPrompts(id)
  const restored = rows.flatMap((row) => readQueuedPrompt(room, id, row) ?? [])
  const prompts = restored.map(({ prompt }) => prompt)
  if (restored.some(({ isConverted }) => isConverted)) {
    try {
      db.replaceSessionPendingPrompts(
        id,
        prompts.map((prompt, position) => ({ ...prompt, position })),
      )
    } catch (err) {
      logger.warn('failed to persist converted queued attachments', { sessionId: id, err })
    }
  }
  return { hasRows: rows.length > 0, prompts }
}

/** Reads one queued prompt as a store or an Orbiter's record keeps it. Undefined when the value is none. */
export function readQueuedPrompt(
  room: PromptsRoom,
  sessionId: string,
  stored: unknown,
): { prompt: TransferredPrompt; isConverted: boolean } | undefined {
  if (!isRecord(stored) || typeof stored.promptId !== 'string' || !stored.promptId || typeof stored.text !== 'string') {
    return undefined
  }
  const {
    invalidAttachments,
    attachments = [],
    inlineAttachments = [],
    ...row
  } = stored as unknown as StoredPendingPrompt
  const isReadable = !invalidAttachments && Array.isArray(attachments)
  const read = isReadable ? readAttachments(room, sessionId, [...attachments, ...inlineAttachments]) : undefined
  if (!read) room.logger.warn('discarding invalid queued prompt attachments', { sessionId, promptId: row.promptId })
  const { promptId, text, quotaHold, origin, limitResends, limitContinue, limitResent, afterTurn, turnRetry } = row
  const marks = { quotaHold, origin, limitResends, limitContinue, limitResent, afterTurn, turnRetry }
  return {
    prompt: {
      promptId,
      text,
      ...(read?.attachments.length && { attachments: read.attachments }),
      ...Object.fromEntries(Object.entries(marks).filter(([, value]) => value !== undefined)),
    },
    isConverted: read?.isConverted ?? false,
  }
}

/**
 * Reads the attachments of a queued prompt; undefined when they make no sense. A missing file stays, because it may be
 * back when the prompt is sent. Prompts that went to an agent together come back as one, with more files than a person
 * can add to one.
 */
function readAttachments(
  room: PromptsRoom,
  sessionId: string,
  stored: readonly unknown[],
): { attachments: PromptAttachment[]; isConverted: boolean } | undefined {
  let isConverted = false
  const attachments: PromptAttachment[] = []
  for (const attachment of stored) {
    if (isPromptAttachment(attachment)) attachments.push(attachment)
    else if (!isInlineAttachment(attachment)) return undefined
    else {
      try {
        attachments.push(materializeInlineAttachment(rootOf(room, sessionId), sessionId, attachment))
        isConverted = true
      } catch (err) {
        room.logger.warn('legacy queued attachment materialize failed', { sessionId, err })
        return undefined
      }
    }
  }
  return { attachments, isConverted }
}

const rootOf = ({ attachmentRootOf, db }: PromptsRoom, id: string) =>
  attachmentRootOf(db.getSessionMetadata(id)?.taskId ?? null)

/** Takes prompts out of the queue, all of them unless said, and says why in the transcript. */
export function dropQueuedPrompts(room: PromptsRoom, id: string, reason: string, promptIds?: readonly string[]): void {
  const { db, live, stream } = room
  const isDropped = ({ promptId }: { promptId: string }) => !promptIds || promptIds.includes(promptId)
  const chat = live.acp.get(id)
  if (chat) {
    for (const { promptId } of chat.pendingPrompts.filter(isDropped)) chat.dropPrompt(promptId, reason)
    return
  }
  const { prompts } = restoreQueuedPrompts(room, id)
  const dropped = prompts.filter(isDropped)
  if (dropped.length === 0) return
  const kept = prompts.filter((prompt) => !isDropped(prompt))
  stream.recordUpdates(
    id,
    dropped.map(({ promptId }) => ({ type: 'prompt_dropped', promptId, reason })),
    () =>
      db.replaceSessionPendingPrompts(
        id,
        kept.map((row, position) => ({ ...row, position })),
      ),
  )
}
