import { useId, useState, type FormEvent } from 'react'
import { errorMessage } from '#common/text/error-message.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './sign-in.module.css'

/**
 * Sign-in programs wait on an address of their own computer, to which the browser is led in the end. A browser elsewhere
 * can't get there, so the person brings the address by hand. `send` answers why it was refused.
 */
export function CallbackForm({ send }: { send: (address: string) => Promise<string | null> }) {
  const t = useTranslation()
  const id = useId()
  const [address, setAddress] = useState('')
  const [failure, setFailure] = useState<string | null>(null)
  const [isSending, setSending] = useState(false)

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (address.trim() === '' || isSending) return
    setSending(true)
    setFailure(null)
    setFailure(await send(address.trim()).catch((err: unknown) => errorMessage(err)))
    setSending(false)
  }
  return (
    <form onSubmit={(event) => void submit(event)}>
      <Field
        label={t('agentSignIn.callback.label')}
        htmlFor={id}
        help={t('agentSignIn.callback.hint')}
        message={failure === null ? null : { tone: 'error', text: failure }}
      >
        <div className={styles.callback}>
          <Input
            id={id}
            autoComplete="off"
            spellCheck={false}
            className={styles.code}
            value={address}
            onChange={({ currentTarget }) => setAddress(currentTarget.value)}
          />
          <Button size="sm" type="submit" loading={isSending} disabled={address.trim() === ''}>
            {t('agentSignIn.callback.send')}
          </Button>
        </div>
      </Field>
    </form>
  )
}
