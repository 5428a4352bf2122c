/*
 * Shows a dialog with a single field for a task's name and saves what was changed. The text is
 * local state that starts from `task.name` and doesn't follow the prop afterwards. Closing is left
 * to the parent through `onClose`, which cancelling, dismissing and a finished save all call.
 */
import { useId, useRef, useState, type FormEvent } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useUnsavedWork } from '#ui/foundation/helpers/use-unsaved-work.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAutofocusSelect } from '#ui/shell/hooks/use-autofocus-select.ts'
import { useUpdateTask } from '#ui/work/tasks/tasks.ts'
import styles from '#ui/components/menus/menu-labels.module.css'

interface RenameTaskDialogProps {
  task: Pick<TaskSummary, 'id' | 'name'>
  onClose: () => void
}

/** For menus that stand beside no name that could be edited in its place. */
export function RenameTaskDialog({ task, onClose }: RenameTaskDialogProps) {
  const t = useTranslation()
  const { mutate: update, isPending } = useUpdateTask()
  const [name, setName] = useState(task.name)
  // Compares the text as typed, so even an added space counts as unsaved until the dialog closes.
  useUnsavedWork(name !== task.name)
  const inputId = useId()
  const input = useRef<HTMLInputElement>(null)
  // The content below prevents the dialog's own autofocus, so placing the focus is left to this
  // hook and the ref on the input.
  useAutofocusSelect(input)
  function submit(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    const trimmed = name.trim()
    // Nothing is sent for a blank or unchanged name: with the name "Plan", both " Plan " and "   "
    // just close the dialog and keep "Plan".
    if (!trimmed || trimmed === task.name) return onClose()
    // Closes on success only, so after a failed update the dialog is still there with the typed
    // text.
    update({ taskId: task.id, name: trimmed }, { onSuccess: onClose })
  }
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent aria-describedby={undefined} onOpenAutoFocus={(event) => event.preventDefault()}>
        <form className={styles.dialogForm} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('taskDetail.header.rename')}</DialogTitle>
          </DialogHeader>
          <Field label={t('taskDetail.header.name')} htmlFor={inputId}>
            <Input id={inputId} ref={input} value={name} onChange={(event) => setName(event.currentTarget.value)} />
          </Field>
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" loading={isPending}>
              {t('common.save')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
