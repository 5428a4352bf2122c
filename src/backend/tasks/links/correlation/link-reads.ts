/** Reads the pull request or issue of a link from its host again. */
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import { issueIdentity, linkUrlKey, parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { isTrackerProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueLookup } from '#common/providers/read-requests.ts'
import { remoteHostMatchesUrl } from '#common/providers/remotes/link-hosts.ts'
import type { ProviderIssue, ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { TaskIssueLink, TaskPrLink } from '#common/tasks/task-summary.ts'
import { rowsOf, type PullRequestSnapshot } from '#backend/providers/data/backend/pull-request-snapshot.ts'
import { IdentityUnavailableError } from '#backend/providers/data/reads/point-reads.ts'
import { rateLimitWaitOf } from '#backend/providers/data/records/read-failures.ts'
import { matchRemotesToIntegrations } from '#backend/providers/integrations/remote-scopes/issue-scopes.ts'
import type { CorrelationCache, CorrelationParts } from './correlation-cache.ts'

/**
 * A null answer with no failures means that nothing was found or the read was skipped; with
 * failures, the item may still exist. A provider in `rateLimited` is in `failures` as well.
 */
export interface LinkReadResult<Row> {
  answer: Row | null
  failures: ProviderId[]
  rateLimited: ProviderId[]
  /** Set when the link could only be looked for in the person's list, and wasn't found there. */
  snapshotScopedProvider?: ProviderId
}

const resultOf = <Row>(answer: Row | null = null): LinkReadResult<Row> => ({ answer, failures: [], rateLimited: [] })

/**
 * Each list is indexed once, and the index can be collected together with its list. Changing a
 * list in place after the first search would leave its index outdated.
 */
const indexes = new WeakMap<PullRequestSnapshot, Map<string, ProviderPullRequestRow>>()

function findListed(list: PullRequestSnapshot | undefined, providerId: ProviderId, url: string) {
  if (!list) return undefined
  // Lower case on both sides lets a link match a row whose address differs only in case. The
  // provider is part of the key, so rows of two providers stay apart.
  const keyOf = (id: string, address: string) => `${id} ${linkUrlKey(address, 'pr').toLowerCase()}`
  if (!indexes.has(list)) {
    indexes.set(list, new Map(rowsOf(list).map((row) => [keyOf(row.providerId, row.pullRequest.url), row])))
  }
  return indexes.get(list)!.get(keyOf(providerId, url))
}

export function createLinkReads({ provider, logger }: CorrelationParts, cache: CorrelationCache) {
  const log = logger.child('correlate')

  // An unavailable identity leaves the result untouched: the link ends up unresolved, but its
  // provider is not reported as incomplete. Other errors are logged and counted, and any defined
  // wait, even 0, marks a rate limit.
  function recordFailure(result: LinkReadResult<unknown>, providerId: ProviderId, err: unknown, message: string): void {
    if (err instanceof IdentityUnavailableError) return
    log.warn(message, { providerId, err })
    result.failures.push(providerId)
    if (rateLimitWaitOf(err) !== undefined) result.rateLimited.push(providerId)
  }

  /** Reads a merged pull request. A merge is final, so any copy that has it is good, and one without it is outdated. */
  async function readMerged(providerId: ProviderId, url: string) {
    // A copy that doesn't show the merge is passed over for the next source: the closed list, then
    // a cached copy, then a read by identity. If none of them shows it, the answer is null.
    const ifMerged = (row: ProviderPullRequestRow | undefined) => (row?.pullRequest.merged ? row : undefined)
    const lookup = { providerId, url, state: 'closed', visibility: 'repository' } as const
    return (
      ifMerged(findListed(provider.peekClosedPullRequestsComplete(), providerId, url)) ??
      ifMerged(await provider.getPullRequest(lookup, { cachedOnly: true })) ??
      ifMerged(await provider.getPullRequest(lookup, { identityOnly: true }))
    )
  }

  async function readPrLink(link: TaskPrLink): Promise<LinkReadResult<ProviderPullRequestRow>> {
    const { url } = link
    const providerId = resolveLinkProvider({ url, provider: link.providerId }, await cache.providers())
    const result = resultOf<ProviderPullRequestRow>()
    if (!providerId) return result
    try {
      // The `await` keeps a rejection inside this `try`, where it becomes a recorded failure
      // instead of ending the caller's work.
      if (pullRequestStatus(link) === 'merged') return resultOf(await readMerged(providerId, url))
      const peeked = provider.peekCompletePullRequests()
      // A list that isn't fresh is ignored here, and the link is read by itself further down.
      const listed = peeked?.fresh && findListed(peeked.result, providerId, url)
      if (listed) {
        // It may have been read by itself since, as by whoever refreshes it.
        const own = await provider.getPullRequest({ providerId, url }, { cachedOnly: true })
        // On equal capture times the listed row wins; the single copy must be strictly newer.
        const newest = own && own.pullRequest.capturedAt > listed.pullRequest.capturedAt ? own : listed
        const { mergeQueue } = link
        // Lists leave out the merge queue, and the link has it from the last time that the pull request was read by itself.
        return newest.pullRequest.mergeQueue || mergeQueue?.status !== 'queued'
          ? resultOf(newest)
          : resultOf({ ...newest, pullRequest: { ...newest.pullRequest, mergeQueue } })
      }
      // An address that names a pull request can be read directly. Any other can only be found in
      // the complete list, and a miss there is marked so that the gaps of the list count for this
      // link.
      if (parseItemLink(url, providerId)?.kind === 'pr') {
        return resultOf(await provider.getPullRequest({ providerId, url, visibility: 'repository' }))
      }
      const found = findListed(await cache.completePullRequests(), providerId, url)
      return found ? resultOf(found) : { ...result, snapshotScopedProvider: providerId }
    } catch (err) {
      recordFailure(result, providerId, err, 'getPullRequest failed; skipping a linked pull request')
      return result
    }
  }

  /** The repositories and projects in which the remotes' host may have an issue with that number. */
  async function listIssueScopes(repoPath: string, providerIds: ProviderId[], itemUrl?: string) {
    // With an address, only remotes on its host remain, so the number isn't looked for on
    // unrelated hosts. Without one, all remotes are used.
    const remotes = (await cache.remotes(repoPath)).filter(
      (remote) => !itemUrl || providerIds.some((id) => remoteHostMatchesUrl(remote, itemUrl, id)),
    )
    if (remotes.length === 0) return []
    // This takes the list only if it is already there, fresh or not, and starts no read for it.
    const list = provider.peekCompletePullRequests()?.result
    const { canonical } = await cache.identities(repoPath)
    return matchRemotesToIntegrations(
      remotes,
      list ? rowsOf(list) : [],
      canonical,
      await cache.providers(),
      providerIds,
    )
  }

  async function readIssueByLookups(
    lookups: readonly IssueLookup[],
    what: string,
    matches: (issue: ProviderIssue) => boolean,
  ): Promise<LinkReadResult<ProviderIssueRow>> {
    const result = resultOf<ProviderIssueRow>()
    // The lookups run one after another and stop at the first match. That match returns a new
    // result, so failures of earlier lookups are dropped once a later one answers.
    for (const lookup of lookups) {
      const { providerId } = lookup
      try {
        const issue = await provider.getIssue(lookup)
        if (issue && matches(issue)) return resultOf({ providerId, issue })
        // An issue that came back but isn't the wanted one counts as a failure, whereas an empty
        // answer doesn't.
        if (issue) result.failures.push(providerId)
      } catch (err) {
        recordFailure(result, providerId, err, `getIssue failed; skipping ${what}`)
      }
    }
    return result
  }

  async function planIssueLookups(link: TaskIssueLink, providerId: ProviderId, repoPaths: readonly string[]) {
    // A moved issue is looked for at its new address, and the identifier is taken from there too
    // if it can be parsed.
    const url = link.movedTo?.url ?? link.url
    const identifier = issueIdentity(url, providerId)?.split('/').at(-1) ?? link.identifier
    const lookup: IssueLookup = { providerId, identifier, host: url, state: 'all' }
    const item = parseItemLink(url, providerId)
    if (!identifier) return []
    if (isTrackerProvider(providerId)) return [lookup]
    const own = item?.kind === 'issue' && { org: item.owner, repo: item.repo, project: item.project }
    // An address that names the repository or project settles the place, so the remotes are not
    // consulted.
    if (own && (own.repo ?? own.project)) return [{ ...lookup, ...own }]
    const scopes = await Promise.all(repoPaths.map((path) => listIssueScopes(path, [providerId], url)))
    // Scopes of another organization are dropped, ignoring case; if the address isn't that of an
    // issue, all scopes stay.
    const fitting = scopes.flat().filter(({ org }) => !own || org.toLowerCase() === own.org?.toLowerCase())
    const project = link.projectName ?? undefined
    // When no scope fits, one lookup remains, narrowed by what the address and the link's project
    // name tell.
    return fitting.length > 0 ? fitting.map((scope) => ({ ...lookup, ...scope })) : [{ ...lookup, ...own, project }]
  }

  /**
   * Reads the issue of a link. `repoPaths` tell where to look when the address does not name the issue's repository or
   * project.
   */
  async function readIssueLink(link: TaskIssueLink, repoPaths: readonly string[]) {
    const providerId = resolveLinkProvider({ url: link.url, provider: link.providerId }, await cache.providers())
    // A deleted issue is not asked for again; it comes back without an answer and without a
    // failure.
    if (!providerId || link.state === 'deleted') return resultOf<ProviderIssueRow>()
    const wanted = issueIdentity(link.movedTo?.url ?? link.url, providerId)
    const lookups = await planIssueLookups(link, providerId, repoPaths)
    // With several lookups the same number may exist in more than one repository, so an answer
    // must have the wanted identity. A single lookup leaves no such doubt.
    const addressesIssue = lookups.length === 1 && wanted !== null
    // An issue that was asked for by its own address may answer from another: it or its repository has moved.
    return readIssueByLookups(
      lookups,
      'a linked issue',
      ({ url }) => addressesIssue || wanted === null || issueIdentity(url, providerId) === wanted,
    )
  }

  return { readPrLink, readIssueLink, readIssueByLookups, listIssueScopes }
}

export type LinkReads = ReturnType<typeof createLinkReads>
