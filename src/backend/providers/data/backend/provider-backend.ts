/*
 * Builds the one object through which provider data is read, and keeps its parts consistent after
 * writes and account changes. All parts share a single core, so a write or a changed connection
 * noted there concerns the reads of each of them. Some parts also hold state between reads: the
 * item pages, the two repository lists and the cadence of the sweeps. The note and invalidate
 * methods therefore first tell the core and then drop the held state of the kind concerned.
 */
import type { RecentListOptions } from '#common/providers/recent-list-options.ts'
import { issueKind, pullRequestKind } from '../records/row-kinds.ts'
import { createPullRequestTexts } from '../search/pull-request-texts.ts'
import { repositoryIssues, repositoryPullRequests } from '../search/repository-kinds.ts'
import { createSearches } from '../search/searches.ts'
import { createAllVisibleIssues, type AllVisibleNeighbours } from './all-visible-issues.ts'
import { lookUpBranchPullRequests, type BranchLookupRequest } from './branch-lookups.ts'
import type { IssueCarryForward } from './carry-forward.ts'
import { createBackendCore, type CoreOptions } from './core.ts'
import { createItemLookups } from './item-lookups.ts'
import { createItemPages } from './item-pages.ts'
import { createListings } from './listings.ts'
import { createPullRequestSweeps, type SweepNeighbours } from './pull-request-sweeps.ts'
import { createRepositoryList } from './repository-lists.ts'
import { nameRows } from './row-pages.ts'

/** Reads through the integrations of every connected provider, and answers rows. The provider service caches these. */
export function createProviderBackend(
  options: CoreOptions &
    SweepNeighbours &
    AllVisibleNeighbours & {
      issueCarryForward: IssueCarryForward
      /** Called when a host has answered that was left out of a list of repositories. */
      onLateRepositories: (list: 'issues' | 'pullRequests') => void
    },
) {
  const core = createBackendCore(options)
  const pages = createItemPages(core, options.issueCarryForward)
  // `resetCadence` is taken out of the sweeps, so that the spread below doesn't offer it to
  // callers. It is run only as part of `forgetPullRequests`.
  const { resetCadence, ...sweeps } = createPullRequestSweeps(core, options)
  const repoIssues = createRepositoryList(
    core,
    { ...repositoryIssues, ...issueKind },
    options.listOrvaneRepoConnections,
    () => options.onLateRepositories('issues'),
  )
  const repoPullRequests = createRepositoryList(
    core,
    { ...repositoryPullRequests, ...pullRequestKind },
    options.listOrvaneRepoConnections,
    () => options.onLateRepositories('pullRequests'),
  )

  // Drops what is held about pull requests in all three places. If one were left out, it could
  // bring back rows from before the write.
  function forgetPullRequests(): void {
    resetCadence()
    repoPullRequests.reset()
    pages.resetPullRequestPages()
  }

  // The counterpart for issues. It has no cadence to reset, because the sweeps read pull requests
  // only.
  function forgetIssues(): void {
    repoIssues.reset()
    pages.resetIssuePages()
  }

  // The parts are spread into one flat object, so their method names must differ: a later entry
  // silently replaces an earlier one of the same name.
  return {
    ...sweeps,
    ...createListings(core),
    ...createSearches(core),
    ...createPullRequestTexts(core),
    ...createItemLookups(core),
    lookUpBranchPullRequests: (request: BranchLookupRequest) => lookUpBranchPullRequests(core, request),
    listIssuesPage: pages.listIssuesPage,
    listPullRequestsPage: pages.listPullRequestsPage,
    listAllVisibleIssues: createAllVisibleIssues(core, pages, options),
    // The list works with neutral rows for both kinds; `nameRows` gives the answer the field name
    // that belongs to the kind.
    listRepoIssues: async (force: boolean, params: RecentListOptions) =>
      nameRows('issues', await repoIssues.list(force, params)),
    listRepoPullRequests: async (force: boolean, params: RecentListOptions) =>
      nameRows('pullRequests', await repoPullRequests.list(force, params)),

    /** To be called after a write that may have changed a pull request. Running reads then answer their stale form. */
    notePullRequestWrite: (): void => {
      // The running reads are marked before the held state goes. There is no await between the two
      // steps, so no other code runs in the middle.
      core.noteWrite()
      forgetPullRequests()
    },
    // Keeps the held pull requests, since only issues are forgotten. The note to the core is the
    // same for both kinds.
    noteIssueWrite: (): void => {
      core.noteWrite()
      forgetIssues()
    },
    /** To be called when the account or a connection has changed. */
    invalidateReadConnection(): void {
      // A changed connection may see other repositories, so unlike after a write both kinds are
      // forgotten.
      core.invalidateReads()
      forgetPullRequests()
      forgetIssues()
    },
  }
}

export type ProviderBackend = ReturnType<typeof createProviderBackend>
