/** Reads single issues and pull requests, and stores the answers. */
import { normalizeDomain, parseDomain } from '#common/providers/addresses/hosts.ts'
import { issueLookupOf } from '#common/providers/addresses/issue-lookup.ts'
import { linkUrlKey, parseItemLink } from '#common/providers/addresses/link-keys.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import {
  isProjectScopedProvider,
  isSelfHostedProvider,
  isTrackerProvider,
  providerHasTrait,
  providerNames,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type { IssueLookup, PullRequestLookup } from '#common/providers/read-requests.ts'
import type { ProviderIssue, ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { LookupAnswer } from '../backend/item-lookups.ts'
import type { ProviderBackend } from '../backend/provider-backend.ts'
import type { CredentialScopedStore } from '../records/credential-store.ts'
import { readFailure } from '../records/read-failures.ts'
import { createItemStore, type Item } from './item-store.ts'
import type { ReadCache } from './read-cache.ts'

/** No connection can read the address, or it names no item. */
export class IdentityUnavailableError extends CodedError {
  override name = 'IdentityUnavailableError'

  constructor(providerId: ProviderId) {
    super('identity_unavailable', `No connection to ${providerNames[providerId]} can read this item.`, {
      kind: 'not-found',
    })
  }
}

export interface PointReadOptions {
  /** Answers only what is cached, and asks no host. */
  cachedOnly?: boolean
  forceRefresh?: boolean
  /** Fails when the host can't be asked, and doesn't answer an earlier copy or nothing. */
  requireAnswer?: boolean
}

const lifetime = { wholeMs: 60_000, partialMs: 10_000 }

export const enterpriseHostKey = (host: string | undefined): string => parseDomain(host ?? '')?.origin ?? ''

function issueLookupKey({ providerId, identifier, org, repo, project, host = '', state }: IssueLookup): string {
  const spelt = providerHasTrait(providerId, 'caseSensitiveHost') ? host : host.toLowerCase()
  const site = isSelfHostedProvider(providerId) ? spelt : providerId === 'jira' ? normalizeDomain(host) : undefined
  const hostPart = providerId === 'githubEnterprise' ? `${enterpriseHostKey(host)}:` : site ? `${site}:` : ''
  const scope = isTrackerProvider(providerId)
    ? ''
    : isProjectScopedProvider(providerId)
      ? JSON.stringify([org, project])
      : `${org}/${repo}`
  return `issue:${providerId}:${state ?? 'default'}:${hostPart}${scope.toLowerCase()}:${identifier}`
}

const contentOf = (item: Item | null) =>
  JSON.stringify(item, (name, value: unknown) => (name === 'capturedAt' || name === 'captureId' ? undefined : value))

export function createPointReads({
  backend,
  cache,
  store,
  onChanged,
  onWarnings,
}: {
  backend: Pick<ProviderBackend, 'lookUpIssue' | 'lookUpPullRequest'>
  cache: ReadCache
  store: CredentialScopedStore
  /** Called when an item has changed since its earlier copy. */
  onChanged: () => void
  onWarnings: (providerId: ProviderId, warnings: ProviderWarning[]) => void
}) {
  const items = createItemStore(store, cache.invalidate)
  const warned = new Set<ProviderId>()

  async function read<Value extends Item>(
    providerId: ProviderId,
    key: string,
    lookUp: () => Promise<LookupAnswer<Value>>,
    { cachedOnly, forceRefresh, requireAnswer }: PointReadOptions,
  ): Promise<Value | undefined> {
    const earlier = () => (items.get(key)?.value ?? undefined) as Value | undefined
    if (cachedOnly) return earlier()
    const { item, warnings, fetchFailed } = await cache.read(
      { key, operation: 'item read', lifetime, forceRefresh },
      lookUp,
      (answer) => {
        if (answer.fetchFailed ? warned.add(providerId) : warned.delete(providerId))
          onWarnings(providerId, answer.warnings)
        // Where nobody could be asked there is nothing to keep; a failure is kept, so that the host is not asked again at once.
        if (answer.item === undefined) return answer.fetchFailed ? undefined : cache.invalidate(key)
        const before = items.get(key)
        items.record(key, answer.item)
        if (before && contentOf(before.value) !== contentOf(answer.item)) onChanged()
      },
    )
    if (item !== undefined) return item ?? undefined
    if (!fetchFailed && requireAnswer) throw new IdentityUnavailableError(providerId)
    if (!fetchFailed) return undefined
    if (!requireAnswer && earlier()) return earlier()
    throw readFailure(providerId, warnings)
  }

  const getIssue = (lookup: IssueLookup, options: PointReadOptions = {}): Promise<ProviderIssue | undefined> =>
    read(lookup.providerId, issueLookupKey(lookup), () => backend.lookUpIssue(lookup), options)

  /** Reads a pull request. A host finds it in any state, so `state` and `visibility` are ignored. */
  function getPullRequest(
    lookup: PullRequestLookup,
    { identityOnly, ...options }: PointReadOptions & { identityOnly?: boolean } = {},
  ) {
    const key = `pr:${lookup.providerId}:${linkUrlKey(lookup.url, 'pr')}`
    return read(lookup.providerId, key, () => backend.lookUpPullRequest(lookup), {
      requireAnswer: identityOnly,
      ...options,
    })
  }

  return {
    items,
    reads: {
      getIssue,
      getPullRequest,
      async resolveProviderItem({
        providerId,
        ref,
      }: {
        providerId: ProviderId
        ref: string
      }): Promise<ProviderIssueRow | ProviderPullRequestRow | undefined> {
        const text = ref.trim()
        if (parseItemLink(text, providerId)?.kind === 'pr') return getPullRequest({ providerId, url: text })
        const lookup = issueLookupOf(providerId, text)
        const issue = lookup && (await getIssue(lookup))
        return issue && { providerId, issue }
      },
      /**
       * Reads the issue for which a task is started. Every read of a single issue is complete, and `forceRefresh`
       * ignores all caches. With `cachedOnly` any copy of the issue is accepted, however it was requested.
       */
      async readIssueForLaunch(
        providerId: ProviderId,
        url: string,
        options: PointReadOptions = {},
      ): Promise<ProviderIssue | undefined> {
        const lookup = issueLookupOf(providerId, url)
        if (!lookup && options.requireAnswer) throw new IdentityUnavailableError(providerId)
        if (!lookup || !options.cachedOnly) return lookup && getIssue(lookup, options)
        const [ownKey, urlKey] = [issueLookupKey(lookup), linkUrlKey(url, 'issue')]
        const copy = items.findNewest(
          ({ key, value }) =>
            key === ownKey ||
            (key.startsWith(`issue:${providerId}:`) &&
              !!value &&
              'url' in value &&
              linkUrlKey(value.url, 'issue') === urlKey),
        )
        return (copy?.value ?? undefined) as ProviderIssue | undefined
      },
    },
  }
}
