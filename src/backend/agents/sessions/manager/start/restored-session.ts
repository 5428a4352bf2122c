/*
 * Gathers what the next object of a session starts from: names and times from its row, the updates
 * in its log, and its queued prompts with their context.
 */
import type { RestoredSession } from '#backend/agents/sessions/chat/session-launch.ts'
import { assertMayStart } from '../registry/ownership.ts'
import type { StartingRoom } from './starting-room.ts'

/** Reads what a stored chat session hands on to its next object. Nobody may write to the session's log from here on. */
export async function readRestoredSession(room: StartingRoom, id: string): Promise<RestoredSession> {
  const { db, stream } = room
  const read = await db.readNamedSessionUpdateLog(id)
  // The session may have lost its right to start during the read. Nothing below awaits, so this
  // check still holds at the return.
  assertMayStart(room, id)
  const { rows: updates, logId } = stream.readStoredLog(id, { read })
  const { prompts } = room.prompts.restoreQueuedPrompts(id)
  const queuedPrompts = prompts.map((prompt) => ({
    ...prompt,
    sources: room.prompts.promptContextOf(id, prompt.text),
  }))
  return { ...restoredNames(room, id), updates, ...(logId && { logId }), queuedPrompts }
}

function restoredNames({ db }: StartingRoom, id: string): RestoredSession {
  // Without a row the names are left out, but the log and the queue are still handed on.
  const row = db.getSessionMetadata(id)
  if (!row) return {}
  const { label, customLabel, createdAt, lastActiveAt, lastSentAt, lastReceivedAt, conversationScope, allowances } = row
  return {
    ...(label && { label }),
    customLabel,
    createdAt,
    lastActiveAt,
    lastSentAt,
    lastReceivedAt,
    conversationScope,
    ...(allowances && { allowances }),
  }
}
