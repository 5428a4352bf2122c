/*
 * Fetches the Copilot quota of an account from GitHub and turns it into a usage snapshot.
 * `fetchUsage` settles provider, token and host before it sends a request, then maps failures to
 * error codes. `parseUsage` reads the answer and returns undefined when it can't be understood,
 * which becomes a `parse` error.
 */
import type { UsageError, UsageErrorCode, UsageSnapshot } from '#common/agents/usage.ts'
import { finiteNumberOf, recordOf, textOf } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import type { FetchedUsage, UsageRequest } from '../members/usage.ts'
import { getFromGithub, type GithubFetch } from './github.ts'
import { copilotId as adapterId, hasOwnProvider } from './home.ts'
import { resolveCopilotToken } from './token.ts'

/**
 * Where the program itself asks for its usage. The names in the answer are taken from the program's own schemas; no
 * real answer was seen.
 */
const usagePath = '/copilot_internal/user'

export async function fetchUsage(
  fetch: GithubFetch,
  env: Environment,
  { accountId, now }: UsageRequest,
): Promise<FetchedUsage> {
  const failed = (code: UsageErrorCode, message: string, more?: Partial<UsageError>): FetchedUsage => ({
    snapshot: null,
    error: { code, message, adapterId, fetchedAt: now, ...more },
  })
  if (hasOwnProvider(env)) return failed('unsupported', 'Copilot runs with a model provider of your own.')
  const found = await resolveCopilotToken(env, accountId)
  if (found.kind === 'unreadable') {
    return failed('credential-unreadable', 'The token of Copilot cannot be read.', { credentialSource: found.source })
  }
  if (found.kind === 'none') return failed('unauthenticated', 'Copilot is not signed in.')
  // The token of another host must not go to this one.
  const host = env.COPILOT_GH_HOST || env.GH_HOST || 'github.com'
  // A token can be found while the environment names another host, so both are checked. Past this
  // point `found` holds a token.
  if (found.kind !== 'token' || host !== 'github.com')
    return failed('host-unsupported', 'Copilot uses another GitHub host.')

  const response = await getFromGithub(fetch, usagePath, found.token).catch(() => undefined)
  if (!response) return failed('network', 'GitHub cannot be reached.')
  const { status, headers } = response
  const message = `GitHub answered with status ${status}.`
  if (status === 401) return failed(found.source === 'env' ? 'env-token-rejected' : 'unauthenticated', message)
  // A 403 counts as a rate limit only when the header says that no requests remain. Otherwise it
  // ends as `endpoint-refused`.
  if (status === 429 || (status === 403 && headers.get('x-ratelimit-remaining') === '0')) {
    // A header of `30` gives 30000. A missing header gives 0 and a date gives NaN, and both fail
    // the comparison below, so no delay is reported.
    const retryAfterMs = Number(headers.get('retry-after')) * 1000
    return failed('rate-limited', message, retryAfterMs > 0 ? { retryAfterMs } : {})
  }
  if (!response.ok) return failed(status >= 500 ? 'network' : 'endpoint-refused', message)
  // A body that isn't JSON becomes undefined and ends as a `parse` error, not as an exception.
  const snapshot = parseUsage(await response.json().catch(() => undefined), now)
  return snapshot ? { snapshot, error: null } : failed('parse', 'The answer of GitHub names no quota.')
}

export function parseUsage(answer: unknown, now: number): UsageSnapshot | undefined {
  const user = recordOf(answer) ?? {}
  const quotas = recordOf(user.quota_snapshots)
  if (!quotas) return undefined
  const snapshot = { adapterId, fetchedAt: now, windows: [] }
  // A free plan has no premium requests, and counts chat messages.
  const limited = [quotas.premium_interactions, quotas.chat]
    .map(recordOf)
    .find((quota) => quota?.unlimited !== true && (finiteNumberOf(quota?.entitlement) ?? 0) > 0)
  // No limited quota is a valid answer with no windows, unlike a limited quota without a
  // percentage, which makes the whole answer unreadable.
  if (!limited) return snapshot
  const left = finiteNumberOf(limited.percent_remaining)
  if (left === undefined) return undefined
  const resetAt = Date.parse(textOf(user.quota_reset_date_utc) ?? textOf(user.quota_reset_date) ?? '') || null
  // Requests go on where the person pays for more, and a window with a label holds no prompt.
  const label = limited.overage_permitted === true && 'Included requests'
  // The answer tells what is left, and the window what is used: 25 left gives 75. A remainder of
  // -10 would give 110 and is held at 100.
  const usedPct = Math.min(100, Math.max(0, 100 - left))
  return { ...snapshot, windows: [{ kind: 'monthly', usedPct, resetAt, ...(label && { label }) }] }
}
