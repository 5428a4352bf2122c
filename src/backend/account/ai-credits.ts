/*
 * Reads an organisation's AI credits and the breakdown of a single usage, in two layers. The
 * service checks the ids and answers from its caches where it can; otherwise it calls the backend,
 * which sends the request and checks the form of the answer. Both caches are tied to the same
 * credential tenure from `holders`.
 */
import { z } from 'zod'
import type { AiCredits, AiUsageBreakdown } from '#common/account/account.ts'
import { recordOf } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { createCredentialScopedCache } from '#backend/foundation/flags/credential-scoped-cache.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AccountHttp } from './account-http.ts'
import type { CredentialSource } from './credential.ts'

/** What an organisation has used of the maker's models. Each answer is null without a token. */
export interface AiCreditsBackend {
  getAiCredits(organizationId: string): Promise<AiCredits | null>
  getAiUsageBreakdown(organizationId: string, usageId: string): Promise<AiUsageBreakdown | null>
}

/** `AiCreditsBackend` with a cache. Its ids come straight from a page. */
export interface AiCreditsService {
  getAiCredits(organizationId: unknown): Promise<AiCredits | null>
  getAiUsageBreakdown(organizationId: unknown, usageId: unknown): Promise<AiUsageBreakdown | null>
  invalidate(): void
}

const creditsPath = 'v1/ai-credits'
const aiCreditsFreshMs = 60_000

const meter = z.object({ limit: z.number(), used: z.number() })
/**
 * `nullable` admits null and `default` fills in an absent member, so callers meet null in both
 * cases. An answer with nothing but `own` parses to `shared: null` and `resetsOn: null`.
 */
const creditsData = z.object({
  own: meter,
  shared: meter.nullable().default(null),
  resetsOn: z.string().nullable().default(null),
})
const breakdownData = z.array(z.object({ action: z.string(), tokensUsed: z.number() }))

export function createAiCreditsBackend({
  holders,
  http,
  logger: parent,
}: {
  holders: CredentialSource
  http: AccountHttp
  logger: ScopedLogger
}): AiCreditsBackend {
  const logger = parent.child('qm-ai-credits')

  // Null means only that there is no token. An answer without `data` throws the `lack` message,
  // and `data` of another form fails in `parse`. An empty array counts as data, so a breakdown
  // without entries comes back as an empty list.
  async function readData<Data>(
    path: string,
    organizationId: string,
    form: z.ZodType<Data>,
    lack: string,
  ): Promise<Data | null> {
    const token = holders.getAccessToken()
    if (!token) return null
    const data = recordOf(await http.fetchJson(path, { headers: { 'qm-org-id': organizationId } }, token))?.data
    if (!data) throw new Error(lack)
    return form.parse(data)
  }

  return {
    async getAiCredits(organizationId) {
      const credits = await readData(creditsPath, organizationId, creditsData, 'QM AI credits response carried no data')
      if (credits) logger.debug('getAiCredits: done', { hasShared: credits.shared !== null, limit: credits.own.limit })
      return credits
    },
    async getAiUsageBreakdown(organizationId, usageId) {
      // Encoding leaves these two as they are, and the request would go to another path.
      if (usageId === '.' || usageId === '..') throw invalidRequest('getAiUsageBreakdown requires a usageId')
      // Encoding keeps the id within one segment of the path: `a/b` becomes `v1/ai-credits/a%2Fb`.
      const path = `${creditsPath}/${encodeURIComponent(usageId)}`
      return readData(path, organizationId, breakdownData, 'QM AI usage breakdown response carried no data')
    },
  }
}

export function createAiCreditsService({
  backend,
  holders,
}: {
  backend: AiCreditsBackend
  holders: CredentialSource
}): AiCreditsService {
  const tenure = () => holders.getCredentialTenure()
  const credits = createCredentialScopedCache<string, AiCredits | null>(tenure)
  const breakdowns = createCredentialScopedCache<string, AiUsageBreakdown | null>(tenure)
  return {
    async getAiCredits(given) {
      const organizationId = requireId(given, 'getAiCredits requires an organizationId')
      // The organisation id is the cache key, so organisations don't share an entry. The freshness
      // limit passed along is one minute.
      return credits.get(organizationId, aiCreditsFreshMs, () => backend.getAiCredits(organizationId))
    },
    async getAiUsageBreakdown(givenOrganization, givenUsage) {
      const organizationId = requireId(givenOrganization, 'getAiUsageBreakdown requires an organizationId')
      const usageId = requireId(givenUsage, 'getAiUsageBreakdown requires a usageId')
      // The key names both ids, since the same usage id may be asked for under two organisations:
      // `org1` and `u7` give `ai-usage-breakdown:org1:u7`.
      const key = `ai-usage-breakdown:${organizationId}:${usageId}`
      return breakdowns.get(key, aiCreditsFreshMs, () => backend.getAiUsageBreakdown(organizationId, usageId))
    },
    invalidate() {
      credits.invalidateAll()
      breakdowns.invalidateAll()
    },
  }
}

/**
 * Refuses anything but a string with some visible character in it. The trimming serves the check
 * alone: ` a ` passes and is returned with its spaces. Both callers are async, so a page sees the
 * refusal as a rejected promise.
 */
function requireId(id: unknown, refusal: string): string {
  if (typeof id !== 'string' || id.trim() === '') throw invalidRequest(refusal)
  return id
}
