import type { TerminalSubmissionRecovery } from '#backend/agents/sessions/submissions/submission-recovery.ts'

/** Runs the send of a prompt that may be an attempt of a page. */
export type SendAttempt = (sessionId: string, attemptId: string | undefined, send: () => Promise<void>) => Promise<void>

const maxRememberedSends = 200

/**
 * Types each prompt of a terminal's composer once, however often a page on a bad line asks for it, and settles the
 * attempt that the page has stored: the page may be gone by then.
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
    if (!submissions.list(sessionId).some((attempt) => attempt.attemptId === attemptId)) return send()
    const sending = settleAfter(sessionId, attemptId, send)
    sends.set(attemptId, sending)
    if (sends.size > maxRememberedSends) sends.delete(sends.keys().next().value!)
    return sending
  }
}
