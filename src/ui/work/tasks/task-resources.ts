import { queryOptions, useQuery } from '@tanstack/react-query'
import type { FsResourcePatch } from '#common/repositories/catalog.ts'
import type { ResourceStateChange } from '#common/tasks/resource-changes.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate as t } from '#ui/foundation/settings/locale.tsx'
import { taskAction, type TaskActionContext } from './task-action.ts'

interface TaskResourcesOptions {
  enabled?: boolean
  staleTime?: number
  refetchOnWindowFocus?: boolean
}

/** Everything that belongs to a task: worktrees, folders, files, notes and links. */
export const taskResourcesQuery = ({ app }: Pick<BackendClient, 'app'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.taskResources(taskId),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTaskResources(taskId),
  })

/** The resources of a task. Without a task id, nothing is read. */
export const useTaskResources = (
  taskId: string | undefined,
  { enabled = true, ...options }: TaskResourcesOptions = {},
) =>
  useQuery({
    ...taskResourcesQuery(useBackendClient(), taskId ?? ''),
    ...options,
    enabled: enabled && Boolean(taskId),
  })

interface ResourceOfTask {
  taskId: string
  resourceId: string
}

/** Adds a known folder or file to the task. */
export const useBindTaskFsResource = taskAction(
  'taskAction.failed.add',
  ({ app }, { taskId, resourceId }: ResourceOfTask) => app.bindTaskFsResource(taskId, resourceId),
)

/**
 * Removes a folder or file from the task. With `deleteOwned`, a copy that was stored for the task is deleted from the
 * disk.
 */
export const useRemoveFsResource = taskAction(
  'taskAction.failed.remove',
  ({ app }, { taskId, resourceId, deleteOwned }: ResourceOfTask & { deleteOwned?: boolean }) =>
    app.unbindTaskFsResource(taskId, resourceId, deleteOwned === undefined ? undefined : { deleteOwned }),
)

export const useRenameOwnedFile = taskAction(
  'taskAction.failed.rename',
  ({ app }, { taskId, resourceId, name }: ResourceOfTask & { name: string }) =>
    app.renameOwnedFile(taskId, resourceId, name),
)

export const useUpdateFsResource = taskAction(
  'taskAction.failed.rename',
  ({ app }, { resourceId, patch }: { resourceId: string; patch: FsResourcePatch }) =>
    app.updateFsResource(resourceId, patch),
)

interface HeldResources {
  taskId: string
  /** Ids from the task's list of resources. */
  ids: string[]
}

/** Archives or restores resources. Answers which ones were changed, and why others were not. */
export const useSetTaskResourceState = taskAction(
  'taskAction.failed.resources',
  ({ app }, { taskId, ids, state }: HeldResources & { state: ResourceStateChange }) =>
    app.setTaskResourceState(taskId, ids, state),
)

/** Delays removals further, so that they can still be undone. */
export const useRenewTaskResourceHolds = taskAction(
  'taskAction.failed.resources',
  ({ app }, { taskId, ids }: HeldResources) => app.renewTaskResourceHolds(taskId, ids),
)

export const useFinalizeTaskResourceRemovals = taskAction(
  'taskAction.failed.remove',
  ({ app }, { taskId, ids }: HeldResources) => app.finalizeTaskResourceRemovals(taskId, ids),
)

interface WorktreeToRecreate {
  taskId: string
  repoPath: string
  repoId: string
  worktreeId: string
  /** `restore`: also restore the uncommitted changes that were stored when the worktree was cleaned up. */
  options?: { restore?: boolean }
}

/** Makes a worktree again whose folder is gone, on its old branch or a new one. */
export const useRecreateWorktree = taskAction(
  'taskDetail.worktree.recreateFailed',
  ({ git }, { repoPath, repoId, worktreeId, options }: WorktreeToRecreate) =>
    git.recreateWorktree(repoPath, repoId, worktreeId, options),
  {
    succeeded({ earlierFiles }, place, context) {
      if (earlierFiles !== undefined)
        toast.warning({
          title: t('taskDetail.worktree.earlierFiles'),
          message: earlierFiles,
          duration: Infinity,
          showCopy: true,
          copyPayload: earlierFiles,
        })
      return readResourcesAgain(undefined, place, context)
    },
  },
)

/** Makes a folder of the task again that is gone from the disk. */
export const useRecreateTaskFolder = taskAction(
  'taskDetail.worktree.recreateFailed',
  ({ app }, { taskId, resourceId }: ResourceOfTask) => app.recreateTaskFolder(taskId, resourceId),
  { succeeded: readResourcesAgain },
)

function readResourcesAgain(_answer: unknown, { taskId }: { taskId: string }, { queryClient }: TaskActionContext) {
  return queryClient.invalidateQueries({ queryKey: queryKeys.taskResources(taskId), exact: true })
}
