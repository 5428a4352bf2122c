/*
 * Turns a press on a row into the matching action: a new session, a new terminal, the dialog for
 * adding a resource, or the list of archived sessions. The first two are handed to callbacks,
 * while the dialogs are kept here and returned for the caller to render.
 */
import { useRef, useState, type ReactNode } from 'react'
import { TaskAddResourceDialog, useAddResourceDialog } from '../dialogs/add/task-add-resource-dialog.tsx'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import type { RailRow } from './rail/rail-sections.ts'
import { ArchivedSessionsDialog } from './sessions/archived-sessions-dialog.tsx'
import type { TaskPage } from './task-page.ts'

interface AdditionsOptions {
  page: TaskPage
  openNewSession: () => void
  requestTerminal: (beside: HTMLElement | null) => void
  restoreSession: (sessionId: string) => Promise<void>
}

/** What the rows do that add something to the task, or lead to what was put away. */
export function useAdditions({ page, openNewSession, requestTerminal, restoreSession }: AdditionsOptions): {
  add: (kind: RailRow['kind'], row: HTMLElement) => void
  dialogs: ReactNode
} {
  const { task, tabs, contents } = page
  const addDialog = useAddResourceDialog()
  // The row that opened the archive, handed to the dialog; a ref is enough because setting it
  // needs no redraw of its own.
  const opener = useRef<HTMLElement>(null)
  const [showsArchived, setShowsArchived] = useState(false)

  function openArchived(sessionId: string) {
    // The id is derived from the session, so it equals the one useTaskPage builds when it lands a
    // restored session.
    const previewId = previewIdOf({ kind: 'archived', sessionId })
    tabs.open({ kind: 'session-preview', previewId }, 'permanent', { focus: true })
  }
  return {
    add(kind, row) {
      if (kind === 'new-session') openNewSession()
      else if (kind === 'new-terminal') requestTerminal(row)
      else if (kind === 'add-resource') addDialog.open('kinds')
      else {
        // Every kind not named above ends here, so a new kind of row needs its own branch before
        // this one.
        opener.current = row
        setShowsArchived(true)
      }
    },
    dialogs: (
      <>
        <TaskAddResourceDialog taskId={task.id} dialog={addDialog} />
        {showsArchived && (
          <ArchivedSessionsDialog
            sessions={contents.archivedSessions ?? []}
            opener={opener}
            onOpen={openArchived}
            onRestore={(sessionId) => void restoreSession(sessionId)}
            onClose={() => setShowsArchived(false)}
          />
        )}
      </>
    ),
  }
}
