import type { Approval, ApprovalState } from '#ui/session/transcript/rows/elements/confirmation.tsx'
import type { PermissionRequestEntry } from '#ui/session/transcript/stream/entries.ts'

/**
 * Whether a request was allowed. An answer that the agent no longer lists counts as allowed: it was accepted, and
 * wasn't a refusal.
 */
export function isApproving(request: PermissionRequestEntry): boolean {
  return chosenOption(request)?.kind.startsWith('allow') ?? true
}

const chosenOption = ({ options, selectedOptionId }: PermissionRequestEntry) =>
  options.find(({ optionId }) => optionId === selectedOptionId)

export function approvalStateOfPermission(request: PermissionRequestEntry): {
  approval: Approval
  state: ApprovalState
} {
  const { requestId: id, resolved, abandoned } = request
  if (!resolved) return { approval: { id }, state: 'approval-requested' }
  if (abandoned) return { approval: { id }, state: 'approval-abandoned' }
  const approved = isApproving(request)
  const reason = chosenOption(request)?.name
  return {
    approval: { id, approved, ...(reason && { reason }) },
    state: approved ? 'approval-responded' : 'output-denied',
  }
}
