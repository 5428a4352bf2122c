/*
 * Reduces a session record to at most one status card, by checks that run from the most pressing
 * state to the least. The first match wins, so the order of the checks is the priority between
 * cards. The result is plain data with a `kind` to switch on and a `key` to compare.
 */
import type { AgentRetry } from '#common/agents/retry-notice.ts'
import type { PendingTurnRetry, SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'

/**
 * The card that says why a session isn't simply working. Cards with the same `key` count as the same card, for example
 * when one was dismissed.
 */
export type SessionStatusCard = { key: string } & (
  | { kind: 'retrying'; retrying: AgentRetry }
  | { kind: 'turnRetry'; turnRetry: PendingTurnRetry }
  | { kind: 'error'; code: string; hostCode?: string; provider?: string; message: string; hostMessage?: string }
  | { kind: 'dormant' | 'ended' | 'authRecovered' }
  | { kind: 'stopReason'; reason: string; stoppedBy?: string }
)

export const stopReasonLabels: Readonly<Record<string, PlainMessageKey>> = {
  max_tokens: 'agent.stopReason.maxTokens',
  max_turn_requests: 'agent.stopReason.maxTurnRequests',
  refusal: 'agent.stopReason.refusal',
  cancelled: 'agent.stopReason.cancelled',
}

/**
 * Keys that end in `lastStateChangeAt` make a later occurrence a new card, even with the same
 * cause. The two retry keys hold only the session's id, so they stay the same from one attempt to
 * the next.
 */
export function sessionStatusCard(session: SessionRecord): SessionStatusCard | null {
  const { id, lastError, lastStateChangeAt = 0, lastStopReason, lastStoppedBy, retrying, state, turnRetry } = session
  // An active session shows a running retry or nothing, so a leftover error or stop reason never
  // appears over work in progress.
  if (state === 'running' || state === 'spawning') {
    return retrying ? { kind: 'retrying', key: `retrying:${id}`, retrying } : null
  }
  if (turnRetry) return { kind: 'turnRetry', key: `turnRetry:${id}`, turnRetry }
  // Has to come before the check for `disconnected` below, which would otherwise report a lost
  // session as dormant and drop its error.
  if (lastError && (state === 'errored' || state === 'disconnected')) {
    const { code, hostCode, hostMessage, message, provider } = lastError
    // The message stands in for an empty code: id `s1`, message `Lost` and change time 50 give
    // `err:s1:Lost:50`.
    return {
      kind: 'error',
      key: `err:${id}:${code || message}:${lastStateChangeAt}`,
      code,
      ...(hostCode && { hostCode }),
      ...(provider && { provider }),
      message,
      ...(hostMessage !== undefined && { hostMessage }),
    }
  }
  if (state === 'disconnected') return { kind: 'dormant', key: `dormant:${id}:${lastStateChangeAt}` }
  if (state === 'terminated') return { kind: 'ended', key: `ended:${id}:${lastStateChangeAt}` }
  if (session.authRecovered) return { kind: 'authRecovered', key: `authRecovered:${id}:${lastStateChangeAt}` }
  // Reasons without a label give no card. `Object.hasOwn` keeps inherited names such as
  // `constructor` from passing as labels.
  if (lastStopReason && Object.hasOwn(stopReasonLabels, lastStopReason)) {
    return {
      kind: 'stopReason',
      key: `sr:${id}:${lastStopReason}:${lastStateChangeAt}`,
      reason: lastStopReason,
      ...(lastStoppedBy && { stoppedBy: lastStoppedBy }),
    }
  }
  return null
}
