/*
 * Draws the inputs for a custom agent's name, command, arguments and environment, and on request a
 * choice of its kind. It keeps no state: an edit goes to the caller as a whole new form object and
 * comes back through `form`. Nothing is validated here, as the caller works out the environment
 * error and this code only shows it.
 */
import type { CustomAgentForm } from '#common/agents/custom-agents.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './add-agent-dialog.module.css'

interface CustomAgentFieldsProps {
  /**
   * Prefix of the DOM ids that tie the labels to their inputs: 'x' gives 'x-name' and 'x-command'.
   * Two of these forms on one page need different prefixes, or a label would lead to the wrong
   * input.
   */
  id: string
  form: CustomAgentForm
  onChange: (form: CustomAgentForm) => void
  /** What is wrong with the environment. */
  envError: string | undefined
  /** The agent may also be a program that runs in a terminal. */
  offersKinds?: boolean
}

/** The form fields of an agent that the person has added. */
export function CustomAgentFields({ id, form, onChange, envError, offersKinds = false }: CustomAgentFieldsProps) {
  const t = useTranslation()
  // Makes the handler for one member: `change('args')` answers an event whose value is '--fast'
  // with a copy of the form in which only `args` differs. The kind doesn't use it, because the
  // segmented control hands over the value itself and not an event.
  const change = (member: keyof CustomAgentForm) => (event: { currentTarget: { value: string } }) =>
    onChange({ ...form, [member]: event.currentTarget.value })
  // Where the kinds aren't offered, `form.kind` still travels along unchanged with each edit.
  return (
    <>
      <Field htmlFor={`${id}-name`} label={t('agentInstall.add.name')}>
        <Input id={`${id}-name`} size="md" value={form.name} onChange={change('name')} />
      </Field>
      {offersKinds && (
        <Field htmlFor={`${id}-kind`} label={t('settings.customAgents.kind')}>
          <SegmentedControl
            id={`${id}-kind`}
            className={styles.kind}
            aria-label={t('settings.customAgents.kind')}
            value={form.kind}
            options={[
              { value: 'acp', label: t('settings.agents.mode.chatTitle') },
              { value: 'terminal', label: t('settings.agents.mode.terminalTitle') },
            ]}
            onChange={(kind) => onChange({ ...form, kind })}
          />
        </Field>
      )}
      <Field htmlFor={`${id}-command`} label={t('agentInstall.add.command')} help={t('agentInstall.add.commandHelp')}>
        <Input
          id={`${id}-command`}
          size="md"
          spellCheck={false}
          className={styles.code}
          value={form.command}
          onChange={change('command')}
        />
      </Field>
      <Field htmlFor={`${id}-args`} label={t('agentInstall.add.args')} help={t('agentInstall.add.argsHelp')}>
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
        htmlFor={`${id}-env`}
        label={t('agentInstall.add.env')}
        help={t('agentInstall.add.envHelp')}
        message={envError ? { tone: 'error', text: envError } : null}
      >
        <TextArea
          id={`${id}-env`}
          rows={2}
          spellCheck={false}
          className={styles.code}
          value={form.env}
          onChange={change('env')}
        />
      </Field>
    </>
  )
}
