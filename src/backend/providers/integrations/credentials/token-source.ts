/*
 * Reads the token service's list and single tokens through the account's fetch function. A list
 * read passes through the parser into a result that tells a passing failure from a refusal, and
 * only a good one is kept. Clearing drops what is kept and also stops a read already under way
 * from filling it again.
 */
import { isText } from '#common/json/checks.ts'
import { isRecord, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { readData, tokenCatalogPath, tokenPath } from '../frame/cloud-integrations.ts'
import type { IntegrationAccount } from '../frame/context.ts'

/** A connection in the token service's list. `domain` is empty for a public service. */
export interface ListedProviderToken {
  tokenId: string
  provider: string
  domain: string
  primary: boolean
}

export type CloudTokenListResult = { kind: 'ok'; connections: ListedProviderToken[] } | { kind: 'failed' | 'refused' }

const freshListMs = 30_000

export function parseCloudProviderTokenList(data: unknown): ListedProviderToken[] {
  return recordsOf(data).flatMap(({ tokenId, provider, domain, secondaries }) => {
    // A row without an id or provider is dropped along with its secondaries, which would have
    // nothing to inherit from.
    if (!isText(tokenId) || !isText(provider)) return []
    const first = { tokenId, provider, domain: textOf(domain) ?? '', primary: true }
    // A secondary takes the provider and domain of its row where it names none, and is never
    // primary.
    const others = recordsOf(secondaries).flatMap((other) =>
      isText(other.tokenId)
        ? {
            tokenId: other.tokenId,
            provider: textOf(other.provider) ?? provider,
            domain: textOf(other.domain) ?? first.domain,
            primary: false,
          }
        : [],
    )
    return [first, ...others]
  })
}

/**
 * Provides tokens for git, comments and images, which don't use an API client. The list of connections is cached for a
 * short time, and a token never.
 */
export class CloudProviderTokenSource {
  readonly #fetch: IntegrationAccount['qmApiFetch']
  readonly #now: () => number
  readonly #listRead = new PromiseCache<'list', CloudTokenListResult>()
  readonly #tokenReads = new PromiseCache<string, { accessToken: string; type?: string } | undefined>()
  #kept: { at: number; result: CloudTokenListResult } | undefined
  #generation = 0

  constructor(qmApiFetch: IntegrationAccount['qmApiFetch'], now = Date.now) {
    this.#fetch = qmApiFetch
    this.#now = now
  }

  async listConnections({ maxAgeMs = freshListMs } = {}): Promise<CloudTokenListResult> {
    // With the default age, a list kept at 0 ms is reused up to 29,999 ms and read again from
    // 30,000 ms. A maximum age of 0 forces a read.
    if (this.#kept && this.#now() - this.#kept.at < maxAgeMs) return this.#kept.result
    return this.#listRead.getOrCreate('list', async (entry) => {
      const generation = this.#generation
      const result = await this.#readList().catch((): CloudTokenListResult => ({ kind: 'failed' }))
      // A clear during the read raises the generation, say from 0 to 1. The waiting callers still
      // get this result, but it isn't kept.
      if (result.kind === 'ok' && generation === this.#generation) this.#kept = { at: this.#now(), result }
      entry.invalidate()
      return result
    })
  }

  readToken(tokenId: string) {
    return this.#tokenReads.getOrCreate(tokenId, async (entry) => {
      const { accessToken, type } = recordOf(await readData(await this.#fetch(tokenPath(tokenId)))) ?? {}
      // Dropped once the answer is in, so that the next call asks for a new token.
      entry.invalidate()
      return isText(accessToken) ? { accessToken, type: textOf(type) } : undefined
    })
  }

  clear(): void {
    this.#generation++
    this.#kept = undefined
    this.#listRead.clear()
    this.#tokenReads.clear()
  }

  async #readList(): Promise<CloudTokenListResult> {
    const response = await this.#fetch(tokenCatalogPath)
    // Server errors, 408 and 429 may pass, so they count as failed. Others, such as 401, count as
    // refused.
    if (!response.ok)
      return { kind: response.status >= 500 || [408, 429].includes(response.status) ? 'failed' : 'refused' }
    const body: unknown = await response.json()
    return isRecord(body) ? { kind: 'ok', connections: parseCloudProviderTokenList(body.data) } : { kind: 'failed' }
  }
}
