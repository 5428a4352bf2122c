/*
 * Picks the agent and account for new work. Accounts and settings are fetched, then each adapter's
 * accounts are put in the stored order and checked against the sessions and usage that the query
 * cache holds. A free preferred account comes first, then the first free one.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { UsageResult, UsageSnapshot } from '#common/agents/usage.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'
import { findSettingText, parseSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { agentAccountsQuery } from '#ui/work/agents/adapter-queries.ts'
import type { AgentPick } from '#ui/work/agents/adapter-capabilities.ts'

/** Nothing is left of a plan that counts for the whole account. */
function isUsedUp(snapshot: UsageSnapshot | null | undefined, now: number): boolean {
  // Unknown usage doesn't rule an account out.
  if (!snapshot) return false
  const { quotaExhausted, windows } = snapshot
  // A limit whose reset has passed no longer counts, even if the snapshot still reports it. With a
  // reset at 1000 it holds at 999 and is over at 1000. Without a reset time it stays in force.
  const isInForce = ({ resetAt }: { resetAt: number | null }) => resetAt === null || resetAt > now
  return (
    (quotaExhausted !== undefined && isInForce(quotaExhausted)) ||
    windows.some((window) => window.label === undefined && window.usedPct >= 100 && isInForce(window))
  )
}

export interface AccountPreference {
  /** The account that is taken if it is free; null for the login of the agent's own program. */
  accountId: string | null
}

/** Chooses an account that no session uses and no limit stops, in the person's order. When all are busy, the preferred one. */
export async function pickAvailableAccount(
  adapterIds: readonly string[],
  client: Pick<BackendClient, 'agent' | 'app'>,
  queryClient: QueryClient,
  { accountId: preferred }: AccountPreference,
): Promise<AgentPick | undefined> {
  // A failed read becomes an empty list, and isn't retried, so the choice goes on with what there
  // is instead of rejecting.
  const [accounts, settings] = await Promise.all([
    queryClient.fetchQuery({ ...agentAccountsQuery(client), retry: false }).catch((): ListedAgentAccount[] => []),
    queryClient.fetchQuery({ ...settingsQuery(client), retry: false }).catch(() => []),
  ])
  const sessions = cachedSessions(queryClient)
  // Reads only the cache and asks no host. A session without an account counts as one on the
  // program's own login, which is null here.
  const isBusy = ({ adapterId, accountId }: AgentPick) =>
    sessions.some((session) => session.adapterId === adapterId && (session.accountId ?? null) === accountId) ||
    isUsedUp(
      queryClient.getQueryData<UsageResult | null>(queryKeys.agentUsage(adapterId, accountId))?.snapshot,
      Date.now(),
    )
  const picks = adapterIds.flatMap((adapterId) => {
    const key = agentSettingKey(adapterId, 'limitFallbackAccounts')
    const stored = parseSettingText(key, findSettingText(settings, key))
    const order: unknown[] = Array.isArray(stored) ? stored : []
    // Accounts missing from the stored order share the place behind it and keep their listed
    // order, as the sort is stable: with "b" stored, a, b, c get 1, 0, 1 and become b, a, c.
    const placeOf = ({ id }: ListedAgentAccount) => (order.includes(id) ? order.indexOf(id) : order.length)
    const own = accounts
      .filter(({ baseAdapterId }) => baseAdapterId === adapterId)
      .toSorted((one, other) => placeOf(one) - placeOf(other))
      .map(({ id, isCli }) => (isCli ? null : id))
    // An adapter without listed accounts still offers its program's own login.
    return (own.length > 0 ? own : [null]).map((accountId) => ({ adapterId, accountId }))
  })
  // Goes by the account alone, so null finds the first adapter that offers its own login.
  const wanted = picks.find(({ accountId }) => accountId === preferred)
  if (wanted && !isBusy(wanted)) return wanted
  // Undefined comes out only if no adapter was given.
  return picks.find((pick) => !isBusy(pick)) ?? wanted ?? picks[0]
}
