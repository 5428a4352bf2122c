/*
 * Draws the four text fields for an SSH host over a form that the parent owns. Each keystroke goes
 * up as a patch of one field, and the new form comes back through the props. The form is checked
 * on every render, and what is wrong appears at the field concerned.
 */
import { useId } from 'react'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../remote-settings.module.css'
import { findFormProblem, type HostForm } from '../wizard/wizard-state.ts'

interface AddressFieldsProps {
  form: HostForm
  disabled?: boolean
  /** An empty host counts as a fault. */
  showsMissing: boolean
  autoFocus?: boolean
  onChange: (patch: Partial<HostForm>) => void
  /** The person has left the field of the host. */
  onHostTyped?: () => void
}

/** Where an SSH host is, and what it is called here. */
export function AddressFields({
  form,
  disabled = false,
  showsMissing,
  autoFocus = false,
  onChange,
  onHostTyped,
}: AddressFieldsProps) {
  const t = useTranslation()
  const id = useId()
  // One problem at a time, so at most one field carries a message.
  const problem = findFormProblem(form)
  // The id is built from the field's name and must match the htmlFor of the Field around it.
  const bind = (name: keyof HostForm) => ({
    id: `${id}-${name}`,
    value: form[name],
    disabled,
    spellCheck: false,
    autoComplete: 'off',
    // Typing in the port gives { port: '22' }: the text as typed, not a number.
    onChange: ({ target }: { target: { value: string } }) => onChange({ [name]: target.value }),
  })
  const messageOf = (field: keyof HostForm) => {
    // A missing host is kept quiet until the parent asks for it, so an untouched form does not
    // open with an error. Other problems show at once.
    if (problem?.field !== field || (problem.key === 'remote.connectionProblem.hostMissing' && !showsMissing))
      return null
    return { tone: 'error', text: t(problem.key) } as const
  }
  return (
    <div className={styles.addressFields}>
      <Field
        label={t('remote.connectionFields.host')}
        htmlFor={`${id}-host`}
        message={messageOf('host')}
        className={styles.wide}
      >
        <Input
          {...bind('host')}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person came to write it
          autoFocus={autoFocus}
          placeholder={t('remote.wizard.hostPlaceholder')}
          onBlur={onHostTyped}
        />
      </Field>
      <Field label={t('remote.connectionFields.user')} htmlFor={`${id}-user`} optional message={messageOf('user')}>
        <Input {...bind('user')} />
      </Field>
      <Field label={t('remote.connectionFields.port')} htmlFor={`${id}-port`} optional message={messageOf('port')}>
        <Input {...bind('port')} inputMode="numeric" placeholder={String(defaultSshPort)} />
      </Field>
      <Field label={t('remote.connectionFields.name')} htmlFor={`${id}-name`} className={styles.wide}>
        <Input {...bind('name')} />
      </Field>
    </div>
  )
}
