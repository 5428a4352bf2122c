/*
 * Chooses the short label for a session by testing its conditions in a fixed order, where the
 * first match wins. Stopping and sleep come before waits for a retry or a limit, and these come
 * before the phase from `displayPhase`. The two wait functions also return a longer tip. The
 * caller can pass `now`, so that labels made together compare times with the same moment.
 */
import { limitWaitOf } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { failureText, turnRetryFailureFamily } from '#ui/session/transcript/stream/turn-retry/failure-family.ts'
import { timeText } from '#ui/work/time/time-text.ts'
import { approvalLabel, sessionWaitKind, type SessionWaitKind } from './attention.ts'
import { displayPhase, hasUnreadReply, isAsleep, isDormant, linkPhase, type DisplayPhase } from './session-facts.ts'

/** The one or two words that say in lists and tabs what a session is doing. */
export function agentStateLabel(t: Translator, session: SessionRecord, now = Date.now()): string {
  if (session.stopping) return t('agent.state.quitting')
  if (isAsleep(session)) return t(hasUnreadReply(session) ? 'agent.state.asleepUnread' : 'agent.state.asleep')
  const wait = turnRetryWaitText(t, session, now) ?? usageLimitWait(t, session, now)
  if (wait) return wait.label

  const phase = displayPhase(session)
  // These three phases have no entry in `plainLabels`. Returning here also narrows `phase` for the
  // lookup at the end.
  if (phase === 'unconfirmed' || phase === 'paused' || phase === 'background') return t(`agent.state.${phase}`)
  if (isDormant(session)) return dormantLabel(t, session)
  if (phase === 'waiting' && session.awaitingApproval) return t(approvalLabel(session.awaitingApproval))
  const link = linkPhase(session)
  // A session with a last error skips the link label, so that its phase, such as an error, stays
  // visible.
  if (link && !session.lastError) {
    return t(link === 'reconnecting' ? 'agent.state.reconnecting' : 'agent.state.catchingUp')
  }
  // A waiting session without a known kind gets the general waiting label.
  const waitKind = phase === 'waiting' ? sessionWaitKind(session) : null
  return t(waitKind ? waitLabels[waitKind] : plainLabels[phase])
}

const waitLabels = {
  permission: 'agent.state.waitingPermission',
  question: 'agent.state.waitingQuestion',
  'plan-review': 'agent.state.waitingPlanReview',
  'prompt-not-sent': 'agent.state.waitingPromptNotSent',
} as const satisfies Record<SessionWaitKind, PlainMessageKey>

const plainLabels = {
  spawning: 'agent.state.spawning',
  initialized: 'agent.state.ready',
  idle: 'agent.state.idle',
  running: 'agent.state.running',
  unread: 'agent.state.unread',
  waiting: 'agent.state.waiting',
  errored: 'agent.state.error',
  terminated: 'agent.state.ended',
  disconnected: 'agent.state.ended',
} as const satisfies Record<Exclude<DisplayPhase, 'unconfirmed' | 'paused' | 'background'>, PlainMessageKey>

/** The label of a dormant session, which may have stopped in the middle of something. */
function dormantLabel(t: Translator, session: SessionRecord): string {
  const { lastState, state } = session
  const left = hasUnreadReply(session) ? 'unread' : lastState
  const isNews = state === 'disconnected' && (left === 'unread' || left === 'running' || left === 'waiting')
  // A disconnected session whose last state was `running` gets the dormant message with the
  // running label inside it. One that was idle, or that was terminated, gets the plain label of
  // its state.
  return isNews ? t('agent.state.dormant', { state: t(plainLabels[left]) }) : t(plainLabels[state])
}

interface WaitText {
  label: string
  tip: string
}

/** The phases in which a failed turn is shown as the session's state. */
const retryPhases = new Set<DisplayPhase>(['errored', 'idle', 'unread'])

/** When a failed turn is retried; null when it isn't. */
export function turnRetryWaitText(t: Translator, session: SessionRecord, now = Date.now()): WaitText | null {
  const { adapterName, lastError, stopping, turnRetry } = session
  // A retry is hidden while the phase is something else, such as `running` or `waiting`, even
  // though `turnRetry` is still set.
  if (!turnRetry || stopping || isAsleep(session) || !retryPhases.has(displayPhase(session))) return null
  const { attempt, kind, maxAttempts: max, nextRetryAt } = turnRetry
  // A time that can't be parsed gives NaN, which is never greater than `now`, so the label says
  // that the retry is due now.
  const at = Date.parse(nextRetryAt)
  const reason = failureText(t, turnRetryFailureFamily(kind, lastError), 'reason', adapterName)
  return {
    label:
      at > now ? t('session.turnRetryWait.at', { time: timeText(at, now, t.locale) }) : t('session.turnRetryWait.now'),
    tip: t('session.turnRetryWait.tip', { reason, attempt, max }),
  }
}

/** Says until when a session waits for the reset of its account's limit. */
export function usageLimitWait(t: Translator, session: SessionRecord, now: number): WaitText | null {
  const wait = limitWaitOf(session)
  if (!wait) return null
  const { releaseAt } = wait
  const tip = t('session.limitWait.tip')
  // A release time that is unknown or has passed still counts as a wait as long as `limitWaitOf`
  // reports one, but the label then names no time.
  if (releaseAt === null || releaseAt <= now) return { label: t('session.limitWait.unknown'), tip }
  return { label: t('session.limitWait.until', { time: timeText(releaseAt, now, t.locale) }), tip }
}
