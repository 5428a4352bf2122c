import { rm } from 'node:fs/promises'
import { sessionAttachmentFolder } from '#backend/storage/attachments/attachment-files.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { RemovalRoom } from './removal-room.ts'

/**
 * Deletes a session's row with all that is stored of it. The result is the folder of its attachments, which goes once
 * the deletion is certain.
 */
export function deleteStoredSession(
  { db }: RemovalRoom,
  id: string,
  attachmentRoot: string | undefined,
): string | undefined {
  db.transaction(() => {
    const record = db.getOrbiterSession(id)
    // What may still run needs its record, so that its files stay until it has ended.
    if (record && isStopped(record)) db.deleteOrbiterSession(id, record.incarnationId)
    db.deleteSessionMetadata(id)
  })
  return attachmentRoot && sessionAttachmentFolder(attachmentRoot, id)
}

/** Resolves when what others keep of the sessions no longer needs their rows. */
export async function prepareDeletion({ insights, logger, search }: RemovalRoom, ids: string[]): Promise<void> {
  try {
    await insights.beforeSessionsDeleted(ids)
    search.beforeSessionsDeleted(ids)
  } catch (err) {
    logger.warn('others could not prepare for the deletion of sessions', { sessionIds: ids, err })
  }
}

/**
 * Removes the attachments of a deleted session. A failure is only logged: it must not bring back a session that is gone
 * already.
 */
export async function removeAttachments(
  { logger }: RemovalRoom,
  sessionId: string,
  folder: string | undefined,
): Promise<void> {
  if (!folder) return
  await rm(folder, { recursive: true, force: true }).catch((err: unknown) =>
    logger.warn('the attachments of a deleted session could not be removed', { sessionId, err }),
  )
}

/** Lets go of everything that the manager remembers of a session. */
export function forgetSession(room: RemovalRoom, id: string): void {
  const { agentVersions, states, submissions, terminals, touchedWorktrees } = room
  terminals.forgetSession(id)
  states.drop(id)
  touchedWorktrees.forget(id)
  agentVersions.forget(id)
  submissions.clearAllTerminalSubmissions(id)
}
