/*
 * Searches work items page by page and counts them. Criteria become one or more queries that fetch
 * only ids; a page then reads the details of its own slice. The ranked ids are kept as a snapshot,
 * which the cursor names together with a digest of the search and an offset. If a snapshot is no
 * longer kept, the search runs again, as of the same moment where the snapshot is a date. Counting
 * finds its ids by the same route, but unranked and without keeping them.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import type { ItemProject } from '#common/providers/models/item-parts.ts'
import type { IssueSearchCriteria } from '#common/providers/search-criteria.ts'
import type { IssueSearchPage, SearchCount } from '#backend/providers/integrations/git-host/hook-types.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { digestOf } from '#backend/providers/clients/core/digest.ts'
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { readCriteriaDate } from '#backend/providers/clients/facade/local-filter.ts'
import { parseWorkItemCursor, type WorkItemCursor } from '#backend/providers/clients/facade/search-cursors.ts'
import type { AzureMetadataReader } from '../metadata/metadata-reader.ts'
import { projectOfWorkItem, toAzureWorkItemIssue } from '../model/work-items.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import { queryWorkItemIds, readWorkItems, workItemsPerRequest } from '../rest/work-item-requests.ts'
import { isSnapshotDate, searchPartitionedWorkItemIds, workItemSearchLimit } from '../wiql/partitions.ts'
import { buildWorkItemQueries, type ProjectWorkflow, type WorkItemFilter } from '../wiql/work-item-query.ts'
import type { AzureCall, RestOfCall } from './call.ts'
import { getWorkItemStateCategory, type ViewerLookup } from './work-items.ts'

const defaultPageSize = 50

export interface WorkItemSearch {
  criteria?: IssueSearchCriteria
  /** The projects to search. */
  projectNames?: readonly string[]
  /** Every project of the collection, searched when no others are named. */
  workflowProjectNames?: readonly string[]
}

export interface WorkItemPageSearch extends WorkItemSearch {
  /**
   * May answer undefined for a project it doesn't know. The page then builds one from the name
   * alone.
   */
  resolveProject(name: string): ItemProject | undefined
  viewer?: ViewerLookup
  cursor?: string
  pageSize?: number
}

/**
 * Without criteria the search is for open work items. The result also goes into the cursor's key,
 * so leaving out the state and asking for `open` amount to the same search.
 */
function toFilter({
  state = 'open',
  relationships,
  text,
  labels,
  sort,
  ...dates
}: IssueSearchCriteria = {}): WorkItemFilter {
  const updatedAfter = readCriteriaDate('updatedAfter', dates.updatedAfter)
  const createdAfter = readCriteriaDate('createdAfter', dates.createdAfter)
  return { state, relationships, text, labels, sort, updatedAfter, createdAfter }
}

/**
 * The snapshots live in this closure and are shared by all calls through the returned object. The
 * key built in `readPage` has to keep different contexts and searches apart.
 */
