import { toProviderReference } from '#common/providers/models/item-parts.ts'
import type { DefaultBranch, RepositoryMetadata } from '#backend/providers/integrations/git-host/hook-types.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { toBitbucketRepository } from '../model/cloud-records.ts'
import type { BitbucketPage, BitbucketRepository } from '../model/cloud-wire.ts'
import { cloudRepositoryRoute } from '../model/routes.ts'
import { type BitbucketCall, type Get, logAndAnswerNothing, type RepositoryName } from './call.ts'

function toMetadata(call: BitbucketCall, repository: BitbucketRepository): RepositoryMetadata {
  const { namespace: owner, name, parent } = toBitbucketRepository(repository)
  return {
    provider: toProviderReference(call.integration),
    owner,
    name,
    isFork: Boolean(parent),
    parent: parent ? { owner: parent.namespace, name: parent.name } : undefined,
  }
}

export function cloudRepositoryLookups(get: Get) {
  const getRepository = (call: BitbucketCall, { owner, repo }: RepositoryName) =>
    get<BitbucketRepository>(call, cloudRepositoryRoute(owner, repo)).catch(logAndAnswerNothing)

  return {
    async getRepositoryMetadata(call: BitbucketCall, name: RepositoryName): Promise<RepositoryMetadata | undefined> {
      const repository = await getRepository(call, name)
      return repository ? toMetadata(call, repository) : undefined
    },

    async getDefaultBranch(call: BitbucketCall, name: RepositoryName): Promise<DefaultBranch | undefined> {
      const branch = (await getRepository(call, name))?.mainbranch
      return branch ? { provider: toProviderReference(call.integration), name: branch.name } : undefined
    },

    /** The first page of those that the user may push to. */
    async getRepositoriesForWorkspace(
      call: BitbucketCall,
      workspace: string,
    ): Promise<RepositoryMetadata[] | undefined> {
      const route = path`/repositories/${workspace}?role=contributor&fields=%2Bvalues.parent.workspace`
      const answer = await get<BitbucketPage<BitbucketRepository>>(call, route).catch(logAndAnswerNothing)
      return answer?.values?.map((repository) => toMetadata(call, repository))
    },
  }
}
