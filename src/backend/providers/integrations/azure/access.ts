import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { AzureDevOpsApi } from '#backend/providers/clients/azure/app/azure-devops-api.ts'
import type { AzureCall } from '#backend/providers/clients/azure/app/call.ts'
import { parseAzureRepositoryName } from '#backend/providers/clients/azure/model/addresses.ts'
import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { CallOptions } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { getAzureRepositoryApiBaseUrl } from './repository-placement.ts'

/** What one read of an Azure integration works with: one session's way to the service or the server. */
export interface AzureAccess {
  integration: AzureCall['integration']
  token: TokenWithInfo
  /** The same for all reads of one session, and for no other's. */
  discoveryKey: string
  /** As configured: a server's address may end in a collection. */
  apiBaseUrl: string
  /** The one organization that a personal token of the cloud service holds for. */
  ownOrganization: string | undefined
  api: ProvidersApi
  client: AzureDevOpsApi
  signal: AbortSignal | undefined
  /** The user's id in an organization. */
  getFilterUserId(organization: string): Promise<string | undefined>
}

/** The address that the organization or collection lies directly below. */
export const collectionApiBaseUrl = ({ apiBaseUrl }: AzureAccess, organization: string): string =>
  getAzureRepositoryApiBaseUrl(apiBaseUrl, { owner: organization })

/** For the facade. */
export const getCollectionApiOptions = (access: AzureAccess, organization: string): CallOptions => ({
  baseUrl: collectionApiBaseUrl(access, organization),
  signal: access.signal,
})

/** For the app-level client. */
export const callAt = ({ integration, token, signal }: AzureAccess, baseUrl: string): AzureCall => ({
  integration,
  session: token,
  signal,
  baseUrl,
})

/** Callers name the project by itself, inside the repository's name, or after the organization and a slash. */
export function toAzureRepository({ namespace, name, project, id }: RepositoryInput): RepositoryInput {
  const [organization = namespace, projectOfOwner] = namespace.split('/')
  const parsed = parseAzureRepositoryName(name)
  return { namespace: organization, project: project || parsed.project || projectOfOwner, name: parsed.repository, id }
}
