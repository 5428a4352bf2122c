import { useMemo } from 'react'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { toChangesWorktree, type ChangesWorktree } from './changes-worktree.ts'

const noWorktrees: readonly ChangesWorktree[] = []

/** The worktrees of a task whose changes can be shown; none until they are known. */
export function useTaskChangesWorktrees(taskId: string | undefined): readonly ChangesWorktree[] {
  const { data } = useTaskResources(taskId)
  return useMemo(
    () =>
      data?.flatMap((resource) => (resource.kind === 'worktree' ? (toChangesWorktree(resource) ?? []) : [])) ??
      noWorktrees,
    [data],
  )
}
