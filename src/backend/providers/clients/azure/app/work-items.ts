/*
 * Reads a single work item and converts it into an issue. The item is fetched first and checked
 * against the requested project; only then are its state category, the HTML fields and the viewer
 * gathered side by side for the conversion. The category helper is exported for the work item
 * search, which classifies its results in the same way.
 */
import type { Issue } from '#common/providers/models/issue.ts'
import type { ItemAccount, ItemProject } from '#common/providers/models/item-parts.ts'
import { mapProviderError } from '#backend/providers/clients/core/map-provider-error.ts'
import { orWhenNotFound } from '#backend/providers/clients/frame/client-frame.ts'
import type { AzureMetadataReader } from '../metadata/metadata-reader.ts'
import { sameAzureName } from '../model/addresses.ts'
import { findStateCategory } from '../model/state-categories.ts'
import type { AzureWorkItem } from '../model/wire.ts'
import { projectOfWorkItem, toAzureWorkItemIssue, typeAndStateOf } from '../model/work-items.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import { type AzureProjectScope, readProjectName, readWorkItem } from '../rest/work-item-requests.ts'
import type { AzureCall, RestOfCall } from './call.ts'

/** Reads the current user; null when that can't be told. */
export type ViewerLookup = () => Promise<ItemAccount | null>

/**
 * Fails unless a work item lies in the project. The project may be named by its id, which only the host can compare
 * with the work item's project name.
 */
async function requireWorkItemProject(rest: AzureRestContext, scope: AzureProjectScope, workItem: AzureWorkItem) {
  const actual = projectOfWorkItem(workItem)
  // The names are compared first, and the host is asked for the project's name only if they
  // differ. When `scope.project` is an id, the first comparison fails and the second decides.
  if (!sameAzureName(actual, scope.project) && !sameAzureName(actual, await readProjectName(rest, scope))) {
    throw new Error(`Azure DevOps work item ${workItem.id} is outside the requested project`)
  }
}

/**
 * Gives undefined without reading any metadata if the work item lacks a type or a state.
 */
export async function getWorkItemStateCategory(
  metadata: AzureMetadataReader,
  rest: AzureRestContext,
  scope: AzureProjectScope,
  workItem: AzureWorkItem,
) {
  const { type, state } = typeAndStateOf(workItem)
  return type && state ? findStateCategory((await metadata.getTypeStates(rest, scope, type)).states, state) : undefined
}

export function azureWorkItemLookups(restOf: RestOfCall, metadata: AzureMetadataReader) {
  return {
    async getIssue(
      call: AzureCall,
      project: ItemProject,
      id: string,
      viewer?: ViewerLookup,
    ): Promise<Issue | undefined> {
      const rest = restOf(call)
      const scope = { namespace: project.resourceName, project: project.name }
      // The answer isn't used. The call is awaited so that a rejection ends the lookup before the
      // work item is requested.
      await rest.requireResource(scope.namespace, 'workItems')
      // Only a missing work item gives undefined. One that exists in another project makes the
      // check below throw.
      const workItem = await orWhenNotFound(readWorkItem(rest, scope, id), undefined)
      if (!workItem) return undefined
      await requireWorkItemProject(rest, scope, workItem)

      // Nothing here depends on the others, so they run together, and one rejection fails the
      // whole lookup. Without a `viewer` function the account is simply undefined.
      const [category, htmlFields, account] = await Promise.all([
        // The shared cache may hold a failure of the facade, which has no type yet.
        getWorkItemStateCategory(metadata, rest, scope, workItem).catch((err: unknown) =>
          mapProviderError(call.session, err),
        ),
        metadata.getHtmlFields(rest, scope.namespace),
        viewer?.(),
      ])
      // `as const` keeps `projection` as the literal `'point'` instead of widening it to a string.
      const options = { project, category, htmlFields, viewer: account, projection: 'point' } as const
      const issue = toAzureWorkItemIssue(workItem, call.integration, options)
      // The search drops an item that can't be converted, but here it was asked for by id, so the
      // caller gets an error.
      if (!issue) throw new Error(`Azure DevOps returned no readable work item ${id}`)
      return issue
    },
  }
}
