/*
 * Offers the three answers to a conflict: compare the texts, take the newer one, or keep one's
 * own. It holds no state; `NoteEditor` decides when it appears and what is compared.
 */
import { useQueryClient } from '@tanstack/react-query'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { discardNoteEdit, keepOwnText, type Note } from '#ui/work/notes/note-edits.ts'
import styles from './note.module.css'

interface NoteConflictProps {
  note: Note
  /** The person looks at what differs, in place of the editor. */
  isComparing: boolean
  /**
   * Receives the state wanted next, the opposite of `isComparing`.
   */
  onCompare: (isComparing: boolean) => void
}

/** Somebody has changed the note while the person wrote, who says which text stays. */
export function NoteConflict({ note, isComparing, onCompare }: NoteConflictProps) {
  const t = useTranslation()
  // Both hooks run on each render, since a click handler can't call them. Keeping one's own text
  // needs the backend and the query cache; dropping it needs neither.
  const parts = { client: useBackendClient(), queryClient: useQueryClient() }
  return (
    <div role="alert" className={styles.problem}>
      <span>{t('taskDetail.note.conflict')}</span>
      <Button size="xs" variant="ghost" aria-pressed={isComparing} onClick={() => onCompare(!isComparing)}>
        {t('taskDetail.note.compare')}
      </Button>
      <Button size="xs" onClick={() => discardNoteEdit(t, note.id)}>
        {t('taskDetail.note.takeNewer')}
      </Button>
      <Button size="xs" onClick={() => void keepOwnText(parts, note)}>
        {t('taskDetail.note.keepOwn')}
      </Button>
    </div>
  )
}
