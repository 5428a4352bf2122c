import type { RestoredSession } from '#backend/agents/sessions/chat/session-launch.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import { assertMayStart } from '../ownership.ts'
import { readStoredLog } from '../stream/stored-log.ts'
import { restoreQueuedPrompts } from './queued-prompts.ts'

/** What a stored chat session hands on to its next object. Nobody may write to the session's log from here on. */
export async function readRestoredSession(context: ManagerContext, id: string): Promise<RestoredSession> {
  const read = await context.db.readNamedSessionUpdateLog(id)
  assertMayStart(context, id)
  const { rows: updates, logId } = readStoredLog(context, id, { read })
  const { prompts } = restoreQueuedPrompts(context, id)
  return { ...restoredNames(context, id), updates, ...(logId && { logId }), queuedPrompts: prompts }
}

function restoredNames({ db }: ManagerContext, id: string): RestoredSession {
  const row = db.getSessionMetadata(id)
  if (!row) return {}
  const { label, customLabel, createdAt, lastActiveAt, lastSentAt, lastReceivedAt, conversationScope } = row
  return {
    ...(label && { label }),
    customLabel,
    createdAt,
    lastActiveAt,
    lastSentAt,
    lastReceivedAt,
    conversationScope,
  }
}

/** The agent's id of the conversation to go on with. */
export const resumeHandleOf = ({ resumeHandle, platformSessionId }: SessionMetadata) =>
  resumeHandle || platformSessionId || undefined
