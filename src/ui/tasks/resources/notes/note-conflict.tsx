import { useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { noteChangeRows } from '../history/change-rows.ts'
import { NoteChangeRows } from '../history/note-change-rows.tsx'
import { dropNoteEdit, keepOwnText, type Note, type NoteEdit } from './note-edits.ts'
import styles from './note.module.css'

/** Somebody has changed the note while the person wrote: they see what differs, and say which text stays. */
export function NoteConflict({ note, edit }: { note: Note; edit: NoteEdit | undefined }) {
  const t = useTranslation()
  const parts = { client: useBackendClient(), queryClient: useQueryClient() }
  const [isComparing, setComparing] = useState(false)
  if (!edit) return null
  return (
    <div className={styles.conflict}>
      <div role="alert" className={styles.problem}>
        <span>{t('taskDetail.note.conflict')}</span>
        <Button size="xs" variant="ghost" aria-expanded={isComparing} onClick={() => setComparing(!isComparing)}>
          {t('taskDetail.note.compare')}
        </Button>
        <Button size="xs" onClick={() => dropNoteEdit(note.id)}>
          {t('taskDetail.note.takeNewer')}
        </Button>
        <Button size="xs" onClick={() => void keepOwnText(parts, note)}>
          {t('taskDetail.note.keepOwn')}
        </Button>
      </div>
      {isComparing && <NoteChangeRows rows={noteChangeRows(note.content, edit.text)} />}
    </div>
  )
}
