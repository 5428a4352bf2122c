/*
 * Lets a person sign in or register through the browser and finish with a pasted code. The shared
 * signInHandOff decides what is shown: the two start buttons, or the form for the code once there
 * is a link. Exchanging the code yields a new sign-in state, which goes to the query cache, and
 * the gate that reads it from there moves on. A failure to start and a failed exchange are shown
 * in the same panel.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { CircleAlert } from 'lucide-react'
import { useRef, useState } from 'react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { AppIcon } from '#ui/components/primitives/icons/app-icon.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { applyAuthState } from '#ui/foundation/events/account-queries.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PreShellUpdateStrip } from '../updates/pre-shell-update-strip.tsx'
import styles from './gate.module.css'
import { SignInHandOffPanel, SignInStatusRow } from './sign-in-status.tsx'
import { openSignInPage, signInHandOff, useSignIn } from './sign-in.ts'
import { useCopyGlide } from './use-copy-glide.ts'

/**
 * The hand-off has three forms. Null shows the buttons alone, an error shows them below the
 * failure so that one can try again, and a url replaces them with HandOff.
 */
export function SignInScreen() {
  const t = useTranslation()
  const signIn = useSignIn()
  const handOff = usePageValue(signInHandOff)
  const copy = useRef<HTMLDivElement>(null)
  useCopyGlide(copy)
  // Both buttons share one mutation, so pending alone would make both of them spin; its variables
  // tell which mode was started.
  const isStarting = (mode: string) => signIn.isPending && signIn.variables === mode
  return (
    <main data-slot="sign-in-screen" className={styles.screen}>
      <PreShellUpdateStrip />
      <div ref={copy} className={styles.copy}>
        <div>
          <AppIcon className={styles.mark} />
        </div>
        <h1>{t('auth.signIn.title')}</h1>
        <p className={styles.lead}>{t('auth.signIn.detail')}</p>
        {handOff && 'url' in handOff ? (
          <HandOff url={handOff.url} />
        ) : (
          <>
            {handOff && <Failure message={handOff.error} />}
            <Button variant="primary" loading={isStarting('login')} onClick={() => signIn.mutate('login')}>
              {t('auth.signIn.login')}
            </Button>
            <Button variant="ghost" loading={isStarting('register')} onClick={() => signIn.mutate('register')}>
              {t('auth.signIn.register')}
            </Button>
          </>
        )}
      </div>
    </main>
  )
}

/** Refusals of a code that will never work, so it needn't stay in the field. */
const spentCodes = new Map<string | undefined, PlainMessageKey>([
  ['auth_code_expired', 'auth.error.codeExpired'],
  ['auth_no_pending_sign_in', 'auth.error.noPendingSignIn'],
  ['auth_account_mismatch', 'auth.error.accountMismatch'],
])

/**
 * An error with the code auth_code_expired gives its translated text and clears the input. One
 * with an unknown code or none keeps the input and shows its own message, or the general text if
 * that is empty.
 */
function describeSignInExchangeFailure(error: Error, t: Translator): { message: string; clearInput: boolean } {
  const spent = spentCodes.get(errorCodeOf(error))
  return { message: spent ? t(spent) : error.message || t('auth.error.exchangeFailed'), clearInput: Boolean(spent) }
}

/**
 * The code lives in this component, so cancelling, which sets the hand-off to null and unmounts
 * it, also discards what was typed.
 */
function HandOff({ url }: { url: string }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const queryClient = useQueryClient()
  const [code, setCode] = useState('')
  const exchange = useMutation({
    // Trimmed because pasted text often brings spaces or a line break along; isEmpty trims too, so
    // blanks alone are never sent.
    mutationFn: () => app.exchangeAuthCode(code.trim()),
    onSuccess: (state) => applyAuthState(queryClient, state),
    // Only a code that can't work again is removed. After any other failure it stays, and the same
    // code can be sent once more.
    onError: (err) => describeSignInExchangeFailure(err, t).clearInput && setCode(''),
  })
  const isEmpty = code.trim() === ''
  return (
    <>
      <SignInHandOffPanel />
      {exchange.error && <Failure message={describeSignInExchangeFailure(exchange.error, t).message} />}
      <form
        className={styles.code}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew, losing
          // the exchange.
          event.preventDefault()
          // The button is only marked with aria-disabled, which stops neither a click nor the
          // Enter key, so an empty code has to be turned away here. The pending check keeps a
          // second Enter from sending the same code twice.
          if (!isEmpty && !exchange.isPending) exchange.mutate()
        }}
      >
        <Input
          size="md"
          autoComplete="one-time-code"
          spellCheck={false}
          aria-label={t('auth.signIn.code')}
          placeholder={t('auth.signIn.code')}
          value={code}
          onChange={(event) => setCode(event.currentTarget.value)}
        />
        <Button type="submit" aria-disabled={isEmpty} loading={exchange.isPending}>
          {t('auth.signIn.submitCode')}
        </Button>
      </form>
      <div className={styles.actions}>
        <Button variant="ghost" size="sm" onClick={() => openSignInPage(url)}>
          {t('auth.signIn.openAgain')}
        </Button>
        <Button variant="ghost" size="sm" onClick={() => signInHandOff.set(null)}>
          {t('common.cancel')}
        </Button>
      </div>
    </>
  )
}

/**
 * Shows the same title for each failure and leaves the difference to the message. The row is
 * marked as an alert, so that a screen reader announces a failure that appears while the focus is
 * elsewhere.
 */
function Failure({ message }: { message: string }) {
  const t = useTranslation()
  return (
    <div className={styles.panel}>
      <SignInStatusRow
        alert
        icon={<CircleAlert aria-hidden className={styles.danger} />}
        title={t('auth.signIn.failed')}
        detail={message}
      />
    </div>
  )
}
