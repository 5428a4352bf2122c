import type { DatabaseSync } from 'node:sqlite'
import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import type { ExternalTranscripts } from '../members/transcripts.ts'
import { largestMessageBytes, openAgentDatabase, replayWindow } from '../shared/agent-database.ts'
import { decodeMeta, messageIdsOf, metaQuery } from './layout.ts'
import { translateMessage } from './translate.ts'

function readMeta(db: DatabaseSync): JsonRecord {
  const value = db.prepare(metaQuery).get()?.value
  const meta = value === undefined ? {} : recordOf(parseJson(decodeMeta(textOfData(value))))
  if (!meta) throw new Error('The meta record of the chat is damaged')
  return meta
}

const textOfData = (data: unknown) => (data instanceof Uint8Array ? Buffer.from(data).toString() : (textOf(data) ?? ''))

/** What a chat without a metadata file tells of itself, in that file's words. Fails when it cannot be read. */
export function readChatFacts(path: string): JsonRecord {
  using db = openAgentDatabase(path)
  const { hasConversation, latestRootBlobId, title, name, createdAt } = readMeta(db)
  return { hasConversation: hasConversation ?? Boolean(latestRootBlobId), title: title ?? name, updatedAtMs: createdAt }
}

function readConversation(path: string, capBytes: number | undefined) {
  using db = openAgentDatabase(path)
  const rootId = textOf(readMeta(db).latestRootBlobId)
  if (!rootId) return { updates: [], truncated: false }
  const sizeQuery = db.prepare('SELECT length(data) AS size FROM blobs WHERE id = ?')
  const dataQuery = db.prepare('SELECT data FROM blobs WHERE id = ? AND length(data) <= ?')
  const dataOf = (id: string) => dataQuery.get(id, largestMessageBytes)?.data

  const root = dataOf(rootId)
  if (!(root instanceof Uint8Array)) throw new Error('The root of the chat is missing')
  const ids = messageIdsOf(root)
  const { start, truncated } = replayWindow(
    ids.map((id) => Number(sizeQuery.get(id)?.size ?? 0)),
    capBytes,
  )
  return { updates: ids.slice(start).flatMap((id) => translateMessage(parseJson(textOfData(dataOf(id))))), truncated }
}

export const replayTranscript: NonNullable<ExternalTranscripts['replay']> = async (
  path,
  sessionId,
  logger,
  emit,
  options,
) => {
  let conversation
  try {
    conversation = readConversation(path, options?.capBytes)
  } catch (err) {
    if (!isMissing(err)) logger.warn('cursor store replay unreadable', { sessionId })
    return { status: isMissing(err) ? 'not-found' : 'unreadable', count: 0, truncated: false }
  }
  for (const update of conversation.updates) emit(update)
  return { status: 'ok', count: conversation.updates.length, truncated: conversation.truncated }
}
