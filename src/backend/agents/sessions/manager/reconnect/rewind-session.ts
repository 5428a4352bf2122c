import { stat } from 'node:fs/promises'
import { z } from 'zod'
import { isResting } from '#common/session/state.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { materializeInlineAttachment } from '#backend/storage/attachments/attachment-files.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { textOf } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import { logOfEpoch } from '../history/closing-entry.ts'
import { forkCutPoint, type ForkCutPoint } from '../history/fork-cut-point.ts'
import type { RebuiltAttachment } from '../history/prompt-from-updates.ts'
import { whileNoted } from '../prompts/begun-prompts.ts'
import { admitPrompt, type AdmittedPrompt } from '../prompts/outgoing-prompt.ts'
import { isResumable, runsInTerminal } from '../records/resumable.ts'
import { blockingError } from '../records/stored-error.ts'
import { isUnconfirmedImport } from '../records/stored-record.ts'
import type { StopWatch } from '../registry/session-operations.ts'
import { SessionClosedError, SessionNotFoundError, SessionRewindError, type RewindRefusal } from '../session-errors.ts'
import { reconnectNow } from './reconnect-session.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'
import { endAgent, holdForRestart } from './restart-session.ts'

const rewindRequest = z
  .object({
    /** The epoch in which the edited prompt was shown, and its place there. */
    epoch: z.string(),
    beforeSeq: z.number(),
    /** The id of the new prompt. The same id again is the same rewind. */
    promptId: z.string().min(1),
    text: z.string(),
    /** Which attachments of the edited prompt are kept, by their places in its list. */
    keepAttachments: z.array(z.int().min(0)).refine((indexes) => new Set(indexes).size === indexes.length),
  })
  .refine(({ text, keepAttachments }) => text.trim() !== '' || keepAttachments.length > 0)

export type RewindRequest = z.infer<typeof rewindRequest>

/** Edits an earlier prompt and goes on from there. */
export async function rewindSession(room: ReconnectingRoom, id: string, request: unknown): Promise<void> {
  const { memory, operations, records } = room
  const { data } = rewindRequest.safeParse(request)
  if (!data) throw invalidRewind()
  const { promptId } = data
  if (memory.finishedRewinds.get(id) === promptId) return records.broadcastSession(id)
  const running = memory.rewinds.get(id)
  if (running?.promptId === promptId) return running.result
  if (running || operations.has(id, 'restart')) throw refusal('REWIND_BUSY')
  checkRewindAllowed(room, id)

  const result = holdForRestart(room, id, (stops) => rewind(room, id, data, stops))
  const entry = { promptId, result }
  memory.rewinds.set(id, entry)
  records.broadcastSession(id)
  try {
    await result
    memory.finishedRewinds.set(id, promptId)
  } finally {
    if (memory.rewinds.get(id) === entry) memory.rewinds.delete(id)
  }
}

async function rewind(room: ReconnectingRoom, id: string, request: RewindRequest, stops: StopWatch): Promise<void> {
  const { insights, launching, limits, logger, search, stream } = room
  const { row, forkAtMessage } = checkRewindAllowed(room, id, { recheck: true })
  const cut = findCut(room, id, request)
  const attachments = await restoreKeptAttachments(room, row, cut.message.attachments, request.keepAttachments)
  const { resumeHandle, priorPlatformIds, label: title, worktreePath, accountId, adapterId } = row
  const env = launching.accounts.spawnEnv(adapterId, accountId)
  let conversationId: string | undefined
  // The agent may have begun a new conversation since that message.
  for (const holder of [resumeHandle, ...priorPlatformIds.toReversed()]) {
    const place = { conversationId: holder, messageId: cut.messageId }
    conversationId ??= textOf(await forkAtMessage({ ...place, title, worktreePath, accountId, env }))
  }
  if (!conversationId) throw refusal('REWIND_UNSUPPORTED')

  if (!(await endAgent(room, id, stops))) throw new SessionClosedError()
  const { text, promptId } = request
  const prompt = admitPrompt({ text, promptId, attachments, composer: true })
  storeRewound(room, id, cut.kept, conversationId, prompt)
  const begin = () => {
    search.logRewritten(id)
    void insights.sessionLogRewritten(id, { rewound: true })
    // What the agent was told since then, it was never told.
    stream.handleFreshConversation(id, false)
    limits.noteAcceptedSend(id, prompt)
    return reconnectNow(room, id, undefined, { stops })
  }
  try {
    await whileNoted(room, { sessionId: id, prompt }, begin)
  } catch (err) {
    // The session's record tells why. Told of a failure here, the person would send the prompt once more.
    logger.warn('the agent was not started after a rewind', { sessionId: id, err })
  }
}

function findCut(
  { db, live, storedLogs }: ReconnectingRoom,
  id: string,
  { epoch, beforeSeq }: RewindRequest,
): Extract<ForkCutPoint, { kind: 'fork' }> {
  const current = live.acp.get(id)?.updates.snapshot() ?? {
    epoch: storedLogs.open(id).epoch,
    log: db.getSessionUpdates(id).map((entry, index) => ({ ...entry, seq: index + 1 })),
  }
  if (current.epoch !== logOfEpoch(epoch)) throw invalidRewind()
  const cut = forkCutPoint(current.log, beforeSeq)
  if (cut.kind === 'not-user-message') throw invalidRewind()
  if (cut.kind !== 'fork') throw refusal('REWIND_UNSUPPORTED')
  return cut
}

