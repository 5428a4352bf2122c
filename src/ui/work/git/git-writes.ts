import { mutationOptions, useIsMutating, useMutation, useQueryClient } from '@tanstack/react-query'
import type { SyncRunRequest } from '#common/git/branch-sync.ts'
import type { BranchRenameRequest } from '#common/git/merge-targets.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/**
 * Mutation options for a write to a checkout. `useIsGitWriting` finds running writes by the key. No cache is refreshed
 * here, because the back end announces what has changed.
 */
export const gitWriteOptions = <Input, Answer>(repoPath: string, write: (input: Input) => Promise<Answer>) =>
  mutationOptions({ mutationKey: gitWriteKey(repoPath), mutationFn: write })

export const gitWriteKey = (repoPath: string) => ['gitWrite', repoPath] as const

export const useIsGitWriting = (repoPath: string): boolean => useIsMutating({ mutationKey: gitWriteKey(repoPath) }) > 0

/** `worktreeListPath` is the repository whose list of worktrees shows the branch's name. */
export function useBranchRename(repoPath: string, worktreeListPath: string) {
  const { git } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    ...gitWriteOptions(repoPath, (request: BranchRenameRequest) => git.branchRename(repoPath, request)),
    // Also after a failure: a rename that failed only on the remote has renamed the local branch.
    onSettled: () =>
      Promise.all([
        queryClient.invalidateQueries({ queryKey: queryKeys.gitRoot(repoPath) }),
        queryClient.invalidateQueries({ queryKey: queryKeys.gitWorktrees(worktreeListPath) }),
      ]),
  })
}

export function useSyncRun(repoPath: string) {
  const { sync } = useBackendClient()
  const queryClient = useQueryClient()
  return useMutation({
    ...gitWriteOptions(repoPath, (request: SyncRunRequest) => sync.run(repoPath, request)),
    onSettled: () => queryClient.invalidateQueries({ queryKey: queryKeys.syncStatusRoot(repoPath) }),
  })
}
