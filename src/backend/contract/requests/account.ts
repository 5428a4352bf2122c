import { defineRequestGroup } from './define.ts'
import { positionalQuery } from './forms.ts'

/** The signed-in user's account and its AI credits. */
export const accountRequests = defineRequestGroup('account', {
  getUser: { get: true, path: '/api/account/user', lane: 'interactive' },
  whoami: { get: true, path: '/api/account/whoami', lane: 'interactive' },
  refreshAccount: { path: '/api/account/refresh', lane: 'upstream' },
  getAiCredits: {
    get: true,
    path: '/api/account/ai-credits',
    lane: 'upstream',
    query: positionalQuery(['organizationId']),
  },
  getAiUsageBreakdown: {
    get: true,
    path: '/api/account/ai-usage-breakdown',
    lane: 'upstream',
    query: positionalQuery(['organizationId', 'usageId']),
  },
})