/**
 * Stores the session as it is from here on: its transcript up to the edited prompt, and the conversation that ends
 * there. The new prompt stands nowhere else, so it waits in the queue at once, whatever becomes of the next agent.
 */
function storeRewound(
  { db }: ReconnectingRoom,
  id: string,
  kept: readonly SequencedUpdate[],
  resumeHandle: string,
  { promptId, text, attachments }: AdmittedPrompt,
): void {
  const { adapterId, resumeHandle: left } = db.getSessionMetadata(id)!
  const prompt = { promptId, text, ...(attachments.length > 0 && { attachments }) }
  db.transaction(() => {
    // The agent keeps the former conversation, which must not pass for somebody else's.
    if (left !== resumeHandle) {
      const rewoundAt = new Date().toISOString()
      db.rewoundConversations.record({ adapterId, platformId: left, sessionId: id, rewoundAt })
    }
    db.deleteSessionUpdates(id)
    for (const { update, at } of kept) db.appendSessionUpdate(id, update, at ?? new Date().toISOString())
    db.appendSessionUpdate(id, { type: 'prompt_queued', ...prompt }, new Date().toISOString())
    // Nothing else waits now but what a turn that is cut away had not read.
    db.replaceSessionPendingPrompts(id, [{ ...prompt, position: 0 }])
    db.updateSessionMetadata(id, { resumeHandle, limitCutoff: null })
  })
}

/**
 * Fails when the session can't be rewound now, and answers what the rewind works with. `recheck`: it has begun, so its
 * own prompt may be under way.
 */
export function checkRewindAllowed(
  room: ReconnectingRoom,
  id: string,
  { recheck = false } = {},
): { row: SessionMetadata; forkAtMessage: NonNullable<AgentAdapter['forkAtMessage']> } {
  const { db, launching, live, observed, operations, orbiters } = room
  const row = db.getSessionMetadata(id)
  if (!row || operations.isDeleted(id)) throw new SessionNotFoundError(id)
  const forkAtMessage = launching.getAdapterMap().get(row.adapterId)?.forkAtMessage
  const outside = observed.getSessionByOrvaneId(id)
  const isElsewhere = (outside && outside.state !== 'terminated') || live.terminal.has(id) || row.terminalId
  const hasConversation = row.resumeHandle !== '' && !isUnconfirmedImport(row)
  if (!forkAtMessage || isElsewhere || runsInTerminal(room, row) || !hasConversation) {
    throw refusal('REWIND_UNSUPPORTED')
  }

  const isDelivering = operations.has(id, 'inbox-delivery') || operations.has(id, 'inbox-read')
  const isTaking = !recheck && (operations.has(id, 'prompt-admission') || isDelivering)
  const session = live.acp.get(id)
  const isChanging = (['stop', 'spawn', 'reconnect'] as const).some((kind) => operations.has(id, kind))
  if (isTaking || isChanging || (session && operations.extra(id, 'mcp-reset')?.session === session))
    throw refusal('REWIND_BUSY')
  if (session) {
    const rests = isResting(session.state) || session.state === 'initialized' || session.restingOnFailedTurn
    if (!rests || session.hasParkedPrompts() || session.hasBackgroundWork()) throw refusal('REWIND_BUSY')
    return { row, forkAtMessage }
  }
  if (blockingError(room.launching.getAdapterMap(), row)) throw refusal('REWIND_NOT_RUNNING')
  if (!isResumable(room, row)) throw refusal('REWIND_UNSUPPORTED')
  const record = orbiters?.getExisting(id)
  if ((record && !isStopped(record)) || db.getSessionPendingPrompts(id).length > 0) throw refusal('REWIND_BUSY')
  return { row, forkAtMessage }
}

/** The files of the edited prompt that go with the new one. */
export async function restoreKeptAttachments(
  { attachmentRootOf, logger }: ReconnectingRoom,
  { id, taskId }: Pick<SessionMetadata, 'id' | 'taskId'>,
  attachments: readonly RebuiltAttachment[],
  kept: readonly number[],
): Promise<PromptAttachment[]> {
  const restored: PromptAttachment[] = []
  for (const index of kept) {
    const attachment = attachments[index]
    if (!attachment) throw invalidRewind()
    restored.push(await restore(attachment))
  }
  return restored

  async function restore({ name, mimeType, path, data }: RebuiltAttachment): Promise<PromptAttachment> {
    if (path !== undefined) {
      const isThere = await stat(path).then(
        (file) => file.isFile(),
        () => false,
      )
      if (isThere) return { name, mimeType, path }
    } else if (data !== undefined) {
      try {
        return materializeInlineAttachment(attachmentRootOf(taskId), id, { name, mimeType, data })
      } catch (err) {
        logger.warn('could not restore an inline attachment for an edit', { sessionId: id, err })
      }
    }
    throw refusal('REWIND_ATTACHMENT_GONE')
  }
}

const messages: Record<RewindRefusal, string> = {
  REWIND_UNSUPPORTED: 'This conversation can’t be taken back to that message.',
  REWIND_BUSY: 'Wait until the session is idle with nothing queued.',
  REWIND_NOT_RUNNING: 'The session can’t be resumed now.',
  REWIND_ATTACHMENT_GONE: 'A file of that message is gone.',
}

const invalidRewind = () => invalidRequest('Invalid rewind request')
const refusal = (code: RewindRefusal) => new SessionRewindError(code, messages[code])
