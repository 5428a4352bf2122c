import { useQuery, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { ApprovalChoice, ApprovalGrantScope, PendingApproval } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { choicesOf, grantScopesOf, severityOf } from '#common/approvals/rules.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast, type ToastOptions } from '#ui/shell/toasts/toast.tsx'
import {
  applyAnswer,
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
) => Promise<void>

/** Decides an approval. The page shows it at once, and takes it back when the decision didn't arrive. */
export function resolveApprovalFlow({ resolveApproval, queryClient, notifyError }: ResolveDeps): DecideApproval {
  const read = () => queryClient.getQueryData<ApprovalDecisionState>(decisionsKey) ?? noDecisions
  const write = (state: ApprovalDecisionState) => void queryClient.setQueryData(decisionsKey, state)

  return async (approval, decision, grant, choice) => {
    const started = startDecision(read(), approval, decision)
    if (!started) return
    write(started)
    try {
      const answer = await resolveApproval(approval.id, decision, grant, choice)
      write(applyAnswer(read(), approval, answer))
    } catch (error) {
      write(cancelDecision(read(), approval.id))
      notifyError({
        id: `approval-resolve-failed:${approval.id}`,
        title: translate('approvals.error.resolveFailed'),
        message: error instanceof Error ? error.message : '',
      })
      throw error
    }
  }
}

export function useApprovalResolveDeps(): ResolveDeps {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  return useMemo(
    () => ({ resolveApproval: agent.resolveApproval, queryClient, notifyError: toast.error }),
    [agent, queryClient],
  )
}

export function useSessionApprovals(sessionId: string): SessionApprovals & {
  loaded: boolean
  decide: DecideApproval
  dismiss: (approvalId: string) => void
} {
  const { agent } = useBackendClient()
  const deps = useApprovalResolveDeps()
  const { data: pending } = useQuery({
    queryKey: queryKeys.pendingApprovals(),
    queryFn: () => agent.listPendingApprovals().catch(noneWithoutTheMethod),
  })
  const { data: decisions } = useQuery<ApprovalDecisionState>({
    queryKey: decisionsKey,
    queryFn: () => noDecisions,
    initialData: noDecisions,
    staleTime: Infinity,
    gcTime: Infinity,
  })
  const parts = useMemo(() => partitionSessionApprovals(pending, decisions, sessionId), [pending, decisions, sessionId])
  const { queryClient } = deps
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

/** An older back end asks for no approvals. */
function noneWithoutTheMethod(error: unknown): PendingApproval[] {
  if (isMethodNotOffered(error)) return []
  throw error
}

/** Nobody can approve in advance what may lose work for good. */
export const canApproveInAdvance = ({ kind, facts }: Pick<PendingApproval, 'kind' | 'facts'>): boolean =>
  grantScopesOf(kind).length > 0 && severityOf(facts) !== 'destructive'

export const approvalGrantScopes = (approval: Pick<PendingApproval, 'kind' | 'facts'>): readonly ApprovalGrantScope[] =>
  canApproveInAdvance(approval) ? grantScopesOf(approval.kind) : []

export const approvalChoices = (facts: ApprovalFacts): readonly ApprovalChoice[] => choicesOf(facts)
