import type { WorktreeResource } from '#common/tasks/task-resources.ts'

/** A worktree whose changes can be shown. */
export interface ChangesWorktree {
  /** What origins name it by: the task's resource, or the worktree itself where there is no task. */
  resourceId: string
  worktreeId: string
  repoId: string
  repoName: string
  path: string
  /** Null while its head is detached, and where that isn't known. */
  branch: string | null
}

/** Nothing for a worktree that is gone from the disk. */
export const toChangesWorktree = (resource: WorktreeResource): ChangesWorktree | undefined =>
  resource.path === null || resource.goneAt !== null
    ? undefined
    : {
        resourceId: resource.id,
        worktreeId: resource.worktreeId,
        repoId: resource.repo.id,
        repoName: resource.repo.name,
        path: resource.path,
        branch: resource.branch,
      }
