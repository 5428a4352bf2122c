import { statSync } from 'node:fs'
import type { DatabaseSync } from 'node:sqlite'
import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ConversationStore } from '#backend/agents/conversations/stores/conversation-store.ts'
import { createListStore } from '#backend/agents/conversations/stores/list-store.ts'
import type { ConversationFormat } from '../members/conversation-format.ts'
import { openAgentDatabase } from '../shared/agent-database.ts'
import { decodeMeta, messageIdsOf, metaQuery } from './layout.ts'
import { translateMessage } from './translate.ts'

function readMeta(db: DatabaseSync): JsonRecord {
  const value = db.prepare(metaQuery).get()?.value
  const meta = value === undefined ? {} : recordOf(parseJson(decodeMeta(textOfData(value))))
  if (!meta) throw new Error('The meta record of the chat is damaged')
  return meta
}

const textOfData = (data: unknown) => (data instanceof Uint8Array ? Buffer.from(data).toString() : (textOf(data) ?? ''))

/**
 * What a chat's database tells of it, in the words of the metadata file that it lacks. Fails when it cannot be read.
 */
export function readChatFacts(path: string): JsonRecord {
  using db = openAgentDatabase(path)
  const { hasConversation, latestRootBlobId, title, name, createdAt } = readMeta(db)
  return { hasConversation: hasConversation ?? Boolean(latestRootBlobId), title: title ?? name, updatedAtMs: createdAt }
}

/**
 * Opens the messages of a chat, which has a database of its own. A changed message gets a new id and stands in a new
 * list, so what was read stays true.
 */
async function openChat(path: string): Promise<ConversationStore> {
  const db = openAgentDatabase(path)
  try {
    const sizes = db.prepare('SELECT length(data) AS size FROM blobs WHERE id = ?')
    const contents = db.prepare('SELECT data FROM blobs WHERE id = ?')
    const rootId = textOf(readMeta(db).latestRootBlobId)
    const root = rootId && contents.get(rootId)?.data
    if (rootId && !(root instanceof Uint8Array)) throw new Error('The root of the chat is missing')
    const keys = root instanceof Uint8Array ? messageIdsOf(root) : []
    const logChangedAt = statSync(`${path}-wal`, { throwIfNoEntry: false })?.mtimeMs ?? 0
    return createListStore({
      count: keys.length,
      keyOf: (index) => keys[index]!,
      changedAt: Math.max(statSync(path).mtimeMs, logChangedAt),
      openRecords: 0,
      bytesOf: (index) => Number(sizes.get(keys[index]!)?.size ?? 0),
      recordAt: (index) => parseJson(textOfData(contents.get(keys[index]!)?.data)),
      close: () => db.close(),
    })
  } catch (err) {
    db.close()
    throw err
  }
}

export const cursorConversations: ConversationFormat = {
  open: openChat,
  unreadable: 'cursor store replay unreadable',
  translateLine: translateMessage,
}
