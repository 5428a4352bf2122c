/*
 * Asks the Antigravity quota service for the account's usage and shapes the answer into a
 * snapshot. The members exist only when the configured address parses and may carry a token. A
 * fetch reads the credential, gives up early when it is missing or expired, then posts to the
 * quota paths in turn until one yields usage windows. Credits found on the way are kept, and
 * failures from the service come back as values.
 */
import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AdapterHost } from '../adapter-host.ts'
import type { Environment } from '../agent-adapter.ts'
import type { FetchedUsage, UsageMembers } from '../members/usage.ts'
import { failedUsage, mayCarryToken, usageFailureOf, type UsageFailure } from '../shared/usage-errors.ts'
import { readCredential } from './credential.ts'
import { antigravityId, quotaPaths } from './program.ts'
import { readCredits, readGroupedBuckets, readModelBuckets, readModelQuotas } from './quotas.ts'

const timeoutMs = 15_000

async function isCredentialExpired(env: Environment, now: number): Promise<boolean> {
  const { credential } = await readCredential(env)
  // Without a credential nothing has expired. A credential without an access token counts as
  // expired, one without an expiry time doesn't, and one that expires exactly now does.
  return credential !== null && (!credential.accessToken || (credential.expiresAt ?? Infinity) <= now)
}

async function fetchUsage(
  fetch: AdapterHost['fetch'],
  address: string,
  env: Environment,
  now: number,
): Promise<FetchedUsage> {
  const fail = (failure: UsageFailure) => failedUsage(antigravityId, now, failure)
  const { credential, unsupported } = await readCredential(env)
  if (!credential)
    return fail({ code: unsupported ? 'unsupported' : 'unauthenticated', message: 'Sign in to Antigravity' })
  if (await isCredentialExpired(env, now)) {
    return fail({
      code: credential.renewable ? 'token-expired' : 'unauthenticated',
      message: 'The sign-in has expired',
    })
  }

  const headers = { Authorization: `Bearer ${credential.accessToken}`, 'Content-Type': 'application/json' }
  // One signal serves all the requests, so the 15 seconds cover the whole loop and not each path.
  const signal = AbortSignal.timeout(timeoutMs)
  let failure: UsageFailure = { code: 'parse', message: 'No readable Antigravity quota in usage response' }
  let credits: ReturnType<typeof readCredits>
  let windows: ReturnType<typeof readModelQuotas> = []
  // Plans differ in which request tells their quotas.
  for (const path of quotaPaths) {
    let answer: JsonRecord
    try {
      const response = await fetch(address + path, { method: 'POST', headers, body: '{}', redirect: 'error', signal })
      answer = recordOf(parseJson(await response.text())) ?? {}
      // A refusal doesn't end the loop by itself: its body is still read and the next path is
      // asked. The failure stays set, and is reported if no path yields anything.
      if (!response.ok) failure = usageFailureOf(response, `HTTP ${response.status}`, now)
    } catch (err) {
      // The message may quote the request, so the token is cut out of it before it is shown.
      return fail({ code: 'network', message: errorMessage(err).replaceAll(credential.accessToken!, '[redacted]') })
    }
    // These two end the fetch at once, even when an earlier path gave credits.
    if (failure.code === 'rate-limited' || failure.code === 'unauthenticated') return fail(failure)
    credits ??= readCredits(answer)
    // Replaces the windows rather than adding to them; the loop only gets here again when they
    // were empty.
    windows = [
      ...readGroupedBuckets(answer, now),
      ...readModelBuckets(answer, now),
      ...readModelQuotas(answer.models, now),
    ]
    if (windows.length > 0) break
  }
  // Credits alone make a snapshot, with an empty list of windows.
  return credits || windows.length > 0
    ? { snapshot: { adapterId: antigravityId, fetchedAt: now, windows, ...credits }, error: null }
    : fail(failure)
}

/**
 * No usage is shown until the address of the quota service is set. It comes from the environment, where no page can
 * change it, because tokens are sent there.
 */
export function usageMembers(
  { ORVANE_ANTIGRAVITY_QUOTA_URL: address = '' }: NodeJS.ProcessEnv,
  fetch: AdapterHost['fetch'],
): UsageMembers {
  const url = URL.parse(address)
  if (!url || !mayCarryToken(url)) return {}
  return {
    // Paths are appended as plain text, so slashes at the end of the address are taken off first.
    fetchUsage: (env, { now }) => fetchUsage(fetch, address.replace(/\/+$/, ''), env, now),
    isCredentialExpired,
    async observeUsageOwnership(env) {
      const { credential } = await readCredential(env)
      return credential && (credential.email ?? credential.ownership)
    },
  }
}
