/*
 * Carries out what a person chose on a notice's button, without a logged-in connection. The key is
 * verified first, then the device it was minted for, and only then does `apply` pass the answer to
 * the approval queue or the agent, in the request context of that device. Failures become outcomes
 * here, so the caller gets a result even if the agent or the queue throws.
 */
import type { PushAction, PushAnswerOutcome } from '#common/remote-access/web-push.ts'
import type { ConnectionRole } from '#common/server/access.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { findValidRemoteSession, noteRemoteSessionUse } from '../http/remote-session-token.ts'
import { runInRequestContext } from '../request-context.ts'
import type { OfferRef, PushActionTokens } from './action-tokens.ts'

export interface PushAnswerOptions {
  db: AppDatabase
  tokens: PushActionTokens
  agent: Pick<AgentSessionManager, 'answerPermission' | 'findSessionRecord'>
  approvals: Pick<ApprovalQueue, 'resolve'>
  logger: ScopedLogger
}

/** Carries out the answer of a notice's button. The caller proves its right only by the key. */
export function createPushAnswers({ db, tokens, agent, approvals, logger }: PushAnswerOptions) {
  async function apply(ref: OfferRef, action: PushAction): Promise<PushAnswerOutcome> {
    if (ref.kind === 'approval') {
      // Only approving is held back. The same key can still deny.
      if (action === 'approve' && !ref.mayApprove) return 'refused'
      const { status } = await approvals.resolve(ref.approvalId, action)
      if (status === 'already-decided' || status === 'expired') return 'already-decided'
      return status === 'changed' ? 'failed' : 'answered'
    }
    const optionId = action === 'approve' ? ref.allowOptionId : ref.denyOptionId
    // The request had no option of this sort when the key was minted, so there is nothing to
    // choose.
    if (optionId === undefined) return 'refused'
    try {
      return await agent.answerPermission(ref.sessionId, ref.requestId, optionId)
    } catch (err) {
      // An agent that is being found again may still wait.
      const isGone = err instanceof SessionNotFoundError && agent.findSessionRecord(ref.sessionId)?.state !== 'spawning'
      // A session that is missing for good can't wait for an answer any more. Other errors go on
      // to `answer`, which logs them and reports 'failed'.
      if (isGone) return 'already-decided'
      throw err
    }
  }

  return async function answer(key: string, action: PushAction): Promise<PushAnswerOutcome> {
    const verified = tokens.verify(key)
    if (verified.status !== 'valid') return verified.status === 'expired' ? 'expired' : 'refused'
    const { ref, dev } = verified.claims
    const device = findValidRemoteSession(db, dev)
    // A key can outlast its device. Once the remote session has ended, the key is refused although
    // it still verifies.
    if (!device) return 'refused'
    // Answering counts as use, which keeps a device paired whose person only ever taps buttons.
    noteRemoteSessionUse(db, device)
    // The role and user come from the stored session, not from the key.
    const context = { role: device.role as ConnectionRole, ownerAccountDeviceUserId: device.userId, sessionId: dev }
    try {
      return await runInRequestContext(context, () => apply(ref, action))
    } catch (err) {
      logger.warn('the answer to a notice failed', { ref, err })
      return 'failed'
    }
  }
}
