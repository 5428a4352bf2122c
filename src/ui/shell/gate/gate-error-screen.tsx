/*
 * Fills the window when the gate can't let anybody through, with the reason, a retry and, where
 * they apply, buttons to sign in or out. The three reasons are written over each other, so the
 * last that applies wins: a rejected credential before a refused pairing, and that before the
 * message of the failed read. A sign-in started here leaves a hand-off, which swaps this screen
 * for the sign-in screen.
 */
import { Button } from '#ui/components/primitives/button/button.tsx'
import type { PairingKind } from '#ui/foundation/client/session-token.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SkyMessageScreen } from '../sky/sky-message-screen.tsx'
import { PreShellUpdateStrip } from '../updates/pre-shell-update-strip.tsx'
import { SignInScreen } from './sign-in-screen.tsx'
import { signInHandOff, useSignIn, useSignOut } from './sign-in.ts'

interface GateErrorScreenProps {
  /** The message of the read that failed; it may be empty. */
  message: string
  credentialRejected: boolean
  pairingRefusal: PairingKind | undefined
  allowSignOut: boolean
  isRetrying: boolean
  onRetry: () => void
}

export function GateErrorScreen(props: GateErrorScreenProps) {
  const { message, credentialRejected, pairingRefusal, allowSignOut, isRetrying, onRetry } = props
  const t = useTranslation()
  const signIn = useSignIn()
  const signOut = useSignOut()
  // The hook stands first in the condition so that it runs on every render, as React demands;
  // after the && it would be skipped whenever the credential is fine.
  if (usePageValue(signInHandOff) && credentialRejected) return <SignInScreen />

  // Uses || and not ??, because an empty message must also give way to the general text.
  let texts = { title: t('auth.gate.error.title'), body: message || t('auth.gate.error.detail') }
  if (pairingRefusal) texts = { title: t('connection.refused.title'), body: t('connection.refused.detail') }
  if (credentialRejected)
    texts = { title: t('auth.gate.error.rejectedTitle'), body: t('auth.gate.error.rejectedDetail') }
  return (
    <SkyMessageScreen
      {...texts}
      strip={<PreShellUpdateStrip />}
      action={
        <>
          {credentialRejected && (
            <Button variant="primary" loading={signIn.isPending} onClick={() => signIn.mutate('login')}>
              {t('auth.signIn.login')}
            </Button>
          )}
          <Button variant={credentialRejected ? 'secondary' : 'primary'} loading={isRetrying} onClick={onRetry}>
            {t('auth.gate.error.retry')}
          </Button>
          {allowSignOut && (
            <Button variant="ghost" loading={signOut.isPending} onClick={() => signOut.mutate()}>
              {t('auth.signIn.signOut')}
            </Button>
          )}
        </>
      }
    />
  )
}
