import { useId, useState, type FormEvent } from 'react'
import type { NewNote } from '#common/tasks/notes.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { isDefiniteRefusal } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { createUnsavedHold, holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
import { useRegisterPickChanges } from '#ui/providers/add-dialog/pick-changes.tsx'
import { useAddTaskNote } from '#ui/work/tasks/notes.ts'
import type { ResourceWriteAnnouncer } from '#ui/tasks/dialogs/list/write-announcer.ts'
import styles from './pickers.module.css'

interface NoteFormProps {
  taskId: string
  announcer: ResourceWriteAnnouncer
}

/** What was written for each task and not saved: closing the dialog, or a failure after it, loses nothing. */
const noteDrafts = new Map<string, NoteDraft>()
const emptyDraft = { title: '', content: '' }
type NoteDraft = typeof emptyDraft

/**
 * The note of each task that got no answer. It may have arrived: added again with the same words, it is the same one.
 */
const unanswered = new Map<string, NewNote>()

const holdPage = createUnsavedHold()

/** Keeps a note that is being written. It goes with the page, so the person is asked before that closes. */
function keepDraft(taskId: string, draft: NoteDraft): void {
  if (draft.title || draft.content) noteDrafts.set(taskId, draft)
  else noteDrafts.delete(taskId)
  holdPage(noteDrafts.size > 0)
}

/** Writes a note that all agents of the task can read. */
export function NoteForm({ taskId, announcer }: NoteFormProps) {
  const t = useTranslation()
  const id = useId()
  const [{ title, content }, setDraft] = useState(() => noteDrafts.get(taskId) ?? emptyDraft)
  const { isPending, mutateAsync } = useAddTaskNote()
  const isWritten = content.trim() !== ''
  function write(next: Partial<NoteDraft>) {
    const draft = { title, content, ...next }
    keepDraft(taskId, draft)
    setDraft(draft)
  }
  const clear = () => write(emptyDraft)
  /** Before what the person has written since. */
  function bringBack(sent: NoteDraft) {
    const now = noteDrafts.get(taskId) ?? emptyDraft
    const contents = [sent.content, now.content].filter((text) => text.trim() !== '')
    write({ title: now.title || sent.title, content: contents.join('\n\n') })
  }
  function add() {
    if (!isWritten || isPending) return
    const words = { content, title: title.trim() || null }
    const earlier = unanswered.get(taskId)
    const isAgain = earlier?.content === words.content && earlier.title === words.title
    const note = { ...words, id: isAgain ? earlier.id : crypto.randomUUID() }
    unanswered.delete(taskId)
    const release = holdUnsavedWork()
    clear()
    // The dialog may be gone before the answer comes. The mutation itself tells of a failure.
    void mutateAsync({ taskId, note })
      .then(
        () => announcer.landed('added', note.title ?? t('taskDetail.resource.untitledNote')),
        (err) => {
          if (!isDefiniteRefusal(err)) unanswered.set(taskId, note)
          bringBack({ title, content })
        },
      )
      .finally(release)
  }
  useRegisterPickChanges('note', { adds: isWritten ? 1 : 0, removes: 0 }, add, clear)
  return (
    <form
      className={styles.noteForm}
      onSubmit={(event: FormEvent) => {
        event.preventDefault()
        add()
      }}
    >
      <Field label={t('taskDetail.addDialog.note.title')} htmlFor={`${id}-title`} optional>
        <Input id={`${id}-title`} value={title} onChange={(event) => write({ title: event.currentTarget.value })} />
      </Field>
      <Field label={t('taskDetail.addDialog.note.content')} htmlFor={`${id}-content`}>
        <TextArea
          id={`${id}-content`}
          rows={4}
          autoFocus
          placeholder={t('taskDetail.addDialog.note.placeholder')}
          value={content}
          onChange={(event) => write({ content: event.currentTarget.value })}
        />
      </Field>
      <Button type="submit" variant="primary" size="sm" aria-disabled={!isWritten} loading={isPending}>
        {t('taskDetail.addDialog.note.add')}
      </Button>
    </form>
  )
}
