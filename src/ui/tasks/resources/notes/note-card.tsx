/*
 * Shows one note as a card with a header of actions above either the reader, the editor or the
 * history. `useNoteCardState` holds the mode and the unsaved edit outside the editor, so they
 * outlast a switch between these views. Deleting goes through `useResourceRemoval`, whose target
 * opens the question.
 */
import { History, Pencil, Trash2 } from 'lucide-react'
import { useRef, useState } from 'react'
import type { NoteResource } from '#common/tasks/task-resources.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { Card } from '#ui/components/surfaces/cards.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RemoveResourceConfirm, useResourceRemoval } from '#ui/tasks/dialogs/resources/use-resource-removal.tsx'
import { NoteHistoryView } from '../history/note-history-view.tsx'
import { NoteEditor } from './note-editor.tsx'
import type { Note } from '#ui/work/notes/note-edits.ts'
import { NoteReader } from './note-reader.tsx'
import { noteTitleText } from '#ui/work/notes/note-title.ts'
import { NoteToolbar } from './note-toolbar.tsx'
import styles from './note.module.css'
import { useNoteCardState } from './use-note-card-state.ts'

interface NoteCardProps {
  taskId: string
  note: Note
  resource: NoteResource
}

/** A note among others. */
export function NoteCard({ taskId, note, resource }: NoteCardProps) {
  const t = useTranslation()
  const state = useNoteCardState(note)
  // With `closesOnFailure` false the question stays open when deleting fails, so the person can
  // try again from there.
  const removal = useResourceRemoval(taskId, { links: false, closesOnFailure: false })
  const [showsHistory, setShowsHistory] = useState(false)
  const body = useRef<HTMLDivElement>(null)
  const title = noteTitleText(t, note)
  const { isPrompt, editing, setEditing, editRef } = state
  // The history replaces the whole card, so an open editor is unmounted and saves on its way out.
  // The mode lives in this component, so going back leads to the editor again. The hooks have to
  // stay above this return.
  if (showsHistory) {
    return (
      <Card className={styles.card}>
        <NoteHistoryView
          taskId={taskId}
          note={note}
          title={title}
          editing={editing}
          onBack={() => setShowsHistory(false)}
        />
      </Card>
    )
  }
  // The pencil holds `editRef`, to which the editor returns the focus when it is done. It names no
  // place for the caret, unlike the document view. Deleting is not offered while the note is being
  // edited, nor for the prompt.
  return (
    <Card className={styles.card}>
      <header className={styles.cardHeader}>
        <h3>{title}</h3>
        <NoteToolbar title={title} content={note.content} />
        <IconButton size="xs" label={t('taskDetail.note.history')} onClick={() => setShowsHistory(true)}>
          <History aria-hidden />
        </IconButton>
        <IconButton
          ref={editRef}
          size="xs"
          label={t(editing ? 'taskDetail.note.read' : 'taskDetail.note.edit')}
          aria-pressed={editing}
          onClick={() => setEditing(!editing)}
        >
          <Pencil aria-hidden />
        </IconButton>
        {/* The prompt stays as long as its task. */}
        {!isPrompt && !editing && (
          <IconButton size="xs" label={t('common.delete')} onClick={() => removal.request(resource)}>
            <Trash2 aria-hidden />
          </IconButton>
        )}
      </header>
      {removal.target && (
        <RemoveResourceConfirm resource={resource} archives={false} onClose={removal.close} onConfirm={removal.run} />
      )}
      {editing ? (
        <NoteEditor taskId={taskId} note={note} state={state} />
      ) : (
        <NoteReader taskId={taskId} note={note} bodyRef={body} />
      )}
    </Card>
  )
}
