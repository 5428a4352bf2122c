/*
 * Carries requests to the account service, in three layers that build on each other. `send` adds
 * the headers, the time limit and the address, and hands back the response whatever its status.
 * `fetchJson` goes through `send` and turns an unsuccessful status into an `AccountHttpError`, and
 * `fetchAccountInfo` is `fetchJson` for one fixed path.
 */
import { CodedError } from '#common/server/coded-error.ts'
import type { AccessToken } from './credential.ts'

export type Fetch = (address: string, init: RequestInit) => Promise<Response>

/** The answer of the account service to `user`, unchecked. */
export type AccountInfo = Partial<Record<'id' | 'username' | 'name' | 'email' | 'avatarUrl' | 'status', unknown>>

/** Sends requests to the maker's account service. Paths are relative to its address. */
export interface AccountHttp {
  send(path: string, init: RequestInit, token: AccessToken | undefined): Promise<Response>
  /** Fails with an `AccountHttpError` unless the status is a success. */
  fetchJson(path: string, init: RequestInit, token: AccessToken | undefined): Promise<unknown>
  fetchAccountInfo(token: AccessToken): Promise<AccountInfo | null>
}

export class AccountHttpError extends CodedError {
  override name = 'AccountHttpError'
  readonly status: number

  /**
   * The status is kept as a number because callers tell cases apart by it: the sign-in looks for
   * 400, the cloud account for 401.
   */
  constructor(path: string, status: number) {
    super('account_request_failed', `The account service answered ${status} to ${path}.`, {
      kind: 'unavailable',
      data: { status },
    })
    this.status = status
  }
}

export const noAccountService = () =>
  new CodedError('no_account_service', 'No account service is set up.', { kind: 'not-found' })

const requestTimeoutMs = 20_000

export function createAccountHttp({ apiUrl, fetch }: { apiUrl: string; fetch: Fetch }): AccountHttp {
  const http: AccountHttp = {
    async send(path, init, token) {
      if (!apiUrl) throw noAccountService()
      const headers = new Headers(init.headers)
      // An `accept` or `content-type` from the caller stays, whereas a token replaces any
      // `authorization` that the caller set.
      if (!headers.has('accept')) headers.set('accept', 'application/json')
      if (typeof init.body === 'string' && !headers.has('content-type')) headers.set('content-type', 'application/json')
      if (token) headers.set('authorization', `Bearer ${token.reveal()}`)
      // Aborts after 20 seconds or when the caller's own signal does, whichever comes first. The
      // combined signal must come after `...init` below, or the caller's would replace it and the
      // time limit would be lost.
      const signal = AbortSignal.any([AbortSignal.timeout(requestTimeoutMs), ...(init.signal ? [init.signal] : [])])
      const address = `${apiUrl}/${path.replace(/^\//, '')}`
      return fetch(address, { ...init, headers: Object.fromEntries(headers), signal })
    },
    async fetchJson(path, init, token) {
      const response = await http.send(path, init, token)
      if (response.ok) return response.json() as Promise<unknown>
      await response.body?.cancel()
      throw new AccountHttpError(path, response.status)
    },
    fetchAccountInfo: (token) => http.fetchJson('user', {}, token) as Promise<AccountInfo | null>,
  }
  return http
}
