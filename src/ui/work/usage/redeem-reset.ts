import { useMutation, type QueryClient } from '@tanstack/react-query'
import type { ResetCredit, UsageResult, UsageSnapshot, UsageWindow } from '#common/agents/usage.ts'
import { isText } from '#common/json/checks.ts'
import { isRecord } from '#common/json/read.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { agentUsageQuery, type UsagePair } from './use-agent-usage.ts'

interface Redemption extends UsagePair {
  creditId: string
  /** The service counts requests with the same id as one. */
  requestId: string
}

/** Spends a credit that resets used-up windows. The usage is read again afterwards, whatever the answer is. */
export const useRedeemUsageReset = (client: BackendClient, queryClient: QueryClient) =>
  useMutation({
    mutationKey: ['agent', 'usage-reset'],
    retry: false,
    mutationFn: ({ adapterId, creditId, requestId, accountId }: Redemption) =>
      client.agent.redeemUsageReset(adapterId, creditId, requestId, accountId),
    onSuccess: (_outcome, { creditId, ...pair }) => closeRequest(pair, creditId),
    async onSettled(_answer, _err, { accountId, adapterId, creditId }) {
      const queryKey = queryKeys.agentUsage(adapterId, accountId)
      const markOld = () => queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' })
      await cancelRead(queryClient, queryKey)
      await markOld()
      try {
        await queryClient.fetchQuery({ ...agentUsageQuery(client, adapterId, accountId), staleTime: 0, retry: false })
      } catch {
        // Nobody knows whether the credit is spent, so it isn't offered a second time.
        queryClient.setQueryData<UsageResult>(queryKey, (known) =>
          known?.snapshot?.resetCredits?.credits.some(({ id }) => id === creditId)
            ? { ...known, snapshot: null }
            : known,
        )
        await markOld()
      }
    },
  })

/** The request ids of redemptions whose outcome isn't known, by credit. */
const openRequests = createStoredValue<Record<string, string>>('usageResets', (stored) =>
  isRecord(stored)
    ? (Object.fromEntries(Object.entries(stored).filter(([, id]) => isText(id))) as Record<string, string>)
    : {},
)
const keyOf = ({ accountId, adapterId }: UsagePair, creditId: string) =>
  JSON.stringify([adapterId, accountId, creditId])

/**
 * The request id for redeeming a credit. It stays the same until there is an answer, so that another attempt spends no
 * second credit.
 */
export function requestIdOf(pair: UsagePair, creditId: string): string {
  const key = keyOf(pair, creditId)
  openRequests.update((open) => ({ ...open, [key]: open[key] ?? crypto.randomUUID() }))
  return openRequests.read()[key]!
}

function closeRequest(pair: UsagePair, creditId: string): void {
  openRequests.update(({ [keyOf(pair, creditId)]: _closed, ...open }) => open)
}

/** The credit that is spent next. */
export const offeredCredit = (snapshot: UsageSnapshot | null | undefined): ResetCredit | undefined =>
  snapshot?.resetCredits?.credits.find(({ redeemableNow }) => redeemableNow !== false)

const kindOfWindow: Readonly<Record<string, string>> = { five_hour: '5h', seven_day: '7d' }

/**
 * The windows that a credit resets. When the credit names none, all of the plan's. Windows that have ended don't count.
 */
export function windowsOfCredit(
  { windows }: Pick<UsageSnapshot, 'windows'>,
  { refills }: Pick<ResetCredit, 'refills'>,
  now: number,
): UsageWindow[] {
  const kinds = refills?.map((name) => kindOfWindow[name] ?? name)
  const isMeant = ({ kind, label }: UsageWindow) => label === undefined && (!kinds || kinds.includes(kind))
  const isCurrent = ({ resetAt }: UsageWindow) => resetAt === null || resetAt > now
  return windows.filter((window) => isMeant(window) && isCurrent(window))
}
