/*
 * Caches the lists of organizations, projects and repositories under keys that start with the kind
 * of list and the provider. Reads go through one helper, which loads from the backend when the
 * cache asks for it. A refresh drops a provider's keys by prefix and then loads the provider's
 * unscoped list again; lists for a single organization or project wait until they are next asked
 * for.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { providerIds, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ListAnswer, OrgList } from '#common/providers/read-answers.ts'
import type { Listings } from '../backend/listings.ts'
import type { ConnectionTarget } from '../backend/read-targets.ts'
import type { TrackedRepository } from '../backend/repo-connections.ts'
import { joinAnswers } from '../backend/row-pages.ts'
import { lifetimes, type ReadCache } from './read-cache.ts'

/** Reads organizations, projects and repositories. They change rarely, so they are cached for long. */
export function createListingReads({
  backend,
  cache,
  events,
  listTargets,
}: {
  backend: Listings
  cache: ReadCache
  events: BackendEventEmitter
  listTargets: () => Promise<ConnectionTarget[]>
}) {
  const cached = <Answer extends ListAnswer>(key: string, load: () => Promise<Answer>, forceRefresh?: boolean) =>
    cache.read({ key, operation: 'listing', lifetime: lifetimes.listings, forceRefresh }, load)

  const listOrgsOf = (providerId: ProviderId, forceRefresh?: boolean) =>
    cached(`orgs:${providerId}`, () => backend.listOrgs({ providerId }), forceRefresh)

  const listProviderProjects = ({ providerId, org }: { providerId: ProviderId; org?: string }) =>
    cached(`projects:${providerId}:${org ?? ''}`, () => backend.listProjects({ providerId, org }))

  // The key holds organization and project as JSON, so that names with a colon can't run together.
  // Without either, it ends in `[null,null]`, which is the list that a refresh reads.
  const listProviderRepos = ({
    providerId,
    org,
    project,
  }: {
    providerId: ProviderId
    org?: string
    project?: string
  }) =>
    cached(`repos:${providerId}:${JSON.stringify([org, project])}`, () =>
      backend.listRepos({ providerId, org, project }),
    )

  return {
    listProviderProjects,
    listProviderRepos,
    /**
     * Lists organizations. Each provider's are cached separately, so that one that failed is asked again without the
     * others.
     */
    listOrgs: async ({
      providerId,
      forceRefresh,
    }: { providerId?: ProviderId; forceRefresh?: boolean } = {}): Promise<OrgList> => {
      if (providerId) return listOrgsOf(providerId, forceRefresh)
      const targets = await listTargets()
      // Several connections may belong to one provider, which is still asked once. The result
      // follows the order of `providerIds`, not that of the connections.
      const connected = providerIds.filter((id) => targets.some((target) => target.providerId === id))
      const lists = await Promise.all(connected.map((id) => listOrgsOf(id, forceRefresh)))
      return { orgs: lists.flatMap(({ orgs }) => orgs), ...joinAnswers(lists) }
    },
    listLinearProjects: (connectionId?: string) =>
      cached(`projects:linear#${connectionId ?? ''}`, () => backend.listLinearProjects(connectionId)),
    refreshProviderProjects: async (providerId: ProviderId): Promise<void> => {
      // Linear's projects are kept under `#` and the others under `:`. The separator must be part
      // of the prefix: `projects:jira` alone would also match the keys of `jiraServer`.
      for (const separator of [':', '#']) cache.invalidatePrefix(`projects:${providerId}${separator}`)
      await listProviderProjects({ providerId })
      // Comes after the read, so that listeners are told once the new list is there. When the read
      // throws, no event is sent.
      events.emit('provider-projects-changed', { providerId })
    },
    refreshProviderRepos: async (providerId: ProviderId): Promise<void> => {
      cache.invalidatePrefix(`repos:${providerId}:`)
      await listProviderRepos({ providerId })
    },
    /**
     * Lists the Bitbucket repositories in which reviews are looked for. Fails when none could be listed, because an
     * empty list would mean that nobody waits for a review.
     */
    async listBitbucketWorkspaceReviewRepos(): Promise<TrackedRepository[]> {
      const { repos, fetchFailed, warnings } = await listProviderRepos({ providerId: 'bitbucket' })
      // A partly failed read that found 3 repositories answers those 3. A read that went well and
      // found none answers an empty list.
      if (fetchFailed && repos.length === 0)
        throw new Error(warnings[0]?.message ?? 'The repositories of Bitbucket could not be listed.')
      return repos.map(({ owner, repo }) => ({ owner, name: repo }))
    },
  }
}
