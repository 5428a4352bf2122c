import { useMutation } from '@tanstack/react-query'
import type { AuthenticationOutcome, StartedAuthentication } from '#common/agents/sign-in.ts'
import { rejectOnAbort } from '#common/async/cancellation.ts'
import { wait } from '#common/async/wait.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

export interface AuthenticationRequest {
  adapterId: string
  methodId: string
  /** The values that were entered in the method's form. */
  vars: Record<string, string>
  accountId?: string | null
  /** The sign-in lasts until the person completes it elsewhere, so it needs the `signal` of its owner. */
  cancellable: boolean
  signal?: AbortSignal
}

/** With a `terminalId`, the sign-in continues in that terminal. */
export type AuthenticationResult = Partial<StartedAuthentication> & AuthenticationOutcome

/**
 * How long a request for the outcome may stay open, and the pause before the next one. All windows share the browser's
 * few connections.
 */
const askMs = 1500
const pauseMs = 1500

/**
 * Waits for the outcome of a sign-in. A person may take minutes for it, so short requests are repeated: a long one
 * would block other windows' reads.
 */
export async function followAuthentication(
  agent: BackendClient['agent'],
  { adapterId, requestId, signal }: { adapterId: string; requestId: string; signal: AbortSignal },
): Promise<AuthenticationOutcome> {
  for (;;) {
    const turn = AbortSignal.timeout(askMs)
    const asked = withAbortSignal(agent, { signal: AbortSignal.any([signal, turn]) })
    try {
      return await asked.waitAdapterAuthentication(adapterId, requestId)
    } catch (err) {
      if (signal.aborted || !turn.aborted) throw err
    }
    await rejectOnAbort(wait(pauseMs), signal).catch(() => signal.throwIfAborted())
  }
}

/** Signs an agent's account in. When `signal` aborts, the sign-in is cancelled, also one in a terminal. */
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
    const { requestId } = started
    return { requestId, ...(await followAuthentication(agent, { adapterId, requestId, signal })) }
  } catch (err) {
    // Nobody follows this sign-in any more, so it is ended.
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
