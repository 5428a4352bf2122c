/*
 * Lets the person pick how to sign in to a host and fill in what that way needs. The chosen values
 * live with the parent: each change goes up as a partial patch and comes back through `auth`.
 * `isAuthComplete` tells whether the chosen way has its key file or password.
 */
import { useId } from 'react'
import { Field } from '#ui/components/inputs/field.tsx'
import { RadioGroup, RadioOption } from '#ui/components/inputs/radio-groups.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { canAnswerSsh } from '#ui/remote/data/connect-failures.ts'
import { KeyFileChoice } from '../host/key-file-choice.tsx'
import type { HostAuth, HostAuthMode } from './wizard-state.ts'

/**
 * Worked out once, when the module loads, so `canAnswerSsh` has to give its answer by then.
 * Without it the password way is not offered.
 */
const modes = (['system', 'key', 'password'] as const satisfies readonly HostAuthMode[]).filter(
  (mode) => mode !== 'password' || canAnswerSsh(),
)

interface AuthFieldsProps {
  auth: HostAuth
  onChange: (patch: Partial<HostAuth>) => void
}

/** The password and the key file belong to their own way alone. */
export const isAuthComplete = ({ mode, password, identityFile }: HostAuth): boolean =>
  mode === 'system' || Boolean(mode === 'key' ? identityFile?.trim() : password)

/**
 * Choosing a way empties both the password and the key file in the same patch. This matters
 * because `toConnectionConfig` writes any `identityFile` it finds without looking at `mode`, so a
 * path left from `key` would otherwise end up in a `system` connection.
 */
export function AuthFields({ auth, onChange }: AuthFieldsProps) {
  const t = useTranslation()
  const id = useId()
  return (
    <>
      <RadioGroup aria-label={t('remote.wizard.header.auth')}>
        {modes.map((mode) => (
          <RadioOption
            key={mode}
            name="auth-mode"
            value={mode}
            title={t(`remote.wizard.auth.${mode}`)}
            description={t(`remote.wizard.auth.${mode}Help`)}
            checked={auth.mode === mode}
            onChange={() => onChange({ mode, password: '', identityFile: '' })}
          />
        ))}
      </RadioGroup>
      {auth.mode === 'key' && (
        <KeyFileChoice
          path={auth.identityFile ?? ''}
          allowsNone={false}
          onChange={(identityFile) => onChange({ identityFile })}
        />
      )}
      {auth.mode === 'password' && (
        <Field label={t('remote.cleanup.password')} htmlFor={id}>
          <Input
            id={id}
            type="password"
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person chose to type it
            autoFocus
            autoComplete="off"
            value={auth.password ?? ''}
            onChange={({ target }) => onChange({ password: target.value })}
          />
        </Field>
      )}
    </>
  )
}
