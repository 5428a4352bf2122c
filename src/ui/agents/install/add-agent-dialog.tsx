/*
 * Holds the typed form of a new custom agent and turns it into an entry in the stored list of
 * custom agents. Submitting parses the form, then either shows the environment lines that couldn't
 * be read or saves through a shared-setting change. After a successful save the caller gets the
 * adapter id and the form is emptied. Cancelling or dismissing the dialog goes through the discard
 * question first, which ends in the same emptying step.
 */
import { useId, useState, type FormEvent } from 'react'
import {
  customAgentAdapterId,
  customAgentFromForm,
  customAgentsKey,
  emptyCustomAgentForm,
  isCustomAgentFormReady,
  putCustomAgent,
  readCustomAgents,
} from '#common/agents/custom-agents.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useDiscardQuestion } from '#ui/components/primitives/dialog/discard-question.tsx'
import { useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-agent-dialog.module.css'
import { CustomAgentFields } from './custom-agent-fields.tsx'

interface AddAgentDialogProps {
  open: boolean
  onClose: () => void
  /** Hears the new agent's id. */
  onAdded: (adapterId: string) => void
}

/** Makes any program that speaks the Agent Client Protocol an agent. */
export function AddAgentDialog({ open, onClose, onAdded }: AddAgentDialogProps) {
  const t = useTranslation()
  const id = useId()
  const [form, setForm] = useState(emptyCustomAgentForm)
  const [badEnvLines, setBadEnvLines] = useState<readonly string[]>([])
  const save = useChangeSharedSetting()
  // A caller can keep this component mounted with `open` false, so the state outlives a closing.
  // Without the reset, the next opening would show the old text.
  const finish = () => {
    setForm(emptyCustomAgentForm)
    onClose()
  }
  // The forms are compared by content, since each edit makes a new object. A letter typed and
  // deleted again therefore counts as no edit, and closing asks nothing.
  const { close, question } = useDiscardQuestion({
    edited: open && JSON.stringify(form) !== JSON.stringify(emptyCustomAgentForm),
    goesWithPage: true,
    description: t('agentInstall.add.discardBody'),
    onClose: finish,
  })

  const submit = (event: FormEvent) => {
    event.preventDefault()
    // The submit button is only `aria-disabled`, so a click or Enter still gets here. This line is
    // what stops an incomplete form and a second save while the first is running.
    if (!isCustomAgentFormReady(form) || save.isPending) return
    const read = customAgentFromForm(crypto.randomUUID(), form)
    // Set at each attempt, so that corrected lines also clear the earlier message.
    setBadEnvLines('badEnvLines' in read ? read.badEnvLines : [])
    if (!('agent' in read)) return
    const { agent } = read
    save.mutate(
      {
        key: customAgentsKey,
        // Works on the list handed in at the time of the change, not on one read while rendering,
        // so that agents added elsewhere are kept. A setting that isn't there counts as an empty
        // list. The value becomes text again because `readCustomAgents` parses text.
        change: (stored) => putCustomAgent(readCustomAgents(JSON.stringify(stored ?? [])), agent),
      },
      {
        onSuccess() {
          onAdded(customAgentAdapterId(agent.id))
          finish()
        },
      },
    )
  }
  return (
    <Dialog open={open} onOpenChange={(next) => !next && close()}>
      <DialogContent>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('agentInstall.add')}</DialogTitle>
            <DialogDescription>{t('agentInstall.add.help')}</DialogDescription>
          </DialogHeader>
          <CustomAgentFields
            id={id}
            form={form}
            onChange={setForm}
            envError={
              badEnvLines.length > 0 ? t('agentInstall.add.badEnvLines', { lines: badEnvLines.join(', ') }) : undefined
            }
          />
          {save.error && (
            <p role="alert" className={styles.error}>
              {t('agentInstall.add.failed', { name: form.name.trim(), reason: save.error.message })}
            </p>
          )}
          <DialogFooter>
            <Button onClick={close}>{t('common.cancel')}</Button>
            <Button
              type="submit"
              variant="primary"
              aria-disabled={!isCustomAgentFormReady(form)}
              loading={save.isPending}
            >
              {t('agentInstall.add.confirm')}
            </Button>
          </DialogFooter>
        </form>
        {question}
      </DialogContent>
    </Dialog>
  )
}
