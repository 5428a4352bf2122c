import { isRecord, parseJson } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { LineRecord } from '#backend/foundation/files/lines-in-range.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TranscriptReader } from './transcript-reader.ts'

/** What a line of a transcript says, with the place of the line. */
export interface TranslatedLine {
  start: number
  end: number
  /** Milliseconds. */
  at: number | null
  updates: SessionUpdate[]
}

export interface TranscriptLineTranslator {
  /** Null for a line that cannot be read. */
  translate(line: LineRecord): TranslatedLine | null
}

export function createTranscriptLineTranslator(
  {
    parseLine = parseJson,
    translateLine,
    observeTurnFacts,
  }: Pick<TranscriptReader, 'parseLine' | 'translateLine' | 'observeTurnFacts'>,
  platformSessionId: string,
  logger: ScopedLogger,
): TranscriptLineTranslator {
  const state = {}

  function isPrompt(record: unknown): boolean {
    try {
      return observeTurnFacts?.(record)?.notPrompt !== true
    } catch {
      return true
    }
  }

  return {
    translate({ line, start, end }) {
      const record = parseLine(line)
      if (record === undefined) return null
      let updates: SessionUpdate[]
      try {
        updates = translateLine(record, state, platformSessionId, logger)
      } catch {
        // Agent programs write records that no version of their reader knows yet; the rest of the file still counts.
        return null
      }
      if (!isPrompt(record)) updates = updates.filter((update) => !isOfUser(update))
      return { start, end, at: timeOf(record), updates }
    },
  }
}

const isOfUser = (entry: SessionUpdate) =>
  entry.type === 'user_prompt' ||
  (entry.type === 'session_update' && entry.update.sessionUpdate === 'user_message_chunk')

/** Agent programs write ISO times, milliseconds or seconds. */
function timeOf(record: unknown): number | null {
  const time = isRecord(record) ? record.timestamp : undefined
  if (typeof time === 'string') return Date.parse(time) || null
  if (typeof time !== 'number' || !Number.isFinite(time)) return null
  const earliestMilliseconds = 1e11
  return Math.round(time < earliestMilliseconds ? time * 1000 : time)
}
