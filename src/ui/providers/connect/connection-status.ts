/*
 * A connection's registration, status, sign-in state and read fault are boiled down to one label
 * and a flag for trouble. The checks run in a fixed order and the first match returns.
 */
import type { ProviderConnection } from '#common/providers/provider-summary.ts'
import type { SignInState } from '#common/providers/read-health.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { ReadFault } from '../data/warnings/read-faults.ts'

export interface ConnectionStatus {
  label: PlainMessageKey
  needsAttention: boolean
}

const warning = (label: PlainMessageKey): ConnectionStatus => ({ label, needsAttention: true })

/** How a connection fares. The first of its troubles counts. */
export function connectionStatusOf(
  { registration, status }: Pick<ProviderConnection, 'registration' | 'status'>,
  signIn?: SignInState,
  fault?: ReadFault['fault'],
): ConnectionStatus {
  // Any sign-in state counts, even without a failed status. 'renewing' with 'auth-failed' reads as
  // retrying; 'auth-failed' alone reads as expired.
  if (signIn || status === 'auth-failed') {
    return warning(signIn === 'renewing' ? 'settings.providers.authRetrying' : 'settings.providers.authExpired')
  }
  if (registration?.reason === 'cleanup-required') return warning('settings.providers.native.cleanupBadge')
  if (status === 'pending' || registration?.sync === 'pending') return warning('settings.providers.native.pending')
  // The fault's name completes the message key, so each possible fault needs a message of that
  // name.
  if (fault) return warning(`settings.providers.${fault}`)
  return { label: 'settings.providers.connected', needsAttention: false }
}
