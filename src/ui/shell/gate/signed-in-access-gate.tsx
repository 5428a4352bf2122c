/*
 * Runs the whoami query only once the auth state reports `authenticated`, and hands its result to
 * the query gate around the children. If the credential was rejected, the auth query goes along as
 * `rejectionRead`.
 */
import { useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAuthState, whoamiQuery } from './auth-state.ts'
import { QueryGate } from './query-gate.tsx'

/** Keeps the application behind the account service's word on who is signed in. */
export function SignedInAccessGate({ children }: { children: ReactNode }) {
  const auth = useAuthState()
  const whoami = useQuery({ ...whoamiQuery(useBackendClient()), enabled: auth.data?.authenticated === true })
  return (
    <QueryGate query={whoami} rejectionRead={auth.data?.credentialRejected ? auth : undefined} allowSignOut={false}>
      {children}
    </QueryGate>
  )
}
