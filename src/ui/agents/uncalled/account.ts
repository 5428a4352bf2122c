/*
 * Reads account data through the back-end client and prepares usage figures for a bar. The queries
 * hold off until they have what they need: a signed-in person for the user, a usage id for the
 * breakdown. The refresh reports its result both as a toast and as a flag. The share calculation
 * is a pure function that no hook here calls, so the caller brings it together with the breakdown.
 */
import { useQuery } from '@tanstack/react-query'
import type { AiUsageBreakdown } from '#common/account/account.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { userDataStaleMs } from '#ui/shell/gate/auth-state.ts'
import { useIsSignedIn, useRefreshAccountMutation } from '../account/account-data.ts'

/** For pages about the maker's account, which has no service yet. */

const breakdownStaleMs = 60_000

export function useUser() {
  const { account } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.qmUser(),
    queryFn: () => account.getUser(),
    enabled: useIsSignedIn(),
    staleTime: userDataStaleMs,
  })
}

/** Reads the account again, and tells whether that failed. */
export function useRefreshAccountAction(): { run: () => void; failed: boolean } {
  const { data, isError, mutate } = useRefreshAccountMutation()
  const tellFailure = () => void toast.error({ title: translate('auth.menu.refreshAccountFailed') })
  return {
    run: () =>
      mutate(undefined, {
        // A call that succeeds may still answer false, which counts as a failure just like an
        // error. `failed` below follows the same rule.
        onSuccess: (isRead) =>
          isRead ? void toast.success({ title: translate('auth.menu.refreshAccountDone') }) : tellFailure(),
        onError: tellFailure,
      }),
    failed: isError || data === false,
  }
}

/** What the organisation's credits were spent on. */
export function useAiUsageBreakdown({
  organizationId = null,
  usageId = '',
}: {
  organizationId?: string | null
  usageId?: string
}) {
  const { account } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.aiUsageBreakdown(organizationId, usageId),
    // `enabled` looks at the usage id alone. With an id but no organisation the query thus runs
    // and settles on null, without asking the back end.
    queryFn: () => (organizationId && usageId ? account.getAiUsageBreakdown(organizationId, usageId) : null),
    enabled: usageId !== '',
    staleTime: breakdownStaleMs,
  })
}

export interface AiUsageShare {
  /** Null for the share of all smaller entries together. */
  action: string | null
  /** In per cent. */
  share: number
}

const namedSegments = 5

/** A breakdown as the shares of a bar, the largest first. */
export function buildAiUsageShares(entries: AiUsageBreakdown): { rows: AiUsageShare[]; segments: AiUsageShare[] } {
  // Entries of the same action are added up first, so each action gets one row.
  const sums = new Map<string, number>()
  for (const { action, tokensUsed } of entries) sums.set(action, (sums.get(action) ?? 0) + tokensUsed)
  // Dropping sums that aren't above zero also keeps the division below sound: wherever there is a
  // row, the total is positive.
  const kept = [...sums].filter(([, sum]) => sum > 0).toSorted(([, one], [, other]) => other - one)
  const total = kept.reduce((all, [, sum]) => all + sum, 0)
  const rows = kept.map(([action, sum]): AiUsageShare => ({ action, share: (sum * 100) / total }))
  const rest = rows.slice(namedSegments).reduce((all, { share }) => all + share, 0)
  // Sums of 40, 20, 15, 10, 8, 5 and 2 give seven rows, but six segments: the first five and one
  // of 7 per cent with a null action. With five rows or fewer there is no such remainder.
  return { rows, segments: [...rows.slice(0, namedSegments), ...(rest > 0 ? [{ action: null, share: rest }] : [])] }
}
