/*
 * Turns changes in the list of approvals into notices. It keeps the pending approvals from the
 * last reading; `noteChange` reads them again, withdraws the notices of those that are gone and
 * raises one for each that is new. Nothing here listens for changes, so the caller must call
 * `noteChange` after each.
 */
import type { PendingApproval } from '#common/approvals/approval.ts'
import { severityOf } from '#common/approvals/rules.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { approvalOffer } from './answer-offers.ts'
import type { NoticeSchedule } from './notice-schedule.ts'
import type { WordsFor } from './notice-words.ts'

interface ApprovalNoticeOptions {
  schedule: NoticeSchedule
  wordsFor: WordsFor
  listApprovals: () => readonly PendingApproval[]
  findSession: (id: string) => SessionRecord | undefined
}

const keyPrefix = 'appr:'

/**
 * Sends a notice when an agent asks for an approval. Approvals that wait already when this is created were announced
 * before.
 */
export function createApprovalNotices({ schedule, wordsFor, listApprovals, findSession }: ApprovalNoticeOptions) {
  const readPending = () =>
    new Map(listApprovals().flatMap((approval) => (approval.status === 'pending' ? [[approval.id, approval]] : [])))
  let pending = readPending()

  function raise(approval: PendingApproval) {
    const { id, facts, summary, requesterTaskId: taskId, requesterSessionId: sessionId } = approval
    const words = wordsFor('approvals')
    // An approval without words or a task gets no notice, yet it stays in `pending` and is
    // counted. Later calls of `noteChange` do not raise it either, as it is no longer new.
    if (!words || !taskId) return
    const isDestructive = severityOf(facts) === 'destructive'
    const status = isDestructive ? 'notification.approvalDestructive.status' : 'notification.approval.status'
    schedule.raise({
      key: keyPrefix + id,
      kind: 'approval',
      title: words.title(taskId, status),
      body: words.body(summary, findSession(sessionId)),
      icon: isDestructive ? 'shield-alert' : 'shield',
      target: { taskId, sessionId, approvalId: id },
      // Looks into the map of the latest reading, not the one at the time of raising, so it turns
      // false once the approval is decided.
      isCurrent: () => pending.has(id),
      answer: approvalOffer(approval),
    })
  }

  return {
    noteChange() {
      const before = pending
      pending = readPending()
      // Goes by the keys that the schedule holds: 'appr:7' is withdrawn when '7' is no longer
      // pending.
      for (const key of schedule.listKeys(keyPrefix))
        if (!pending.has(key.slice(keyPrefix.length))) schedule.withdraw(key)
      for (const [id, approval] of pending) if (!before.has(id)) raise(approval)
    },
    countPending: () => pending.size,
  }
}
