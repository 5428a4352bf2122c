import type { SessionUpdate } from '#common/session/updates.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ConversationRef, Position, ReadRequest } from '#backend/storage/conversations/conversation-reader.ts'
import { readToEnd } from '#backend/storage/conversations/read-to-end.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import { isPrompt, kindOf, TurnBoundaries, type EmitTimed } from '../adapters/shared/turn-boundaries.ts'
import type { ConversationReader, ToldRecord } from './told-record.ts'

export interface TimedReplayOptions extends Pick<ReadRequest, 'after' | 'end' | 'anew'> {
  /** Gets what a record says beside the conversation, before the record's updates. */
  onFacts?: (facts: TurnFacts, at: string | null, place: number) => void
  /** Called with the place of the records whose updates come next. */
  onPlace?: (place: number) => void
}

export interface ReplayResult {
  status: 'ok' | 'not-found' | 'unreadable'
  /** How many updates were emitted. */
  count: number
  truncated: boolean
  /** Where the next read begins; null unless everything was read. */
  position: Position | null
}

/** Reads a conversation once, with the time of each update and the ends of its turns. */
export async function replayTimedTranscript(
  reader: ConversationReader,
  conversation: ConversationRef,
  logger: ScopedLogger,
  emit: EmitTimed,
  { onFacts, onPlace, ...request }: TimedReplayOptions = {},
): Promise<ReplayResult> {
  const turns = new TurnBoundaries(emit)
  let count = 0
  let truncated = false
  let endsInText = false

  function take({ start, at, updates, facts, factsFollow, stopReason }: ToldRecord) {
    onPlace?.(start)
    if (facts && !factsFollow) onFacts?.(facts, at, start)
    const shown: SessionUpdate[] = onFacts && facts?.notPrompt ? updates.filter((update) => !isPrompt(update)) : updates
    turns.pass(shown, at, stopReason)
    if (facts && factsFollow) onFacts?.(facts, at, start)
    count += shown.length
    if (shown.length > 0) endsInText = kindOf(shown.at(-1)!) === 'agent_message_chunk'
  }

  const last = await readToEnd(reader, conversation, { ...request, isTurnOver: true }, (batch) => {
    truncated ||= batch.isTruncated
    for (const record of [...batch.records, ...batch.open]) take(record)
  })
  if (last.status !== 'ok') {
    const { conversationId } = conversation
    if (last.status === 'unreadable') logger.warn(last.message, { conversationId, reason: last.reason })
    const status = last.status === 'not-found' ? last.status : 'unreadable'
    return { status, count: 0, truncated: false, position: null }
  }
  if (turns.stopReason || endsInText) turns.endTurn()
  return { status: 'ok', count, truncated, position: last.position }
}
