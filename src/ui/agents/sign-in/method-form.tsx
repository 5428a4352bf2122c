/*
 * Shows a field for each variable of a sign-in method and hands the entered values to the caller,
 * which does the signing in. For an editable method the stored values are loaded first, and the
 * form mounts only once that has settled, because it copies them into its state a single time.
 * Stored secrets are known by name, so a required field may stay empty when its secret is already
 * kept.
 */
import { useId, useState, type FormEvent } from 'react'
import type { AuthVariable } from '#common/agents/auth-methods.ts'
import type { StoredFormValues } from '#common/agents/sign-in.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAdapterAuthFormValues } from '#ui/work/agents/adapter-queries.ts'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { AuthStepFooter, SignInFailureDetails } from './sign-in-parts.tsx'
import styles from './sign-in.module.css'
import type { SignInStepProps } from './step.ts'

interface MethodFormProps extends SignInStepProps {
  vars: readonly AuthVariable[]
  busy: boolean
  failure: string | null
  /**
   * Gets the values as typed, untrimmed. A kept secret that the person didn't touch may be missing
   * from them.
   */
  onSubmit: (values: Record<string, string>) => void
}

/** The form of a sign-in method, filled with what was entered last. */
export function AuthMethodStoredValues(props: MethodFormProps) {
  const t = useTranslation()
  const { method, target } = props
  const isEditable = method.editable === true
  // Called ahead of the early returns, as hooks must be. For a method that isn't editable the
  // result is ignored.
  const stored = useAdapterAuthFormValues(target.adapterId, method.id, target.accountId, isEditable)
  if (!isEditable) return <MethodForm {...props} stored={null} storedUnreadable={false} />
  if (stored.isPending) return <LoadingStatus label={t('settings.agents.authLoading')} />
  // A failed read still opens the form, with a notice, so the person can type the values anew.
  return <MethodForm {...props} stored={stored.data ?? null} storedUnreadable={stored.isError} />
}

interface FilledFormProps extends MethodFormProps {
  stored: StoredFormValues | null
  storedUnreadable: boolean
}

function MethodForm({ method, vars, busy, failure, onBack, onSubmit, stored, storedUnreadable }: FilledFormProps) {
  const t = useTranslation()
  const formId = useId()
  // The initialiser runs on mount alone, so a later change of `stored` can't overwrite what is
  // being typed. Spreading a missing record gives an empty one.
  const [values, setValues] = useState<Record<string, string>>(() => ({ ...stored?.values }))
  const isKept = ({ name }: AuthVariable) => stored?.storedSecrets.includes(name) ?? false
  // A required variable whose value is two blanks holds the form back, unless its name is among
  // the stored secrets. A method without variables is ready at once.
  const isReady = vars.every((variable) => variable.optional || isKept(variable) || values[variable.name]?.trim())
  const link = 'link' in method ? safeLink(method.link ?? undefined) : undefined

  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Checked here as well as on the button, so no other way of submitting the form can send it
    // unready or twice.
    if (isReady && !busy) onSubmit(values)
  }
  return (
    <form id={formId} className={styles.form} onSubmit={submit}>
      {storedUnreadable && <p role="status">{t('agentSignIn.form.unreadable')}</p>}
      {vars.map((variable, index) => {
        const { name, label, optional, secret, kind } = variable
        // One set of props serves both the text area and the input. The id starts with the form's
        // own, so equal variable names in two forms don't clash.
        const control = {
          id: `${formId}-${name}`,
          value: values[name] ?? '',
          spellCheck: false,
          autoComplete: 'off',
          autoFocus: index === 0,
          className: styles.code,
          // The event is typed by the little that is read from it, which fits both kinds of
          // control.
          onChange: ({ currentTarget }: { currentTarget: { value: string } }) =>
            setValues((before) => ({ ...before, [name]: currentTarget.value })),
        }
        return (
          <Field
            key={name}
            label={label ?? name}
            htmlFor={control.id}
            optional={optional}
            help={isKept(variable) && t('agentSignIn.form.stored')}
          >
            {kind === 'env_block' ? (
              <TextArea {...control} rows={2} />
            ) : (
              <Input {...control} size="md" type={secret ? 'password' : 'text'} />
            )}
          </Field>
        )
      })}
      {link && (
        <a href={link} target="_blank" rel="noopener noreferrer">
          {t('agentSignIn.form.link')}
        </a>
      )}
      {failure !== null && <SignInFailureDetails message={failure} />}
      <AuthStepFooter
        onBack={onBack}
        busy={busy}
        primaryLabel={t('agentSignIn.submit')}
        primaryType="submit"
        primaryDisabled={!isReady}
      />
    </form>
  )
}
