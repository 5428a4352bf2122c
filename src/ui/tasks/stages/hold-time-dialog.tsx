/*
 * Asks for a date and a time in a modal form and puts the given task on hold until then. The
 * field's local text is the one state that changes: the quick choices and typing both write it,
 * and the wake time is parsed from it on each render. Submitting sends a single on-hold request
 * and closes; cancelling or dismissing closes without sending.
 */
import { useId, useState } from 'react'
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
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { holdTimeChoices } from './hold-times.ts'
import { useSendTaskStage } from './use-send-task-stage.ts'
import styles from './stages.module.css'

/** As a field for a date and a time takes it: the local time, without seconds. */
const fieldValue = (at: Date) =>
  new Date(at.getTime() - at.getTimezoneOffset() * 60 * 1000).toISOString().slice(0, 'YYYY-MM-DDTHH:MM'.length)

interface HoldTimeDialogProps {
  task: TaskSummary
  onClose: () => void
}

/** Puts a task on hold until a time. */
export function HoldTimeDialog({ task, onClose }: HoldTimeDialogProps) {
  const t = useTranslation()
  const id = useId()
  const send = useSendTaskStage()
  // Fixed at mounting, so that the choices, the field's minimum and the check below share one
  // moment however often this renders.
  const [openedAt] = useState(() => Date.now())
  const choices = holdTimeChoices(openedAt)
  // The assertion holds because holdTimeChoices leaves out 'week' on Sundays but has 'tomorrow' on
  // every day. Opened on a Tuesday at 15:20, the field starts at Wednesday 09:00.
  const [value, setValue] = useState(() => fieldValue(choices.find(({ key }) => key === 'tomorrow')!.at))
  const at = new Date(value)
  // An emptied field parses to an invalid date, whose NaN fails this comparison, so confirm never
  // reaches toISOString, which would throw. Opened at 10:15:30, the field's minimum is 10:15, yet
  // choosing it leaves the button disabled, since 10:15:00 is already past.
  const isLater = at.getTime() > openedAt

  function confirm() {
    void send([
      {
        request: { taskId: task.id, stage: 'on-hold', wake: { on: 'time', at: at.toISOString() } },
        title: task.name,
      },
    ])
    // Doesn't wait for the answer: the dialog is gone while the request is still under way.
    onClose()
  }
  return (
    <Dialog open onOpenChange={(next) => !next && onClose()}>
      <DialogContent aria-describedby={undefined}>
        <form
          className={styles.holdForm}
          onSubmit={(event) => {
            event.preventDefault()
            if (isLater) confirm()
          }}
        >
          <DialogHeader>
            <DialogTitle>{t('dashboard.holdUntil.timeTitle', { name: task.name })}</DialogTitle>
          </DialogHeader>
          <div className={styles.choices}>
            {choices.map((choice) => (
              <Button key={choice.key} size="sm" onClick={() => setValue(fieldValue(choice.at))}>
                {t(`dashboard.holdUntil.${choice.key}`)}
              </Button>
            ))}
          </div>
          <Field label={t('dashboard.holdUntil.time')} htmlFor={id}>
            <Input
              id={id}
              type="datetime-local"
              value={value}
              min={fieldValue(new Date(openedAt))}
              onChange={(event) => setValue(event.target.value)}
            />
          </Field>
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary" disabled={!isLater}>
              {t('approvals.stage.on-hold')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
