import { useMutationState, useQueries, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import type { TerminalPlaces } from '#common/terminal/calls.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { taskAction } from './task-action.ts'
import { taskResourcesQuery } from './task-resources.ts'

export const useTasksWorktreeGuards = (taskIds: readonly string[], enabled = true) => {
  const { app } = useBackendClient()
  const sorted = [...new Set(taskIds)].toSorted()
  return useQuery({
    queryKey: queryKeys.tasksWorktreeGuards(sorted),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).inspectTasksWorktrees(sorted),
    enabled: enabled && sorted.length > 0,
    staleTime: 0,
    gcTime: 0,
  })
}

/** The terminals in these folders whose programs still run, and would be ended. */
export const useBusyTerminals = (places: TerminalPlaces, enabled = true) => {
  const { terminal } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.busyTerminals(places),
    queryFn: ({ signal }) => withAbortSignal(terminal, { signal }).listBusy(places),
    enabled,
    staleTime: 0,
    gcTime: 0,
  })
}

export interface WorktreeToInspect {
  repoPath: string
  repoId: string
  worktreePath: string
  /** The task that wants to delete the worktree: what it has there itself is no reason to keep it. */
  excludeTaskId: string | undefined
}

/** What would be lost if these worktrees were deleted. An undefined entry of the list gets no answer. */
export function useWorktreeDeletionGuards(worktrees: readonly (WorktreeToInspect | undefined)[]) {
  const { git } = useBackendClient()
  const answers = useQueries({
    queries: worktrees
      .filter((worktree) => worktree !== undefined)
      .map(({ repoPath, repoId, worktreePath, excludeTaskId }) => ({
        queryKey: queryKeys.worktreeDeletionGuard(worktreePath, excludeTaskId),
        queryFn: ({ signal }: { signal: AbortSignal }) =>
          withAbortSignal(git, { signal }).inspectWorktreeDeletion(repoPath, repoId, worktreePath, excludeTaskId),
        staleTime: 0,
        gcTime: 0,
        refetchOnWindowFocus: false,
      })),
  })
  const asked = worktrees.flatMap((worktree, place) => (worktree ? place : []))
  return worktrees.map((_worktree, place) => answers[asked.indexOf(place)])
}

export const useWorktreeDeletionGuard = (worktree: WorktreeToInspect | undefined) =>
  useWorktreeDeletionGuards([worktree])[0]

export const useTasksForWorktree = (worktreeId: string | undefined, enabled = true) => {
  const { app } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.tasksForWorktree(worktreeId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTasksForWorktree(worktreeId ?? ''),
    enabled: enabled && Boolean(worktreeId),
  })
}

interface WorktreeCreation {
  taskId: string
  repoConfig: RepoConfig
}

const creationKey = ['create-task-worktree']

/** Adds a worktree to the task. Resolves once the task's resources include it. */
export const useCreateTaskWorktree = taskAction(
  'taskAction.failed.addWorktree',
  ({ app }, { taskId, repoConfig }: WorktreeCreation) => app.createTaskWorktree(taskId, repoConfig),
  {
    key: creationKey,
    // The worktree is there, whether or not the list can be read now.
    succeeded: (_place, { taskId }, { client, queryClient }) =>
      queryClient.prefetchQuery({ ...taskResourcesQuery(client, taskId), staleTime: 0, retry: false }),
  },
)

export interface PendingTaskWorktree {
  id: number
  repoConfig: RepoConfig
}

const nonePending: readonly PendingTaskWorktree[] = []

/** The worktrees that are being created for the task. */
export function usePendingTaskWorktrees(taskId: string | undefined): readonly PendingTaskWorktree[] {
  const pending = useMutationState({
    filters: { mutationKey: creationKey, exact: true, status: 'pending' },
    select: ({ mutationId, state }) => ({ id: mutationId, ...(state.variables as WorktreeCreation) }),
  })
  return useMemo(() => {
    const own = pending.filter((creation) => taskId !== undefined && creation.taskId === taskId)
    return own.length > 0 ? own.map(({ id, repoConfig }) => ({ id, repoConfig })) : nonePending
  }, [pending, taskId])
}

/** Removes a worktree from the task. The folder stays on the disk. */
export const useRemoveTaskWorktree = taskAction(
  'taskAction.failed.remove',
  ({ app }, { taskId, worktreeId }: { taskId: string; worktreeId: string }) =>
    app.removeTaskWorktree(taskId, worktreeId),
)

/** Adds the worktree or folder at a path to the task. A folder that Orvane doesn't know yet is registered first. */
export const useAttachFolderToTask = taskAction(
  'taskAction.failed.add',
  ({ app }, input: { taskId: string; cwd: string }) => app.attachFolderToTask(input),
)
