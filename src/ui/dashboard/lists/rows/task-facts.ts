/*
 * Gathers the reasons why a task needs the person and gives each one a tone and words. taskFacts
 * reads the sessions, hold, wake and pull requests of one row and passes them to attentionReasons,
 * whose list it returns. factTone and factText then take one fact at a time and switch on its
 * kind. Nothing is kept between calls: the time and the names of other tasks come in with the
 * context.
 */
import { findWake, taskAttention } from '#common/attention/task-attention.ts'
import { isOpenPullRequest } from '#common/tasks/link-status.ts'
import type { TaskPrLink, TaskSummary } from '#common/tasks/task-summary.ts'
import type { WakeReason } from '#common/tasks/wake.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { sessionWaitReason, sessionWaitText, type SessionWait } from '#ui/session/view/status/attention.ts'
import { turnRetryWaitText } from '#ui/session/view/status/state-label.ts'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import { attentionReasons, holdUntilText, type AttentionReason } from '#ui/tasks/rows/attention-reasons.ts'
import type { PullRequestReviewState } from '#ui/work/items/review-state.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'

export interface FactContext {
  blockedTerminalTaskIds: ReadonlySet<string>
  /**
   * Only names are needed, so a caller may pass just the tasks that a hold refers to.
   */
  tasksById: ReadonlyMap<string, Pick<TaskSummary, 'name'>>
  now: number
}

/** What the task's sessions wait for. A new reply is the least of it. */
export function taskWait(sessions: DashboardTaskRow['sessions']): SessionWait {
  const waits = sessions.map((session) => sessionWaitReason(session)).filter(({ waiting }) => waiting)
  // An unread reply gives way to any other wait, even that of a later session: with 'unread' first
  // and another reason second, the second is returned. Otherwise the order of the sessions
  // decides.
  return waits.find((wait) => wait.waiting && wait.reason !== 'unread') ?? waits[0] ?? { waiting: false }
}

/** Why a task needs the person, the most telling first. */
export function taskFacts(row: DashboardTaskRow, context: FactContext, t: Translator): AttentionReason[] {
  const { id, task, sessions } = row
  const { blockedTerminalTaskIds, now, tasksById } = context
  const wake = findWake(task)
  // Reviews and the wake count only while the task is active. Its waits, signal and hold are
  // passed on whatever its status.
  const isCurrent = task.status === 'active'
  // A function, so that the map is built only when the hold has a wake to put into words.
  const labels = () => new Map(task.prLinks.map((link) => [link.url, labelOf(link)]))
  // The first session that waits for a retry speaks for the whole task.
  const retryWait = sessions.map((session) => turnRetryWaitText(t, session, now)).find((wait) => wait !== null)
  return attentionReasons(taskWait(sessions), isCurrent ? reviewStates(task) : [], {
    terminalBlocked: blockedTerminalTaskIds.has(id),
    anyUnread: false,
    signal: taskAttention(row),
    holdUntil: task.hold?.wake
      ? holdUntilText(task.hold.wake, { pullRequestLabels: labels(), tasksById, now }, t)
      : null,
    woke: isCurrent && wake ? { reason: wake.detail as WakeReason, url: wake.linkUrl } : null,
    retryWait: retryWait ?? null,
  })
}

const labelOf = ({ identifier, url }: TaskPrLink) => (identifier ? shortReference(identifier) : url)

/** What the open pull requests of a task say of themselves. */
function reviewStates({ prLinks }: TaskSummary): PullRequestReviewState[] {
  const open = prLinks.filter((link) => isOpenPullRequest(link) && !link.draft)
  // Each state is listed once at most, however many links have it: two pull requests with
  // conflicts and one with requested changes give 'changes-requested', then 'merge-blocked'.
  return [
    ...(open.some(({ changesRequestedBy }) => changesRequestedBy.length > 0) ? ['changes-requested' as const] : []),
    ...(open.some(({ mergeability }) => mergeability === 'conflicts') ? ['merge-blocked' as const] : []),
  ]
}

export type FactTone = 'neutral' | 'warning' | 'danger' | 'waiting' | 'unread'

/**
 * Wakes outside this set are mere news and get the tone of an unread reply.
 */
const alarms: ReadonlySet<WakeReason> = new Set(['ci-failed', 'closed', 'gone', 'changes-requested'])

export function factTone(fact: AttentionReason): FactTone {
  switch (fact.kind) {
    case 'attention':
      return attentionTone(fact.state)
    case 'hold-until':
      return 'neutral'
    case 'retry-wait':
      return 'danger'
    case 'woke':
      if (!alarms.has(fact.reason)) return 'unread'
      return fact.reason === 'changes-requested' ? attentionTone(fact.reason) : 'danger'
    case 'signal':
      if (fact.signal === 'changes-requested') return attentionTone(fact.signal)
      if (fact.signal === 'sign-in') return 'waiting'
      // A signal that isn't named in this case ends up as 'danger', and so would a newly added
      // one.
      return fact.signal === 'agent-stopped' || fact.signal === 'usage-limit' ? 'warning' : 'danger'
    case 'wait':
      return fact.reason.reason === 'unread' ? 'unread' : 'waiting'
  }
}

/**
 * Shared by three kinds of fact, so that requested changes are a 'warning' whether a review, a
 * wake or a signal tells of them.
 */
const attentionTone = (state: string): FactTone => (state === 'merge-blocked' ? 'danger' : 'warning')

/** In a few words, and in a sentence where these leave something open. */
export function factText(
  fact: AttentionReason,
  { prLinks }: TaskSummary,
  t: Translator,
): { label: string; tip: string } {
  switch (fact.kind) {
    case 'attention':
      return same(t(`dashboard.preview.review.${fact.state === 'merge-blocked' ? 'mergeBlocked' : 'changesRequested'}`))
    case 'hold-until':
      return { label: fact.label, tip: fact.sentence }
    case 'retry-wait':
      return fact
    case 'woke': {
      // The wake knows only an address. If no link of the task has it, the tip falls back to
      // general words.
      const link = prLinks.find(({ url }) => url === fact.url)
      const named = link ? labelOf(link) : t('dashboard.wake.anyLink')
      return {
        label: t(`dashboard.wake.${fact.reason}`),
        tip: t(`dashboard.wake.sentence.${fact.reason}`, { link: named }),
      }
    }
    case 'signal':
      return {
        label:
          fact.signal === 'changes-requested'
            ? t('dashboard.preview.review.changesRequested')
            : t(`dashboard.fact.${fact.signal}`),
        tip: t(`dashboard.attention.${fact.signal}`),
      }
    case 'wait': {
      const { reason } = fact
      // These two are worded by their name alone; for the others sessionWaitText gets the whole
      // wait.
      const isPlain = reason.reason === 'terminal' || reason.reason === 'unread'
      return same(isPlain ? t(`session.wait.${reason.reason}`) : sessionWaitText(reason as SessionWait, t))
    }
  }
}

const same = (text: string) => ({ label: text, tip: text })
