import { useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAuthState } from './auth-state.ts'
import { QueryGate } from './query-gate.tsx'

/** Keeps the application behind the account service's word on who is signed in. */
export function SignedInAccessGate({ children }: { children: ReactNode }) {
  const { account } = useBackendClient()
  const auth = useAuthState()
  const whoami = useQuery({
    queryKey: queryKeys.whoami(),
    queryFn: () => account.whoami(),
    enabled: auth.data?.authenticated === true,
  })
  return (
    <QueryGate query={whoami} rejectionRead={auth.data?.credentialRejected ? auth : undefined} allowSignOut={false}>
      {children}
    </QueryGate>
  )
}
