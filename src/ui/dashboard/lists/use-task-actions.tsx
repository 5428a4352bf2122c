import { useState, type ReactNode } from 'react'
import { useStopSession } from '#ui/session/view/actions/lifecycle.ts'
import { useMarkSessionRead, useMarkSessionUnread } from '#ui/session/view/actions/seen.ts'
import { confirmStopAgents } from '#ui/shell/hosts/stop-agents.host.tsx'
import { useSetTaskStarred, useUnarchiveTask } from '#ui/work/tasks/tasks.ts'
import { TaskCleanupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import { summarizeTaskSessions } from '../menus/session-summary.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'

type Rows = readonly DashboardTaskRow[]

interface Cleanup {
  operation: 'archive' | 'delete'
  rows: Rows
  onDone: () => void
  onClose?: () => void
}

export interface TaskActions {
  toggleStar: (rows: Rows) => void
  /** Takes the unread marks off; without any, sets one on each task's last session. */
  toggleRead: (rows: Rows) => void
  markRead: (rows: Rows) => void
  /** Asks first. */
  stopAgents: (rows: Rows) => Promise<void>
  restore: (rows: Rows) => void
  /** Archives the tasks, after the question what becomes of their worktrees. */
  archive: (rows: Rows, onDone?: () => void) => void
  remove: (rows: Rows, onDone?: () => void) => void
  /** Asks the same, and answers whether the tasks were archived. */
  askToArchive: (rows: Rows) => Promise<boolean>
  dialog: ReactNode
}

const isArchived = ({ task }: DashboardTaskRow) => task.status === 'archived'
const sessionsOf = (rows: Rows) =>
  summarizeTaskSessions(
    rows.map(({ id }) => id),
    rows.flatMap(({ sessions }) => sessions),
  )

/** What can be done with one or several tasks of a list. `onClosed`: a dialog has gone, and with it the focus. */
export function useTaskActions(onClosed: () => void): TaskActions {
  const { mutate: setStarred } = useSetTaskStarred()
  const { mutate: unarchive } = useUnarchiveTask()
  const { mutate: markSessionRead } = useMarkSessionRead()
  const { mutate: markSessionUnread } = useMarkSessionUnread()
  const [cleanup, setCleanup] = useState<Cleanup>()

  const { mutate: stop } = useStopSession()
  const markRead = (rows: Rows) => sessionsOf(rows).unreadIds.forEach((sessionId) => markSessionRead({ sessionId }))
  const restore = (rows: Rows) => rows.filter(isArchived).forEach(({ id }) => unarchive({ taskId: id }))
  const ask = (operation: Cleanup['operation'], rows: Rows, onDone = () => {}) => {
    if (rows.length > 0) setCleanup({ operation, rows, onDone })
  }
  return {
    toggleStar(rows) {
      const starred = rows.some(({ task }) => !task.starred)
      for (const { id, task } of rows) if ((task.starred ?? false) !== starred) setStarred({ taskId: id, starred })
    },
    toggleRead(rows) {
      const { unreadIds, unreadTargetIds } = sessionsOf(rows)
      if (unreadIds.length > 0) markRead(rows)
      else for (const sessionId of unreadTargetIds) markSessionUnread({ sessionId })
    },
    async stopAgents(rows) {
      const { stoppableIds } = sessionsOf(rows)
      if (!(await confirmStopAgents({ kind: 'stop', count: stoppableIds.length }))) return
      for (const sessionId of stoppableIds) stop({ sessionId })
    },
    markRead,
    restore,
    archive: (rows, onDone) =>
      ask(
        'archive',
        rows.filter((row) => !isArchived(row)),
        onDone,
      ),
    remove: (rows, onDone) => ask('delete', rows, onDone),
    askToArchive: (rows) =>
      new Promise((resolve) =>
        setCleanup({
          operation: 'archive',
          rows,
          onDone: () => resolve(true),
          // What is done is told right after the dialog has closed.
          onClose: () => setTimeout(() => resolve(false)),
        }),
      ),
    dialog: cleanup && (
      <TaskCleanupDialog
        operation={cleanup.operation}
        tasks={cleanup.rows.map(({ task }) => task)}
        onClose={() => {
          setCleanup(undefined)
          cleanup.onClose?.()
          // The dialog gives the focus back first, where its opener is still there.
          setTimeout(onClosed)
        }}
        onDone={cleanup.onDone}
      />
    ),
  }
}
