import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { AzureDevOpsApi } from '#backend/providers/clients/azure/app/azure-devops-api.ts'
import type { AzureCall } from '#backend/providers/clients/azure/app/call.ts'
import { parseAzureRepositoryName } from '#backend/providers/clients/azure/model/addresses.ts'
import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { CallOptions } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { getAzureRepositoryApiBaseUrl } from './repository-placement.ts'

/** What one read of an Azure integration needs: a session and its connection to the service or the server. */
export interface AzureAccess {
  integration: AzureCall['integration']
  token: TokenWithInfo
  /** A key that is the same for all reads of one session, and for no other session. */
  discoveryKey: string
  /** The configured address. That of a server may end in a collection. */
  apiBaseUrl: string
  /** The only organization for which a personal token of the cloud service is valid. */
  ownOrganization: string | undefined
  api: ProvidersApi
  client: AzureDevOpsApi
  signal: AbortSignal | undefined
  /** The user's id in an organization. */
  getFilterUserId(organization: string): Promise<string | undefined>
}

/** The address directly above the organization or collection. */
export const collectionApiBaseUrl = ({ apiBaseUrl }: AzureAccess, organization: string): string =>
  getAzureRepositoryApiBaseUrl(apiBaseUrl, { owner: organization })

/** Options for calls of the facade to an organization or collection. */
export const getCollectionApiOptions = (access: AzureAccess, organization: string): CallOptions => ({
  baseUrl: collectionApiBaseUrl(access, organization),
  signal: access.signal,
})

/** A call of the app-level client to this address. */
export const callAt = ({ integration, token, signal }: AzureAccess, baseUrl: string): AzureCall => ({
  integration,
  session: token,
  signal,
  baseUrl,
})

/**
 * The repository with its project. Callers name the project separately, inside the repository's name, or after the
 * organization and a slash.
 */
export function toAzureRepository({ namespace, name, project, id }: RepositoryInput): RepositoryInput {
  const [organization = namespace, projectOfOwner] = namespace.split('/')
  const parsed = parseAzureRepositoryName(name)
  return { namespace: organization, project: project || parsed.project || projectOfOwner, name: parsed.repository, id }
}
