import { isRecord, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { AccountHttp } from '#backend/account/account-http.ts'
import { wrapToken } from '#backend/account/credential.ts'
import { TunnelRegistrationError } from './tunnel-errors.ts'

export interface TunnelCredentials {
  token: string
  orgId: string | null
}

export interface TunnelRegistration {
  id: string
  url: string
  sshHost: string
  sshPort: number
  shareUrl?: string
}

export type TunnelApi = ReturnType<typeof createTunnelApi>

/** Sends requests about tunnels to the identity service. */
export function createTunnelApi(http: Pick<AccountHttp, 'send'>) {
  async function call(what: string, { token, orgId }: TunnelCredentials, method: string, path: string, body?: object) {
    const headers: Record<string, string> = orgId === null ? {} : { 'qm-org-id': orgId }
    const init = { method, headers, body: JSON.stringify(body) }
    const response = await http.send(`v1/tunnels${path}`, init, wrapToken(token))
    const answer: unknown = await response.json().catch(() => undefined)
    if (response.ok) return answer
    const { error, message, code } = recordOf(answer) ?? {}
    const said = textOf(recordOf(error)?.message) || textOf(message) || textOf(error)
    const fallback = `${what} failed: ${response.status}`
    throw new TunnelRegistrationError(said || fallback, response.status, textOf(recordOf(error)?.code ?? code))
  }

  /** Sends a request, and answers a record in which each of the required members is a text. */
  async function ask<Member extends string>(required: Member[], ...args: Parameters<typeof call>) {
    const answer = await call(...args)
    const what = args[0].toLowerCase()
    if (!isRecord(answer)) throw new Error(`${what} response was not an object`)
    const missing = required.find((member) => !textOf(answer[member]))
    if (missing) throw new Error(`${what} response has no ${missing}`)
    return answer as JsonRecord & Record<Member, string>
  }

  return {
    async register(
      credentials: TunnelCredentials,
      body: { publicKey: string; signature: string; name: string },
    ): Promise<TunnelRegistration> {
      const answer = await ask(['id', 'url', 'sshHost'], 'Tunnel registration', credentials, 'POST', '', body)
      const { id, url, sshHost, shareUrl } = answer
      const sshPort = Number(answer.sshPort)
      if (!Number.isInteger(sshPort) || sshPort < 1) throw new Error('tunnel registration response has no sshPort')
      return { id, url, sshHost, sshPort, ...(typeof shareUrl === 'string' && { shareUrl }) }
    },
    async list(credentials: TunnelCredentials) {
      const { tunnelSessions } = await ask([], 'Tunnel list', credentials, 'GET', '')
      return recordsOf(tunnelSessions).flatMap(({ id, keyFingerprint }) =>
        typeof id === 'string' && typeof keyFingerprint === 'string' ? [{ id, keyFingerprint }] : [],
      )
    },
    release: (credentials: TunnelCredentials, id: string) =>
      call('Tunnel release', credentials, 'DELETE', `/${encodeURIComponent(id)}`),
    validateConnectToken: (
      credentials: TunnelCredentials,
      body: { token: string; deviceIp?: string; userAgent?: string },
    ) => ask(['userId', 'sessionId'], 'Connect token validation', credentials, 'POST', '/connect-token/validate', body),
    validateCapabilityToken: (credentials: TunnelCredentials, token: string) =>
      ask(
        ['sessionId', 'scope', 'callerUserId'],
        'Capability token validation',
        credentials,
        'POST',
        '/capability-token/validate',
        { token },
      ),
  }
}

/** Whether the service gave no answer, because it was not reached or is in trouble. */
export const isServiceUnavailable = (err: unknown): boolean =>
  !(err instanceof TunnelRegistrationError) || err.status >= 500 || err.status === 429 || err.status === 408
