/*
 * Decides from the sign-in state what a window shows. AccessGate reads the state, QueryGate puts
 * an error screen in its place when the read failed and left no data, and InnerView picks between
 * the boot fallback, the bare children, the sign-in screen and the signed-in gate. The last two
 * load lazily, so an effect fetches the one that the next sign-in or sign-out would need.
 */
import { useEffect, type ReactNode } from 'react'
import { hasAccess, type AuthState } from '#common/account/auth-state.ts'
import { readPairingRefusal } from '#ui/foundation/client/session-token.ts'
import { logFailure, pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { BootFallback } from '#ui/foundation/start/boot-fallback.tsx'
import { ResidencyFallback, trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { useAuthState } from './auth-state.ts'
import { QueryGate } from './query-gate.tsx'
import { signInHandOff } from './sign-in.ts'

const SignInScreen = trackLazyResidency(() => import('./sign-in-screen.tsx'), 'SignInScreen')
const SignedInAccessGate = trackLazyResidency(() => import('./signed-in-access-gate.tsx'), 'SignedInAccessGate')

export const preloadSignInScreen = () => SignInScreen.preload()
export const preloadSignedInAccessGate = () => SignedInAccessGate.preload()

/**
 * Drops a link or error left over from signing in, so that a later sign-out begins with the plain
 * buttons again.
 */
function notifySignedIn(): void {
  pageLog('startup', 'renderer signed in')
  signInHandOff.set(null)
}

/** Keeps a window's content from whoever is not signed in. Without an account service everybody may work here. */
export function AccessGate({ children }: { children: ReactNode }) {
  const auth = useAuthState()
  // A rejected credential doesn't count, even while authenticated is true: notifySignedIn would
  // otherwise clear the hand-off that GateErrorScreen needs to show a new sign-in.
  const isSignedIn = auth.data?.authenticated === true && !auth.data.credentialRejected
  const hasAccounts = auth.data?.serviceConfigured === true
  useEffect(() => {
    if (isSignedIn) notifySignedIn()
    // Signing in or out shows no loading screen.
    if (hasAccounts) logFailure('preloading the gate', isSignedIn ? preloadSignInScreen() : preloadSignedInAccessGate())
  }, [isSignedIn, hasAccounts])
  return (
    <QueryGate query={auth} allowSignOut={false} readPairingRefusal={readPairingRefusal}>
      <InnerView state={auth.data}>{children}</InnerView>
    </QueryGate>
  )
}

/**
 * hasAccess is asked only about a state that has an account service, so authenticated: false
 * without a service still shows the children.
 */
function InnerView({ state, children }: { state: AuthState | undefined; children: ReactNode }) {
  if (!state) return <BootFallback />
  if (!state.serviceConfigured) return children
  return (
    <ResidencyFallback fallback={<BootFallback />}>
      {hasAccess(state) ? <SignedInAccessGate>{children}</SignedInAccessGate> : <SignInScreen />}
    </ResidencyFallback>
  )
}
