/*
 * Reads Azure DevOps projects and work items over REST, and runs WIQL queries for ids. Requests
 * for work items and queries first ask `requireResource` for the API version, and the work item
 * route also depends on whether the server puts the project in it. The ids from `queryWorkItemIds`
 * can go to `readWorkItems`, which keeps their order. Both throw when the expected array is
 * absent, so that a malformed answer isn't taken for an empty result.
 */
import { ChunkIterator } from '#common/collections/iterators.ts'
import { encodePathSegment, path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import type { AzureList, AzureProjectRef, AzureWiqlAnswer, AzureWorkItem } from '../model/wire.ts'
import type { WorkItemIdsResult } from '../wiql/partitions.ts'
import { maxQueryLength, queryTooLongText } from '../wiql/work-item-query.ts'
import type { AzureRestContext } from './rest-context.ts'

/** The most work items that one request may name. */
export const workItemsPerRequest = 200

export interface AzureProjectScope {
  namespace: string
  project: string
}

/** The name of a project that may be given by its id; undefined when there is no such project. */
export async function readProjectName(
  rest: AzureRestContext,
  { namespace, project }: AzureProjectScope,
): Promise<string | undefined> {
  const url = rest.collectionUrl(namespace) + path`/_apis/projects/${project}`
  // On a 404 the handler ends without a value, which makes `found` undefined. Other failures are
  // thrown on, so that an outage isn't mistaken for a missing project.
  const found = await rest.get<AzureProjectRef | null>(url).catch((err: unknown) => {
    if (statusOfFailure(err) !== 404) throw err
  })
  return found?.name
}

type WorkItemScope = { namespace: string; project?: string }

/** Finds the route for work items. Old servers have none with the project in it. */
async function locateWorkItems(rest: AzureRestContext, { namespace, project }: WorkItemScope) {
  // With project `Web` the route is `/Web/_apis/wit/workitems`; without a project, or on a server
  // that doesn't scope it, just `/_apis/wit/workitems`.
  const projectSegment = project === undefined ? '' : `/${encodePathSegment(project)}`
  const { apiVersion, projectScoped } = await rest.requireResource(namespace, 'workItems')
  return {
    url: `${rest.collectionUrl(namespace)}${projectScoped ? projectSegment : ''}/_apis/wit/workitems`,
    apiVersion,
  }
}

export async function readWorkItem(
  rest: AzureRestContext,
  scope: AzureProjectScope,
  id: string | number,
): Promise<AzureWorkItem> {
  const idSegment = path`/${id}`
  const { url, apiVersion } = await locateWorkItems(rest, scope)
  return rest.get(withQuery(url + idSegment, { $expand: 'Links', 'api-version': apiVersion }))
}

/**
 * Reads work items in the order of `ids`, without those that are gone or hidden. Without `fields`, it reads all fields
 * and the links.
 */
export async function readWorkItems(
  rest: AzureRestContext,
  scope: WorkItemScope,
  ids: readonly number[],
  fields?: readonly string[],
): Promise<AzureWorkItem[]> {
  if (ids.length === 0) return []
  const { url, apiVersion } = await locateWorkItems(rest, scope)
  const selection = fields ? `fields=${fields.join(',')}` : '$expand=Links'
  const byId = new Map<number, AzureWorkItem>()
  // 450 ids make three requests, of 200, 200 and 50, sent one after another.
  for (const part of new ChunkIterator([...ids], workItemsPerRequest)) {
    const answer = await rest.get<AzureList<AzureWorkItem | null> | null>(
      `${url}?ids=${part.join(',')}&${selection}&errorPolicy=omit&api-version=${apiVersion}`,
    )
    if (!Array.isArray(answer?.value)) throw new Error('Azure DevOps returned no work items')
    for (const workItem of answer.value) if (workItem) byId.set(workItem.id, workItem)
  }
  // The order comes from `ids` and not from the answers. An id without a work item adds nothing,
  // and an id given twice yields its work item twice.
  return ids.flatMap((id) => byId.get(id) ?? [])
}

export async function queryWorkItemIds(
  rest: AzureRestContext,
  namespace: string,
  wiql: string,
  top: number,
  asOf?: string,
): Promise<WorkItemIdsResult> {
  // The clause counts towards the length checked next. With the longest date that `isSnapshotDate`
  // accepts, it adds 41 characters, which fit into the 64 that splitting keeps free.
  const query = asOf === undefined ? wiql : `${wiql} ASOF '${asOf}'`
  if (query.length > maxQueryLength) throw new Error(queryTooLongText)
  const { apiVersion } = await rest.requireResource(namespace, 'wiql')
  // `timePrecision` is needed because the date conditions compare with full timestamps and not
  // with whole days.
  const url = `${rest.collectionUrl(namespace)}/_apis/wit/wiql?$top=${top}&timePrecision=true&api-version=${apiVersion}`
  const answer = await rest.send<AzureWiqlAnswer | null>('POST', url, { query })
  if (!Array.isArray(answer?.workItems)) throw new Error('Azure DevOps returned no work item query result')
  return { ids: answer.workItems.map(({ id }) => id), asOf: answer.asOf }
}
