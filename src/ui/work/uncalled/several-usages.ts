/*
 * Runs one query per account side by side and hands back a lookup function instead of a list. The
 * one-agent variant pairs its adapter with each account and passes through the general hook.
 */
import { useQueries, type UseQueryResult } from '@tanstack/react-query'
import type { UsageResult } from '#common/agents/usage.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { agentUsageQuery, type UsagePair } from '../usage/use-agent-usage.ts'

type Usage = UseQueryResult<UsageResult> | null

/** The usage of several accounts; null for an account that wasn't asked for. */
export function useAgentUsageByAccount(
  pairs: readonly UsagePair[],
  enabled: boolean,
): (adapterId: string, accountId: string | null) => Usage {
  const client = useBackendClient()
  // A pair with an empty adapter id is disabled, not dropped, so answers and pairs keep the same
  // positions.
  const answers = useQueries({
    queries: pairs.map(({ accountId, adapterId }) => ({
      ...agentUsageQuery(client, adapterId, accountId),
      enabled: enabled && adapterId !== '',
    })),
  })
  // For an unlisted pair `findIndex` gives -1, and `answers[-1]` is undefined, hence null.
  return (adapterId, accountId) =>
    answers[pairs.findIndex((pair) => pair.adapterId === adapterId && pair.accountId === accountId)] ?? null
}

/** The usage of several accounts of one agent. */
export function useAgentUsageForAccounts(
  adapterId: string,
  accountIds: readonly (string | null)[],
  enabled: boolean,
): (accountId: string | null) => Usage {
  const usageOf = useAgentUsageByAccount(
    accountIds.map((accountId) => ({ adapterId, accountId })),
    enabled,
  )
  return (accountId) => usageOf(adapterId, accountId)
}
