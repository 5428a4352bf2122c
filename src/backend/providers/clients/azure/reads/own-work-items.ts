/*
 * Reads the user's own work items across an organization, one page at a time. Unless all states
 * are asked for, it first learns the types that the user has work items of and reads their states,
 * since the queries are built from these. Then it searches the ids, reads the work items of one
 * page, classifies their states by project and merges all gaps into the page's metadata. The
 * caller's `known` map is changed in place, so a later call with the same map starts from what
 * this one learnt.
 */
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { CollectionScope, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { IssueRelationship, IssueSort, IssueStateFilter } from '#common/providers/search-criteria.ts'
import { textOf } from '#common/json/read.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { failedReadMetadata } from '#backend/providers/clients/core/read-failure.ts'
import type { CallOptions, TokenRecord } from '#backend/providers/clients/facade/operation-runner.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import { readPagedResult } from '#backend/providers/clients/facade/paged-result.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { classifyAzureIssueStates, readStatesOfTypes, type StatesByType } from '../metadata/classification.ts'
import { projectOfWorkItem, toAzureWorkItemRecord } from '../model/work-items.ts'
import { queryWorkItemIds, readWorkItems, workItemsPerRequest } from '../rest/work-item-requests.ts'
import { workItemSearchLimit } from '../wiql/partitions.ts'
import { buildQueryBeyondTypes, buildWorkItemQueries, type ProjectWorkflow } from '../wiql/work-item-query.ts'
import { type AzureFacadeCall, withAzureCall } from './facade-call.ts'
import { findWorkItemIds } from './work-item-ids.ts'

/** Names of work item types, by project. */
export type WorkItemTypesByProject = Map<string, Set<string>>

export interface OwnWorkItemsQuery extends CallOptions {
  state: IssueStateFilter
  /** How the work items concern the token's user; each has at least one of these relationships. */
  relationships: readonly IssueRelationship[]
  sort?: IssueSort
  pageSize?: number
  cursor?: string
}

const defaultPageSize = 100

/**
 * The user's work items of a whole organization in one query. The words for an open state differ by project and type, so the
 * query needs those of each type that the user has work items of, and of no others: an organization can have thousands.
 */
export function getOwnAzureWorkItems(
  api: ProvidersApi,
  token: TokenRecord,
  namespace: string,
  known: WorkItemTypesByProject,
  { state, relationships, sort, pageSize, cursor, ...options }: OwnWorkItemsQuery,
): Promise<PagedResult<ProviderIssueRecord>> {
  return withAzureCall(api, token, options, async (call) => {
    const { rest, metadata } = call
    // For 'all' the queries need no words for states, so no types are learnt and `known` stays as
    // it is.
    const workflows = state === 'all' ? undefined : await readOwnWorkflows(call, namespace, known, relationships)
    const queries = buildWorkItemQueries({ state, relationships, sort }, workflows?.projects)
    const found = await findWorkItemIds(rest, namespace, queries, sort)
    // The search can give one id beyond the limit. It is dropped here, and the difference in
    // length later marks the page as partial.
    const ids = found.slice(0, workItemSearchLimit)
    const size = clampPageSize(pageSize, defaultPageSize, workItemsPerRequest)

    return readPagedResult({}, cursor, async ({ page = 1 }: { page?: number }) => {
      // Pages count from 1. With a size of 100 and 250 ids, page 3 takes the indexes 200 to 249
      // and is the last, as 300 is not below 250. A page beyond the end has no ids and skips the
      // read of the HTML fields.
      const pageIds = ids.slice((page - 1) * size, page * size)
      const [workItems, htmlFields] = await Promise.all([
        readWorkItems(rest, { namespace }, pageIds),
        pageIds.length > 0 ? metadata.getHtmlFields(rest, namespace) : undefined,
      ])
      const byProject = Map.groupBy(workItems, projectOfWorkItem)
      // States are classified per project because their words differ between projects. The
      // classification writes into the records, so its result is dropped. Its failure becomes a
      // gap of that project alone, and the records are still returned.
      const gaps = await mapWithConcurrency([...byProject], providerConcurrency, async ([project, own]) => {
        const records = own.flatMap((each) => toAzureWorkItemRecord(each, namespace, project, htmlFields) ?? [])
        const gap = await classifyAzureIssueStates(
          call,
          { namespace, project },
          records,
          workflows?.states.get(project),
        )
          .then(() => undefined)
          .catch((err: unknown) => failedReadMetadata(scopeOf(call, namespace, project), err))
        return { records, gap }
      })
      // Grouping by project lost the order of the search, so the records are looked up again in
      // the order of `pageIds`. The keys are the records' text ids, hence `String(id)` below. An
      // id without a readable record is left out of the page.
      const recordsById = new Map(gaps.flatMap(({ records }) => records.map((record) => [record.id, record])))
      const cut: ProviderReadMetadata | undefined =
        found.length > ids.length
          ? {
              completeness: 'partial',
              omissions: [{ kind: 'provider-limit', scope: scopeOf(call, namespace), limit: workItemSearchLimit }],
            }
          : undefined
      const hasNextPage = page * size < ids.length
      return {
        data: pageIds.flatMap((id) => recordsById.get(String(id)) ?? []),
        pageInfo: { hasNextPage, nextPage: hasNextPage ? page + 1 : null, currentPage: page, totalCount: ids.length },
        metadata: [workflows?.gap, cut, ...gaps.map(({ gap }) => gap)].reduce(
          (merged, gap) => mergeCompleteness(merged, gap),
          undefined,
        ),
      }
    })
  })
}

const scopeOf = ({ token }: AzureFacadeCall, resourceId: string, projectId?: string): CollectionScope => ({
  providerId: token.providerId,
  resourceId,
  projectId,
})

/**
 * Gathers what the queries must know about states. `learnOwnTypes` has to finish first, as it
 * fills the map that is read here. A project with failures still takes part in this call's
 * queries, with `states` undefined for types whose states are not in the answer.
 */
async function readOwnWorkflows(
  call: AzureFacadeCall,
  namespace: string,
  known: WorkItemTypesByProject,
  relationships: readonly IssueRelationship[],
) {
  await learnOwnTypes(call, namespace, known, relationships)
  const projects: ProjectWorkflow[] = []
  const states = new Map<string, StatesByType>()
  let gap: ProviderReadMetadata | undefined
  // The spread copies the entries first, so deleting a project from `known` below doesn't disturb
  // the iteration.
  await mapWithConcurrency([...known], providerConcurrency, async ([project, names]) => {
    const { statesByType, failures } = await readStatesOfTypes(call, { namespace, project }, [...names])
    states.set(project, statesByType)
    projects.push({ project, types: [...names].map((name) => ({ name, states: statesByType.get(name) })) })
    if (failures.length === 0) return
    // Several projects share `gap`, but no await lies between reading and writing it, so no
    // project's gap is lost. A project reports its first failure only.
    gap = mergeCompleteness(gap, failedReadMetadata(scopeOf(call, namespace, project), failures[0]))
    // A type or a project that is gone is not found again.
    known.delete(project)
  })
  return { projects, states, gap }
}

/**
 * Finds the types of which the user has work items, by asking for work items of unknown types until there are none.
 * Mostly that is one request.
 */
async function learnOwnTypes(
  { rest }: AzureFacadeCall,
  namespace: string,
  known: WorkItemTypesByProject,
  relationships: readonly IssueRelationship[],
): Promise<void> {
  // Each round asks for work items beyond the types known so far, and reads a limited number of
  // them. If the first round finds Bug and Task, the second leaves both out, and the loop ends
  // once a round adds nothing.
  for (let hasLearnt = true; hasLearnt;) {
    hasLearnt = false
    const query = buildQueryBeyondTypes(relationships, known)
    const { ids } = await queryWorkItemIds(rest, namespace, query, workItemsPerRequest)
    const fields = ['System.TeamProject', 'System.WorkItemType']
    for (const workItem of await readWorkItems(rest, { namespace }, ids, fields)) {
      const type = textOf(workItem.fields['System.WorkItemType'])
      const types = known.getOrInsertComputed(projectOfWorkItem(workItem), () => new Set())
      // A work item without a type must not count as learnt: the next query could return it again,
      // and the loop would not end.
      if (type === undefined || types.has(type)) continue
      types.add(type)
      hasLearnt = true
    }
  }
}
