/*
 * Lists the deleted notes of a task behind a toggle and restores them one at a time. Each row
 * names its note, tells who changed it last and when, and sends the restore with the version it
 * was shown at. A successful restore travels back up with the title, so that the list can announce
 * it, tell its caller and take care of the focus.
 */
import { useQuery } from '@tanstack/react-query'
import { Undo2 } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import type { NoteHistorySummary } from '#common/tasks/notes.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSessionRoster } from '#ui/session/data/roster.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { taskNoteRevisionQuery, useDeletedTaskNotes } from '#ui/work/tasks/notes.ts'
import { RevisionTime } from '#ui/tasks/resources/history/actor-label.tsx'
import { actorLabelText, displayActor, type SessionNames } from '#ui/tasks/resources/history/actors.ts'
import { useRestoreDeletedNote } from '#ui/tasks/resources/notes/deleted-notes.ts'
import { noteTitleText } from '#ui/work/notes/note-title.ts'
import styles from './deleted-notes.module.css'
import type { ResourceWriteAnnouncer } from './write-announcer.ts'

interface DeletedNotesProps {
  taskId: string
  announcer: ResourceWriteAnnouncer
  onRestored: (noteId: string) => void
}

/** Below the notes that a task has: who has deleted others, and the way back for each. */
export function DeletedNotes({ taskId, announcer, onRestored }: DeletedNotesProps) {
  const t = useTranslation()
  const { data: notes = [] } = useDeletedTaskNotes(taskId)
  const { data: sessions } = useSessionRoster(taskId, true)
  // Labels by session id, for naming who acted. Until the roster has loaded, the map is empty.
  const names = useMemo(() => new Map(sessions?.map(({ id, label }) => [id, label])), [sessions])
  const [isOpen, setOpen] = useState(false)
  const toggle = useRef<HTMLButtonElement>(null)
  // It stays for the focus of whoever has just restored the last one.
  if (notes.length === 0 && !isOpen) return null
  return (
    <section className={styles.deleted}>
      <Button ref={toggle} variant="ghost" size="xs" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {t('taskDetail.resources.deletedNotes')} <span className={styles.aside}>{notes.length}</span>
      </Button>
      {isOpen && (
        <ul>
          {notes.map((note) => (
            <DeletedNote
              key={note.id}
              taskId={taskId}
              note={note}
              names={names}
              onRestored={(title) => {
                // The title comes from the row, because for an untitled note only the row has
                // loaded the text it is named by.
                announcer.landed('restored', title)
                onRestored(note.id)
                // The button just pressed goes away with its row once the note leaves the list, so
                // the focus moves to the toggle, which remains while the list is open.
                toggle.current?.focus()
              }}
            />
          ))}
        </ul>
      )}
    </section>
  )
}

interface DeletedNoteProps {
  taskId: string
  note: NoteHistorySummary
  names: SessionNames
  onRestored: (title: string) => void
}

/**
 * Draws one deleted note. The mutation belongs to the row, so only the button of the note being
 * restored shows as loading.
 */
function DeletedNote({ taskId, note, names, onRestored }: DeletedNoteProps) {
  const t = useTranslation()
  const now = useNow()
  const { isPending, mutate } = useRestoreDeletedNote()
  const { id, version, lastActorKind, lastActorSessionId } = note
  // One without a title is known by how it begins.
  const { data: last } = useQuery({
    ...taskNoteRevisionQuery(useBackendClient(), { taskId, noteId: id }, version),
    enabled: !note.title,
  })
  // An untitled note that reads "\n\nBuy milk\nEggs" is called "Buy milk": trimming first keeps
  // blank lines at the top from giving an empty name. A title, a revision not loaded yet or an
  // empty text all lead to `noteTitleText`.
  const title = (!note.title && last?.content.trim().split('\n')[0]) || noteTitleText(t, note)
  // A missing actor kind is passed on as an empty string.
  const actor = displayActor({ actorKind: lastActorKind ?? '', actorSessionId: lastActorSessionId }, names)
  return (
    <li>
      <span className={styles.title}>{title}</span>
      <span className={styles.aside}>
        {actorLabelText(t, actor)} · <RevisionTime at={note.updatedAt} now={now} />
      </span>
      <Button
        variant="ghost"
        size="xs"
        loading={isPending}
        aria-label={t('taskDetail.resources.row.restoreNamed', { name: title })}
        onClick={() => mutate({ taskId, id, version }, { onSuccess: () => onRestored(title) })}
      >
        <Undo2 aria-hidden />
        {t('taskDetail.resources.row.restore')}
      </Button>
    </li>
  )
}
