import type { QueryClient } from '@tanstack/react-query'
import { cleanBranchName } from '#common/git/clean-branch-name.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { repoWorktreesQuery } from '#ui/work/tasks/places.ts'
import { branchListQuery } from '#ui/work/git/branch-reads.ts'
import { findBranchLock } from './use-branch-lock.ts'

export interface PlaceReads {
  client: Pick<BackendClient, 'git'>
  queryClient: QueryClient
}

/** Makes of a chosen place the one to ask for. `prompt`: what a new branch is for. */
export const settlePlace = (config: RepoConfig, prompt: string, reads: PlaceReads): Promise<RepoConfig> =>
  // The back end says best why a place can't be read.
  settle(config, prompt, reads).catch(() => config)

async function settle(config: RepoConfig, prompt: string, { client, queryClient }: PlaceReads): Promise<RepoConfig> {
  if (config.strategy === 'new-branch' || config.strategy === 'new-branch-in-place') {
    const { branchName = '', ...place } = config
    const suggested = queryClient.getQueryData<string | null>(queryKeys.branchNameSuggestion(config.repoId, prompt))
    const name = cleanBranchName(branchName) || suggested
    return { ...place, ...(name && { branchName: name }) }
  }
  if (config.strategy !== 'branch') return config
  const { branch, repoId, repoPath } = config
  const [worktrees, branches] = await Promise.all([
    queryClient.fetchQuery({ ...repoWorktreesQuery(client, { id: repoId, path: repoPath }), retry: false }),
    queryClient.fetchQuery({ ...branchListQuery(client, repoPath), retry: false }),
  ])
  // A branch that has a worktree already is worked on there: git gives it no second one.
  const lock = findBranchLock(branch, worktrees, branches)
  const holder = lock && !lock.isMain ? worktrees.find(({ path }) => path === lock.path) : undefined
  return holder ? { repoId, repoPath, strategy: 'existing-worktree', worktreeId: holder.id } : config
}
