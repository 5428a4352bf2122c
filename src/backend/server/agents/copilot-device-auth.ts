/*
 * Connects the device code sign-in for Copilot to this back end. The flow itself runs in the
 * adapter's service, which calls back here for a code, for storing the login through the agent
 * launching, and for reporting state and errors. The service lives until the back end releases it.
 */
import { CodedError } from '#common/server/coded-error.ts'
import { createCopilotDeviceAuth } from '#backend/agents/adapters/copilot/device-auth.ts'
import { DeviceFlowError, requestDeviceCode } from '#backend/agents/adapters/copilot/device-flow.ts'
import type { GithubFetch } from '#backend/agents/adapters/copilot/github.ts'
import { deviceClientIdOf } from '#backend/agents/adapters/copilot/sign-in.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ServiceContext } from '../services.ts'

export function createCopilotSignIn(
  { logger, onRelease }: Pick<ServiceContext, 'logger' | 'onRelease'>,
  { events, launching, fetch }: { events: BackendEventEmitter; launching: AgentLaunching; fetch: GithubFetch },
) {
  const deviceAuth = createCopilotDeviceAuth({
    async requestCode(signal) {
      // Read at each request, so a client id that changes in the environment counts without
      // building the service anew.
      const clientId = deviceClientIdOf(process.env)
      if (!clientId) {
        const message = 'Signing in by a code is not set up here. Sign in with the Copilot CLI or a token.'
        throw new CodedError('device-auth-unavailable', message, { kind: 'conflict' })
      }
      // A DeviceFlowError becomes a CodedError that carries its reason as the code. Any other
      // error goes on unchanged.
      return requestDeviceCode(fetch, clientId, signal).catch((err: unknown) => {
        throw err instanceof DeviceFlowError ? new CodedError(err.reason, err.message, { kind: 'unavailable' }) : err
      })
    },
    setAdapterAuthEnv: (...stored) => launching.signIns.setAdapterAuthEnv(...stored),
    reportError: (err) => logger.error('copilot device token not stored', { err }),
    emitState: (state) => events.emit('copilot-device-auth-state', state),
  })
  onRelease(() => deviceAuth.dispose())
  return deviceAuth
}
