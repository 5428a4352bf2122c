import type { SessionUpdate, TurnClosedUpdate } from '#common/session/updates.ts'
import { TurnBoundaries } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import {
  createSessionUpdateLog,
  type SessionUpdateLog,
} from '#backend/agents/sessions/update-log/session-update-log.ts'
import type { ToldRecord } from '#backend/agents/conversations/told-record.ts'
import type { ConversationRef } from '#backend/storage/conversations/conversation-reader.ts'
import { readToEnd } from '#backend/storage/conversations/read-to-end.ts'
import type { FeedSetting } from './feed-options.ts'
import { OpenRecords } from './open-records.ts'

/**
 * A conversation that is held in memory while somebody wants it. It is filled in silence, and emits updates once it was
 * handed out.
 */
export class HeldHistory {
  readonly log: SessionUpdateLog
  readonly turns: TurnBoundaries
  truncated = false
  wantedAt: number
  #isLive = false
  readonly #shown = new OpenRecords()
  #last: SessionUpdate | undefined

  constructor({ stream, now }: FeedSetting) {
    this.log = createSessionUpdateLog(undefined, (update, stamp) => stream.emit(update, stamp))
    this.wantedAt = now()
    this.turns = new TurnBoundaries((update, at) => {
      this.#last = update
      if (this.#isLive) this.log.emit(update, at ?? new Date(now()).toISOString())
      else this.log.seed([{ update, at }])
    })
  }

  /** Takes the next records. False when the conversation no longer says what was shown of it. */
  take(records: readonly ToldRecord[], open: readonly ToldRecord[]): boolean {
    const news = this.#shown.take(records, open)
    for (const { record, updates } of news ?? []) this.turns.pass(updates, record.at, record.stopReason)
    return news !== null
  }

  goLive(): void {
    this.#isLive = true
  }

  /** Ends what a turn or a process has left open. */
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
}

/** Reads the conversation up to a place. Undefined when that fails or is stopped. */
export async function backfill(
  feed: FeedSetting,
  conversation: ConversationRef,
  until: number,
  shouldStop: () => boolean,
): Promise<HeldHistory | undefined> {
  const { limits, logger, reader, sessionId } = feed
  const history = new HeldHistory(feed)
  const end = { limitBytes: limits.historyLimitBytes, windowBytes: limits.historyWindowBytes }
  const last = await readToEnd(reader, conversation, { end, until, anew: true }, (batch) => {
    history.truncated ||= batch.isTruncated
    history.take(batch.records, [])
    return !shouldStop()
  })
  if (last.status === 'ok') return shouldStop() ? undefined : history
  const { status } = last
  logger.warn('external transcript history read failed', {
    sessionId,
    status,
    ...('reason' in last && { reason: last.reason }),
  })
  return undefined
}
