import type { QueryClient } from '@tanstack/react-query'
import type { CloneOptions, RepoRecord, RepoToAdd } from '#common/repositories/catalog.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** An address, where its clone goes, and what the person wants the repository to be called. */
export type RepositoryToClone = CloneOptions & Pick<RepoToAdd, 'customName' | 'description' | 'branchPrefix'>

/** Something else lies where the clone would go. The person can choose another folder. */
export class CloneFolderTakenError extends Error {
  override readonly name = 'CloneFolderTakenError'
}

/** Gets a repository from its address. One that was cloned before is taken as it is. */
export async function cloneOrAdoptRepository(
  app: BackendClient['app'],
  git: BackendClient['git'],
  queryClient: QueryClient,
  { customName, description, branchPrefix, ...options }: RepositoryToClone,
): Promise<RepoRecord> {
  const found = await git.inspectCloneTarget(options)
  const add = (path: string) => {
    const now = new Date().toISOString()
    const words = {
      ...(customName && { customName }),
      ...(description && { description }),
      // An empty one is a choice, too.
      ...(branchPrefix != null && { branchPrefix }),
    }
    return app.addRepo({ path, ...words, addedAt: now, lastActivityAt: now })
  }
  switch (found.status) {
    case 'conflict':
      throw new CloneFolderTakenError(
        found.reason === 'not-empty'
          ? `${found.target} already exists and is not empty. Choose a different folder.`
          : `A different repository already exists at ${found.target}. Choose a different folder.`,
      )
    case 'tracked': {
      const isIt = ({ id }: RepoRecord) => id === found.repoId
      const cached = queryClient.getQueryData<readonly RepoRecord[]>(queryKeys.repos())
      const repo = cached?.find(isIt) ?? (await app.getRepos()).find(isIt)
      if (!repo) throw new Error('This repository is already added to Orvane.')
      return repo
    }
    case 'adopt':
      return add(found.target)
    case 'clone':
      return add(await git.cloneRepo(options))
  }
}
