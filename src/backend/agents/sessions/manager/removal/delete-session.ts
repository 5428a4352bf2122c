import type { ManagerContext } from '../manager-context.ts'
import { announceArchived } from './archive-session.ts'
import { endForDelete } from './end-for-removal.ts'
import { giveUpFollowUps } from './end-session.ts'
import { assertNotOutside, suppressHooks } from './outside-conversations.ts'
import { deleteStoredSession, forgetSession, prepareDeletion, removeAttachments } from './stored-session.ts'

/** Completes when nothing of the session is left. Nothing happens for one that nobody knows. */
export async function deleteSession(context: ManagerContext, id: string): Promise<void> {
  const { attachmentRootOf, db, live, observed, operations, roster } = context
  const row = db.getSessionMetadata(id)
  const session = live.get(id)?.session
  const message = 'Stop the externally managed agent before deleting its saved session.'
  const outside = assertNotOutside(context, id, message)
  const isStarting = operations.has(id, 'spawn') || operations.has(id, 'reconnect')
  if (!row && !session && !outside && !isStarting) return

  giveUpFollowUps(context, id)
  const attachmentRoot = row || session ? attachmentRootOf(row?.taskId ?? session?.taskId ?? null) : undefined
  const wasDeleted = operations.isDeleted(id)
  operations.markDeleted(id)
  operations.fence.clear(id)
  const endOperation = operations.begin(id, 'delete', { attachmentRoot })
  const endSuppression = suppressHooks(context, [live.terminal.get(id)])
  roster.requestSessionsChanged()
  try {
    await endForDelete(context, id)
    await prepareDeletion(context, [id])
    const folder = deleteStoredSession(context, id, attachmentRoot)
    live.acp.delete(id)
    live.terminal.delete(id)
    forgetSession(context, id)
    if (outside) observed.claimSession(id)
    await removeAttachments(context, id, folder)
    announceArchived(context)
  } catch (err) {
    endSuppression()
    if (!wasDeleted) operations.unmarkDeleted(id)
    roster.requestSessionsChanged()
    throw err
  } finally {
    endOperation()
  }
}
