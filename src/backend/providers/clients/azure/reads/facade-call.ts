/*
 * Prepares what a facade read needs to talk to Azure DevOps: the token, a REST context bound to
 * it, and a metadata reader built on two members of the API object. The token is resolved first,
 * and the callback runs last with all three.
 */
import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { CallOptions, TokenRecord } from '#backend/providers/clients/facade/operation-runner.ts'
import type { ProvidersApi } from '#backend/providers/clients/facade/providers-api.ts'
import { type AzureMetadataReader, createAzureMetadataReader } from '../metadata/metadata-reader.ts'
import type { AzureDevOpsProviderApi } from '../provider/azure-devops-provider-api.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'

export interface AzureFacadeCall {
  token: TokenWithInfo
  rest: AzureRestContext
  metadata: AzureMetadataReader
}

/**
 * Runs a read that the facade makes itself. It uses the API object's requests to the host, and gives failures their
 * type.
 */
export async function withAzureCall<T>(
  api: ProvidersApi,
  tokenRecord: TokenRecord,
  options: CallOptions,
  read: (call: AzureFacadeCall) => Promise<T>,
): Promise<T> {
  // Stays outside the try block because `handleProviderError` needs the token, which doesn't exist
  // if this step fails; such an error reaches the caller unchanged.
  const { provider, tokenWithInfo: token } = await api.ensureProviderToken(tokenRecord)
  try {
    const rest = (provider.provider as AzureDevOpsProviderApi).createRestApiContext(api.requestOptions(token, options))
    const metadata = createAzureMetadataReader(api.azureWorkItemTypeStates, api.azureWorkItemDescriptions)
    // The `await` matters: returning the bare promise would let a rejected read bypass the catch
    // block.
    return await read({ token, rest, metadata })
  } catch (err) {
    return api.handleProviderError(token, err)
  }
}
