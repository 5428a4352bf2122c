/*
 * Takes a sign-in from the request for a code to the stored token and announces its states through
 * a callback. `start` returns once the code is there, while the wait for the token goes on in the
 * background. The flow that holds the place is kept in `current`, and later steps compare their
 * own id with it, so work left over from an ended flow changes nothing.
 */
import { randomUUID } from 'node:crypto'
import { CodedError } from '#common/server/coded-error.ts'
import type { Environment } from '../agent-adapter.ts'
import { DeviceFlowError, type DeviceCode } from './device-flow.ts'
import { copilotId } from './home.ts'
import { tokenVariable } from './token.ts'

export interface DeviceAuthState {
  flowId: string
  state: 'pending' | 'success' | 'failed'
  /**
   * Goes with `failed`: `canceled`, or the reason of a `DeviceFlowError`, or `transport` for other
   * errors.
   */
  failureReason?: string
}

/** Signs an account of Copilot in by a code that the person enters at GitHub. One flow runs at a time. */
export interface CopilotDeviceAuth {
  start(
    accountId: string | null,
  ): Promise<{ flowId: string; verificationUrl: string; userCode: string; expiresIn: number }>
  /** Cancels the flow; any but the current one is ignored. */
  cancel(flowId: string): void
  /**
   * Ends a running flow without emitting a state.
   */
  dispose(): void
}

export function createCopilotDeviceAuth({
  requestCode,
  setAdapterAuthEnv,
  reportError,
  emitState,
}: {
  requestCode: (signal: AbortSignal) => Promise<DeviceCode>
  setAdapterAuthEnv: (adapterId: string, variables: Environment, accountId: string | null) => void
  reportError: (err: unknown) => void
  emitState: (state: DeviceAuthState) => void
}): CopilotDeviceAuth {
  let current: { flowId: string; stop: AbortController } | undefined

  function end(flowId: string, outcome?: Omit<DeviceAuthState, 'flowId'>): void {
    if (current?.flowId !== flowId) return
    // Stops a pending request or pause. The rejection reaches `finish` only after `current` has
    // been cleared, so it emits no second outcome.
    current.stop.abort()
    current = undefined
    if (outcome) emitState({ flowId, ...outcome })
  }

  async function finish(flowId: string, code: DeviceCode, accountId: string | null): Promise<void> {
    try {
      const token = await code.waitForToken()
      // The person may have cancelled, or signed the account in as somebody else meanwhile.
      if (current?.flowId !== flowId) return
      // Stored before success is announced, so a listener finds the token in place. If storing
      // throws, the catch below turns the flow into a failed one.
      setAdapterAuthEnv(copilotId, { [tokenVariable]: token }, accountId)
      end(flowId, { state: 'success' })
    } catch (err) {
      // A `DeviceFlowError` is an expected end with its own reason. The comparison of ids keeps
      // the abort of a cancelled flow out of the reports.
      if (current?.flowId === flowId && !(err instanceof DeviceFlowError)) reportError(err)
      end(flowId, { state: 'failed', failureReason: err instanceof DeviceFlowError ? err.reason : 'transport' })
    }
  }

  return {
    async start(accountId) {
      if (current) {
        const message = 'A Copilot device authentication flow is already in progress'
        throw new CodedError('device-auth-in-progress', message, { kind: 'conflict' })
      }
      // Takes the place before the first await, so a second `start` is refused even while the code
      // is still being requested.
      const { flowId, stop } = (current = { flowId: randomUUID(), stop: new AbortController() })
      let code: DeviceCode
      try {
        code = await requestCode(stop.signal)
      } catch (err) {
        end(flowId)
        throw err
      }
      emitState({ flowId, state: 'pending' })
      // Not awaited, because the caller must show the code first; `finish` handles its own
      // failures.
      void finish(flowId, code, accountId)
      return { flowId, verificationUrl: code.verificationUrl, userCode: code.userCode, expiresIn: code.expiresIn }
    },
    cancel: (flowId) => end(flowId, { state: 'failed', failureReason: 'canceled' }),
    dispose: () => current && end(current.flowId),
  }
}
