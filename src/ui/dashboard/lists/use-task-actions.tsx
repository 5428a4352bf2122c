import { useState, type ReactNode } from 'react'
import { hasUnreadReply } from '#ui/session/view/status/session-facts.ts'
import { useMarkSessionRead } from '#ui/session/view/actions/seen.ts'
import { useSessionAction } from '#ui/session/view/actions/session-action.ts'
import { useSetTaskStarred, useUnarchiveTask } from '#ui/tasks/data/tasks.ts'
import { TaskCleanupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import type { DashboardTaskRow } from '../model/task-rows.ts'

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
  restore: (rows: Rows) => void
  /** They ask first what becomes of the worktrees. */
  archive: (rows: Rows, onDone?: () => void) => void
  remove: (rows: Rows, onDone?: () => void) => void
  /** Asks the same, and answers whether the tasks were archived. */
  askToArchive: (rows: Rows) => Promise<boolean>
  dialog: ReactNode
}

const isArchived = ({ task }: DashboardTaskRow) => task.status === 'archived'
const unreadOf = (rows: Rows) => rows.flatMap(({ sessions }) => sessions.filter(hasUnreadReply))

/** What can be done with one or several tasks of a list. `onClosed`: a dialog has gone, and with it the focus. */
export function useTaskActions(onClosed: () => void): TaskActions {
  const { mutate: setStarred } = useSetTaskStarred()
  const { mutate: unarchive } = useUnarchiveTask()
  const { mutate: markSessionRead } = useMarkSessionRead()
  const { mutate: markSessionUnread } = useSessionAction((agent, { sessionId }: { sessionId: string }) =>
    agent.markSessionUnread(sessionId),
  )
  const [cleanup, setCleanup] = useState<Cleanup>()

  const markRead = (rows: Rows) => unreadOf(rows).forEach(({ id }) => markSessionRead({ sessionId: id }))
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
      if (unreadOf(rows).length > 0) return markRead(rows)
      for (const { sessions } of rows) {
        const last = sessions.toSorted((one, other) => Date.parse(other.lastActiveAt) - Date.parse(one.lastActiveAt))[0]
        if (last) markSessionUnread({ sessionId: last.id })
      }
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
