/*
 * Lists and updates Azure Boards work items and reads their types, states and tags. A listing
 * first settles which states the query needs, then finds the matching ids, cuts them to the search
 * limit, picks one page and reads only that page's items. Problems reading types or hitting the
 * limit don't fail the listing but are reported as partial completeness in its metadata. The
 * rich-text field list is cached across calls on the same operations object; other results aren't
 * kept here.
 */
import { isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { ProviderIssueRecord, ProviderLabelRecord, ProviderPage } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { IssueRelationship } from '#common/providers/search-criteria.ts'
import { encodePathSegment, path } from '#backend/providers/clients/core/addresses.ts'
import { clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { readFailureEntry } from '#backend/providers/clients/core/read-failure.ts'
import type { ProviderRequestOptions } from '#backend/providers/clients/core/request.ts'
import type { IssueListInput } from '#backend/providers/clients/facade/descriptor.ts'
import { type AzureHtmlField, selectAzureHtmlFields } from '../model/descriptions.ts'
import type { AzureWorkItemState } from '../model/state-categories.ts'
import type { AzureList } from '../model/wire.ts'
import { toAzureWorkItemRecord } from '../model/work-items.ts'
import { fetchFieldCatalogue, fetchTypeStates, fetchWorkItemTypes } from '../rest/metadata-requests.ts'
import type { AzureRestContext, CreateRestContext } from '../rest/rest-context.ts'
import { type AzureProjectScope, readWorkItems, workItemsPerRequest } from '../rest/work-item-requests.ts'
import { workItemSearchLimit } from '../wiql/partitions.ts'
import { buildWorkItemQueries, type WorkflowType } from '../wiql/work-item-query.ts'
import { findWorkItemIds } from '../reads/work-item-ids.ts'
import { requireProject } from '../rest/repository-address.ts'

const defaultPageSize = 100
/**
 * At most this many state requests run at once, as there is one for each type.
 */
const typeStatesConcurrency = 5
const htmlFieldsLifetimeMs = 3_600_000
/**
 * Much shorter than the lifetime of a good result, so a passing failure hides the rich-text fields
 * for 30 seconds and not for an hour.
 */
const htmlFieldsFailureLifetimeMs = 30_000

/** A project's work item types with their states, as far as they could be read. */
export interface AzureStatesSelection {
  /**
   * A type without `states` is one whose states couldn't be read.
   */
  types: WorkflowType[]
  metadata?: ProviderReadMetadata
}

export interface AzureWorkItemListInput {
  /** How the work items concern the token's user; each has at least one of these relationships. */
  relationships?: readonly IssueRelationship[]
  /** The states of the types. They are read here when they are needed and not given. */
  workItemTypeStates?: AzureStatesSelection
}

type ProjectInput = { namespace: string; project?: string }

/**
 * Returns the answer's `value` unchecked, hence `unknown`: callers must test that it is an array
 * before using it.
 */
async function getAzureIssueTypes(input: ProjectInput, rest: AzureRestContext): Promise<ProviderPage<unknown>> {
  const scope = { namespace: input.namespace, project: requireProject(input) }
  return { data: recordOf(await fetchWorkItemTypes(rest, scope))?.value }
}

async function getAzureWorkItemTypeStates(input: ProjectInput, rest: AzureRestContext): Promise<AzureStatesSelection> {
  const { namespace, project = '' } = input
  try {
    const { data } = await getAzureIssueTypes(input, rest)
    if (!Array.isArray(data)) throw new Error('Invalid Azure work item types response')
    // A type without a textual name stays in the list with an empty name, and the loop below skips
    // its request.
    const types: WorkflowType[] = data.map((type) => ({ name: textOf(recordOf(type)?.name) ?? '' }))
    // Comes before the requests for single types, so that an unavailable resource ends in the
    // catch block once instead of failing for each type.
    await rest.requireResource(namespace, 'workItemTypeStates')
    // The result is ignored because the callback writes the states into the objects of `types`.
    // One type's failure leaves that type without states and doesn't stop the others.
    await mapSettledWithConcurrency(types, typeStatesConcurrency, async (type) => {
      if (!type.name.trim()) return
      const states = recordOf(await fetchTypeStates(rest, { namespace, project }, type.name))?.value
      if (Array.isArray(states)) type.states = states as AzureWorkItemState[]
    })
    // Settling hides rejections, including those from a cancelled request. Without this check, a
    // cancelled read would look like a complete list with states missing.
    throwIfCancelled(rest.signal)
    return { types }
  } catch (err) {
    // A failed read still gives a usable selection: no types, plus a failure entry that names the
    // namespace and project and has a fixed message in place of the error's own.
    const failure = readFailureEntry({ providerId: 'azure', resourceId: namespace, projectId: project }, err)
    const failures = [{ ...failure, message: 'Unable to read Azure work item types.' }]
    return { types: [], metadata: { completeness: 'partial', failures } }
  }
}

export function azureWorkItemOperations(createRestApiContext: CreateRestContext) {
  // Lives as long as the returned operations object and is shared by its calls.
  const cachedHtmlFields = new PromiseCache<string, AzureHtmlField[] | undefined>({ createTTL: htmlFieldsLifetimeMs })

  /** The rich-text fields; undefined when they can't be read. */
  function getAzureWorkItemHtmlFields(namespace: string, rest: AzureRestContext) {
    // The key pairs the lowercased namespace with the context's cache key, so `Org` and `org`
    // share an entry while different contexts stay apart. The fetch uses the signal that the cache
    // supplies, because its result may serve more callers than the one that started it.
    return cachedHtmlFields.getOrCreate(
      JSON.stringify([namespace.toLowerCase(), rest.cacheKey]),
      async (_, signal) => selectAzureHtmlFields(await fetchFieldCatalogue(rest.withSignal(signal), namespace)),
      {
        cancellation: rest.signal,
        // A cancellation says nothing about whether the fields are readable, so no substitute is
        // given for it. Other errors are replaced by undefined, which lets the listing go on.
        onError: (err) =>
          isCancellation(err)
            ? undefined
            : { value: undefined, createTTL: htmlFieldsFailureLifetimeMs, suppress: true },
      },
    )
  }

  return {
    getAzureIssueTypes,
    getAzureWorkItemTypeStates,
    getAzureWorkItemHtmlFields,

    /**
     * Lists work items of a project. WIQL has no paging, so each page asks for all ids and then reads its own work
     * items.
     */
    async getIssuesForAzureProject(
      input: AzureProjectScope & AzureWorkItemListInput & IssueListInput,
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<ProviderIssueRecord[]>> {
      const rest = createRestApiContext(options)
      const { namespace, page = 1, sort, relationships } = input
      const project = requireProject(input)
      // The set removes duplicates first: `open` twice stays `open`, `open` with `closed` becomes
      // `all`, and no states at all means `open`.
      const [firstState = 'open', ...otherStates] = new Set(input.states)
      const state = otherStates.length > 0 ? 'all' : firstState
      // Types and states matter only when filtering by state, so `all` avoids those requests. A
      // selection given by the caller also avoids them.
      const selection =
        state === 'all' ? undefined : (input.workItemTypeStates ?? (await getAzureWorkItemTypeStates(input, rest)))

      // An empty type list is passed as undefined, so a failed read isn't taken for a project that
      // has no types.
      const partitions = buildWorkItemQueries(
        { state, sort, relationships, assignees: input.assigneeLogins, author: input.authorLogin },
        [{ project, types: selection?.types.length ? selection.types : undefined }],
      )
      const found = await findWorkItemIds(rest, namespace, partitions, sort)
      // `found` is kept beside the shortened list, because comparing their lengths later shows
      // whether anything was cut.
      const ids = found.slice(0, workItemSearchLimit)
      const pageSize = clampPageSize(input.pageSize, defaultPageSize, workItemsPerRequest)
      // Pages count from 1: page 2 with a size of 100 takes positions 100 to 199. A page past the
      // end is empty.
      const pageIds = ids.slice((page - 1) * pageSize, page * pageSize)
      // The two reads don't depend on each other, so they run together. An empty page has no text
      // to convert and skips the field catalogue.
      const [workItems, htmlFields] = await Promise.all([
        readWorkItems(rest, { namespace, project }, pageIds),
        pageIds.length > 0 ? getAzureWorkItemHtmlFields(namespace, rest) : undefined,
      ])

      // With 250 ids and a size of 100, page 2 has a next page (200 < 250) and page 3 doesn't (300
      // < 250 is false).
      const hasNextPage = page * pageSize < ids.length
      const scope = { providerId: 'azure', resourceId: namespace, projectId: project }
      const cut: ProviderReadMetadata | undefined =
        found.length > ids.length
          ? { completeness: 'partial', omissions: [{ kind: 'provider-limit', scope, limit: workItemSearchLimit }] }
          : undefined
      // Work items that convert to nothing are dropped, so a page can hold fewer records than its
      // size. `totalCount` counts the ids after the cut, before any such drop.
      return {
        data: workItems.flatMap((workItem) => toAzureWorkItemRecord(workItem, namespace, project, htmlFields) ?? []),
        pageInfo: { hasNextPage, nextPage: hasNextPage ? page + 1 : null, currentPage: page, totalCount: ids.length },
        metadata: mergeCompleteness(selection?.metadata, cut),
      }
    },

    async getLabelsForProject(
      { namespace, project }: ProjectInput,
      options?: ProviderRequestOptions,
    ): Promise<ProviderPage<ProviderLabelRecord[]>> {
      const rest = createRestApiContext(options)
      const url = `${rest.collectionUrl(namespace)}/${project ? encodePathSegment(project) : ''}/_apis/wit/tags?api-version=6.0`
      const { value } = await rest.get<AzureList<{ id: string; name: string; url: string }>>(url)
      // Color and description are null because the tag data read here has neither.
      return {
        data: value.map((tag) => ({ id: tag.id, name: tag.name, url: tag.url, color: null, description: null })),
      }
    },

    async updateIssue(
      { id, project }: Pick<ProviderIssueRecord, 'id' | 'project'>,
      operations: readonly { op: string; path: string; value?: unknown }[],
      options?: ProviderRequestOptions,
    ) {
      const rest = createRestApiContext(options)
      // Checks the project before anything is sent, so an issue without one fails without reaching
      // the server.
      const route = path`/${requireProject({ project: project?.name })}/_apis/wit/workitems/${id}?api-version=6.0`
      // Azure takes work item changes as a JSON Patch document, which needs this content type
      // instead of plain JSON. The operations are sent in the given order.
      return rest.request({
        url: rest.collectionUrl(project?.namespace ?? '') + route,
        method: 'PATCH',
        headers: { 'Content-Type': 'application/json-patch+json' },
        body: JSON.stringify(operations),
      })
    },
  }
}
