/*
 * Works out whether a session's folder is gone but can be made again, and makes it.
 * `useMissingSessionPlace` loads the task's resources and the repositories, hands them to the pure
 * `missingSessionPlace`, and returns the parts of the result that a view needs. Its `recreate`
 * passes the same place on to `useRecreatePlace`, which picks the mutation by `kind`.
 */
import { useQuery } from '@tanstack/react-query'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import { folderWorktreeId } from '#common/terminal/calls.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useRecreateTaskFolder, useRecreateWorktree, useTaskResources } from '#ui/work/tasks/task-resources.ts'

/** The missing folder of a session, when it can be made again. */
export type MissingPlace =
  | {
      kind: 'worktree'
      path: string
      branch: string
      repoPath: string
      repoId: string
      worktreeId: string
      /** Orvane has cleaned the worktree up itself, so it restores it without asking. */
      reclaimed: boolean
    }
  | { kind: 'folder'; path: string; resourceId: string }

/**
 * Besides testing, this narrows the type, so that `path` and `branch` can be used without null
 * checks below. A main worktree is never offered.
 */
const canRecreate = (
  worktree: WorktreeResource,
): worktree is WorktreeResource & { path: string; branch: string; goneAt: string } =>
  worktree.goneAt !== null && !worktree.isMain && worktree.path !== null && worktree.branch !== null

export function missingSessionPlace(
  resources: readonly TaskResourceRecord[],
  repos: readonly Pick<RepoRecord, 'id' | 'path'>[],
  worktreeId: string,
  repoId: string,
): MissingPlace | undefined {
  // A task's own folder belongs to no repository.
  if (repoId === '') return undefined
  const worktree = resources.find(
    (resource): resource is WorktreeResource => resource.kind === 'worktree' && resource.worktreeId === worktreeId,
  )
  // A worktree that is found settles the answer: if it is still there, or its repository isn't in
  // `repos`, the result is undefined and no folder is looked for.
  if (worktree) {
    const repo = repos.find(({ id }) => id === worktree.repo.id)
    if (!repo || !canRecreate(worktree)) return undefined
    const { path, branch, reclaimedAt } = worktree
    return {
      kind: 'worktree',
      path,
      branch,
      repoPath: repo.path,
      repoId: repo.id,
      worktreeId,
      reclaimed: reclaimedAt !== null,
    }
  }
  const folder = resources.find(
    (resource) => resource.kind === 'folder' && folderWorktreeId(resource.resourceId) === worktreeId,
  )
  // Covers both no match and a folder that is on disk. The check of `kind` also narrows the type
  // for the next line.
  if (folder?.kind !== 'folder' || folder.onDisk) return undefined
  return { kind: 'folder', path: folder.path, resourceId: folder.resourceId }
}

interface RecreateOptions {
  /** Restore a worktree that Orvane has cleaned up. It may be cleaned up again later. */
  restore?: boolean
}

/** Makes a session's folder again. The caller reports a failure. */
export function useRecreatePlace() {
  const folder = useRecreateTaskFolder({ failed: null })
  const worktree = useRecreateWorktree({ failed: null })
  return {
    recreate: async (place: MissingPlace, taskId: string, options: RecreateOptions = {}): Promise<void> => {
      // `mutateAsync` rejects when the mutation fails, so the failure reaches whoever awaits
      // `recreate`.
      if (place.kind === 'folder') await folder.mutateAsync({ taskId, resourceId: place.resourceId })
      else await worktree.mutateAsync({ taskId, ...place, options })
    },
    isPending: folder.isPending || worktree.isPending,
  }
}

/** Whether a session's folder is missing, and the function that makes it again. */
export function useMissingSessionPlace(
  { taskId, repoId, worktreeId }: Pick<SessionRecord, 'taskId' | 'repoId' | 'worktreeId'>,
  { enabled = true }: { enabled?: boolean } = {},
) {
  const { app } = useBackendClient()
  const resources = useTaskResources(taskId, { enabled })
  const repos = useQuery({ queryKey: queryKeys.repos(), queryFn: () => app.getRepos(), enabled })
  const { recreate, isPending } = useRecreatePlace()
  // While the resources are loading, the empty list gives undefined, the same result as for a
  // folder that isn't missing. A caller therefore has to look at `ready` as well.
  const place = enabled ? missingSessionPlace(resources.data ?? [], repos.data ?? [], worktreeId, repoId) : undefined
  return {
    kind: place?.kind,
    path: place?.path,
    branch: place?.kind === 'worktree' ? place.branch : undefined,
    autoRestore: place?.kind === 'worktree' && place.reclaimed,
    async recreate(options?: RecreateOptions): Promise<void> {
      // With nothing to make again, this resolves without doing anything. A folder needs its task,
      // whereas a worktree without one is sent with an empty task id.
      if (!place || (place.kind === 'folder' && taskId === undefined)) return
      await recreate(place, taskId ?? '', options)
    },
    isPending,
    ready: !enabled || taskId === undefined || (!resources.isPending && !repos.isPending),
  }
}
