/*
 * Reads the closed pull requests of several hosts as one endless list. The first page asks what
 * each host can do and turns the scopes into reads; each page runs its reads side by side, merges
 * the rows, and writes what is left to read into its cursor as JSON, where the next page picks it
 * up. Reads that outlast a page are shared between pages through `patientReads`, so a slow host
 * doesn't hold up the others.
 */
import { useInfiniteQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { createPatientReads } from '#common/async/patient-reads.ts'
import { mergeReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import { isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { PullRequestCapabilities, PullRequestPage } from '#common/providers/read-answers.ts'
import type { PullRequestListRequest, PullRequestVisibility } from '#common/providers/read-requests.ts'
import { splitOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { firstPageRequest, nextPageRequest, type PageRequest } from '#ui/providers/data/lists/paged-list.ts'
import { readCurrent } from '#ui/providers/data/lists/read-current.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'
import { useVisibleResult } from '#ui/providers/data/visibility/hidden-scope.ts'
import { hiddenFilters } from '#ui/providers/data/visibility/list-filters.ts'
import {
  fitPullRequestCriteria,
  ownPullRequestRelationships,
  type PullRequestSearchRequest,
} from '../criteria/pull-request-criteria.ts'
import type { NamedRepository } from '../scope/repository-key.ts'
import { toExplorerRead, type ExplorerRead } from './explorer-read.ts'
import { pullRequestCapabilitiesQuery, searchPullRequestsCancellable } from './search-queries.ts'
import { closedStates } from './text-search.ts'

interface ProviderScope {
  providerId: ProviderId
  /** None for all of them. */
  repos: readonly NamedRepository[]
}

/** The next page of one host: of a search, or of a list where the host has no search. */
interface NextRead {
  providerId: ProviderId
  paging: PageRequest
  /**
   * Either this or `list` is set, never both; `readNext` looks at this one first.
   */
  search?: PullRequestSearchRequest
  list?: PullRequestListRequest
}

/**
 * Gives one search where the host can search the scope, and otherwise one list for each repository
 * and closed state: two repositories and two states make four reads. Without repositories, the
 * lists cover the whole provider.
 */
export function firstReads(
  { providerId, repos }: ProviderScope,
  visibility: PullRequestVisibility,
  capabilities: PullRequestCapabilities | null,
): NextRead[] {
  const first = { providerId, paging: firstPageRequest }
  // Chosen repositories rule out a search that can't be limited to them.
  if (capabilities && (repos.length === 0 || capabilities.repositoryScope)) {
    const relationships = visibility === 'mine' ? [...ownPullRequestRelationships] : []
    const criteria = fitPullRequestCriteria({ relationships, states: [...closedStates] }, capabilities)
    return [{ ...first, search: { providerId, ...(repos.length > 0 && { repos: [...repos] }), criteria } }]
  }
  // What remains in `place` is the installation, which has to travel along so that the right
  // server is asked.
  const filters = repos.map(({ owner, name: repo, ...place }) => {
    const within = isProjectScopedProvider(providerId) ? splitOwnerAndProject(owner) : { org: owner }
    return { providerId, ...within, repo, ...place }
  })
  return (filters.length > 0 ? filters : [{ providerId }]).flatMap((filter) =>
    closedStates.map((state) => ({ ...first, list: { filter, state, visibility } })),
  )
}

async function readNext(client: BackendClient, next: NextRead, signal: AbortSignal): Promise<PullRequestPage> {
  const { list, paging, providerId, search } = next
  try {
    if (search) return await searchPullRequestsCancellable(client, { request: search, ...paging }, signal)
    const provider = withAbortSignal(client.provider, { signal })
    return await readCurrent(() => provider.listAllPullRequests({ ...list, ...paging }))
  } catch (err) {
    // A cancelled read says nothing about the host, so it must not become a failed page.
    if (signal.aborted) throw err
    // The other hosts' rows are no worse for it.
    const page = { currentPage: paging.page, itemsPerPage: 0 }
    // With `hasMore` false the host drops out of the cursor, while the failure stays on record
    // under its id.
    return { pullRequests: [], warnings: [], page, hasMore: false, fetchFailed: true, failedProviderIds: [providerId] }
  }
}

/**
 * Serves twice: for the answers of several hosts within a page, and for all pages together.
 */
const mergeTrouble = (pages: readonly PullRequestPage[]) => ({
  warnings: pages.flatMap(({ warnings }) => warnings),
  ...mergeReadCoverage(
    pages,
    new Set(pages.flatMap(({ pullRequests }) => pullRequests.map(({ providerId }) => providerId))),
  ),
})

interface ClosedPullRequests {
  scopes: readonly ProviderScope[]
  visibility: PullRequestVisibility
  enabled: boolean
}

/** The closed pull requests of several hosts as one list. The lists that hosts keep ready are of open ones. */
export function useClosedPullRequests({ scopes, visibility, enabled }: ClosedPullRequests): ExplorerRead {
  const client = useBackendClient()
  const queryClient = useQueryClient()

  async function findFirstReads(): Promise<NextRead[]> {
    const reads = scopes.map(async (scope) => {
      // This runs outside the `catch` of `readNext`, so a rejection here fails the whole page and
      // not just one host.
      const capabilities = await queryClient.fetchQuery(pullRequestCapabilitiesQuery(client, scope.providerId))
      return firstReads(scope, visibility, capabilities)
    })
    return (await Promise.all(reads)).flat()
  }
  // Kept in state because pending reads must outlive the render and the page that began them.
  const [patientReads] = useState(() => createPatientReads<PullRequestPage>())
  const result = useInfiniteQuery({
    queryKey: [...queryKeys.pullRequestsRoot(), 'closed', visibility, scopes],
    async queryFn({ pageParam: { page, cursor }, signal }): Promise<PullRequestPage> {
      // No cursor means the first page, also when the list is read again, so nothing pending from
      // an earlier round is carried over.
      if (cursor === undefined) patientReads.reset()
      const reads = cursor === undefined ? await findFirstReads() : (JSON.parse(cursor) as NextRead[])
      const patiently = patientReads.forPage(() => !signal.aborted)
      // The text of a read is its key. A read left unanswered goes through the cursor unchanged,
      // so the next page finds the same pending request.
      const given = await Promise.all(
        reads.map((read) => patiently(JSON.stringify(read), () => readNext(client, read, signal))),
      )
      // An answered read moves on to its next page or drops out; an unanswered one keeps its
      // paging and is awaited again.
      const further = given.flatMap((answer, index) => {
        const paging = answer ? nextPageRequest(answer) : reads[index]!.paging
        return paging ? { ...reads[index]!, paging } : []
      })
      const answers = given.filter((answer) => answer !== undefined)
      // Sorted within this page only: a late host's rows follow the earlier pages even if they are
      // newer, so rows already shown don't move.
      const pullRequests = answers
        .flatMap((answer) => answer.pullRequests)
        .toSorted((one, other) => timeOf(other.pullRequest) - timeOf(one.pullRequest))
      return {
        pullRequests,
        page: { currentPage: page, itemsPerPage: pullRequests.length },
        hasMore: further.length > 0,
        cursor: JSON.stringify(further),
        ...mergeTrouble(answers),
      }
    },
    initialPageParam: firstPageRequest,
    getNextPageParam: (page) => nextPageRequest(page),
    enabled: useEnabledWithAccess(enabled),
    staleTime: staleTimes.pullRequests,
  })
  const read = toExplorerRead(useVisibleResult(result, hiddenFilters.allPullRequests))
  // Folded into one page because `explorerHealth` takes failures from the last page alone.
  const pages = result.data?.pages ?? []
  // A host that failed on the first page is not asked for the second one, and has failed all the same.
  return { ...read, pages: pages.length > 0 ? [{ ...mergeTrouble(pages), hasMore: read.hasMore }] : [] }
}

/**
 * A missing or unreadable date counts as 0 and sorts last; NaN would make the comparison
 * meaningless.
 */
const timeOf = ({ updatedAt = '' }: { updatedAt?: string }) => Date.parse(updatedAt) || 0
