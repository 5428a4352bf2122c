import { recordOf, textOf } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { UsageMembers } from '#backend/agents/adapters/members/usage.ts'
import { failedUsage } from '#backend/agents/adapters/shared/usage-errors.ts'
import type { AskCodex } from '../app-server.ts'
import { codexId } from '../home.ts'
import { hasPlanUsage, readUsageIdentity } from '../sign-in.ts'
import { fetchServiceUsage, redeemAtService, resetCodes, type AccountService } from './account-service.ts'
import { parsePlanUsage } from './windows.ts'

/**
 * The account service, if its address is set; it isn't published, and without it the program is asked. The address
 * comes from the environment, where no page can change it, because tokens are sent there.
 */
export function findAccountService(
  { ORVANE_CODEX_ACCOUNT_URL: address }: NodeJS.ProcessEnv,
  fetch: AccountService['fetch'],
): AccountService | undefined {
  return address ? { address: address.replace(/\/+$/, ''), fetch } : undefined
}

export const usageMembers = (ask: AskCodex, service: AccountService | undefined) =>
  ({
    hasPlanUsage,
    readUsageIdentity,
    async fetchUsage(env, request) {
      const { now, logger } = request
      try {
        if (service) return await fetchServiceUsage(env, request, service)
        const reading = parsePlanUsage(await ask(env, 'account/rateLimits/read'), now, logger)
        if (reading === undefined)
          return failedUsage(codexId, now, { code: 'parse', message: 'Unrecognised Codex usage response' })
        return { snapshot: null, ...reading, error: null }
      } catch (err) {
        const message = errorMessage(err)
        const code = /authentication required|\b401\b/i.test(message)
          ? 'unauthenticated'
          : /\b429\b/.test(message)
            ? 'rate-limited'
            : 'network'
        return failedUsage(codexId, now, { code, message })
      }
    },
    async redeemUsageReset(env, creditId, requestId) {
      if (!creditId || !requestId) throw new Error('A reset credit and request ID are required')
      if (service) return redeemAtService(env, creditId, requestId, service)
      const answer = await ask(env, 'account/rateLimitResetCredit/consume', { creditId, idempotencyKey: requestId })
      const outcome = textOf(recordOf(answer)?.outcome)?.toLowerCase()
      const code = resetCodes.find((known) => known.replaceAll('_', '') === outcome)
      if (!code) throw new Error('Unrecognised Codex reset outcome')
      // The program doesn't tell how many windows were set back.
      return { code, windowsReset: code === 'reset' ? 1 : 0 }
    },
  }) satisfies UsageMembers
