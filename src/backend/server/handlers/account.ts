import type { BackendServices } from '../services.ts'
import type { HandlerSet } from './handler-sets.ts'

/**
 * Requests about the person who is signed in to the maker's account service. The service for credits checks its
 * arguments itself.
 */
export const createAccountHandlers = ({
  accounts: { account, aiCredits, auth },
  events,
}: Pick<BackendServices, 'accounts' | 'events'>) =>
  ({
    getUser: () => account.getUser(),
    whoami: () => account.whoami(),
    async refreshAccount() {
      const reason = 'requested'
      const isRefreshed = await account.refresh(reason)
      if (isRefreshed && auth.getAuthState().authenticated) events.emit('account-changed', { reason })
      return isRefreshed
    },
    getAiCredits: (organizationId) => aiCredits.getAiCredits(organizationId),
    getAiUsageBreakdown: (organizationId, usageId) => aiCredits.getAiUsageBreakdown(organizationId, usageId),
  }) satisfies HandlerSet<'account'>
