import type { ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { noCursor } from '#backend/providers/clients/facade/page-cursor.ts'
import type {
  ListAnswer,
  ProviderOrganization,
  ProviderProject,
  RepositoryListOptions,
} from '../git-host/hook-types.ts'
import { type AzureAccess, collectionApiBaseUrl, getCollectionApiOptions } from './access.ts'
import { type AzureDirectory, projectScope } from './directory.ts'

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

export async function listProjects(
  access: AzureAccess,
  directory: AzureDirectory,
  org?: string,
): ListAnswer<ProviderProject> {
  const organizations = await directory.getOrganizations(access, { preferred: org })
  if (!organizations) return undefined
  if (organizations.length === 0) return { values: [], paging: { cursor: noCursor, more: false } }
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

export async function listRepositories(
  access: AzureAccess,
  directory: AzureDirectory,
  org: string,
  { project, cursor }: RepositoryListOptions = {},
): ListAnswer<ProviderRepositoryRecord> {
  const readPage = (name: string, at: string | undefined) =>
    access.api.getReposForAzureProject(access.token, org, name, { ...getCollectionApiOptions(access, org), cursor: at })
  if (project) return readPage(project, cursor)

  const organization = (await directory.getOrganizations(access, { preferred: org }))?.find(({ name }) =>
    sameAzureName(name, org),
  )
  if (!organization) return undefined
  const projects = await directory.getProjects(access, [organization], true)
  const reads = await mapWithConcurrency(projects.values, providerConcurrency, (each) =>
    drainPages((at) => readPage(each.name, at), undefined, projectScope(access, each)),
  )
  const metadata = reads.reduce((merged, read) => mergeCompleteness(merged, read.metadata), projects.metadata)
  return {
    values: reads.flatMap(({ values }) => values),
    truncated:
      reads.some(({ truncated }) => truncated) || (metadata !== undefined && metadata.completeness !== 'complete'),
    metadata,
  }
}
