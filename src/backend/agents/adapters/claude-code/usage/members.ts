import { recordOf, textOf } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { UsageMembers } from '#backend/agents/adapters/members/usage.ts'
import { readClaudeConfig } from '../config/config-file.ts'
import { claudeCodeId } from '../home.ts'
import { readClaudeCredentials } from '../sign-in/credentials.ts'
import { hasSignInVariables } from '../sign-in/methods.ts'
import { redeemResetCredit, type RedeemOptions } from './redeem.ts'

/** Without `serviceAddress`, reset credits are shown and cannot be redeemed. */
export const usageMembers = (
  service: Pick<RedeemOptions, 'serviceAddress' | 'resolveVersion' | 'fetchFn'>,
): UsageMembers => ({
  // Only the program can ask its maker, and it renews an expired token while it does.
  async fetchUsage(env, { now }) {
    if (await readClaudeCredentials(env, now)) return { snapshot: null, error: null, askSession: true }
    const message = 'Sign in to Claude Code to see its usage'
    return { snapshot: null, error: { code: 'unauthenticated', message, adapterId: claudeCodeId, fetchedAt: now } }
  },
  // A gateway that is given no key of its own passes the subscription's login on.
  hasPlanUsage: (env) => !hasSignInVariables({ ...env, CLAUDE_CODE_OAUTH_TOKEN: '', ANTHROPIC_BASE_URL: '' }),
  readUsageIdentity,
  async resolveLoginExpiry(env, now) {
    const credentials = await readClaudeCredentials(env, now)
    return credentials && (credentials.hasRefreshToken ? credentials.refreshTokenExpiresAt : credentials.expiresAt)
  },
  ...(service.serviceAddress && {
    redeemUsageReset: (env, creditId, requestId) => redeemResetCredit(env, creditId, requestId, service),
  }),
})

function readUsageIdentity(env: Environment): string | null {
  // A token in the environment may be anybody's, whoever the file names.
  if (env.CLAUDE_CODE_OAUTH_TOKEN) return null
  const { accountUuid, organizationUuid } = recordOf(readClaudeConfig(env)?.oauthAccount) ?? {}
  return textOf(accountUuid) ? JSON.stringify([accountUuid, organizationUuid]) : null
}
