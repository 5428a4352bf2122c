/*
 * Reads a fork's repository through the REST context and caches the addresses that pass a check. A
 * read may go through the gate of a batch, which also collects the failures. Failures other than
 * cancellation of the read become undefined, and the kind of failure decides whether that answer
 * stays cached.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { recordOf } from '#common/json/read.ts'
import type { FanOutGate } from '#backend/providers/integrations/git-host/hook-types.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import {
  AuthenticationError,
  ProviderNotFoundError,
  ProviderRateLimitError,
} from '#backend/providers/clients/core/errors.ts'
import { decodedSegments, sameAzureName } from '../model/addresses.ts'
import type { RepositoryUrls } from '../model/pull-request-model.ts'
import type { AzureRepository } from '../model/wire.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'

/** The lookups of many pull requests at once. */
export interface ForkBatch {
  gate: FanOutGate
  failures: unknown[]
}

/**
 * Finds the addresses of forks. When a fork can't be read, its pull request lacks the addresses of its head, and
 * nothing fails.
 */
export function createForkUrlReader() {
  // Entries last one hour, for at most 256 forks.
  const cache = new PromiseCache<string, RepositoryUrls | undefined>({ createTTL: 3_600_000, capacity: 256 })

  return (rest: AzureRestContext, namespace: string, repositoryId: string, batch?: ForkBatch) =>
    cache.getOrCreate(
      JSON.stringify([rest.cacheKey, namespace.toLowerCase(), repositoryId]),
      async (entry, signal) => {
        const read = () => fetchForkRepositoryUrls(rest.withSignal(signal), namespace, repositoryId)
        try {
          const urls = await (batch ? batch.gate(read, ProviderRateLimitError.is) : read())
          // Without an accepted address the entry is dropped, so the next caller asks again.
          if (!urls) entry.invalidate()
          return urls
        } catch (err) {
          // Has to come first: a cancelled read must reject, not pass as a fork without addresses.
          throwIfCancelled(signal)
          // A missing fork or a refused login stays cached as undefined, which spares repeated
          // requests. Other failures, such as a rate limit, may pass, so they are tried again.
          if (!ProviderNotFoundError.is(err) && !AuthenticationError.is(err)) entry.invalidate()
          if (isCancellation(err)) return undefined
          batch?.failures.push(err)
          const status = statusOfFailure(recordOf(err)?.original ?? err)
          Logger.warn(`Unable to resolve the fork repository URLs${status ? ` (${status})` : ''}`)
          return undefined
        }
      },
      { cancellation: rest.signal },
    )
}

async function fetchForkRepositoryUrls(rest: AzureRestContext, namespace: string, repositoryId: string) {
  const address = rest.collectionUrl(namespace) + path`/_apis/git/repositories/${repositoryId}`
  const { apiVersion } = await rest.requireResource(namespace, 'repositories', '4.1')
  const repository = await rest.get<AzureRepository | null>(`${address}?api-version=${apiVersion}`)
  const cloneHttps = acceptRepositoryUrl(repository?.remoteUrl, rest, namespace)
  // The clone address stands in for a missing or rejected web address, so a result has a `url`
  // while `cloneHttps` may be undefined.
  const url = acceptRepositoryUrl(repository?.webUrl, rest, namespace) ?? cloneHttps
  return url ? { url, cloneHttps } : undefined
}

/** Checks the address of a repository. Git will be sent there, so it must lie in the organization that named it. */
function acceptRepositoryUrl(text: string | undefined, rest: AzureRestContext, namespace: string): string | undefined {
  const url = URL.parse(text ?? '')
  if (!url) return undefined
  const collection = new URL(rest.collectionUrl(namespace))
  const segments = decodedSegments(url.pathname)
  // Compares whole segments, so below `/tfs/acme` the path `/tfs/acme/Web` passes and
  // `/tfs/acme2/Web` does not.
  const isBelowCollection =
    url.origin === collection.origin &&
    decodedSegments(collection.pathname).every((segment, index) => sameAzureName(segment, segments[index]))
  const isOnOwnHost = rest.isCloud && sameAzureName(url.origin, `https://${namespace}.visualstudio.com`)
  // Rebuilding from origin and path drops a user name, query or fragment.
  return isBelowCollection || isOnOwnHost ? url.origin + url.pathname : undefined
}
