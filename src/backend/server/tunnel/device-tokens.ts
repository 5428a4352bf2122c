import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isServiceUnavailable, type TunnelApi, type TunnelCredentials } from './tunnel-api.ts'
import type { TunnelSession } from './tunnel-session.ts'

export type TokenValidation<Facts> = ({ status: 'ok' } & Facts) | { status: 'invalid' | 'unavailable' }

/** Asks the identity service whether the tokens of devices are valid. */
export interface DeviceTokenChecks {
  validateConnectToken(
    token: string,
    deviceIp?: string,
    userAgent?: string,
  ): Promise<TokenValidation<{ userId: string }>>
  validateCapabilityToken(
    token: string,
  ): Promise<TokenValidation<{ scope: string; callerUserId: string; isOwner: boolean }>>
}

interface DeviceTokenOptions {
  api: TunnelApi
  /** The active tunnel; undefined while there is none. */
  findActive: () => { session: TunnelSession; credentials: TunnelCredentials; superseded: AbortSignal } | undefined
  logger: ScopedLogger
}

const maxTokenLength = 2048

export function createDeviceTokenChecks({ api, findActive, logger }: DeviceTokenOptions): DeviceTokenChecks {
  async function validate<Answer extends { sessionId: string }, Facts>(
    token: string,
    ask: (credentials: TunnelCredentials) => Promise<Answer>,
    accept: (answer: Answer, session: TunnelSession) => Facts | undefined,
  ): Promise<TokenValidation<Facts>> {
    const before = findActive()
    if (!before || token === '' || token.length > maxTokenLength) return { status: 'invalid' }
    let answer: Answer
    try {
      answer = await ask(before.credentials)
    } catch (err) {
      logger.info('tunnel: a device’s token was not accepted', { err })
      return { status: isServiceUnavailable(err) ? 'unavailable' : 'invalid' }
    }
    const session = findActive()?.session
    const facts = !before.superseded.aborted && answer.sessionId === session?.sessionId && accept(answer, session)
    return facts ? { status: 'ok', ...facts } : { status: 'invalid' }
  }

  return {
    validateConnectToken: (token, deviceIp, userAgent) =>
      validate(
        token,
        (credentials) => api.validateConnectToken(credentials, { token, deviceIp, userAgent }),
        ({ userId }, session) => (userId === session.userId ? { userId } : undefined),
      ),
    validateCapabilityToken: (token) =>
      validate(
        token,
        (credentials) => api.validateCapabilityToken(credentials, token),
        ({ scope, callerUserId }, session) => ({ scope, callerUserId, isOwner: callerUserId === session.userId }),
      ),
  }
}
