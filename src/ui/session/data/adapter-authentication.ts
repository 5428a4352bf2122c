import { useMutation } from '@tanstack/react-query'
import type { AuthenticationOutcome, StartedAuthentication } from '#common/agents/sign-in.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

export interface AuthenticationRequest {
  adapterId: string
  methodId: string
  /** What was entered in the method's form. */
  vars: Record<string, string>
  accountId?: string | null
  /** The sign-in lasts until the person ends it elsewhere, so it needs the `signal` of whoever owns it. */
  cancellable: boolean
  signal?: AbortSignal
}

/** With a `terminalId`, the sign-in goes on in that terminal. */
export type AuthenticationResult = Partial<StartedAuthentication> & AuthenticationOutcome

/** Signs an agent's account in. A sign-in whose owner goes is cancelled, also one that goes on in a terminal. */
export async function signAdapterIn(
  agent: BackendClient['agent'],
  { adapterId, methodId, vars, accountId = null, cancellable, signal }: AuthenticationRequest,
): Promise<AuthenticationResult> {
  signal?.throwIfAborted()
  if (!cancellable) {
    const started = await agent.authenticateAdapter(adapterId, methodId, vars, accountId)
    return { ...started, status: started.terminalId ? 'unconfirmed' : 'authenticated' }
  }
  if (!signal) throw new Error('This sign-in requires a lifecycle owner.')

  const started = await agent.startAdapterAuthentication(adapterId, methodId, vars, accountId)
  const cancel = () =>
    logFailure('cancel adapter authentication', agent.cancelAdapterAuthentication(adapterId, started.requestId))
  if (signal.aborted) {
    cancel()
    throw signal.reason
  }
  signal.addEventListener('abort', cancel, { once: true })
  if (started.terminalId) return { ...started, status: 'unconfirmed' }
  try {
    const outcome = await withAbortSignal(agent, { signal }).waitAdapterAuthentication(adapterId, started.requestId)
    return { requestId: started.requestId, ...outcome }
  } catch (err) {
    // Nobody would hear how it ends.
    if (!signal.aborted) cancel()
    throw err
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}

export function useAdapterAuthentication() {
  const { agent } = useBackendClient()
  return useMutation({ mutationFn: (request: AuthenticationRequest) => signAdapterIn(agent, request) })
}
