/*
 * Settles two things for the cloud host: who the user is, and which organizations can be reached.
 * Both turn on ownOrganization in the access. When it is set, the user is read through that
 * organization and the list is just that one; otherwise the account-wide reads are used.
 */
import { AnonymousUserError } from '#backend/providers/clients/azure/provider/accounts.ts'
import { AuthenticationError, AuthenticationErrorReason } from '#backend/providers/clients/core/errors.ts'
import { toItemAccount } from '#common/providers/models/issue-mappers.ts'
import type { ItemAccount } from '#common/providers/models/item-parts.ts'
import { azureCloudUrl } from '#backend/providers/clients/azure/model/addresses.ts'
import type { AzureAccess } from './access.ts'
import { AzureDevOpsIntegrationBase } from './azure-devops-integration-base.ts'

/**
 * The integration for the cloud service. A personal token is valid for one organization, and can read neither the
 * profile nor the list of organizations.
 */
export class AzureDevOpsIntegration extends AzureDevOpsIntegrationBase {
  protected apiBaseUrlFor(): string {
    return azureCloudUrl
  }

  protected async getCurrentUser({
    api,
    token,
    ownOrganization,
    signal,
  }: AzureAccess): Promise<ItemAccount | undefined> {
    const user = await (
      ownOrganization
        ? api.getCurrentUserForInstance(token, ownOrganization, { signal })
        : api.getCurrentUser(token, { signal })
    ).catch((err: unknown) => {
      // Only an anonymous answer becomes an AuthenticationError, which carries the token and the
      // first error; other failures are thrown on unchanged.
      throw err instanceof AnonymousUserError
        ? new AuthenticationError(token, AuthenticationErrorReason.invalidOrExpired, err)
        : err
    })
    return user ? toItemAccount(user) : undefined
  }

  protected async requestResourcesForUser({ api, token, ownOrganization, signal }: AzureAccess, userId: string) {
    // No request is made here. The organization's name serves as its id too, so both fields hold
    // the same text.
    if (ownOrganization) return [{ id: ownOrganization, name: ownOrganization }]
    return api.read(token, 'getAzureResourcesForUserFn', { userId, signal })
  }
}
