import { isDeepStrictEqual } from 'node:util'
import { parseJson } from '#common/json/read.ts'
import type { SessionUpdate, TurnClosedUpdate } from '#common/session/updates.ts'
import { timeOfRecord, TurnBoundaries } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import {
  createSessionUpdateLog,
  type SessionUpdateLog,
} from '#backend/agents/sessions/update-log/session-update-log.ts'
import { createLineCursor, forEachLineInRange } from '#backend/foundation/files/line-cursor.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { FeedSetting } from './feed-options.ts'

/** A conversation in memory while somebody wants it. It is seeded in silence, and emits once it was handed out. */
export class HeldHistory {
  readonly log: SessionUpdateLog
  readonly turns: TurnBoundaries
  truncated = false
  wantedAt: number
  #isLive = false
  #last: SessionUpdate | undefined
  /** All that the last whole read of the transcript gave. */
  #replayed: readonly SessionUpdate[] = []

  constructor({ stream, now }: FeedSetting) {
    this.log = createSessionUpdateLog(undefined, (update, stamp) => stream.emit(update, stamp))
    this.wantedAt = now()
    this.turns = new TurnBoundaries((update, at) => {
      this.#last = update
      if (this.#isLive) this.log.emit(update, at ?? new Date(now()).toISOString())
      else this.log.seed([{ update, at }])
    })
  }

  goLive(): void {
    this.#isLive = true
  }

  /** Ends what a turn or a process left open. */
  close(scope: TurnClosedUpdate['scope']): void {
    const last = this.#last
    if (
      !last ||
      last.type === 'error' ||
      (last.type === 'turn_closed' && (last.scope === 'process' || last.scope === scope))
    )
      return
    this.turns.pass([{ type: 'turn_closed', scope, outcome: 'failed' }], null)
  }

  /** Takes a new read of the whole transcript; false when that doesn't begin with the last one. */
  extend(updates: readonly SessionUpdate[]): boolean {
    const known = this.#replayed
    if (!known.every((update, place) => isDeepStrictEqual(update, updates[place]))) return false
    this.turns.pass(updates.slice(known.length), null)
    this.#replayed = updates
    return true
  }
}

/** Nothing for a record that the agent's translator fails on. */
export function translate(feed: FeedSetting, record: unknown, toolUseCache: Record<string, unknown>): SessionUpdate[] {
  const { transcripts, platformSessionId, logger, sessionId } = feed
  try {
    return transcripts.translateLine?.(record, toolUseCache, platformSessionId, logger) ?? []
  } catch (err) {
    logger.debug('transcript line skipped', { sessionId, err })
    return []
  }
}

/** The conversation up to `lineEnd`, and the translator's state there. Undefined when it fails or is stopped. */
export async function backfill(feed: FeedSetting, path: string, lineEnd: number, shouldStop: () => boolean) {
  const { limits, logger, sessionId, transcripts } = feed
  const history = new HeldHistory(feed)
  const toolUseCache = {}
  history.truncated = lineEnd > limits.historyLimitBytes
  const start = history.truncated ? Math.max(0, lineEnd - limits.historyWindowBytes) : 0
  const onLine = (line: string) => {
    const record = parseJson(line)
    if (record === undefined) return
    const updates = translate(feed, record, toolUseCache)
    history.turns.pass(updates, timeOfRecord(transcripts, record), transcripts.stopReasonOf?.(record))
  }
  try {
    await using file = await openOutsideFile(path)
    await forEachLineInRange(file, start, lineEnd, createLineCursor(start, start > 0), onLine, { shouldStop })
  } catch (err) {
    logger.warn('external transcript history read failed', { sessionId, err })
    return undefined
  }
  return shouldStop() ? undefined : { history, toolUseCache }
}
