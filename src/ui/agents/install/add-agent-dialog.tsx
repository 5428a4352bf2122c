import { useId, useState, type FormEvent, type ReactNode } from 'react'
import {
  customAgentAdapterId,
  customAgentFromForm,
  customAgentsKey,
  isCustomAgentFormReady,
  putCustomAgent,
  readCustomAgents,
  type CustomAgentForm,
} from '#common/agents/custom-agents.ts'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-agent-dialog.module.css'

const emptyForm: CustomAgentForm = { name: '', command: '', args: '', env: '', kind: 'acp' }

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
  const { loaded, value: stored } = useAppSetting(customAgentsKey)
  const [form, setForm] = useState(emptyForm)
  const [badEnvLines, setBadEnvLines] = useState<readonly string[]>([])
  const save = useSetSetting()
  const change = (member: keyof CustomAgentForm) => (event: { currentTarget: { value: string } }) =>
    setForm({ ...form, [member]: event.currentTarget.value })

  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Saved before the others are known, the new agent would take their place.
    if (!loaded || !isCustomAgentFormReady(form) || save.isPending) return
    const read = customAgentFromForm(crypto.randomUUID(), form)
    setBadEnvLines('badEnvLines' in read ? read.badEnvLines : [])
    if (!('agent' in read)) return
    const { agent } = read
    const agents = putCustomAgent(readCustomAgents(JSON.stringify(stored ?? [])), agent)
    save.mutate(
      { key: customAgentsKey, value: JSON.stringify(agents) },
      {
        onSuccess() {
          setForm(emptyForm)
          onAdded(customAgentAdapterId(agent.id))
          onClose()
        },
      },
    )
  }
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>{t('agentInstall.add')}</DialogTitle>
            <DialogDescription>{t('agentInstall.add.help')}</DialogDescription>
          </DialogHeader>
          <Field id={`${id}-name`} label={t('agentInstall.add.name')}>
            <Input id={`${id}-name`} size="md" value={form.name} onChange={change('name')} />
          </Field>
          <Field id={`${id}-command`} label={t('agentInstall.add.command')} help={t('agentInstall.add.commandHelp')}>
            <Input
              id={`${id}-command`}
              size="md"
              spellCheck={false}
              className={styles.code}
              value={form.command}
              onChange={change('command')}
            />
          </Field>
          <Field id={`${id}-args`} label={t('agentInstall.add.args')} help={t('agentInstall.add.argsHelp')}>
            <TextArea
              id={`${id}-args`}
              rows={2}
              spellCheck={false}
              className={styles.code}
              value={form.args}
              onChange={change('args')}
            />
          </Field>
          <Field
            id={`${id}-env`}
            label={t('agentInstall.add.env')}
            help={t('agentInstall.add.envHelp')}
            error={badEnvLines.length > 0 && t('agentInstall.add.badEnvLines', { lines: badEnvLines.join(', ') })}
          >
            <TextArea
              id={`${id}-env`}
              rows={2}
              spellCheck={false}
              className={styles.code}
              status={badEnvLines.length > 0 ? 'error' : undefined}
              value={form.env}
              onChange={change('env')}
            />
          </Field>
          {save.error && (
            <p role="alert" className={styles.error}>
              {t('agentInstall.add.failed', { name: form.name.trim(), reason: save.error.message })}
            </p>
          )}
          <DialogFooter>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button
              type="submit"
              variant="primary"
              aria-disabled={!isCustomAgentFormReady(form)}
              loading={save.isPending || !loaded}
            >
              {t('agentInstall.add.confirm')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

interface FieldProps {
  id: string
  label: string
  help?: string
  error?: string | false
  children: ReactNode
}

const Field = ({ id, label, help, error, children }: FieldProps) => (
  <div className={styles.field}>
    <label htmlFor={id}>{label}</label>
    {children}
    {error ? (
      <p role="alert" className={styles.error}>
        {error}
      </p>
    ) : (
      help && <p className={styles.help}>{help}</p>
    )}
  </div>
)
