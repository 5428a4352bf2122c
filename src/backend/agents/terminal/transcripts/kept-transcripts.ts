import { hash } from 'node:crypto'
import { existsSync, linkSync, mkdirSync, renameSync, rmSync, statSync, utimesSync } from 'node:fs'
import { dirname } from 'node:path'
import type {
  KeptTranscriptFiles,
  TranscriptFiles,
  TranscriptSource,
} from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TranscriptFileStore, TranscriptKey } from '#backend/storage/tables/transcript-files.ts'
import type { SessionFolders } from '../session-folders.ts'

export interface KeptTranscripts {
  keep: (sessionId: string, conversation: TranscriptKey, path: string) => void
  /** Reads what was kept where the program's own file is gone. */
  behind(files: TranscriptFiles): KeptTranscriptFiles
}

/**
 * Keeps transcripts that programs would delete: some do so with a conversation that nobody has continued for weeks, and
 * one that was held in a terminal is nowhere else. The file gets a second name in the folder that goes when its session
 * goes. That takes no room, and what the program adds is there at once.
 */
export function createKeptTranscripts({
  db,
  folders,
  logger,
}: {
  db: Pick<TranscriptFileStore, 'getTranscriptPath' | 'saveTranscriptPath'>
  folders: Pick<SessionFolders, 'pathOf'>
  logger: ScopedLogger
}): KeptTranscripts {
  const pathOf = (sessionId: string, conversationId: string) =>
    folders.pathOf(sessionId, `transcript-${hash('sha256', conversationId).slice(0, 16)}.jsonl`)

  const keep: KeptTranscripts['keep'] = (sessionId, conversation, path) => {
    // A database that is open must have one name only.
    if (!path.endsWith('.jsonl')) return
    const kept = pathOf(sessionId, conversation.platformSessionId)
    const draft = `${kept}.tmp`
    try {
      if (statSync(kept, { throwIfNoEntry: false })?.ino === statSync(path).ino) return
      mkdirSync(dirname(kept), { recursive: true, mode: 0o700 })
      rmSync(draft, { force: true })
      linkSync(path, draft)
      renameSync(draft, kept)
      db.saveTranscriptPath(conversation, path)
    } catch (err) {
      logger.debug('a transcript was not kept', { sessionId, err })
    }
  }

  function findKept({ sessionId, platformSessionId }: TranscriptSource): string | undefined {
    const kept = sessionId && pathOf(sessionId, platformSessionId)
    return kept && existsSync(kept) ? kept : undefined
  }

  return {
    keep,
    behind(files) {
      async function locate(source: TranscriptSource) {
        const path = await files.locate(source)
        if (path !== undefined && source.sessionId !== undefined) keep(source.sessionId, source, path)
        return path ?? findKept(source)
      }
      return {
        ...files,
        locate,
        read: async (source) => files.read({ ...source, transcriptPath: await locate(source) }),
        async restore(source) {
          const kept = findKept(source)
          const path = kept && db.getTranscriptPath(source)
          if (!path || (await files.locate(source)) !== undefined) return
          try {
            mkdirSync(dirname(path), { recursive: true })
            linkSync(kept, path)
            // As it starts, the program deletes what looks old.
            utimesSync(path, new Date(), new Date())
          } catch (err) {
            logger.warn('a deleted transcript was not put back', { sessionId: source.sessionId, err })
          }
        },
      }
    },
  }
}
