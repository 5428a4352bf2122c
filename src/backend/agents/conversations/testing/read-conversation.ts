/*
 * Reads a whole conversation for a test and gathers it into one result. `readToEnd` hands over
 * batches, whose settled and open records go into one list, from which the updates are then
 * flattened. The turn counts as over unless the request says otherwise.
 */
import type { SessionUpdate } from '#common/session/updates.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { ConversationRef, ReadRequest } from '#backend/storage/conversations/conversation-reader.ts'
import { readToEnd } from '#backend/storage/conversations/read-to-end.ts'
import { conversationFormats } from '#backend/agents/adapters/conversation-formats.ts'
import { createConversationReads } from '../conversation-reads.ts'
import type { ToldRecord } from '../told-record.ts'

/** The reader in the test's own thread, with the formats of all programs. */
export const readerHere = (logger = createRecordingLogger().logger) =>
  createConversationReads(conversationFormats, logger)

/** All that a conversation says, or its end. */
export async function readConversation(
  conversation: ConversationRef,
  request: ReadRequest = {},
  reader = readerHere(),
) {
  const records: ToldRecord[] = []
  let truncated = false
  const last = await readToEnd(reader, conversation, { isTurnOver: true, ...request }, (batch) => {
    truncated ||= batch.isTruncated
    records.push(...batch.records, ...batch.open)
  })
  const updates: SessionUpdate[] = records.flatMap((record) => record.updates)
  // `count` is of updates, not of records: one record with three updates and one with none give a
  // count of 3 beside two records.
  return { status: last.status, count: updates.length, truncated, updates, records }
}
