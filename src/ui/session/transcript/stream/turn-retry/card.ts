import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { failureText, isRetryableFailure, turnRetryFailureFamily, type FailureFamily } from './failure-family.ts'
import { timeText } from '#ui/work/time/time-text.ts'

/** What a session's card says of a failed turn and its retries. */
export type TurnRetryState = { family: FailureFamily } & (
  | { kind: 'waiting'; at: number; attempt: number; max: number }
  | { kind: 'sending'; attempt: number; max: number }
  | { kind: 'exhausted'; tries: number; at: number }
  | { kind: 'stopped' | 'restart' | 'off' }
)

export function turnRetryState(session: SessionRecord, now: number, isRetryOn: boolean): TurnRetryState | null {
  const { state, stopping, lastError, turnRetry, turnRetryEnded } = session
  if (stopping || state === 'running' || state === 'spawning') return null
  if (turnRetry) {
    const { attempt, maxAttempts: max, nextRetryAt } = turnRetry
    const family = turnRetryFailureFamily(turnRetry.kind, lastError)
    const at = Date.parse(nextRetryAt)
    return at > now ? { kind: 'waiting', at, attempt, max, family } : { kind: 'sending', attempt, max, family }
  }
  if (turnRetryEnded) {
    const { reason, tries, at } = turnRetryEnded
    const family = turnRetryFailureFamily(turnRetryEnded.failure, lastError)
    if (reason === 'exhausted') return { kind: reason, tries, at: Date.parse(at) || now, family }
    // The last try failed for a lasting reason, which has a card of its own.
    if (reason === 'stopped' && lastError && !isRetryableFailure(lastError)) return null
    return reason === 'stopped' || reason === 'restart' ? { kind: reason, family } : null
  }
  const isOff = !isRetryOn && state === 'errored' && !isAsleep(session) && isRetryableFailure(lastError)
  return isOff ? { kind: 'off', family: turnRetryFailureFamily(undefined, lastError) } : null
}

/** Whether the session sleeps or waits for a limit: its card then says that, and nothing of earlier failures. */
const isAsleep = ({ sleptAt, limitWaiting }: SessionRecord) => sleptAt !== undefined || limitWaiting !== undefined

export function turnRetryTitle(t: Translator, state: TurnRetryState, now: number): string {
  switch (state.kind) {
    case 'waiting':
      return t('session.turnRetry.waitingTitle', { time: timeText(state.at, now, t.locale) })
    case 'exhausted':
      return t('session.turnRetry.exhaustedTitle', { count: state.tries })
    default:
      return t(`session.turnRetry.${state.kind}Title`)
  }
}

export function turnRetryBodyLines(t: Translator, state: TurnRetryState, agentName: string, now: number): string[] {
  const { family } = state
  switch (state.kind) {
    case 'waiting':
    case 'sending': {
      const { attempt, max } = state
      // Only the reason is told: the whole sentence would ask the person to send their message again.
      return [failureText(t, family, 'reason', agentName), t('session.turnRetry.attempt', { attempt, max })]
    }
    case 'exhausted': {
      const reason = failureText(t, family, 'reason', agentName)
      return [t('session.turnRetry.exhaustedBody', { reason, time: timeText(state.at, now, t.locale) })]
    }
    case 'stopped':
    case 'restart':
      return [t('session.turnRetry.cutOffBody', { reason: failureText(t, family, 'cause', agentName) })]
    case 'off':
      return [failureText(t, family, 'sentence', agentName)]
  }
}
