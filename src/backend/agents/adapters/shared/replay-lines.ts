/*
 * Turns a file of JSON lines into session updates and hands them to `emit` as soon as their line
 * is translated. Within a replay, one state object passes through the `translateLine` calls and on
 * to `flush`, which adds what is left once the read has succeeded.
 */
import { parseJson } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { readFileLines } from '#backend/foundation/files/file-lines.ts'
import type { TranscriptReader } from '#backend/storage/search/documents/transcript-reader.ts'
import type { ExternalTranscripts } from '../members/transcripts.ts'

const longestLine = 16 * 1024 * 1024

/**
 * The `replay` of a transcript of JSON lines. `unreadable` is what the log says of a file that cannot be read. A line
 * that is no JSON reaches `translateLine` as undefined.
 */
export function createLineReplay(
  unreadable: string,
  translateLine: TranscriptReader['translateLine'],
  flush?: ExternalTranscripts['flush'],
): NonNullable<ExternalTranscripts['replay']> {
  return async (path, sessionId, logger, emit, options) => {
    const state = {}
    let count = 0
    const translate = (line: string) => {
      // The length counts UTF-16 units and is tested before parsing, so an overlong line costs no
      // parse. A line of exactly 16,777,216 still passes.
      if (line.length > longestLine || line.trim() === '') return []
      // A line that fails to translate loses only its own updates; the replay goes on.
      try {
        return translateLine(parseJson(line), state, sessionId, logger)
      } catch (err) {
        logger.debug('transcript line skipped', { sessionId, err })
        return []
      }
    }
    const emitAll = (updates: SessionUpdate[]) => {
      for (const update of updates) emit(update)
      count += updates.length
    }
    const read = await readFileLines(path, (line) => emitAll(translate(line)), options)
    if (read.status === 'ok') {
      emitAll(flush?.(state) ?? [])
      return { ...read, count }
    }
    if (read.status === 'unreadable') logger.warn(unreadable, { sessionId, code: codeOf(read.error) })
    return { status: read.status, count: 0, truncated: false }
  }
}
