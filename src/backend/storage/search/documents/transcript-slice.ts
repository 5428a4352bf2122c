import type {
  ConversationReader,
  ConversationRecord,
  ConversationRef,
} from '#backend/storage/conversations/conversation-reader.ts'
import { readToEnd } from '#backend/storage/conversations/read-to-end.ts'
import type { TranscriptDoc } from '../index/source-docs.ts'
import { createMessageBuilder, type MessageBuilder } from './message-builder.ts'

/** Describes which part of a conversation to read. */
export interface FileReadRequest {
  sessionId: string
  conversation: ConversationRef
  /** The place where to begin; everything before it is indexed already. */
  from: number
  /** The conversation's size, at which the read ends. */
  size: number
  /** The hash that the conversation's beginning must still have. */
  headHash: string | null
  /** Whether nothing more will be added, so that the last message is complete as it stands. */
  toEnd: boolean
  /** Whether nobody is writing, so that the last line may lack its line feed. */
  closesTrailingLine: boolean
  /** The conversation's size when the agent's last turn ended. */
  turnEndedAt?: number
}

export type FileReadOutcome =
  | { kind: 'read'; indexedTo: number; headHash: string }
  | { kind: 'missing' }
  /** The conversation was cut or rewritten, and must be read from its beginning. */
  | { kind: 'changed' }
  /** The caller has stopped the read. */
  | { kind: 'abandoned' }

/**
 * Reads the complete messages. Messages of a running turn are read again later, beginning with the turn's prompt, and
 * so are records that may still change; until then they can be found, too.
 */
export async function readTranscriptFileSlice(
  reader: ConversationReader,
  request: FileReadRequest,
  shouldStop: () => boolean,
): Promise<{ outcome: FileReadOutcome; docs: TranscriptDoc[] }> {
  const { conversation, from, size, headHash, toEnd, closesTrailingLine, turnEndedAt } = request
  const without = (kind: 'missing' | 'changed' | 'abandoned') => ({ outcome: { kind }, docs: [] })
  const docs: TranscriptDoc[] = []
  let builder: MessageBuilder | undefined
  /** The place where a new turn began after the one that ended. */
  let newTurn: number | null = null
  let isShort = false

  const push = (record: ConversationRecord) => {
    builder!.push(record)
    collect()
    const userStart = builder!.lastUserStart
    if (turnEndedAt !== undefined && newTurn === null && userStart !== null && userStart >= turnEndedAt) {
      newTurn = userStart
    }
  }
  const collect = () => {
    for (const { role, offset, at, body } of builder!.take())
      docs.push({ role, ordinal: offset, rowId: null, at, body })
  }

  const after = headHash === null || from === 0 ? { place: from } : { place: from, proof: headHash }
  const last = await readToEnd(reader, conversation, { after, until: size, only: 'words' }, (batch) => {
    builder ??= createMessageBuilder(batch.hostBlockTags)
    isShort ||= batch.size < size
    batch.records.forEach(push)
    return !isShort && !shouldStop()
  })
  if (shouldStop()) return without('abandoned')
  if (last.status === 'unreadable') throw new Error(last.reason)
  if (last.status === 'not-found') return without('missing')
  if (last.status !== 'ok' || isShort) return without('changed')

  let indexedTo = builder!.lastUserStart ?? from
  const isWhole = toEnd || (turnEndedAt !== undefined && newTurn === null)
  if (newTurn !== null && !toEnd) indexedTo = newTurn
  else if (isWhole) {
    const open = toEnd && !closesTrailingLine ? [] : last.open
    // The next read begins with what may still change.
    if (last.settled < last.size) builder!.finish()
    open.forEach(push)
    builder!.finish()
    collect()
    indexedTo = Math.min(open.at(-1)?.end ?? last.position.place, Math.max(last.settled, last.position.place))
  }
  const now = await reader.look(conversation, indexedTo)
  if (shouldStop()) return without('abandoned')
  if (!now) return without('missing')
  const outcome = { kind: 'read', indexedTo, headHash: now.digest } as const
  return { outcome, docs: isWhole ? docs : docs.filter(({ ordinal }) => ordinal < indexedTo) }
}
