import { useEffect, useRef } from 'react'
import type { PendingApproval } from '#common/approvals/approval.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { approvalOutcomeAnnouncement, approvalsArrivedAnnouncement } from './announcements.ts'
import type { SettledApproval } from './decision-state.ts'

/** Says it when a session's agent asks for an approval, and what becomes of it. `requests` are missing until they were read. */
export function useAnnounceApprovals(
  requests: readonly PendingApproval[] | undefined,
  settled: readonly SettledApproval[],
): void {
  const t = useTranslation()
  /** What was there before is no news. */
  const told = useRef<{ ids: ReadonlySet<string>; settledCount: number }>(undefined)
  useEffect(() => {
    if (!requests) return
    const before = told.current
    const ids = new Set(requests.map(({ id }) => id))
    told.current = { ids: ids.union(before?.ids ?? new Set()), settledCount: settled.length }
    if (!before) return
    const arrived = requests.filter(({ id }) => !before.ids.has(id))
    if (arrived.length > 0) announceText(approvalsArrivedAnnouncement(t, arrived))
    for (const each of settled.slice(before.settledCount)) announceText(approvalOutcomeAnnouncement(t, each))
  }, [requests, settled, t])
}
