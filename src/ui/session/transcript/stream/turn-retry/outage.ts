/*
 * Describes an outage as data and puts it into words. The phase and the times that are known
 * choose the message for the whole outage, while each event has a text of its own. Times are kept
 * as ISO strings and parsed only when a text is made, so a missing or unreadable time leads to a
 * wording without it.
 */
import type { Translator } from '#contract/messages/translator.ts'
import type { FailureFamily } from './failure-family.ts'
import { timeText } from '#ui/work/time/time-text.ts'

/** The story of a failed turn, from the first failure through its retries to the end. One row shows it. */
export interface TurnRetryOutage {
  family: FailureFamily
  /** `open`: the turn is still being retried. */
  phase: 'open' | 'recovered' | 'ended'
  /** An ISO 8601 time, like the others below; absent when unknown. */
  startedAt?: string
  /** How many retries have failed so far. */
  failed: number
  /** The last retry that was sent. Without `max`, the turn is retried until it succeeds. */
  sent?: { at?: string; attempt: number; max?: number }
  recovered?: { at?: string; attempt?: number }
  end?: { reason: TurnRetryEndReason; at?: string; tries: number }
  /**
   * In the order in which they happened; new events are added at the end.
   */
  events: TurnRetryOutageEvent[]
}

export type TurnRetryEndReason = 'message' | 'restart' | 'exhausted' | 'stopped'

export type TurnRetryOutageEvent =
  | { kind: 'cut-off'; error: string }
  | { kind: 'asked'; attempt: number; max?: number; manual: boolean }
  | { kind: 'failed'; attempt: number; error: string }
  | { kind: 'went-through'; attempt: number }
  | { kind: 'end'; reason: TurnRetryEndReason }

/** The outage in one line. Without `now`, times are given without a date. */
export function turnRetryOutageText(t: Translator, outage: TurnRetryOutage, now?: number): string {
  const wording = outage.family === 'server_error' ? 'server' : 'general'
  // Without now, the time is compared with itself.
  const told = (at: number) => timeText(at, now ?? at, t.locale)
  const startedAt = timeOf(outage.startedAt)
  const { phase, sent, recovered, end, failed } = outage

  if (phase === 'recovered') {
    const recoveredAt = timeOf(recovered?.at)
    const attempt = recovered?.attempt ?? 1
    if (startedAt === undefined || recoveredAt === undefined) {
      return t('chat.turnRetryOutage.untimed.recovered', { attempt })
    }
    // Rounded to whole minutes, but at least 1: 7 minutes 40 seconds gives 8, and 20 seconds gives
    // 1 instead of 0.
    const count = Math.max(1, Math.round((recoveredAt - startedAt) / 60_000))
    const duration = t('chat.turnRetryOutage.minutes', { count })
    return t(`chat.turnRetryOutage.recovered.${wording}`, { duration, attempt })
  }

  // An ended outage without end falls through to the texts for an open one.
  if (phase === 'ended' && end) {
    const { reason, tries: count } = end
    // These two texts contain no time, so they come before the check for one.
    if (reason === 'message' || reason === 'restart') return t(`chat.turnRetryOutage.${reason}`)
    const endedAt = timeOf(end.at)
    if (endedAt === undefined) return t('chat.turnRetryOutage.untimed.stopped')
    const time = told(endedAt)
    if (reason === 'exhausted') return t(`chat.turnRetryOutage.exhausted.${wording}`, { count, time })
    // With a count of 0 no retry is mentioned, only the time of the stop.
    return count >= 1
      ? t('chat.turnRetryOutage.stopped', { count, time })
      : t('chat.turnRetryOutage.stoppedAt', { time })
  }

  if (startedAt === undefined) return t(`chat.turnRetryOutage.untimed.${wording}`)
  const time = told(startedAt)
  const sentTime = timeOf(sent?.at)
  // A retry that was sent at an unknown time is told like a wait, because the sent texts need its
  // time.
  if (sent && sentTime !== undefined) {
    const { attempt, max } = sent
    const sentAt = told(sentTime)
    return max === undefined
      ? t(`chat.turnRetryOutage.sentOpen.${wording}`, { time, attempt, sentAt })
      : t(`chat.turnRetryOutage.sent.${wording}`, { time, attempt, sentAt, max })
  }
  // Before a retry has failed there is no number to tell; after two failures, the count is 2.
  if (failed === 0) return t(`chat.turnRetryOutage.firstWait.${wording}`, { time })
  return t(`chat.turnRetryOutage.waiting.${wording}`, { time, count: failed })
}

function timeOf(iso: string | undefined): number | undefined {
  // An empty string parses to NaN, so a missing time and an unreadable one both become undefined.
  const time = Date.parse(iso ?? '')
  return Number.isNaN(time) ? undefined : time
}

export function turnRetryOutageEventText(t: Translator, event: TurnRetryOutageEvent): string {
  switch (event.kind) {
    case 'cut-off':
      return t('chat.turnRetryOutage.event.cutOff', { error: event.error })
    case 'asked': {
      const { attempt, max, manual } = event
      // Without a limit, the text cannot say how many attempts there are, so it has its own keys.
      if (max === undefined) {
        return t(`chat.turnRetryOutage.event.${manual ? 'askedOpenManual' : 'askedOpen'}`, { attempt })
      }
      return t(`chat.turnRetryOutage.event.${manual ? 'askedManual' : 'asked'}`, { attempt, max })
    }
    case 'failed':
      return t('chat.turnRetryOutage.event.failed', { attempt: event.attempt, error: event.error })
    case 'went-through':
      return t('chat.turnRetryOutage.event.wentThrough', { attempt: event.attempt })
    case 'end':
      // The reason is part of the key, so a new TurnRetryEndReason needs a message here too.
      return t(`chat.turnRetryOutage.event.end.${event.reason}`)
  }
}
