import { hash } from 'node:crypto'
import { existsSync, linkSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import type { TranscriptFiles, TranscriptSource } from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { SessionFolders } from '../session-folders.ts'

export interface KeptTranscripts {
  keep: (sessionId: string, conversationId: string, path: string) => void
  /** Reads what was kept where the program's own file is gone. */
  behind(files: TranscriptFiles): TranscriptFiles
}

/**
 * Some programs delete a conversation that nobody has continued for weeks, and one that was held in a terminal is nowhere
 * else. So its file gets a second name, in the folder that goes when its session goes. That takes no room, and what the
 * program adds is there at once.
 */
export function createKeptTranscripts({
  folders,
  logger,
}: {
  folders: Pick<SessionFolders, 'pathOf'>
  logger: ScopedLogger
}): KeptTranscripts {
  const pathOf = (sessionId: string, conversationId: string) =>
    folders.pathOf(sessionId, `transcript-${hash('sha256', conversationId).slice(0, 16)}.jsonl`)

  function keep(sessionId: string, conversationId: string, path: string) {
    // A database that is open must have one name only.
    if (!path.endsWith('.jsonl')) return
    const kept = pathOf(sessionId, conversationId)
    const draft = `${kept}.tmp`
    try {
      if (statSync(kept, { throwIfNoEntry: false })?.ino === statSync(path).ino) return
      mkdirSync(dirname(kept), { recursive: true, mode: 0o700 })
      rmSync(draft, { force: true })
      linkSync(path, draft)
      renameSync(draft, kept)
    } catch (err) {
      logger.debug('a transcript was not kept', { sessionId, err })
    }
  }

  async function locate(files: TranscriptFiles, source: TranscriptSource) {
    const { sessionId, platformSessionId } = source
    const path = await files.locate(source)
    if (sessionId === undefined) return path
    if (path !== undefined) {
      keep(sessionId, platformSessionId, path)
      return path
    }
    const kept = pathOf(sessionId, platformSessionId)
    return existsSync(kept) ? kept : undefined
  }

  return {
    keep,
    behind: (files) => ({
      ...files,
      locate: (source) => locate(files, source),
      read: async (source) => files.read({ ...source, transcriptPath: await locate(files, source) }),
    }),
  }
}
