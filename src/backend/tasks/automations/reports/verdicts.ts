import { runEndReasons as reasons } from '#common/automations/run-end-reasons.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy } from '#common/session/state.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AutomationRunVerdict } from '#backend/storage/tables/automation-runs.ts'
import type { AbortCause, AutomationLaunchResult } from '../runs/outcomes.ts'

export interface Verdict {
  verdict: AutomationRunVerdict
  reason?: string | null
}

const abortReasons: Record<AbortCause, string> = {
  shutdown: reasons.shutdown,
  'account-changed': reasons.accountChanged,
  error: reasons.launchNotRecorded,
  person: reasons.runStopped,
}

export const isWorking = ({ state }: SessionRecord): boolean => isBusy(state)
export const isStarting = ({ state }: SessionRecord): boolean => state === 'spawning' || state === 'initialized'

/** Whether the session's turn continues by itself: after a usage limit, or with the retry of a failure. */
export const isHeld = ({ limitHeld, limitWaiting, turnRetry, limitOutcome, recoveryPhase }: SessionRecord): boolean =>
  Boolean(limitHeld ?? limitWaiting ?? turnRetry ?? recoveryPhase) || limitOutcome?.kind === 'deciding'

/**
 * Whether the session's turn is over, but helpers of the agent still work. When anything else is running, too, such as
 * a server, the session counts as unread.
 */
export const waitsForHelpers = ({ strategy, state, quietLanding, backgroundTasks }: SessionRecord): boolean =>
  strategy === 'acp' && state === 'idle' && !quietLanding && backgroundTasks !== undefined

/** What was decided when a usage limit ended the last turn; empty when none did. */
const limitDecisionOf = ({ limitOutcome, lastSentAt = '' }: SessionRecord) =>
  limitOutcome && !(limitOutcome.at < Date.parse(lastSentAt)) ? limitOutcome.kind : ''

function limitVerdict(session: SessionRecord): Verdict | undefined {
  const isStuck = ['no-room', 'ask', 'failed'].includes(limitDecisionOf(session))
  return isStuck ? { verdict: 'fail', reason: reasons.usageLimit } : undefined
}

/**
 * Whether a failed session may continue in a moment. It still shows its failure while its next prompt is on its way:
 * that of the retry, which has removed the error, or one that waited for the reset of a usage limit. If none comes, the
 * next look at the run's sessions finds out.
 */
const mayGoOn = (session: SessionRecord): boolean =>
  !session.lastError || ['waiting', 'no-room'].includes(limitDecisionOf(session))

export function verdictFromSession(session: SessionRecord, isTurnActive: boolean): Verdict | undefined {
  const { state, lastStopReason, lastError } = session
  const failed: Verdict = { verdict: 'fail', reason: lastError?.message }
  // Whoever moves a session to another account ends its agent first.
  if (state === 'terminated' && !isHeld(session)) return { verdict: 'fail', reason: reasons.sessionEnded }
  if (state === 'errored') {
    return isHeld(session) || mayGoOn(session) ? undefined : (limitVerdict(session) ?? failed)
  }
  if ((state !== 'idle' && state !== 'unread') || !isTurnActive) return undefined
  if (lastStopReason === 'cancelled') return { verdict: 'dismiss', reason: reasons.turnStopped }
  if (isHeld(session) || waitsForHelpers(session)) return undefined
  return limitVerdict(session) ?? (lastError ? failed : { verdict: 'complete' })
}

export function verdictFromOutcome(outcome: AutomationLaunchResult): Verdict | undefined {
  if (outcome.result === 'launch-failed') {
    return { verdict: 'fail', reason: (outcome.error != null && errorMessage(outcome.error)) || reasons.launchFailed }
  }
  if (outcome.result === 'aborted') return { verdict: 'dismiss', reason: abortReasons[outcome.cause] }
  if (outcome.result !== 'prior-still-running') return undefined
  const reason = outcome.event.sourceKind === 'schedule' ? reasons.priorScheduleRun : reasons.priorRun
  return { verdict: 'dismiss', reason }
}