export function azureWorkItemSearch(restOf: RestOfCall, metadata: AzureMetadataReader) {
  /** The ids that recent searches have found, so that a later page needn't rank them all again. */
  const snapshots = new PromiseCache<string, number[]>({ accessTTL: 300_000, capacity: 20 })

  // Works in two rounds: first the type names of each project, then the states of each type. The
  // pairs are flattened in between, so that one concurrency limit covers the types of all projects
  // together.
  async function readWorkflows(rest: AzureRestContext, namespace: string, projects: readonly string[]) {
    const typesOfProjects = await mapWithConcurrency(projects, providerConcurrency, async (project) =>
      (await metadata.getTypes(rest, { namespace, project })).map((name) => ({ project, name })),
    )
    const types = await mapWithConcurrency(typesOfProjects.flat(), providerConcurrency, async ({ project, name }) => {
      const { states } = await metadata.getTypeStates(rest, { namespace, project }, name)
      return { project, name, states }
    })
    // Groups the types by project again. A project without types keeps its entry, with an empty
    // list.
    return projects.map((project): ProjectWorkflow => ({
      project,
      types: types.filter((type) => type.project === project),
    }))
  }

  async function getWorkItemSearchQueries(rest: AzureRestContext, namespace: string, search: WorkItemSearch) {
    // Stops a cancelled search before it spends requests on types and states.
    throwIfCancelled(rest.signal)
    const filter = toFilter(search.criteria)
    // Only an absent `projectNames` falls back to the whole collection's projects. An empty list
    // is kept as it is.
    const projects = search.projectNames ?? search.workflowProjectNames
    // The workflows serve to filter by state, so they aren't read when every state is wanted.
    // Without any project names there is nothing to read them for.
    if (!projects || filter.state === 'all')
      return buildWorkItemQueries(
        filter,
        projects?.map((project) => ({ project })),
      )
    return buildWorkItemQueries(filter, await readWorkflows(rest, namespace, projects))
  }

  /** Searches the collection, as it was at `snapshot` when that is given. Answers also the moment of the search. */
  async function findIds(
    rest: AzureRestContext,
    namespace: string,
    search: WorkItemSearch,
    ranked: boolean,
    snapshot?: string,
  ) {
    const partitions = await getWorkItemSearchQueries(rest, namespace, search)
    // A snapshot that isn't a date, such as the random one made below, can't be used as a moment
    // in a query.
    let moment = isSnapshotDate(snapshot) ? snapshot : undefined
    const run = async (query: string, top: number, asOf?: string) => {
      const result = await queryWorkItemIds(rest, namespace, query, top, asOf ?? moment)
      // The first moment the server reports is kept by `??=` and used for the queries that start
      // after it. Otherwise an item changed during the search could be seen in two states by two
      // partitions.
      if (isSnapshotDate(result.asOf)) moment ??= result.asOf
      return result
    }
    const ids = await searchPartitionedWorkItemIds(partitions, search.criteria?.sort, ranked, run, rest.signal)
    // Without a moment the given snapshot is kept, or a random one is made, so that the ids still
    // have a name to be stored under.
    return { ids, snapshot: moment ?? snapshot ?? crypto.randomUUID() }
  }

  async function readPage(call: AzureCall, namespace: string, search: WorkItemPageSearch): Promise<IssueSearchPage> {
    const rest = restOf(call)
    const pageSize = clampPageSize(search.pageSize, defaultPageSize, workItemsPerRequest)
    // Ties a cursor to its collection, filter and projects. The collection URL is lower-cased so
    // that its spelling doesn't change the key.
    const key = digestOf([rest.collectionUrl(namespace).toLowerCase(), toFilter(search.criteria), search.projectNames])
    // When no cursor is read, the search starts at offset 0 on page 1 and has no snapshot.
    const { offset = 0, page = 1, snapshot: given } = parseWorkItemCursor(search.cursor, key, pageSize) ?? {}

    // Includes the context's `cacheKey`, so contexts with different keys don't read each other's
    // ids.
    const snapshotKey = (snapshot: string) => JSON.stringify([rest.cacheKey, key, snapshot])
    const kept = given === undefined ? undefined : await snapshots.get(snapshotKey(given))
    const { ids: found, snapshot } =
      kept && given ? { ids: kept, snapshot: given } : await findIds(rest, namespace, search, true, given)
    // Stored under the snapshot that the next cursor will name, which may differ from the given
    // one after a new search.
    snapshots.set(snapshotKey(snapshot), found)

    // `found` keeps its full length, because the result below compares the two to tell whether the
    // list was cut.
    const ids = found.slice(0, workItemSearchLimit)
    // With an offset of 50 and a page size of 50, this reads the 51st to the 100th id.
    const [workItems, htmlFields, viewer] = await Promise.all([
      readWorkItems(rest, { namespace }, ids.slice(offset, offset + pageSize)),
      metadata.getHtmlFields(rest, namespace),
      search.viewer?.(),
    ])
    const issues = await mapWithConcurrency(workItems, providerConcurrency, async (workItem) => {
      const name = projectOfWorkItem(workItem)
      const project = search.resolveProject(name) ?? { id: name, name, resourceId: namespace, resourceName: namespace }
      const category = await getWorkItemStateCategory(metadata, rest, { namespace, project: name }, workItem)
      return toAzureWorkItemIssue(workItem, call.integration, {
        project,
        category,
        htmlFields,
        viewer,
        projection: 'search',
      })
    })

    // Counts ids, not converted issues. With 120 ids and pages of 50, offset 50 gives 100 < 120
    // and there is more; offset 100 gives 150 and this is the last page.
    const hasMore = offset + pageSize < ids.length
    const next: WorkItemCursor = { key, snapshot, offset: offset + pageSize, page: page + 1 }
    // Work items that can't be converted are dropped, so a page can hold fewer values than its
    // size while `totalCount` still includes them. A cut list reports the limit instead of a
    // total.
    return {
      values: issues.filter((issue) => issue !== undefined),
      hasMore,
      cursor: hasMore ? JSON.stringify(next) : undefined,
      page,
      ...(found.length > ids.length
        ? { truncated: true, providerLimit: workItemSearchLimit }
        : { totalCount: ids.length }),
    }
  }

  return {
    // `readPage` is async, so an error thrown while the cursor is parsed also arrives at this
    // `catch`.
    searchWorkItemsPage: (call: AzureCall, namespace: string, search: WorkItemPageSearch) =>
      readPage(call, namespace, search).catch((err: unknown) => mapProviderError(call.session, err)),

    async countWorkItems(call: AzureCall, namespace: string, search: WorkItemSearch): Promise<SearchCount> {
      const { ids } = await findIds(restOf(call), namespace, search, false).catch((err: unknown) =>
        mapProviderError(call.session, err),
      )
      // Exactly as many ids as the limit is still an exact count. With more, the count is left
      // undefined.
      const exceedsProviderLimit = ids.length > workItemSearchLimit
      return {
        count: exceedsProviderLimit ? undefined : ids.length,
        providerLimit: workItemSearchLimit,
        exceedsProviderLimit,
      }
    },
  }
}
