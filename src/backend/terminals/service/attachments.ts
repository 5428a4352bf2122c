import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  stageAttachmentFile,
  storeAttachmentUpload,
  type AttachmentContent,
} from '#backend/storage/attachments/attachment-files.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { maxAttachmentBytes, type PromptAttachment } from '#common/session/attachments.ts'
import { quoteForShell } from './shell-quoting.ts'

/** The setting that tells the next back end where the folder is. */
export const attachmentRootSetting = 'terminals.attachment-root'
const ownerMarkerName = '.owner'

/** Files whose paths are typed into terminals. */
export interface TerminalAttachments {
  /** Stores files for a terminal, and answers their paths as they must be typed into its shell. */
  stage(terminal: { id: string; shell: string }, attachments: readonly PromptAttachment[]): Promise<string>
  storeUpload(
    terminalId: string,
    upload: { name: string; mimeType: string; source: AttachmentContent },
  ): Promise<PromptAttachment>
  forget(terminalId: string): void
  /** Takes over the folder of the last back end, with the files of all terminals that still exist. */
  recoverAttachmentRoot(liveTerminalIds: ReadonlySet<string>): Promise<void>
  /** Deletes the folder, unless there are terminals that continue without a back end. */
  dispose(hasDetached: boolean): Promise<void>
}

export function createTerminalAttachments({
  db,
  logger,
  profileId,
}: {
  db: AppDatabase
  logger: ScopedLogger
  /** Identifies the data folder. */
  profileId: string
}): TerminalAttachments {
  let root: string | undefined

  /**
   * The folder for a terminal's files. It is noted in the settings at once, because terminals may outlive a back end
   * that is killed.
   */
  function folderOf(terminalId: string): string {
    if (!root) {
      root = mkdtempSync(join(tmpdir(), 'orvane-attachments-'))
      writeFileSync(join(root, ownerMarkerName), profileId, { mode: 0o600 })
      db.setSetting(attachmentRootSetting, root)
    }
    const folder = join(root, terminalId)
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    return folder
  }

  const remove = (folder: string, message: string, fields = {}) =>
    rm(folder, { recursive: true, force: true }).catch((err: unknown) => logger.warn(message, { err, ...fields }))

  return {
    async stage({ id, shell }, attachments) {
      validateAttachments(attachments)
      if (attachments.length === 0) return ''
      const paths = await Promise.all(
        attachments.map(async ({ name, mimeType, path }) => {
          const quoted = quoteForShell(path, shell)
          if (quoted !== undefined) return quoted
          const link = await stageAttachmentFile(folderOf(id), name, mimeType, path, maxAttachmentBytes, {
            dirName: randomUUID(),
          })
          return quoteForShell(link.path, shell) ?? link.path
        }),
      )
      return `${paths.join(' ')} `
    },
    async storeUpload(terminalId, { name, mimeType, source }) {
      const { path } = await storeAttachmentUpload(folderOf(terminalId), name, mimeType, source, maxAttachmentBytes)
      return { name, mimeType, path }
    },
    forget(terminalId) {
      if (root) void remove(join(root, terminalId), 'terminal attachment cleanup failed', { terminalId })
    },
    async recoverAttachmentRoot(liveTerminalIds) {
      const known = db.getSetting(attachmentRootSetting)
      if (known === undefined) return
      // Pages can write settings too: only a folder that says it is ours may be emptied.
      if (readOwner(known, logger) !== profileId) return void db.deleteSetting(attachmentRootSetting)
      if (liveTerminalIds.size === 0 || !existsSync(known)) {
        await remove(known, 'stale terminal attachment root cleanup failed')
        return void db.deleteSetting(attachmentRootSetting)
      }
      root = known
      const orphans = readdirSync(known).filter((name) => name !== ownerMarkerName && !liveTerminalIds.has(name))
      for (const terminalId of orphans) {
        await remove(join(known, terminalId), 'orphaned terminal attachment sweep failed', { terminalId })
      }
    },
    async dispose(hasDetached) {
      if (!root || hasDetached) return
      await remove(root, 'terminal attachment root cleanup failed')
      if (!db.isClosed()) db.deleteSetting(attachmentRootSetting)
    },
  }
}

function readOwner(folder: string, logger: ScopedLogger): string | undefined {
  const marker = join(folder, ownerMarkerName)
  if (!existsSync(marker)) return undefined
  try {
    return readFileSync(marker, 'utf8')
  } catch (err) {
    logger.warn('terminal attachment root owner marker read failed', { err })
    return undefined
  }
}
