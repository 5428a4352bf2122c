import type { SourceSession } from '#backend/agents/sessions/chat/session-launch.ts'
import { closesTurn } from '#backend/agents/sessions/chat/stream.ts'
import { ownWordsOf } from '#backend/agents/sessions/context/context-items.ts'
import { isOfSubagent } from '#backend/agents/sessions/tracking/agent-replies.ts'
import { transcriptPrefixFingerprint } from '#backend/agents/sessions/messages/prefix-fingerprint.ts'
import { sessionSnapshotText, type SnapshotMessage } from '#backend/agents/sessions/messages/session-snapshot.ts'
import type { LogEntry } from '#backend/storage/session-log/message-chunks.ts'
import type { StartSessionRequest } from '#common/session/start-request.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { logOfEpoch } from '../history/closing-entry.ts'
import { runsInTerminal } from '../records/resumable.ts'
import type { PromptsRoom } from './prompts-room.ts'

/** How much of a conversation goes into the first prompt of another one. */
const maxExcerptMessages = 60
const maxExcerptChars = 32_768

/**
 * Reads the session that a new one goes on from. What was said there up to the point where they part is kept with the
 * new one, for an agent that can't read it with the workspace tools; the answer has a function for that, to be called
 * once the new one is stored.
 */
export async function readSourceSession(
  room: PromptsRoom,
  { sourceSessionId, sourceLastSeq, sourceEpoch }: StartSessionRequest,
): Promise<(sessionId: string) => SourceSession[]> {
  const { db, launching, logger } = room
  const row = sourceSessionId ? db.getSessionMetadata(sourceSessionId) : undefined
  if (!row) return () => []
  const { epoch, log, isCut } = await readLog(room, row.id).catch((err: unknown) => {
    logger.warn('could not read the session that another one goes on from', { sessionId: row.id, err })
    return { epoch: '', log: [], isCut: false }
  })
  const isSameNumbering = sourceEpoch === undefined || logOfEpoch(sourceEpoch) === epoch
  const messages = readMessages(isSameNumbering ? log.slice(0, sourceLastSeq) : log)
  if (messages.length === 0) return () => [{ sessionId: row.id }]

  const last = messages.slice(-maxExcerptMessages)
  const omittedCount = messages.length - last.length
  const excerpt = sessionSnapshotText({
    label: row.customLabel ?? row.label,
    sessionId: row.id,
    adapterName: launching.getAdapterMap().get(row.adapterId)?.name ?? row.adapterId,
    takenAt: new Date(),
    messages: last,
    historyCut: isCut || omittedCount > 0,
    maxChars: maxExcerptChars,
  })
  return (sessionId) => {
    db.setSessionSourceExcerpt(sessionId, row.id, { text: excerpt, messageCount: last.length, omittedCount })
    if (isSameNumbering && sourceLastSeq !== undefined && sourceLastSeq <= log.length) {
      const sourcePrefixFingerprint = transcriptPrefixFingerprint(log.slice(0, sourceLastSeq))
      db.setSessionBranchPoint(sessionId, { sessionId: row.id, sourceLastSeq, sourcePrefixFingerprint })
    }
    return [{ sessionId: row.id, excerpt }]
  }
}

/** What the user and the agent of a session said to each other. */
export async function readConversation(
  room: PromptsRoom,
  id: string,
): Promise<{ messages: SnapshotMessage[]; historyCut: boolean }> {
  const { log, isCut } = await readLog(room, id)
  return { messages: readMessages(log), historyCut: isCut }
}

export const holdsWords = (room: PromptsRoom, id: string): Promise<boolean> =>
  readConversation(room, id).then(
    ({ messages }) => messages.length > 0,
    () => false,
  )

interface ReadLog {
  epoch: string
  log: readonly Pick<LogEntry, 'update'>[]
  /** There is more before these messages. */
  isCut: boolean
}

async function readLog(room: PromptsRoom, id: string): Promise<ReadLog> {
  const { db, history, live, storedLogs } = room
  const chat = live.acp.get(id)
  if (chat) return { ...chat.updates.snapshot(), isCut: false }
  const row = db.getSessionMetadata(id)
  if (row && !runsInTerminal(room, row) && db.hasSessionUpdates(id)) {
    return { epoch: storedLogs.open(id).epoch, log: db.getSessionUpdates(id), isCut: false }
  }
  // What is said in a terminal stands in its program's own transcript.
  const { epoch, updates, transcriptTruncated = false } = await history.getSessionHistory(id)
  return { epoch: logOfEpoch(epoch ?? ''), log: updates, isCut: transcriptTruncated }
}

/**
 * Reads the messages of a log. Prompts of a chat stand there as they were sent; those of a terminal, or of an import,
 * as its agent tells them.
 */
function readMessages(log: readonly Pick<LogEntry, 'update'>[]): SnapshotMessage[] {
  const messages: Omit<SnapshotMessage, 'number'>[] = []
  let speaking: 'user' | 'agent' | undefined
  /** Whether the next words of the user may be the agent's repetition of the prompt, as they are until it answers. */
  let mayRepeat = false

  for (const { update } of log) {
    if (update.type === 'user_prompt') {
      const attachments = update.attachments?.map(({ name, mimeType }) => ({ name, kind: mimeType })) ?? []
      messages.push({ role: 'user', text: update.text, attachments })
      mayRepeat = true
    }
    const chunk = spokenIn(update)
    if (chunk?.role === 'user' && mayRepeat) continue
    if (chunk || closesTurn(update)) mayRepeat = false
    if (chunk && chunk.role === speaking) messages.at(-1)!.text += chunk.text
    else if (chunk) messages.push({ ...chunk, attachments: [] })
    speaking = chunk?.role
  }
  return messages
    .map((message) => (message.role === 'user' ? { ...message, text: ownWordsOf(message.text) } : message))
    .filter(({ text, attachments }) => text !== '' || attachments.length > 0)
    .map((message, index) => ({ ...message, number: index + 1 }))
}

function spokenIn(entry: SessionUpdate): { role: 'user' | 'agent'; text: string } | undefined {
  const update = entry.type === 'session_update' ? entry.update : undefined
  if (update?.sessionUpdate !== 'user_message_chunk' && update?.sessionUpdate !== 'agent_message_chunk')
    return undefined
  // What an agent tells its sub-agent would stand there as the person's words.
  if (isOfSubagent(update)) return undefined
  const role = update.sessionUpdate === 'user_message_chunk' ? 'user' : 'agent'
  return update.content.type === 'text' ? { role, text: update.content.text } : undefined
}
