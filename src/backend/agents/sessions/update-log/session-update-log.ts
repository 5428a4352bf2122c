import { randomUUID } from 'node:crypto'
import { slimClaudeToolResponse } from '#common/agents/claude-tool-response.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { coalescibleChunk, withChunkText, type CoalescibleChunk } from '#backend/storage/session-log/message-chunks.ts'

/** Streamed text is shown at most this late, and makes at most one entry in this time. */
export const chunkWindowMs = 40
/** Text that has gathered to this length goes out without waiting. */
export const maxGatheredLength = 8192

/** The place of an update in the stream. */
export interface UpdateStamp {
  epoch: string
  seq: number
  /** When the update came, as an ISO time. */
  at: string
}

export interface SessionUpdateLogSnapshot {
  epoch: string
  /** The last number; 0 when nothing was logged. */
  lastSeq: number
  log: SequencedUpdate[]
}

/** The updates of one live session, numbered as they come. Bursts of streamed text become one entry. */
export interface SessionUpdateLog {
  emit(update: SessionUpdate, at: string): void
  /**
   * Adds an update as it is, for text that was joined before: what is stored and what is numbered must stay the same.
   */
  emitVerbatim(update: SessionUpdate, at: string): void
  /** Fills the log with what is stored already, without telling anyone. */
  seed(entries: readonly Omit<SequencedUpdate, 'seq'>[]): void
  /** Emits the text that is still gathered. */
  flush(): void
  currentEpoch(): string
  /** Whether the epoch continues a stored log. */
  isDurable(): boolean
  /**
   * Ends the numbering, because what is stored no longer matches it: readers have to start over. False when the
   * numbering continued no stored log.
   */
  breakDurableEpoch(): boolean
  snapshot(): SessionUpdateLogSnapshot
  /** Empties the log and ends it for good. */
  reset(): void
}

export function createSessionUpdateLog(
  firstEpoch: string | undefined,
  onEmit: (update: SessionUpdate, stamp: UpdateStamp) => void,
  { durable: startsDurable = false }: { durable?: boolean } = {},
): SessionUpdateLog {
  let epoch = firstEpoch ?? randomUUID()
  let durable = startsDurable
  let log: SequencedUpdate[] = []
  let stopped = false
  let pending: { chunk: CoalescibleChunk; at: string; text: string } | null = null
  let flushTimer: NodeJS.Timeout | undefined
  /** When the last text came, in milliseconds of a clock that never goes back. */
  let lastChunkAt = -Infinity

  function append(update: SessionUpdate, at: string | null): SequencedUpdate {
    const entry = { seq: log.length + 1, update: slimClaudeToolResponse(update), at }
    log.push(entry)
    return entry
  }

  function publish(update: SessionUpdate, at: string) {
    const entry = append(update, at)
    onEmit(entry.update, { epoch, seq: entry.seq, at })
  }

  function flush() {
    clearTimeout(flushTimer)
    flushTimer = undefined
    if (!pending) return
    const { chunk, at, text } = pending
    pending = null
    lastChunkAt = performance.now()
    publish(withChunkText(chunk, text), at)
  }

  /** Ends a burst of text: the next text is shown at once. */
  function endBurst() {
    flush()
    lastChunkAt = -Infinity
  }

  return {
    emit(update, at) {
      if (stopped) return
      const chunk = coalescibleChunk(update)
      if (!chunk) {
        endBurst()
        publish(update, at)
        return
      }
      if (pending && (pending.chunk.kind !== chunk.kind || pending.chunk.messageId !== chunk.messageId)) endBurst()
      if (pending) {
        pending.text += chunk.text
      } else if (performance.now() - lastChunkAt >= chunkWindowMs) {
        lastChunkAt = performance.now()
        publish(update, at)
      } else {
        pending = { chunk, at, text: chunk.text }
        flushTimer = setTimeout(flush, chunkWindowMs).unref()
      }
      if (pending && pending.text.length >= maxGatheredLength) flush()
    },
    emitVerbatim(update, at) {
      if (stopped) return
      endBurst()
      publish(update, at)
    },
    seed(entries) {
      if (stopped) return
      for (const { update, at } of entries) append(update, at)
    },
    flush,
    currentEpoch: () => epoch,
    isDurable: () => durable,
    breakDurableEpoch() {
      if (!durable) return false
      durable = false
      epoch = randomUUID()
      return true
    },
    snapshot() {
      flush()
      return { epoch, lastSeq: log.length, log: log.slice() }
    },
    reset() {
      clearTimeout(flushTimer)
      pending = null
      stopped = true
      log = []
    },
  }
}
