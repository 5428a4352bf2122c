import { isRecord, parseJson, textOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createCredentialScopedCache } from './credential-scoped-cache.ts'
import { parseFlagList, type FeatureFlag } from './feature-flag.ts'

/** `anonymous` requests name only the installation, `authenticated` ones also the signed-in account. */
export type FlagMode = 'authenticated' | 'anonymous'

export interface FeatureFlagsClient {
  /** Fails when the service can't be reached and no answer is fresh. */
  listFlags(options?: { mode?: FlagMode; forceRefresh?: boolean }): Promise<FeatureFlag[]>
  invalidate(): void
}

export interface FeatureFlagsClientOptions {
  auth: {
    /** Changes whenever the signed-in credential does. */
    getCredentialTenure(): unknown
    getAccessToken(): { reveal(): string } | undefined
  }
  telemetry: {
    getDeviceID(): string
    assignExperiments(flags: FeatureFlag[], accountId: string): void
  }
  /** The address of the account service. Empty in a build without one, which then has no flags. */
  apiUrl: string
  logger: ScopedLogger
  /** Keeps the authenticated flags, so that they are known from the next start on. */
  persistence?: {
    loadAuthenticatedFlags(): FeatureFlag[] | undefined
    saveAuthenticatedFlags(flags: FeatureFlag[]): void
  }
  providerFetch: (address: string, init: RequestInit) => Promise<Response>
  accountId?: () => Promise<string | null>
  /** Told of each fresh authenticated answer. */
  onAuthenticatedFlags?: (flags: FeatureFlag[], accountId: string | null) => void
}

const flagsPath = 'v1/feature-flags'
const requestTimeoutMs = 10_000
const flagsLifetimeMs = 15 * 60_000

export function createFeatureFlagsClient(options: FeatureFlagsClientOptions): FeatureFlagsClient {
  const { auth, telemetry, apiUrl, persistence, providerFetch, accountId, onAuthenticatedFlags } = options
  if (!apiUrl) return { listFlags: async () => [], invalidate: () => {} }

  const logger = options.logger.child('feature-flags')
  const cache = createCredentialScopedCache<FlagMode, { flags: FeatureFlag[]; accountId: string | null }>(() =>
    auth.getCredentialTenure(),
  )
  const stored = persistence?.loadAuthenticatedFlags()
  // Dated to the beginning of time, so that the first call asks the service.
  if (stored) cache.seed('authenticated', { flags: stored, accountId: null }, 0)

  async function fetchFlags(mode: FlagMode): Promise<FeatureFlag[]> {
    const startedAt = performance.now()
    const address = `${apiUrl}/${flagsPath}`
    const token = mode === 'authenticated' ? auth.getAccessToken() : undefined
    const headers = { accept: 'application/json', ...(token && { authorization: `Bearer ${token.reveal()}` }) }
    const unreachable = (cause?: unknown) => new Error(`feature-flags fetch failed: ${address}`, { cause })

    let response: Response
    let body: string
    try {
      response = await providerFetch(`${address}?installId=${encodeURIComponent(telemetry.getDeviceID())}`, {
        headers,
        signal: AbortSignal.timeout(requestTimeoutMs),
      })
      body = await response.text()
    } catch (err) {
      throw unreachable(err)
    }
    if (!response.ok) {
      throw new Error(`feature-flags fetch failed: ${messageOf(body) ?? `HTTP ${response.status}`}`)
    }
    const flags = parseFlagList(body)
    if (!flags) throw unreachable()
    logger.info('fetched', { mode, count: flags.length, ms: Math.round(performance.now() - startedAt) })
    return flags
  }

  async function readAccountId(): Promise<string | null> {
    try {
      return (await accountId?.()) ?? null
    } catch (err) {
      logger.debug('account id unknown', { err })
      return null
    }
  }

  return {
    async listFlags({ mode = 'authenticated', forceRefresh } = {}) {
      const entry = await cache.get(
        mode,
        flagsLifetimeMs,
        async () => {
          const [flags, account] = await Promise.all([
            fetchFlags(mode),
            mode === 'authenticated' ? readAccountId() : null,
          ])
          return { flags, accountId: account }
        },
        (fresh) => {
          if (mode !== 'authenticated') return
          persistence?.saveAuthenticatedFlags(fresh.flags)
          onAuthenticatedFlags?.(fresh.flags, fresh.accountId)
          if (fresh.accountId !== null) telemetry.assignExperiments(fresh.flags, fresh.accountId)
        },
        { forceRefresh },
      )
      return entry.flags
    },
    invalidate: () => cache.invalidateAll(),
  }
}

/** What the service itself says about a refusal. */
function messageOf(body: string): string | undefined {
  const answer = parseJson(body)
  return isRecord(answer) ? textOf(answer.message) : undefined
}
