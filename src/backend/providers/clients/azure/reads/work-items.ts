/*
 * Reads the work items of one project: a single one in full, several with just the fields that
 * reveal changes, or a filtered list. The first two settle the project's name before anything is
 * compared with it or classified. In all three, `classifyAzureIssueStates` writes the state
 * categories into the objects it is given, so they must not be copied or returned before it is
 * done. A failure to classify rejects the first two reads, while the list keeps its page and
 * carries the failure as a gap in its metadata.
 */
import { textOf } from '#common/json/read.ts'
import type { IssueStateCategory, ProviderIssueRecord } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { CollectionScope, ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import { failedReadMetadata, readFailureEntry } from '#backend/providers/clients/core/read-failure.ts'
import type { CallOptions, OptionsOf, TokenRecord } from '#backend/providers/clients/facade/operation-runner.ts'
import { noCursor, type PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { classifyAzureIssueStates, readStatesOfTypes, type StatesByType } from '../metadata/classification.ts'
import { sameAzureName } from '../model/addresses.ts'
import { chooseAzureDescription } from '../model/descriptions.ts'
import type { AzureWorkItem } from '../model/wire.ts'
import {
  assertWorkItemInProject,
  toAzureWorkItemRecord,
  typeAndStateOf,
  workItemEtagFieldNames,
} from '../model/work-items.ts'
import type { AzureStatesSelection } from '../provider/work-items.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import { type AzureProjectScope, readProjectName, readWorkItem, readWorkItems } from '../rest/work-item-requests.ts'
import { type AzureFacadeCall, withAzureCall } from './facade-call.ts'

/**
 * Adds the project's name to a scope. The addresses of Azure's work items hold the project's id, while the work items
 * themselves tell its name.
 */
async function nameProject(
  rest: AzureRestContext,
  scope: AzureProjectScope,
  workItems: readonly AzureWorkItem[],
): Promise<AzureProjectScope> {
  // One work item that tells another name is enough to look the name up, as happens when
  // `scope.project` is an id. An empty list counts as named and costs no request. When the lookup
  // finds no name, the given project stays.
  const isNamed = workItems.every(({ fields }) => sameAzureName(textOf(fields?.['System.TeamProject']), scope.project))
  return isNamed ? scope : { ...scope, project: (await readProjectName(rest, scope)) ?? scope.project }
}

/**
 * Reads a work item; undefined only when the work item itself doesn't exist. A 404 for its state category is a failure.
 */
export function getAzureWorkItem(
  api: ProvidersApi,
  token: TokenRecord,
  asked: AzureProjectScope,
  id: number,
  options: CallOptions,
): Promise<ProviderIssueRecord | undefined> {
  return withAzureCall(api, token, options, async (call) => {
    // The catch covers this read alone, so a 404 from a later request still reaches the caller as
    // an error.
    const workItem = await readWorkItem(call.rest, asked, id).catch((err: unknown) => {
      if (statusOfFailure(err) !== 404) throw err
    })
    if (!workItem) return undefined
    // The name must be settled before the assertion below, because a work item tells its project's
    // name and wouldn't match a scope that holds the id.
    const scope = await nameProject(call.rest, asked, [workItem])
    assertWorkItemInProject(workItem, scope.project)
    const record = toAzureWorkItemRecord(workItem, scope.namespace, scope.project)
    if (!record) throw new Error(`Azure DevOps returned no readable work item ${id}`)

    // The second result is ignored since the categories are written into `record`. Both must be
    // complete before `record` is copied below.
    const [htmlFields] = await Promise.all([
      call.metadata.getHtmlFields(call.rest, scope.namespace),
      classifyAzureIssueStates(call, scope, [record]),
    ])
    const description = chooseAzureDescription(workItem.fields, htmlFields)
    if (!description) return record
    return { ...record, description: description.value, descriptionField: description.field.referenceName }
  })
}

/**
 * The fields by which changes are noticed. Work items that are gone or hidden are left out. `project` is the name of
 * the scope's project.
 */
export function getAzureWorkItemsEtagFields(
  api: ProvidersApi,
  token: TokenRecord,
  asked: AzureProjectScope,
  ids: readonly number[],
  options: CallOptions,
): Promise<{ workItem: AzureWorkItem; project: string; category: IssueStateCategory | undefined }[]> {
  return withAzureCall(api, token, options, async (call) => {
    const workItems = await readWorkItems(call.rest, asked, ids, workItemEtagFieldNames)
    const scope = await nameProject(call.rest, asked, workItems)
    // The rows carry only what the classification needs: a type and a state object that can take a
    // category. A work item without a state name gets null, and its category is then undefined.
    const rows = workItems.map((workItem) => {
      const { type = null, state: name } = typeAndStateOf(workItem)
      const state: ProviderIssueRecord['state'] = name ? { name, color: null } : null
      return { workItem, type, state }
    })
    // The categories appear in the rows' `state` objects during this call, so the result can be
    // built only after it.
    await classifyAzureIssueStates(call, scope, rows)
    return rows.map(({ workItem, state }) => ({ workItem, project: scope.project, category: state?.category }))
  })
}

/** Lists work items. When not all states could be read, the list is answered all the same and marked as partial. */
export function getIssuesForAzureProject(
  api: ProvidersApi,
  token: TokenRecord,
  scope: AzureProjectScope,
  options: OptionsOf<'getIssuesForAzureProjectFn', keyof AzureProjectScope | 'workItemTypeStates'>,
): Promise<PagedResult<ProviderIssueRecord>> {
  return withAzureCall(api, token, options, async (call) => {
    // When both open and closed are wanted, the query needs no words for states, and reading the
    // workflow is skipped. Without `states` the value is undefined, so the workflow is read.
    const wantsAll = options.states?.includes('open') && options.states.includes('closed')
    const workflow = wantsAll ? undefined : await getAzureProjectWorkItemStates(call, scope)
    const workItemTypeStates = workflow && { types: workflow.selection.types }
    // The scope and the states come after the options, so they win over properties of the same
    // name.
    const read = await api.getPagedResult(token, 'getIssuesForAzureProjectFn', {
      ...options,
      ...scope,
      workItemTypeStates,
    })
    // Types or states that could not be read may have narrowed the search, so the page is marked
    // even though the search itself succeeded.
    const page = withGap(read, workflow?.selection.metadata)
    try {
      // The states read for the query are handed on to the classification. With all states wanted
      // there are none to hand on.
      await classifyAzureIssueStates(call, scope, page.values, workflow?.statesByType)
      return page
    } catch (err) {
      return withGap(page, failedReadMetadata(failureScope(call, scope), err))
    }
  })
}

/**
 * Reads the project's types and then their states. When the types can't be read, the selection is
 * empty and carries the failure in its metadata instead of throwing. When only some states fail,
 * each type stays in the selection, with `states` undefined where none were found, and each
 * failure gets its own entry.
 */
async function getAzureProjectWorkItemStates(
  call: AzureFacadeCall,
  scope: AzureProjectScope,
): Promise<{ selection: AzureStatesSelection; statesByType: StatesByType }> {
  let names: string[]
  try {
    names = await call.metadata.getTypes(call.rest, scope)
  } catch (err) {
    return {
      selection: { types: [], metadata: failedReadMetadata(failureScope(call, scope), err) },
      statesByType: new Map(),
    }
  }
  const { statesByType, failures } = await readStatesOfTypes(call, scope, names)
  const selection: AzureStatesSelection = { types: names.map((name) => ({ name, states: statesByType.get(name) })) }
  if (failures.length > 0) {
    const entries = failures.map((err) => readFailureEntry(failureScope(call, scope), err))
    selection.metadata = { completeness: 'partial', failures: entries }
  }
  return { selection, statesByType }
}

const failureScope = ({ token }: AzureFacadeCall, { namespace, project }: AzureProjectScope): CollectionScope => ({
  providerId: token.providerId,
  resourceId: namespace,
  projectId: project,
})

function withGap<Item>(page: PagedResult<Item>, gap: ProviderReadMetadata | undefined): PagedResult<Item> {
  if (!gap) return page
  // The order of the spread matters: the defaults serve a page without paging, and the page's own
  // values replace them. A page with `more: true` keeps it, and `truncated` becomes true in either
  // case. The given page is left unchanged.
  const paging = { cursor: noCursor, more: false, ...page.paging, truncated: true }
  return { ...page, paging, metadata: mergeCompleteness(page.metadata, gap) }
}
