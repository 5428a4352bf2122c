import type { ArchiveOptions } from '#common/tasks/cleanup.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { taskAction } from '#ui/tasks/data/task-action.ts'
import { putCachedTask } from '#ui/tasks/data/tasks.ts'
import { noteDeletedHere } from './use-deleted-while-writing.ts'

interface Retirement {
  taskIds: string[]
  options: ArchiveOptions
}

const useArchiveTasks = taskAction(
  'taskAction.failed.archive',
  ({ app }, { taskIds, options }: Retirement) => app.archiveTasks(taskIds, options),
  { succeeded: ({ tasks }, _variables, { queryClient }) => tasks.forEach((task) => putCachedTask(queryClient, task)) },
)

const useDeleteTasks = taskAction('taskAction.failed.delete', ({ app }, { taskIds, options }: Retirement) => {
  noteDeletedHere(taskIds)
  return app.deleteTasks(taskIds, options)
})

/** Archives or deletes tasks together. `run` answers whether all of them went; each that did not is told of. */
export function useRetireTasks(operation: 'archive' | 'delete') {
  const archiving = useArchiveTasks()
  const deleting = useDeleteTasks()
  const { isPending, mutateAsync } = operation === 'archive' ? archiving : deleting
  return {
    isPending,
    async run(taskIds: string[], options: ArchiveOptions): Promise<boolean> {
      const answer = await mutateAsync({ taskIds, options }).catch(() => undefined)
      const error = answer?.failures[0]?.error
      if (error !== undefined) toast.error({ title: translate(`taskAction.failed.${operation}`), message: error })
      return answer !== undefined && error === undefined
    },
  }
}
