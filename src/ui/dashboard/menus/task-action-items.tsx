/*
 * Renders the entries of the row menu for a single task that is known only by its id. The row is
 * looked up among the dashboard's rows, and nothing is drawn while it isn't found. Stars, read
 * marks, stopping and restoring go through `useTaskActions`, while renaming, archiving and
 * deleting are handed to the shared `menuRequest`.
 */
import { useRouter } from '@tanstack/react-router'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import { useTaskActions } from '../lists/use-task-actions.tsx'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import { revealTaskOnDashboard } from '../page/reveal-task.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { menuRequest } from '#ui/work/menus/menu-requests.ts'
import { TaskRowItems } from './task-row-items.tsx'

interface TaskActionItemsProps {
  taskId: string
  parts: MenuParts
  /** Missing where the task is what is shown. */
  onOpen?: () => void
  /** A question comes that needs the room. */
  onLeave?: () => void
}

/** What can be done with a task that stands in no list, as the items of a menu. */
export function TaskActionItems({ taskId, parts, onOpen, onLeave }: TaskActionItemsProps) {
  const row = useDashboardRows()?.find(({ id }) => id === taskId)
  const router = useRouter()
  // The hook's `dialog` isn't rendered here, so its `archive` and `remove` must not be used: they
  // would wait in a dialog that nobody sees.
  const { toggleStar, toggleRead, stopAgents, restore } = useTaskActions(() => {})
  // `onLeave` runs before the request is set, so the surroundings can make room before the
  // question appears.
  const ask = (kind: 'archive' | 'delete') => (rows: readonly DashboardTaskRow[]) => {
    onLeave?.()
    menuRequest.set({ kind, tasks: rows.map(({ task }) => task) })
  }
  return (
    row && (
      <TaskRowItems
        rows={[row]}
        parts={parts}
        landing={null}
        rowKeys={false}
        actions={{
          open: onOpen ?? null,
          preview: null,
          locate:
            onOpen && row.task.status !== 'archived'
              ? ({ id }) => {
                  // Offered only for a task that isn't archived, and only where `onOpen` is given.
                  onLeave?.()
                  revealTaskOnDashboard(router, id)
                }
              : null,
          rename({ task }) {
            onLeave?.()
            menuRequest.set({ kind: 'rename', task })
          },
          star: toggleStar,
          toggleRead,
          stopAgents,
          restore,
          archive: ask('archive'),
          remove: ask('delete'),
          orderItems: () => null,
        }}
      />
    )
  )
}
