/*
 * Reads a note and hands it to `children` once it is there, with a loading, failed or empty state
 * until then.
 */
import type { ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskNote } from '#ui/work/tasks/notes.ts'
import { DetailEmptyState } from '../detail/detail-frame.tsx'
import { useWatchedNote } from './deleted-notes.ts'
import type { Note } from '#ui/work/notes/note-edits.ts'
import styles from './note.module.css'

interface NoteLoaderProps {
  taskId: string
  noteId: string
  children: (note: Note) => ReactNode
}

export function NoteLoader({ taskId, noteId, children }: NoteLoaderProps) {
  const t = useTranslation()
  const { data: note, error, refetch } = useTaskNote(taskId, noteId)
  // The last argument is true only once a Markdown note has been read. The hook stands before the
  // returns, so it runs in each state.
  useWatchedNote(taskId, noteId, note?.type === 'markdown')
  // Tested before the error, so a note already read stays on the page when reading it again fails.
  if (note?.type === 'markdown') return children(note)
  if (error) {
    return (
      <div role="alert" className={styles.problem}>
        <span>{error.message}</span>
        <Button size="xs" onClick={() => void refetch()}>
          {t('taskDetail.note.readAgain')}
        </Button>
      </div>
    )
  }
  // Undefined means not answered yet. Any other value that gets this far isn't a Markdown note and
  // shows the empty state.
  return note === undefined ? <LoadingStatus label={t('common.loading')} /> : <DetailEmptyState />
}
