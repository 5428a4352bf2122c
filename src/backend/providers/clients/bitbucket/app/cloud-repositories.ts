/*
 * Answers metadata, the default branch and the writable repositories of a workspace from Bitbucket
 * Cloud. The single-repository lookups share `getRepository`, so each of them costs a request of
 * its own. A failed request goes to `logAndAnswerNothing` and the caller gets undefined, whatever
 * the failure was.
 */
import { toProviderReference } from '#common/providers/models/item-parts.ts'
import type { ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import type { DefaultBranch, RepositoryMetadata } from '#backend/providers/integrations/git-host/hook-types.ts'
import { oneRepository, writableRepositoriesOf } from '../host/cloud-repositories.ts'
import type { RepositoryName } from '../host/routes.ts'
import { type Ask, type BitbucketCall, logAndAnswerNothing } from './call.ts'

const toMetadata = (
  { integration }: BitbucketCall,
  { namespace: owner, name, parent }: ProviderRepositoryRecord,
): RepositoryMetadata => ({
  provider: toProviderReference(integration),
  owner,
  name,
  isFork: Boolean(parent),
  parent: parent ? { owner: parent.namespace, name: parent.name } : undefined,
})

export function cloudRepositoryLookups(ask: Ask) {
  // Catches every rejection, unlike the lookups that use `orWhenNotFound`, so callers cannot tell
  // a missing repository from a failed request.
  const getRepository = (call: BitbucketCall, repository: RepositoryName) =>
    ask(call, oneRepository(repository)).catch(logAndAnswerNothing)

  return {
    async getRepositoryMetadata(call: BitbucketCall, name: RepositoryName): Promise<RepositoryMetadata | undefined> {
      const repository = await getRepository(call, name)
      return repository && toMetadata(call, repository)
    },

    async getDefaultBranch(call: BitbucketCall, name: RepositoryName): Promise<DefaultBranch | undefined> {
      const branch = (await getRepository(call, name))?.defaultBranch
      return branch ? { provider: toProviderReference(call.integration), name: branch.name } : undefined
    },

    async getRepositoriesForWorkspace(
      call: BitbucketCall,
      workspace: string,
    ): Promise<RepositoryMetadata[] | undefined> {
      const repositories = await ask(call, writableRepositoriesOf(workspace)).catch(logAndAnswerNothing)
      // Undefined means that the list could not be read, while an empty array means that it was
      // read and holds nothing. Callers that merge the two lose that difference.
      return repositories?.map((repository) => toMetadata(call, repository))
    },
  }
}
