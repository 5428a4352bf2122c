import { hash, randomUUID } from 'node:crypto'
import { recordOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ExternalTranscripts } from '#backend/agents/adapters/members/transcripts.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TranscriptReader } from '#backend/storage/search/documents/transcript-reader.ts'
import type { TranscriptLocator } from '#backend/storage/search/indexing/file-indexer.ts'
import type { SessionFolders } from '../session-folders.ts'

/**
 * The search follows files that grow by lines. A conversation that lies in its program's database is copied into such a
 * file, one update a line, in the folder that goes when its session goes.
 */
export const createLineCopier =
  (
    replay: NonNullable<ExternalTranscripts['replay']>,
    { folders, logger }: { folders: SessionFolders; logger: ScopedLogger },
  ): NonNullable<TranscriptLocator['copyAsLines']> =>
  async ({ sessionId, platformSessionId }, storePath) => {
    let lines = ''
    const add = (update: SessionUpdate) => void (lines += `${JSON.stringify({ update })}\n`)
    const { status } = await replay(storePath, platformSessionId, logger, add, { capBytes: Infinity })
    if (status === 'not-found') return undefined
    if (status === 'unreadable') throw new Error("The agent's store of conversations could not be read")

    const name = `conversation-${hash('sha256', platformSessionId).slice(0, 16)}.jsonl`
    const before = folders.read(sessionId, name) ?? ''
    const headEnd = before.indexOf('\n') + 1
    const copied = before.slice(headEnd)
    if (headEnd > 0 && lines === copied) return folders.pathOf(sessionId, name)
    // By its first bytes the search tells a file that has grown from one that it must read anew.
    const hasGrown = headEnd > 0 && lines.startsWith(copied)
    const head = hasGrown ? before.slice(0, headEnd) : `${JSON.stringify({ revision: randomUUID() })}\n`
    return folders.write(sessionId, name, head + lines)
  }

export const lineCopyReader: TranscriptReader = {
  translateLine(record) {
    const update = recordOf(recordOf(record)?.update)
    return update ? [update as unknown as SessionUpdate] : []
  },
}
