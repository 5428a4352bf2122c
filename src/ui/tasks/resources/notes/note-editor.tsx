/*
 * Lets a person write in a note and keeps the text until the backend has it. Each change goes to
 * the `noteEdits` store through `writeNoteText`, and `saveNoteEdit` sends it when the editor loses
 * focus, is finished or is unmounted. A save that leaves a problem shows it above the text while
 * the editor is open, and as a toast or deletion notice once it is gone.
 */
import { useQueryClient } from '@tanstack/react-query'
import { Suspense, useEffect, useEffectEvent, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useEndsWithView } from '#ui/foundation/kept-view.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import detailStyles from '../detail/detail.module.css'
import { noteChangeRows } from '../history/change-rows.ts'
import { NoteChangeRows } from '../history/note-change-rows.tsx'
import { useDeletionNotice } from './deleted-notes.ts'
import { NoteConflict } from './note-conflict.tsx'
import { discardNoteEdit, holdNoteEdit, saveNoteEdit, writeNoteText, type Note } from '#ui/work/notes/note-edits.ts'
import { noteTitleText } from '#ui/work/notes/note-title.ts'
import styles from './note.module.css'
import { PlainEditor } from './plain-editor.tsx'
import type { NoteCardState } from './use-note-card-state.ts'

/**
 * Loaded on demand, so CodeMirror isn't fetched until a note is read or edited.
 */
const MarkdownEditor = trackLazyResidency(() => import('./markdown-editor.tsx'), 'MarkdownEditor')

/** Whoever reads a note may write in it next. */
export const preloadNoteEditor = (): void => logFailure('loading the editor of notes', MarkdownEditor.preload())

interface NoteEditorProps {
  taskId: string
  note: Note
  state: NoteCardState
}

/** Saves what is written when the person leaves it: another tab, another window, or done. */
export function NoteEditor({ taskId, note, state }: NoteEditorProps) {
  const t = useTranslation()
  const parts = { client: useBackendClient(), queryClient: useQueryClient() }
  const showTask = useShowTask()
  const tellDeletion = useDeletionNotice(taskId, note.id)
  const { edit, problem, opening, focusOnOpen, setEditing, editRef } = state
  const title = noteTitleText(t, note)
  const [isComparing, setComparing] = useState(false)
  // Checking `edit` as well lets the comparison below read `edit.text` without a further test.
  const hasConflict = problem?.kind === 'conflict' && edit !== undefined

  useEndsWithView(true)
  // An effect event sees the title and clients of the latest render, though the effect that calls
  // it runs just once. Nothing left over means that nothing is reported.
  const saveOnExit = useEffectEvent(async () => {
    const left = await saveNoteEdit(parts, note.id)
    if (!left) return
    // A deleted note can't be opened again, so it gets the deletion notice in place of the toast
    // with its "open" action.
    if (left.kind === 'gone') return tellDeletion(title)
    toast.warning({
      id: `note-unsaved:${note.id}`,
      title: t('taskDetail.note.unsaved', { name: title }),
      message: left.kind === 'failed' ? left.message : t('taskDetail.note.conflictKept'),
      actions: [
        {
          label: t('taskDetail.note.open'),
          effect: 'leaves',
          onClick: () => showTask({ taskId, note: { noteId: note.id } }),
        },
      ],
    })
  })
  // Does nothing unless an edit already existed when the editor was mounted.
  const saveLeftover = useEffectEvent(() => edit && void saveNoteEdit(parts, note.id))
  useEffect(() => holdNoteEdit(note.id), [note.id])
  useEffect(() => {
    // Typed before the page was loaded anew: whether it can be saved is worth knowing before more is written.
    saveLeftover()
    // The save ends after the editor has gone, so its outcome can't be shown in the rows below and
    // has to be told elsewhere.
    return () => void saveOnExit()
  }, [])

  // Shared by both editors, so the plain one can hand over to the Markdown one without losing
  // words. `??` keeps an edit of '' as it is: a note the person has emptied doesn't fill up again
  // with its saved content.
  const writing = {
    text: edit?.text ?? note.content,
    label: title,
    opening: opening ?? ({ at: 'end' } as const),
    focusOnOpen,
    onChange: (text: string) => writeNoteText(taskId, note, text),
  }

  async function finish() {
    // Any problem keeps the editor open, where its message and buttons are shown. Only a save that
    // leaves none goes back to reading.
    if (await saveNoteEdit(parts, note.id)) return
    setEditing(false)
    // The button comes back with the reader.
    requestAnimationFrame(() => editRef.current?.focus())
  }
  // The comparison replaces the editor just as long as there is a conflict, so the editor returns
  // once that is settled. The plain editor gets no `onLeave` or `onDone`; what is typed there is
  // saved later, at the latest on unmount.
  return (
    <div className={styles.editor}>
      {problem?.kind === 'failed' && (
        <div role="alert" className={styles.problem}>
          <span>{t('taskDetail.note.saveFailed', { reason: problem.message })}</span>
          <Button size="xs" onClick={() => discardNoteEdit(t, note.id)}>
            {t('taskDetail.note.discard')}
          </Button>
          <Button size="xs" onClick={() => void saveNoteEdit(parts, note.id)}>
            {t('taskDetail.note.saveAgain')}
          </Button>
        </div>
      )}
      {hasConflict && <NoteConflict note={note} isComparing={isComparing} onCompare={setComparing} />}
      {hasConflict && isComparing ? (
        <div className={detailStyles.body}>
          <NoteChangeRows rows={noteChangeRows(note.content, edit.text)} />
        </div>
      ) : (
        <Suspense fallback={<PlainEditor {...writing} />}>
          <MarkdownEditor {...writing} onLeave={() => void saveNoteEdit(parts, note.id)} onDone={() => void finish()} />
        </Suspense>
      )}
    </div>
  )
}
