/*
 * Gathers the issues and pull requests known for a task into one object for the link previews,
 * from the task's own links and from its worktrees. It also tells whether either kind is still
 * being resolved.
 */
import { useMemo } from 'react'
import { useTaskLinkCorrelations } from '#ui/providers/data/link-correlations.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import type { TaskItems } from '#ui/providers/previews/link-preview-item.ts'

/** What the hosts say of a task's links, and of what they found by its branches. */
export function useTaskItems(taskId: string): { items: TaskItems | undefined; isResolving: boolean } {
  const { data: task } = useTask(taskId)
  const { issues, pullRequests, worktrees, issuesResolving, prsResolving } = useTaskLinkCorrelations(task ?? undefined)
  const items = useMemo(() => {
    const found = [...worktrees.values()]
    // Undefined rather than empty lists, so that callers can tell a task that isn't there from one
    // for which nothing was found.
    if (!task) return undefined
    return {
      task,
      issues: [...issues, ...found.flatMap((worktree) => worktree.issues)],
      pullRequests: [...pullRequests, ...found.flatMap((worktree) => worktree.pullRequests)],
    }
  }, [task, issues, pullRequests, worktrees])
  return { items, isResolving: issuesResolving || prsResolving }
}
