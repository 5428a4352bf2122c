import { statSync } from 'node:fs'
import { resolve } from 'node:path'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { sessionAttachmentFolder, storeAttachmentUpload } from '#backend/storage/attachments/attachment-files.ts'
import type { TerminalSession } from '../terminal-session.ts'

/** The folder, beside its worktree, that holds the session's attachments. */
export function attachmentReachOf({ id, taskId, services }: TerminalSession): string {
  const folder = services.attachments.ofTask(taskId ?? null)
  return taskId ? folder : sessionAttachmentFolder(folder, id)
}

/** The attachments as words of a prompt, each file copied to where the program can read it. */
export async function attachmentWords(session: TerminalSession, attachments: readonly PromptAttachment[]) {
  const reach = attachmentReachOf(session)
  const words: string[] = []
  for (const { name, mimeType, path } of attachments) {
    const isInReach = [reach, session.worktreePath].some((folder) => holdsPath(folder, path))
    // A quote or a line break in the path would end the word.
    if (isInReach && !/["\p{Cc}]/u.test(path)) {
      words.push(`@"${path}"`)
      continue
    }
    await using file = await openOutsideFile(path)
    const content = file.createReadStream({ autoClose: false })
    const copy = await storeAttachmentUpload(reach, name.replaceAll('"', "'"), mimeType, content, maxAttachmentBytes)
    words.push(`@"${copy.path}"`)
  }
  return words
}

/** The texts that are pasted, one after the other, to attach the files. */
export async function attachmentParts(session: TerminalSession, attachments: readonly PromptAttachment[] = []) {
  if (attachments.length === 0) return []
  return (
    session.adapter.terminalAttachmentPaste?.(attachments) ?? [
      `${(await attachmentWords(session, attachments)).join(' ')} `,
    ]
  )
}

/** Copies files that the person points at into the task. */
export function addAttachmentsToTask(session: TerminalSession, attachments: readonly PromptAttachment[]): void {
  const { taskId, services } = session
  const { db, events, logger, attachments: folders } = services
  if (!taskId) return
  const isOurs = (path: string) => [folders.staging, folders.ofTask(taskId)].some((folder) => holdsPath(folder, path))
  const pointers = new Map(attachments.map((attachment) => [resolve(attachment.path), attachment]))
  const bound = [...pointers].filter(([path, { name, mimeType }]) => {
    if (isOurs(path)) return false
    try {
      const stats = statSync(path, { throwIfNoEntry: false })
      if (!stats?.isFile()) {
        logger.warn('pointer attachment not bound', { taskId, path, reason: stats ? 'not a file' : 'missing' })
        return false
      }
      db.transaction(() => {
        const { id } = db.addFsResource({ kind: 'file', path, name, mimeType, sizeBytes: stats.size })
        db.bindTaskFsResource(taskId, id)
      })
      return true
    } catch (err) {
      logger.warn('pointer attachment bind failed', { taskId, path, err })
      return false
    }
  })
  if (bound.length > 0) events.emit('task-resources-changed', { taskId })
}
