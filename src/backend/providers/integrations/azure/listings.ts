/*
 * Turns what the directory and the client know into the lists for choosing an organization,
 * project or repository. Each list starts from the organizations, except that the repositories of
 * a given project are read directly. An undefined answer means that the list can't be given, which
 * differs from an empty one.
 */
import type { ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { noCursor } from '#backend/providers/clients/facade/page-cursor.ts'
import type {
  ListAnswer,
  ProviderOrganization,
  ProviderProject,
  RepositoryListOptions,
} from '../git-host/hook-types.ts'
import { type AzureAccess, collectionApiBaseUrl, getCollectionApiOptions } from './access.ts'
import type { AzureDirectory } from './directory.ts'

/* What a person picks from. These lists are read afresh, so that a project made a moment ago is in them. */

export async function listOrganizations(
  access: AzureAccess,
  directory: AzureDirectory,
): ListAnswer<ProviderOrganization> {
  const organizations = await directory.getOrganizations(access, { force: true })
  const { providerId } = access.token
  const values = organizations?.map(({ id, name }) => ({
    id,
    name,
    providerId,
    url: collectionApiBaseUrl(access, name) + path`/${name}`,
  }))
  return values && { values }
}

/**
 * Organizations may come from the cache here, with the wanted one passed on as preferred; the
 * projects themselves are read anew.
 */
export async function listProjects(
  access: AzureAccess,
  directory: AzureDirectory,
  org?: string,
): ListAnswer<ProviderProject> {
  const organizations = await directory.getOrganizations(access, { preferred: org })
  if (!organizations) return undefined
  // A user without organizations gets a finished, empty page, and no project read is attempted.
  if (organizations.length === 0) return { values: [], paging: { cursor: noCursor, more: false } }
  // The caller may give a name or an id, and without either every organization is kept.
  const wanted = organizations.filter(({ id, name }) => org === undefined || name === org || id === org)
  const { values, metadata } = await directory.getProjects(access, wanted, true)
  return {
    values: values.map(({ id, name, resourceName }) => ({
      id,
      providerId: access.token.providerId,
      name,
      org: resourceName,
      url: collectionApiBaseUrl(access, resourceName) + path`/${resourceName}/${name}`,
    })),
    metadata,
  }
}

/**
 * With a project its repositories are read at once. Without one the organization must be among the
 * user's, compared as Azure compares names; otherwise the answer is undefined and no repositories
 * are requested.
 */
export async function listRepositories(
  access: AzureAccess,
  directory: AzureDirectory,
  org: string,
  { project, cursor }: RepositoryListOptions = {},
): ListAnswer<ProviderRepositoryRecord> {
  const { api, token } = access
  const options = getCollectionApiOptions(access, org)
  if (project) return api.getReposForAzureProject(token, org, project, { ...options, cursor })
  const organizations = await directory.getOrganizations(access, { preferred: org })
  const isKnown = organizations?.some(({ name }) => sameAzureName(name, org))
  return isKnown
    ? api.getPagedResult(token, 'getReposForAzureOrganizationFn', { ...options, namespace: org })
    : undefined
}
