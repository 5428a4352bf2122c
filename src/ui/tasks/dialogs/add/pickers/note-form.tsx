import { useId, useState, type FormEvent } from 'react'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRegisterPickChanges } from '#ui/providers/add-dialog/pick-changes.tsx'
import { useAddTaskNote } from '#ui/tasks/data/notes.ts'
import type { ResourceWriteAnnouncer } from '../../list/write-announcer.ts'
import styles from './pickers.module.css'

interface NoteFormProps {
  taskId: string
  announcer: ResourceWriteAnnouncer
}

/** Writes a note that all agents of the task can read. */
export function NoteForm({ taskId, announcer }: NoteFormProps) {
  const t = useTranslation()
  const id = useId()
  const [title, setTitle] = useState('')
  const [content, setContent] = useState('')
  const { isPending, mutate } = useAddTaskNote()
  const isWritten = content.trim() !== ''
  const clear = () => {
    setTitle('')
    setContent('')
  }
  function add() {
    if (!isWritten || isPending) return
    const note = { content, title: title.trim() || null }
    mutate(
      { taskId, note },
      {
        onSuccess() {
          clear()
          announcer.landed('added', note.title ?? t('taskDetail.resource.untitledNote'))
        },
      },
    )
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
        <Input id={`${id}-title`} value={title} onChange={(event) => setTitle(event.currentTarget.value)} />
      </Field>
      <Field label={t('taskDetail.addDialog.note.content')} htmlFor={`${id}-content`}>
        <TextArea
          id={`${id}-content`}
          rows={4}
          autoFocus
          placeholder={t('taskDetail.addDialog.note.placeholder')}
          value={content}
          onChange={(event) => setContent(event.currentTarget.value)}
        />
      </Field>
      <Button type="submit" variant="primary" size="sm" aria-disabled={!isWritten} loading={isPending}>
        {t('taskDetail.addDialog.note.add')}
      </Button>
    </form>
  )
}
