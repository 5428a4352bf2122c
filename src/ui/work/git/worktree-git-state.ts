import { useQuery } from '@tanstack/react-query'
import type { PausedOperationType, StatusAnswer } from '#common/git/status.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useWorktreeWatchInterest } from './worktree-reads.ts'

/** Facts about a worktree's git state, for views that show a single one. */

export function useWorktreeStatus(path: string): StatusAnswer | undefined {
  const { git } = useBackendClient()
  useWorktreeWatchInterest([path])
  return useQuery({ queryKey: queryKeys.gitStatus(path), queryFn: () => git.status(path), enabled: path !== '' }).data
}

export interface PausedOperation {
  type: PausedOperationType
  /** How many files still have conflicts. */
  conflicts: number
}

export function usePausedOperation(path: string): PausedOperation | undefined {
  const status = useWorktreeStatus(path)
  return status?.operation && { type: status.operation, conflicts: status.conflicted.length }
}

export const operationNameKeys = {
  rebase: 'worktreePill.operation.rebase',
  merge: 'worktreePill.operation.merge',
  'cherry-pick': 'worktreePill.operation.cherryPick',
  revert: 'worktreePill.operation.revert',
  am: 'worktreePill.operation.patches',
} as const satisfies Record<PausedOperationType, PlainMessageKey>

/** The merge target of the worktree's branch; undefined when there is none, and until it is known. */
export function useMergeTarget(path: string): string | undefined {
  const { git } = useBackendClient()
  const status = useWorktreeStatus(path)
  const branch = status && !status.detached ? status.branch : ''
  const { data } = useQuery({
    queryKey: queryKeys.gitMergeTargetState(path, branch),
    queryFn: () => git.getMergeTargetState(path, branch),
    enabled: branch !== '',
  })
  return (data?.kind === 'known' && data.effective) || undefined
}
