import { useEffect, useRef } from 'react'
import type { PendingApproval } from '#common/approvals/approval.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import {
  approvalOutcomeAnnouncement,
  approvalsArrivedAnnouncement,
  approvalRunningAnnouncement,
} from './announcements.ts'
import type { ApprovalDecisionState, SettledApproval } from './decision-state.ts'
import { useApprovals, useFollowedApprovals } from './use-session-approvals.ts'

/** The approvals that were announced already. */
export interface ToldApprovals {
  /** The ids of all approvals that were ever listed. */
  listed: ReadonlySet<string>
  /** The announced state of each approval, by id. */
  progress: ReadonlyMap<string, string>
}

interface ApprovalNews {
  arrived: PendingApproval[]
  running: PendingApproval[]
  /** `byRule`: approved in advance, so that it was never announced as running. */
  settled: (SettledApproval & { byRule?: true })[]
  seen: ToldApprovals
}

/** The changes since `seen`. On the first read there are none. */
export function approvalAnnouncements({
  seen,
  pending,
  outcomes,
  firstRead,
}: {
  seen: ToldApprovals
  pending: readonly PendingApproval[]
  outcomes: ApprovalDecisionState
  firstRead: boolean
}): ApprovalNews {
  const { inFlight } = outcomes
  // Provisional outcomes are left out: only the answer tells whose decision came first.
  const running = new Map([...outcomes.running].filter(([, { provisional }]) => !provisional))
  const settled = outcomes.settled.filter(({ provisional }) => !provisional)
  const decided = new Set([
    ...inFlight.keys(),
    ...outcomes.running.keys(),
    ...outcomes.settled.map(({ approval }) => approval.id),
  ])
  const arrived = pending.filter(({ id, status }) => status === 'pending' && !decided.has(id) && !seen.listed.has(id))
  const progress = new Map([
    ...[...running].map(([id, { where }]) => [id, `running:${where}`] as const),
    ...settled.map(({ approval: { id }, outcome, where }) => [id, `${outcome}:${where}`] as const),
  ])
  const isNews = (id: string) => seen.progress.get(id) !== progress.get(id)
  return {
    arrived: firstRead ? [] : arrived,
    running: [...running.values()].map(({ approval }) => approval).filter(({ id }) => isNews(id)),
    settled: settled
      .filter(({ approval }) => isNews(approval.id))
      .map((each) => ({
        ...each,
        ...(each.grant && !seen.progress.get(each.approval.id)?.startsWith('running') && { byRule: true }),
      })),
    seen: { listed: new Set([...seen.listed, ...pending.map(({ id }) => id)]), progress },
  }
}

/** Tells screen reader users when an agent asks for an approval, and what becomes of it. */
export function useApprovalAnnouncements(): void {
  const t = useTranslation()
  useFollowedApprovals()
  const { pending, decisions: outcomes } = useApprovals()
  const told = useRef<ToldApprovals>(undefined)
  useEffect(() => {
    if (!pending) return
    const seen = told.current ?? { listed: new Set(), progress: new Map() }
    const news = approvalAnnouncements({ seen, pending, outcomes, firstRead: told.current === undefined })
    told.current = news.seen
    const phrases = [
      ...(news.arrived.length > 0 ? [approvalsArrivedAnnouncement(t, news.arrived)] : []),
      ...news.running.map((approval) => approvalRunningAnnouncement(t, approval)),
      ...news.settled.map((settled) => approvalOutcomeAnnouncement(t, settled)),
    ]
    if (phrases.length > 0) announceText(phrases.join('. '))
  }, [pending, outcomes, t])
}
