import { hash, randomBytes, randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { AuthState } from '#common/account/auth-state.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { AccountHttpError, noAccountService, type AccountHttp } from './account-http.ts'
import { wrapToken } from './credential.ts'
import type { AccountTokenHolders } from './token-holders.ts'

/** Signs the profile in to the account service through the person's browser, and out again. */
export interface AuthService {
  getAuthState(): AuthState
  /** `ownerDeviceUserId` is the account that a paired device belongs to, and the only one that it may sign in to. */
  getLoginUrl(redirectUri: string | null, mode: string | null, ownerDeviceUserId: string | null): string
  /** Completes a sign-in. `state` is null for a code that the person pasted. */
  exchangeAuthCode(code: string, state: string | null, ownerDeviceUserId: string | null): Promise<AuthState>
  /** The address at which the person connects a git host or tracker to their account. */
  getConnectUrl(redirectUri: string, providerId: string): Promise<string>
  logout(): void
  getCredentialEpoch(): string
  /**
   * Answers a check that fails once the credentials are no longer those of now, or of the epoch that a page expects.
   */
  guardEpoch(operation: string, expectedEpoch?: string): () => void
}

export class AuthSupersededError extends CodedError {
  override name = 'AuthSupersededError'

  constructor(operation: string) {
    super('auth_superseded', `The sign-in changed during the ${operation}. Try again.`, { kind: 'conflict' })
  }
}

interface PendingSignIn {
  /** The secret of PKCE: a code is worth nothing to whoever else sees it. */
  verifier: string
  state: string
  ownerDeviceUserId: string | null
}

const issuedToken = z.object({ accessToken: z.string().min(1), expiresAt: z.number().nullish() })
const connectAnswer = z.object({ url: z.url({ protocol: /^https?$/ }) })

const refusal = (code: string, message: string) => new CodedError(code, message, { kind: 'invalid' })
const accountMismatch = () =>
  refusal('auth_account_mismatch', 'Sign in with the account that this device was paired with.')

export function createAuthService({
  apiUrl,
  http,
  holders,
}: {
  apiUrl: string
  http: AccountHttp
  holders: AccountTokenHolders
}): AuthService {
  // A page that outlives a restart must not take the new count for the one that it knew.
  const run = apiUrl ? randomUUID() : 'local'
  let pending: PendingSignIn | undefined

  function requireService(): void {
    if (!apiUrl) throw noAccountService()
  }

  async function redeem(code: string, { verifier }: PendingSignIn) {
    try {
      const body = JSON.stringify({ code, codeVerifier: verifier })
      return issuedToken.parse(await http.fetchJson('oauth/token', { method: 'POST', body }, undefined))
    } catch (err) {
      if (!(err instanceof AccountHttpError) || err.status !== 400) throw err
      throw refusal('auth_code_expired', 'This sign-in code is no longer valid. Sign in again.')
    }
  }

  const auth: AuthService = {
    getAuthState: () => holders.readAuthState().state,
    getCredentialEpoch: () => `${run}:${holders.epoch}`,
    guardEpoch:
      (operation, expected = auth.getCredentialEpoch()) =>
      () => {
        if (auth.getCredentialEpoch() !== expected) throw new AuthSupersededError(operation)
      },

    getLoginUrl(redirectUri, mode, ownerDeviceUserId) {
      requireService()
      pending = { verifier: randomBytes(32).toString('base64url'), state: randomUUID(), ownerDeviceUserId }
      const query = new URLSearchParams({
        state: pending.state,
        code_challenge: hash('sha256', pending.verifier, 'base64url'),
        code_challenge_method: 'S256',
        ...(redirectUri && { redirect_uri: redirectUri }),
        ...(mode && { mode }),
      })
      return `${apiUrl}/oauth/authorize?${query}`
    },

    async exchangeAuthCode(code, state, ownerDeviceUserId) {
      requireService()
      const signIn = pending
      if (!signIn || (state !== null && state !== signIn.state)) {
        throw refusal('auth_no_pending_sign_in', 'No sign-in is waiting for this code. Start the sign-in again.')
      }
      const checkEpoch = auth.guardEpoch('sign-in')
      const { accessToken, expiresAt = null } = await redeem(code, signIn)
      const owner = ownerDeviceUserId ?? signIn.ownerDeviceUserId
      if (owner !== null && (await http.fetchAccountInfo(wrapToken(accessToken)))?.id !== owner) throw accountMismatch()
      checkEpoch()
      if (pending === signIn) pending = undefined
      return holders.signIn({ token: accessToken, expiresAt })
    },

    async getConnectUrl(redirectUri, providerId) {
      requireService()
      const token = holders.getAccessToken()
      if (!token) throw new CodedError('not_signed_in', 'Sign in to your account first.', { kind: 'conflict' })
      const body = JSON.stringify({ redirectUri, providerId })
      return connectAnswer.parse(await http.fetchJson('v1/connect-links', { method: 'POST', body }, token)).url
    },

    logout() {
      if (!apiUrl) return
      pending = undefined
      holders.signOut()
    },
  }
  return auth
}
