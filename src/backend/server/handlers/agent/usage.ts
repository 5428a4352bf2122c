import { requireAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { callerOnConnection } from '#backend/server/agents/agent-accounts.ts'
import { checked, id } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { account } from './sign-ins.ts'

/**
 * Requests about how much of their plans the accounts of agents have used, and about the prompts that wait for more.
 */
export const createUsageHandlers = ({ launching, usage }: Pick<BackendServices, 'launching' | 'usage'>) => {
  const { scopes } = launching.accounts
  const scopeOf = (adapterId: string, accountId: string | null, resolve = scopes.scope) => ({
    adapterId: requireAdapter(launching.getAdapterMap(), adapterId).id,
    accountId: resolve(adapterId, accountId),
  })
  const caller = (callerId: string) =>
    callerOnConnection(currentRequestContext().connection?.connectionId ?? '', callerId)

  return {
    getUsageSnapshot: checked([id, account], (...scope) => usage.getUsageSnapshot(scopeOf(...scope))),
    refreshUsage: checked([id, account], (...scope) => usage.refreshUsageNow(scopeOf(...scope))),
    subscribeUsage: checked([id, id, account], (adapterId, callerId, accountId) =>
      usage.subscribeUsage(scopeOf(adapterId, accountId), caller(callerId)),
    ),
    unsubscribeUsage: checked([id, id, account], (adapterId, callerId, accountId) =>
      usage.unsubscribeUsage(scopeOf(adapterId, accountId), caller(callerId)),
    ),
    // A credit is spent for good, so one meant for an account that is gone is not taken from the default account.
    redeemUsageReset: checked([id, id, id, account], (adapterId, creditId, requestId, accountId) =>
      usage.redeemUsageReset(scopeOf(adapterId, accountId, scopes.forWrite), creditId, requestId),
    ),
    releaseQuotaHold: checked([id], (sessionId) => launching.quotaHolds.releaseSession(sessionId, 'manual')),
  } satisfies HandlerSet<'agent'>
}
