/*
 * Holds the pieces that sign-in steps share: a row with the program's link, the footer with its
 * buttons, and two views of a failure. Both failure views split the message with splitFailure and
 * show the output in a block of its own only when there is some. The footer doesn't track progress
 * itself: the step tells it by props whether it is busy, and whether the main button may be
 * pressed.
 */
import { CircleAlert, ExternalLink } from 'lucide-react'
import { useEffect, useId, useRef } from 'react'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button, type ButtonProps } from '#ui/components/primitives/button/button.tsx'
import { DialogFooter } from '#ui/components/primitives/dialog/dialog.tsx'
import { Alert, AlertDescription, AlertTitle } from '#ui/components/surfaces/cards.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isWebAddress, openExternalAddress } from '#ui/foundation/links/external-address.ts'
import { splitFailure } from './failure-text.ts'
import styles from './sign-in.module.css'

/** Opens an address that the sign-in program has named. It can also be copied, for a browser elsewhere. */
export function SignInLinkRow({ url, openLabel }: { url: string; openLabel: string }) {
  const t = useTranslation()
  const id = useId()
  // An address that isn't a web address gets no button, but still stands in the field to be
  // copied. Focusing the field selects all of it.
  return (
    <div className={styles.group}>
      {isWebAddress(url) && (
        <Button size="sm" autoFocus onClick={() => openExternalAddress(url)}>
          <ExternalLink aria-hidden />
          {openLabel}
        </Button>
      )}
      <Field label={t('settings.agents.signInLinkLabel')} htmlFor={id}>
        <Input
          key={url}
          id={id}
          readOnly
          value={url}
          className={styles.code}
          onFocus={({ currentTarget }) => currentTarget.select()}
        />
      </Field>
    </div>
  )
}

interface AuthStepFooterProps {
  /** Absent where there is nothing to go back to. */
  onBack?: (() => void) | undefined
  /**
   * Locks the back button and shows the main one as loading.
   */
  busy?: boolean
  /** The label of the main button. Without it there is none, and the step goes on by itself. */
  primaryLabel?: string
  /**
   * Can be left out for a button of type 'submit', where the form's own handler does the work.
   */
  primaryOnClick?: () => void
  primaryType?: ButtonProps['type']
  /** The id of the form that the button sends. */
  primaryForm?: string
  /**
   * Holds back the main button alone; the person can still go back.
   */
  primaryDisabled?: boolean
  /**
   * Moves the focus to the main button whenever it becomes usable, not just when the footer first
   * appears.
   */
  autoFocusPrimary?: boolean
}

/**
 * The back button appears only with `onBack`, and the main one only with `primaryLabel`; the two
 * don't depend on each other.
 */
export function AuthStepFooter({
  onBack,
  busy = false,
  primaryLabel,
  primaryOnClick,
  primaryType = 'button',
  primaryForm,
  primaryDisabled = false,
  autoFocusPrimary = false,
}: AuthStepFooterProps) {
  const t = useTranslation()
  const primary = useRef<HTMLButtonElement>(null)
  // Turns false while the step is busy and true again afterwards. So when a press fails, the
  // effect below runs once more and gives the button back the focus, ready for another try.
  const takesFocus = autoFocusPrimary && !busy && !primaryDisabled
  useEffect(() => {
    // Without a label there is no main button, the ref stays null, and nothing is focused.
    if (takesFocus) primary.current?.focus()
  }, [takesFocus])
  return (
    <DialogFooter>
      {onBack && (
        <Button variant="quiet" disabled={busy} onClick={onBack}>
          {t('settings.agents.authMethodBack')}
        </Button>
      )}
      {primaryLabel && (
        <Button
          ref={primary}
          variant="primary"
          type={primaryType}
          form={primaryForm}
          loading={busy}
          disabled={primaryDisabled}
          onClick={primaryOnClick}
        >
          {primaryLabel}
        </Button>
      )}
    </DialogFooter>
  )
}

/** Why a sign-in failed, and what its program printed. */
export function SignInFailureDetails({ message }: { message: string }) {
  // A message without an empty line is all cause, and no output block appears.
  const { cause, output } = splitFailure(message)
  return (
    <div role="alert" className={styles.group}>
      <p className={styles.failure}>{cause}</p>
      {output && <pre className={styles.output}>{output}</pre>}
    </div>
  )
}

interface AuthMethodsFailedAlertProps {
  adapterName: string
  message: string
  onRetry: () => void
}

/**
 * Unlike SignInFailureDetails, this stands for the list of methods as a whole, and so names the
 * agent and offers a retry.
 */
export function AuthMethodsFailedAlert({ adapterName, message, onRetry }: AuthMethodsFailedAlertProps) {
  const t = useTranslation()
  const { cause, output } = splitFailure(message)
  return (
    <Alert variant="destructive">
      <CircleAlert aria-hidden />
      <AlertTitle>{t('settings.agents.authMethodsFailed', { name: adapterName })}</AlertTitle>
      <AlertDescription>
        <p>{cause}</p>
        {output && <pre className={styles.output}>{output}</pre>}
        <Button size="sm" onClick={onRetry}>
          {t('agent.retry')}
        </Button>
      </AlertDescription>
    </Alert>
  )
}
