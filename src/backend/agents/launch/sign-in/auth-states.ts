import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { accountSlotOf } from '../accounts.ts'
import type { AccountListener } from '../accounts/account-scopes.ts'
import type { AgentAuthEnvStore } from '../auth-environment.ts'
import type { AuthPreflight } from '../auth-preflight.ts'

export type ShownSignIn = { is: 'yes' | 'no' } | { is: 'unknown'; reason: string }

/** What is remembered of the sign-in of one account. After a restart nothing is. */
export interface AuthState {
  readonly adapterId: AgentAdapterId
  readonly accountId: string | null
  readonly slot: string
  cached?: { value: boolean; expiresAt: number }
  read?: Promise<ShownSignIn>
  /** The account was found or declared signed out. */
  isRefused: boolean
  refusal?: string
  /** A check found the account signed out, so the next one that passes is a sign-in that landed. */
  awaitsLanding: boolean
  /** A sign-in program has run, and may have signed in another person. */
  awaitsIdentityCheck: boolean
  hidesVariables: boolean
  /** How many changes were announced. A check is not trusted when this or `writes` has changed while it ran. */
  changes: number
  /** How many logins Orvane has stored or removed. */
  writes: number
  lastCompletion?: { digest: string; at: number }
}

export interface Announcement {
  /** Whether the account is signed in; absent when that is unknown. */
  authenticated?: boolean
  quiet?: boolean
  /** What the agent said when it refused to work. */
  refusal?: string
}

export interface AuthStates {
  /** The state of an account; `accountId` is an answer of `AccountScopes.scope`. */
  of(adapterId: AgentAdapterId, accountId: string | null): AuthState
  announce(state: AuthState, announcement: Announcement): void
}

export function createAuthStates({
  events,
  authEnv,
  preflight,
  onChanged,
  onObserved,
}: {
  events: BackendEventEmitter
  authEnv: Pick<AgentAuthEnvStore, 'listNames'>
  preflight: Pick<AuthPreflight, 'invalidatePreflight'>
  /** Called after every announcement that is not quiet. */
  onChanged: AccountListener
  onObserved: AccountListener
}): AuthStates {
  const states = new Map<string, AuthState>()
  return {
    of: (adapterId, accountId) =>
      states.getOrInsertComputed(accountSlotOf(adapterId, accountId), (slot) => ({
        adapterId,
        accountId,
        slot,
        isRefused: false,
        awaitsLanding: false,
        awaitsIdentityCheck: false,
        hidesVariables: false,
        changes: 0,
        writes: 0,
      })),

    announce(state, { authenticated, quiet = false, refusal }) {
      const { adapterId, accountId } = state
      if (refusal === undefined) state.changes++
      preflight.invalidatePreflight(state.slot)
      state.cached = state.read = undefined
      if (!quiet) state.hidesVariables = authenticated === false
      if (authenticated !== undefined) {
        state.isRefused = !authenticated
        state.refusal = authenticated ? undefined : (refusal ?? state.refusal)
        // A check that failed before a sign-out says nothing about what comes after it.
        state.awaitsLanding = false
      }
      if (!quiet) onChanged(adapterId, accountId)
      events.emit('adapter-auth-changed', {
        adapterId,
        accountId,
        envVarsConfigured: state.hidesVariables ? [] : authEnv.listNames(adapterId, accountId),
        ...(authenticated !== undefined && { authenticated }),
      })
      onObserved(adapterId, accountId)
    },
  }
}
