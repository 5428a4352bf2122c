import { setImmediate as nextTurn } from 'node:timers/promises'
import { LruMap } from '#common/collections/lru-map.ts'
import { isPrompt } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import { closesTurn, opensTurn } from '#backend/agents/sessions/chat/stream.ts'
import type { LogEntry } from '#backend/storage/session-log/message-chunks.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { isPlatformSessionId } from '../history/transcript-source.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { TranscriptSource } from '../ports/transcript-files.ts'
import { resumeHandleOf, storedTranscriptOf } from './stored-conversation.ts'

type Ground = GroundPart<readonly ['db', 'launching', 'logger', 'times', 'transcripts']>

/** The types of entries that make up the conversation. Orvane stores others also while the agent runs elsewhere. */
const conversationTypes = new Set<SessionUpdate['type']>([
  'user_prompt',
  'session_update',
  'turn_complete',
  'turn_closed',
])

/**
 * How long a conversation is stored at a time. A longer one comes in pieces, each as if it ended there, so that other
 * work can go on in between.
 */
const sliceMs = 10

/**
 * The state of each transcript up to which it was taken over. A file's time alone won't do: programs write a little
 * after the last words, and all would be read whenever it is shown.
 */
const takenOver = new LruMap<string, string>(256)

/**
 * What is said while an agent runs in a terminal stands in its program's own transcript alone. A session that was a chat
 * before has a log, which gets those turns here once the terminal rests: else they would be missing in what is shown of the
 * session, and between the turns of the chat that goes on. With `outside`, it also gets what the person has said to the
 * program outside of Orvane since the chat's last turn, or the whole conversation where it has no log yet: an agent that
 * repeats it can't say when each message was written.
 */
export async function takeOverTerminalTurns(
  ground: Ground,
  row: SessionMetadata,
  { outside = false } = {},
): Promise<void> {
  const { db, launching, logger, transcripts } = ground
  const { id, adapterId } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  const wasInTerminal = adapter && (row.strategySwitchFrom ?? effectiveStrategy(adapter, row.strategy)) === 'terminal'
  if (!outside && !(wasInTerminal && db.hasSessionUpdates(id))) return
  const conversation = conversationOf(ground, row)
  if (!conversation) return

  const endOfLog = () =>
    wasInTerminal || !db.hasSessionUpdates(id)
      ? Date.parse(db.findLastSessionUpdate(id, ({ type }) => conversationTypes.has(type))?.at ?? '') || 0
      : endOfChat(ground, id)
  try {
    const end = endOfLog()
    const source = wasInTerminal ? { ...conversation, sessionId: id } : conversation
    const path = await transcripts.locate(source)
    if (path === undefined) return
    const writtenAt = await transcripts.changedAt(source, path)
    const stateOf = (endOfOwn: number) => JSON.stringify([path, writtenAt, endOfOwn, wasInTerminal])
    if (writtenAt <= end || takenOver.get(id) === stateOf(end)) return
    const { log, transcriptStatus } = await transcripts.readWhole(source, path)
    let time = 0
    const timed = log.map(({ update, at }) => ({ update, time: (time = Date.parse(at ?? '') || time) }))
    const append = (update: SessionUpdate, at: number) => db.appendSessionUpdate(id, update, new Date(at).toISOString())
    /**
     * Whether a piece may end here. What was written at the same time must stay together, since a later take-over goes
     * by the time.
     */
    const mayStop = (next: number) => isPrompt(timed[next]!.update) && timed[next]!.time > timed[next - 1]!.time

    for (let next = 0; next < timed.length; await nextTurn()) {
      const sliceEnd = performance.now() + sliceMs
      db.transaction(() => {
        // Somebody else may have taken them over during the waits.
        const last = endOfLog()
        let addedAt: number | undefined
        do {
          const entry = timed[next++]!
          // Before a prompt of the person's stands what programs write when a turn or they themselves end.
          if (entry.time <= last || !(wasInTerminal || addedAt !== undefined || isPrompt(entry.update))) continue
          append(entry.update, (addedAt = entry.time))
        } while (next < timed.length && !(performance.now() >= sliceEnd && mayStop(next)))
        if (addedAt === undefined || wasInTerminal) return
        append({ type: 'turn_closed', scope: 'process', outcome: 'completed' }, addedAt)
      })
    }
    if (transcriptStatus === 'ok' && writtenAt < Infinity) takenOver.set(id, stateOf(endOfLog()))
  } catch (err) {
    logger.warn('the turns in a terminal could not be added to the log of their session', { sessionId: id, err })
  }
}

/** Whether the person has spoken to the program outside of Orvane since the chat's last turn. */
export async function hasOutsideTurns(ground: Ground, row: SessionMetadata): Promise<boolean> {
  if (!ground.db.hasSessionUpdates(row.id)) return false
  const source = conversationOf(ground, row)
  if (!source) return false
  const end = endOfChat(ground, row.id)
  const transcriptPath = await ground.transcripts.locate(source)
  // Whether a program with a database misses such turns is not known.
  if (!transcriptPath?.endsWith('.jsonl')) return false
  if ((await ground.transcripts.changedAt(source, transcriptPath)) <= end) return false
  const { log } = await ground.transcripts.read({ ...source, transcriptPath })
  return log.some(({ update, at }) => isPrompt(update) && Date.parse(at ?? '') > end)
}

/** Where the program keeps the conversation of a session; undefined where that can't be told. */
function conversationOf({ launching }: Ground, row: SessionMetadata): TranscriptSource | undefined {
  const { adapterId, accountId, conversationScope, forkPending } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  const platformSessionId = resumeHandleOf(row)
  if (!adapter?.externalTranscripts || forkPending || !isPlatformSessionId(platformSessionId)) return undefined
  const isOfAccount =
    conversationScope && conversationScope === launching.accounts.conversationScope(adapterId, accountId)
  if (adapter.conversationStore && !isOfAccount) return undefined
  return { ...storedTranscriptOf(row, platformSessionId), sessionId: undefined }
}

/**
 * When the chat's log ends, in milliseconds: what the program's transcript has after that is not in it. Infinity while
 * a turn is open, because the log may have a part of such a turn, and the transcript all of it.
 */
function endOfChat({ db, times }: Ground, id: string): number {
  const isBoundary = (update: SessionUpdate) => opensTurn(update) || closesTurn(update)
  const endsProcess = (update: SessionUpdate) => update.type === 'turn_closed' && update.scope === 'process'
  const timeOf = (isEnd: (update: SessionUpdate) => boolean, entry: LogEntry | undefined) =>
    entry && isEnd(entry.update) ? Date.parse(entry.at) : Infinity
  const processEnd = timeOf(endsProcess, db.findLastSessionUpdate(id, isBoundary))
  // Before it ended, the agent may have rested for long.
  const lastOfTurn = db.findLastSessionUpdate(id, (update) => isBoundary(update) && !endsProcess(update))
  return Math.min(processEnd, timeOf(closesTurn, lastOfTurn) + times.lateWritesMs)
}
