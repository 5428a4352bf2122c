import { useQuery, useQueryClient, type Query } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { taskAction } from '../tasks/task-action.ts'

/** For pages that expand tasks, delete their worktrees or read their diffs again. */

/** What would be lost if the task's worktrees were deleted. Read afresh for each question. */
export const useTaskWorktreeGuards = (taskId: string | undefined, enabled = true) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.taskWorktreeGuards(taskId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).inspectTaskWorktrees(taskId ?? ''),
    enabled: enabled && Boolean(taskId),
    staleTime: 0,
    gcTime: 0,
  })
}

type ExpandTaskInput = Parameters<BackendClient['app']['expandTask']>[0]

/** Adds a worktree and a session to a task. */
export const useExpandTask = taskAction('taskAction.failed.startSession', ({ app }, input: ExpandTaskInput) => {
  const { taskId, repoConfig, adapterId, accountId, prompt, overrides, attachments, startedFrom, preset } = input
  const sent = { taskId, repoConfig, adapterId, accountId, prompt, overrides, attachments, startedFrom, preset }
  return app.expandTask(sent as ExpandTaskInput)
})

const diffRoots = {
  staged: queryKeys.gitDiffStaged,
  unstaged: queryKeys.gitDiffUnstaged,
  working: queryKeys.gitDiffWorking,
  base: queryKeys.gitDiffBaseRoot,
}

export type DiffKind = keyof typeof diffRoots

/** Reads the shown diffs of a kind again, or only one file's where diffs are read file by file. */
export function useRefetchDiff() {
  const queryClient = useQueryClient()
  return (repoPath: string, kind: DiffKind, path?: string): Promise<void> => {
    const queryKey = diffRoots[kind](repoPath)
    const isOfFile = ({ queryKey: key }: Query) =>
      key[queryKey.length] === 'file' && String(key.at(-1)).split('\0')[0] === path
    const isPerFile = path !== undefined && (kind === 'working' || kind === 'base')
    return queryClient.refetchQueries(
      { queryKey, type: 'active', ...(isPerFile && { predicate: isOfFile }) },
      { cancelRefetch: false },
    )
  }
}
