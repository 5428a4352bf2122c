/*
 * Keeps the decisions on approvals in the query cache, next to the list of pending approvals, and
 * derives from both what one session shows. A decision is written to the cache before the backend
 * is asked, then settled by the answer or cancelled when the call fails. Change events from the
 * backend are worked into the same cache entry, so the hooks here read one shared state, whichever
 * component caused a change. The functions at the end tell which answers beyond a single approval
 * can be offered.
 */
import { useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import type { ApprovalAnswer, ApprovalChoice, ApprovalGrantScope, PendingApproval } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { choicesOf, grantScopesOf, severityOf } from '#common/approvals/rules.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast, type ToastOptions } from '#ui/components/toasts/toast.tsx'
import {
  applyAnswer,
  applyChanges,
  cancelDecision,
  dismissFailure,
  noDecisions,
  partitionSessionApprovals,
  startDecision,
  type ApprovalDecision,
  type ApprovalDecisionState,
  type SessionApprovals,
} from './decision-state.ts'

const decisionsKey = ['approvalDecisions'] as const

interface ResolveDeps {
  resolveApproval: BackendClient['agent']['resolveApproval']
  queryClient: QueryClient
  notifyError: (notice: ToastOptions) => void
}

export type DecideApproval = (
  approval: PendingApproval,
  decision: ApprovalDecision,
  grant?: ApprovalGrantScope,
  choice?: ApprovalChoice,
) => Promise<ApprovalAnswer['status'] | undefined>

/**
 * Answers a function that decides an approval. It answers the approval's new state, or undefined when it was decided
 * elsewhere first. The decision shows at once, and is undone when it fails.
 */
export function resolveApprovalFlow({ resolveApproval, queryClient, notifyError }: ResolveDeps): DecideApproval {
  // The cache entry may not exist yet when no hook has created it, so a missing one counts as no
  // decisions.
  const read = () => queryClient.getQueryData<ApprovalDecisionState>(decisionsKey) ?? noDecisions
  const write = (state: ApprovalDecisionState) => void queryClient.setQueryData(decisionsKey, state)

  return async (approval, decision, grant, choice) => {
    // When no new state comes back, nothing is written and no request is sent. The caller then
    // gets undefined instead of a status.
    const started = startDecision(read(), approval, decision, grant)
    if (!started) return undefined
    write(started)
    try {
      const answer = await resolveApproval(approval.id, decision, grant, choice)
      // The state is read again after the wait, because events or decisions on other approvals may
      // have changed it meanwhile. Building on `started` would undo those changes.
      write(applyAnswer(read(), approval, answer))
      return answer.status
    } catch (error) {
      write(cancelDecision(read(), approval.id))
      notifyError({
        id: `approval-resolve-failed:${approval.id}`,
        title: translate('approvals.error.resolveFailed'),
        cause: error,
      })
      // Callers have to catch this, even though the message was already shown, or it ends as an
      // unhandled rejection.
      throw error
    }
  }
}

export function useApprovalResolveDeps(): ResolveDeps {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  // The object stays the same between renders, because `useSessionApprovals` rebuilds its `decide`
  // whenever it changes.
  return useMemo(
    () => ({ resolveApproval: agent.resolveApproval, queryClient, notifyError: toast.error }),
    [agent, queryClient],
  )
}

/** The approvals of all sessions. `pending` is missing until the list was read. */
export function useApprovals(): { pending: PendingApproval[] | undefined; decisions: ApprovalDecisionState } {
  const { agent } = useBackendClient()
  const { data: pending } = useQuery({
    queryKey: queryKeys.pendingApprovals(),
    queryFn: () => agent.listPendingApprovals(),
  })
  // This entry is client state, not a copy of something on the backend. A refetch would replace it
  // with `noDecisions`, so it never goes stale, and it is kept while no component reads it.
  const { data: decisions } = useQuery<ApprovalDecisionState>({
    queryKey: decisionsKey,
    queryFn: () => noDecisions,
    initialData: noDecisions,
    staleTime: Infinity,
    gcTime: Infinity,
  })
  return { pending, decisions }
}

/** Follows how approvals end. Use it once in a page. */
export function useFollowedApprovals(): void {
  const { events } = useBackendClient()
  const queryClient = useQueryClient()
  useEffect(
    () =>
      events.onApprovalsChanged(({ changes }) => {
        // This is the list as it stands when the event arrives, and undefined if it was not read
        // yet.
        const known = queryClient.getQueryData<PendingApproval[]>(queryKeys.pendingApprovals())
        queryClient.setQueryData<ApprovalDecisionState>(decisionsKey, (state) =>
          applyChanges(state ?? noDecisions, changes, known),
        )
      }),
    [events, queryClient],
  )
}

export function useSessionApprovals(sessionId: string): SessionApprovals & {
  loaded: boolean
  decide: DecideApproval
  dismiss: (approvalId: string) => void
} {
  const deps = useApprovalResolveDeps()
  const { queryClient } = deps
  const { pending, decisions } = useApprovals()
  const parts = useMemo(() => partitionSessionApprovals(pending, decisions, sessionId), [pending, decisions, sessionId])
  // `loaded` tells an empty list from one that was not read yet, which the parts alone need not
  // show.
  return {
    ...parts,
    loaded: pending !== undefined,
    decide: useMemo(() => resolveApprovalFlow(deps), [deps]),
    dismiss: (approvalId) =>
      void queryClient.setQueryData<ApprovalDecisionState>(decisionsKey, (state) =>
        dismissFailure(state ?? noDecisions, approvalId),
      ),
  }
}

/** Whether similar requests can be approved in advance: not when they may destroy work. */
export const canApproveInAdvance = ({ facts }: Pick<PendingApproval, 'facts'>): boolean =>
  grantScopesOf(facts).length > 0 && severityOf(facts) !== 'destructive'

/**
 * For facts that are destructive and have the scope `session`, this gives an empty list, so no
 * button for approving in advance is drawn.
 */
export const approvalGrantScopes = (approval: Pick<PendingApproval, 'facts'>): readonly ApprovalGrantScope[] =>
  canApproveInAdvance(approval) ? grantScopesOf(approval.facts) : []

export const approvalChoices = (facts: ApprovalFacts): readonly ApprovalChoice[] => choicesOf(facts)
