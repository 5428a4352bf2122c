/*
 * Asks for the passphrase of a signing key and hands back either what was typed or null. The field
 * is uncontrolled: its value is read from the element when the form is submitted, so no render
 * carries it. Submitting, cancelling and dismissing all go through one function, which reports the
 * secret as dealt with before it passes the answer on.
 */
import { KeyRound } from 'lucide-react'
import { useId, useRef, type FormEvent } from 'react'
import type { PassphraseRequest } from '#common/git/signing.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useUnsentSecret } from '#ui/components/primitives/dialog/unsent-secret.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../dialogs.module.css'

interface GpgPassphraseModalProps {
  /**
   * From the second attempt on, the field says that the last passphrase was rejected. The key id
   * stands in when the label is empty.
   */
  request: Pick<PassphraseRequest, 'keyId' | 'keyLabel' | 'attempts'>
  /** Null when the person declines. */
  onAnswer: (passphrase: string | null) => void
}

/** The passphrase stands in its field alone, never in the state of the page. */
export function GpgPassphraseModal({ request, onAnswer }: GpgPassphraseModalProps) {
  const t = useTranslation()
  const id = useId()
  const input = useRef<HTMLInputElement>(null)
  const { takesFocus, noteTyped, noteSent, layer } = useUnsentSecret()
  // Declining also ends the unsent state, since nothing typed is waiting to be sent any more.
  const answer = (passphrase: string | null) => {
    noteSent()
    onAnswer(passphrase)
  }
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // An empty field is sent as an empty string, which is an answer; only null declines.
    answer(input.current?.value ?? '')
  }
  // Open for as long as it is mounted. Dismissing it counts as declining, and the owner takes it
  // away by no longer rendering it.
  return (
    <Dialog open onOpenChange={(open) => !open && answer(null)}>
      <DialogContent {...layer}>
        <form className={styles.form} onSubmit={submit}>
          <DialogHeader icon={KeyRound}>
            <DialogTitle>{t('gpgPassphrase.title')}</DialogTitle>
            <DialogDescription>
              {t('gpgPassphrase.description', { key: request.keyLabel || request.keyId })}
            </DialogDescription>
          </DialogHeader>
          <Field
            label={t('gpgPassphrase.label')}
            htmlFor={id}
            message={request.attempts > 1 ? { tone: 'error', text: t('gpgPassphrase.rejected') } : null}
          >
            <Input
              id={id}
              ref={input}
              type="password"
              autoComplete="off"
              spellCheck={false}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- the dialog is there for nothing else
              autoFocus={takesFocus}
              onChange={({ target }) => noteTyped(target.value)}
            />
          </Field>
          <DialogFooter>
            <Button onClick={() => answer(null)}>{t('common.cancel')}</Button>
            <Button type="submit" variant="primary">
              {t('gpgPassphrase.submit')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
