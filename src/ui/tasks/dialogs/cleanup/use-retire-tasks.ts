import { useState } from 'react'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { ArchiveOptions } from '#common/tasks/cleanup.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { taskAction } from '#ui/work/tasks/task-action.ts'
import { putCachedTask } from '#ui/work/tasks/tasks.ts'
import { noteDeletedHere } from '#ui/session/composer/drafts/use-deleted-while-writing.ts'

interface Retirement {
  taskIds: string[]
  options: ArchiveOptions
}

/** Fewer go in one request. More go in steps of these, and the next ones wait for their worktrees. */
const retiredAtOnce = 16

const useArchiveTasks = taskAction(
  'taskAction.failed.archive',
  ({ app }, { taskIds, options }: Retirement) => app.archiveTasks(taskIds, options),
  { succeeded: ({ tasks }, _variables, { queryClient }) => tasks.forEach((task) => putCachedTask(queryClient, task)) },
)

const useDeleteTasks = taskAction('taskAction.failed.delete', ({ app }, { taskIds, options }: Retirement) => {
  noteDeletedHere(taskIds)
  return app.deleteTasks(taskIds, options)
})

export interface RetirementProgress {
  done: number
  total: number
  /** The tasks that were not reached yet stay as they are. */
  cancel: () => void
}

/** Archives or deletes tasks together. `run` answers whether all that were reached went; each that did not is told of. */
export function useRetireTasks(operation: 'archive' | 'delete') {
  const archiving = useArchiveTasks()
  const deleting = useDeleteTasks()
  const [progress, setProgress] = useState<RetirementProgress>()
  const { isPending, mutateAsync } = operation === 'archive' ? archiving : deleting
  return {
    isPending: isPending || progress !== undefined,
    progress,
    async run(taskIds: string[], options: ArchiveOptions, guards: readonly WorktreeDeletionGuard[]): Promise<boolean> {
      const ending = new AbortController()
      const steps = inSteps(taskIds, options, guards)
      let error: string | undefined
      let isAnswered = true
      let done = 0
      for (const step of steps) {
        if (ending.signal.aborted || !isAnswered) break
        if (steps.length > 1) setProgress({ done, total: taskIds.length, cancel: () => ending.abort() })
        const answer = await mutateAsync(step).catch(() => undefined)
        isAnswered = answer !== undefined
        error ??= answer?.failures[0]?.error
        done += step.taskIds.length
      }
      setProgress(undefined)
      if (error !== undefined) toast.error({ title: translate(`taskAction.failed.${operation}`), message: error })
      return isAnswered && error === undefined
    },
  }
}

/** A worktree goes with the last of its tasks: before that, others still work in it. */
export function inSteps(
  taskIds: readonly string[],
  options: ArchiveOptions,
  guards: readonly WorktreeDeletionGuard[],
): Retirement[] {
  if (taskIds.length <= retiredAtOnce || !options.deleteWorktrees) return [{ taskIds: [...taskIds], options }]
  const steps: Retirement[] = []
  for (let from = 0; from < taskIds.length; from += retiredAtOnce) {
    const later = new Set(taskIds.slice(from + retiredAtOnce))
    const shared = guards.filter(({ otherTasks }) => otherTasks.some(({ taskId }) => later.has(taskId)))
    const keepWorktreeIds = [...(options.keepWorktreeIds ?? []), ...shared.map(({ worktreeId }) => worktreeId)]
    steps.push({
      taskIds: taskIds.slice(from, from + retiredAtOnce),
      options: { ...options, keepWorktreeIds, untilCleaned: true },
    })
  }
  return steps
}
