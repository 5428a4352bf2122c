/*
 * Fetches the fields of an organization and the work item types, states and backlog configuration
 * of a project. Each request goes through `getNegotiated`, which settles the api-version before it
 * builds the address. The answers are typed as unknown, so callers must check their shape before
 * use.
 */
import { path } from '#backend/providers/clients/core/addresses.ts'
import type { AzureResourceName } from './api-versions.ts'
import type { AzureRestContext } from './rest-context.ts'
import type { AzureProjectScope } from './work-item-requests.ts'

/* The requests that describe a process. Their answers are checked by whoever keeps them. */

async function getNegotiated(rest: AzureRestContext, namespace: string, resource: AzureResourceName, route: string) {
  // This throws when the server doesn't offer the resource, so no request is sent for it. `route`
  // goes into the address unchanged and must come without a leading slash.
  const { apiVersion } = await rest.requireResource(namespace, resource)
  return rest.get<unknown>(`${rest.collectionUrl(namespace)}/${route}?api-version=${apiVersion}`)
}

export const fetchFieldCatalogue = (rest: AzureRestContext, namespace: string) =>
  getNegotiated(rest, namespace, 'fields', '_apis/wit/fields')

export const fetchWorkItemTypes = (rest: AzureRestContext, { namespace, project }: AzureProjectScope) =>
  getNegotiated(rest, namespace, 'workItemTypes', path`${project}/_apis/wit/workitemtypes`)

export const fetchTypeStates = (rest: AzureRestContext, { namespace, project }: AzureProjectScope, type: string) =>
  getNegotiated(rest, namespace, 'workItemTypeStates', path`${project}/_apis/wit/workitemtypes/${type}/states`)

export const fetchBacklogConfiguration = (rest: AzureRestContext, { namespace, project }: AzureProjectScope) =>
  getNegotiated(rest, namespace, 'backlogConfiguration', path`${project}/_apis/work/backlogconfiguration`)
