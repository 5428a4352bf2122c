import { CodedError } from '#common/server/coded-error.ts'
import { deliveryUncertainCode } from '#common/session/terminal-prompt.ts'
import type { TerminalSubmissionRecovery } from '#backend/agents/sessions/submissions/submission-recovery.ts'

/** Sends a prompt once for each attempt id, which a page gives. */
export type SendAttempt = (sessionId: string, attemptId: string | undefined, send: () => Promise<void>) => Promise<void>

const maxRememberedSends = 200

class DeliveryUncertainError extends CodedError {
  override name = 'DeliveryUncertainError'

  constructor() {
    super(deliveryUncertainCode, 'Nobody knows whether the agent has got the prompt.', { kind: 'conflict' })
  }
}

/**
 * Types each prompt of a terminal's composer only once, however often a page with a bad connection sends it, and notes
 * the outcome of the page's stored attempt: the page may be gone by then.
 */
export function createAttemptSends(submissions: Pick<TerminalSubmissionRecovery, 'list' | 'settle'>): SendAttempt {
  const sends = new Map<string, Promise<void>>()

  async function settleAfter(sessionId: string, attemptId: string, send: () => Promise<void>): Promise<void> {
    try {
      await send()
      submissions.settle(sessionId, attemptId, 'delivered')
    } catch (err) {
      sends.delete(attemptId)
      submissions.settle(sessionId, attemptId, 'rejected')
      throw err
    }
  }

  return (sessionId, attemptId, send) => {
    if (attemptId === undefined) return send()
    const known = sends.get(attemptId)
    if (known) return known
    const attempt = submissions.list(sessionId).find((each) => each.attemptId === attemptId)
    if (!attempt) return send()
    // The back end that was typing it is gone, and may have come to the end.
    if (attempt.outcome === 'uncertain') return Promise.reject(new DeliveryUncertainError())
    const sending = settleAfter(sessionId, attemptId, send)
    sends.set(attemptId, sending)
    if (sends.size > maxRememberedSends) sends.delete(sends.keys().next().value!)
    return sending
  }
}
