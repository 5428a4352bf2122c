import type {
  ConversationBatch,
  ConversationRecord,
  ConversationRef,
  ReadRecords,
  ReadRequest,
} from './conversation-reader.ts'

interface Reader<Kind extends ConversationRecord> {
  read(conversation: ConversationRef, request: ReadRequest): Promise<ConversationBatch<Kind>>
}

/** Hands over batch by batch until there is nothing more, and answers the last one. `take` answers false to stop. */
export async function readToEnd<Kind extends ConversationRecord>(
  reader: Reader<Kind>,
  conversation: ConversationRef,
  request: ReadRequest,
  take: (batch: ReadRecords<Kind>) => unknown,
): Promise<ConversationBatch<Kind>> {
  let batch = await reader.read(conversation, request)
  while (batch.status === 'ok' && take(batch) !== false && !batch.isLatest) {
    const { end: _end, bytesBefore: _before, ...rest } = request
    batch = await reader.read(conversation, { ...rest, after: batch.position })
  }
  return batch
}
