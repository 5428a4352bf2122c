import { useState, type ReactNode } from 'react'
import type { PairingKind } from '#ui/foundation/client/session-token.ts'
import { BootFallback } from '#ui/foundation/start/boot-fallback.tsx'
import { ResidencyFallback, trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'

const GateErrorScreen = trackLazyResidency(() => import('./gate-error-screen.tsx'), 'GateErrorScreen')

interface Read {
  data: unknown
  error: Error | null
  isFetching: boolean
  refetch: () => unknown
}

interface QueryGateProps {
  query: Read
  /** Given only while the back end refuses the stored credential; the retry reads it again. */
  rejectionRead?: Read | undefined
  allowSignOut: boolean
  readPairingRefusal?: () => PairingKind | undefined
  children: ReactNode
}

/** Shows why in place of its children when a read failed with nothing to show. A read that fails later takes nothing away. */
export function QueryGate({ query, rejectionRead, allowSignOut, readPairingRefusal, children }: QueryGateProps) {
  // A read forgets its error when it is tried again, but the screen stays until the answer is there.
  const [keptError, keepError] = useState(query.error)
  const error = query.data === undefined ? (query.error ?? (query.isFetching ? keptError : null)) : null
  if (error !== keptError) keepError(error)
  if (!error && !rejectionRead) return children

  const retried = rejectionRead ?? query
  return (
    <ResidencyFallback fallback={<BootFallback />}>
      <GateErrorScreen
        message={error?.message ?? ''}
        credentialRejected={rejectionRead !== undefined}
        pairingRefusal={readPairingRefusal?.()}
        allowSignOut={allowSignOut}
        isRetrying={retried.isFetching}
        onRetry={() => void retried.refetch()}
      />
    </ResidencyFallback>
  )
}
