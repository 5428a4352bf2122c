/*
 * Streams a transcript through the translator's hooks and passes each batch of updates, with its
 * record's time and stop reason, to a `TurnBoundaries` that is given `emit`. What `flush` still
 * holds follows after the read, under `lastAt`. The translation state, the count and the note of
 * how the conversation ends belong to one replay.
 */
import { parseJson } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { readFileLines } from '#backend/foundation/files/file-lines.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { ExternalTranscripts, ReplayResult } from '../members/transcripts.ts'
import { isPrompt, kindOf, timeOfRecord, TurnBoundaries, type EmitTimed } from './turn-boundaries.ts'

export interface TimedReplayOptions {
  /** Gets what a record says beside the conversation, before the record's updates. */
  onFacts?: (facts: TurnFacts, at: string | null) => void
  /** Without it, the whole file. */
  limits?: { capBytes: number; tailBytes: number }
}

/** Reads a transcript of lines once, with the time of each update and the ends of its turns. */
export async function replayTimedTranscript(
  path: string,
  transcripts: ExternalTranscripts,
  conversationId: string,
  logger: ScopedLogger,
  emit: EmitTimed,
  { onFacts, limits }: TimedReplayOptions = {},
): Promise<ReplayResult> {
  const turns = new TurnBoundaries(emit)
  const state = {}
  let count = 0
  let endsInText = false

  function take(updates: SessionUpdate[], at: string | null, stopReason?: string) {
    // An empty batch is passed on too, since its record may still carry a stop reason.
    turns.pass(updates, at, stopReason)
    count += updates.length
    if (updates.length > 0) endsInText = kindOf(updates.at(-1)!) === 'agent_message_chunk'
  }

  function onLine(line: string) {
    const record = parseJson(line)
    if (record === undefined) return
    let updates: SessionUpdate[]
    let facts: TurnFacts | null | undefined
    // A record on which either hook throws is dropped whole, so its updates never go out without
    // their facts.
    try {
      updates = transcripts.translateLine?.(record, state, conversationId, logger) ?? []
      facts = onFacts && transcripts.observeTurnFacts?.(record)
    } catch {
      return
    }
    const at = timeOfRecord(transcripts, record)
    if (facts) onFacts?.(facts, at)
    // Prompts are left out when the facts say that the record is none. Without `onFacts` no facts
    // are read, and they stay.
    take(
      facts?.notPrompt ? updates.filter((update) => !isPrompt(update)) : updates,
      at,
      transcripts.stopReasonOf?.(record),
    )
  }

  const read = await readFileLines(path, onLine, limits ?? { capBytes: Infinity })
  if (read.status === 'unreadable') {
    logger.warn('timed transcript replay unreadable', { conversationId, code: codeOf(read.error) })
  }
  if (read.status !== 'ok') return { status: read.status, count: 0, truncated: false }
  take(transcripts.flush?.(state) ?? [], turns.lastAt)
  // With no stop reason held, a last update of agent text still ends the turn. A transcript that
  // breaks off elsewhere, as in a tool call, leaves it open.
  if (turns.stopReason || endsInText) turns.endTurn()
  return { status: 'ok', count, truncated: read.truncated }
}
