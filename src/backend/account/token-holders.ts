import type { AccessTokenClear, AuthChange, AuthState, PushedTokenAnswer } from '#common/account/auth-state.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import {
  digestToken,
  shortDigest,
  wrapToken,
  type AccessToken,
  type Credential,
  type CredentialSource,
} from './credential.ts'
import type { ExpiringToken, StoredToken } from './stored-token.ts'

export interface TokenHoldersOptions {
  stored: StoredToken
  serviceConfigured: boolean
  /** Whether clients may hand over a token out of band, which only a developer's host allows. */
  allowDevTokenImport: boolean
  announceChange: (change: AuthChange) => void
  announceRejection: (state: AuthState) => void
  logger: ScopedLogger
  now?: () => number
}

const unnamedHolder = Symbol('unnamed holder')

/**
 * Decides which token is in force: the one that a client pushed last, else that of another client, else the profile's own.
 * Pushed tokens live in memory only.
 */
export class AccountTokenHolders implements CredentialSource {
  readonly #options: TokenHoldersOptions
  readonly #now: () => number
  /** The tokens that clients have pushed, by client; the one that pushed last stands last. */
  readonly #holders = new Map<string | symbol, ExpiringToken>()
  #memory: ExpiringToken | null = null
  #epoch = 0
  #tenure = 0
  #tokenOfTenure: string | null = null
  #rejectedTenure: number | null = null

  constructor(options: TokenHoldersOptions) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  /** Rises whenever a token is stored, or another one comes into force. */
  get epoch(): number {
    this.readAuthState()
    return this.#epoch
  }

  getAccessToken(): AccessToken | undefined {
    return this.getServedCredential()?.token
  }

  getCredentialTenure(): number {
    this.readAuthState()
    return this.#tenure
  }

  getServedCredential(): Credential | undefined {
    const { token } = this.readAuthState()
    return token === null ? undefined : { tenure: this.#tenure, token: wrapToken(token) }
  }

  /** The token in force, for a server that the person uses with the same sign-in. */
  exportTokenSnapshot(): ExpiringToken | undefined {
    this.readAuthState()
    return this.#memory ?? this.#options.stored.read() ?? undefined
  }

  /** The digest of the pushed token in force; null while there is none. */
  getMemoryTokenDigest(): string | null {
    this.readAuthState()
    return this.#memory && digestToken(this.#memory.token)
  }

  isCredentialRejected(tenure: number): boolean {
    return this.#rejectedTenure === tenure
  }

  /**
   * Notes that the service refused the token of this tenure. Nothing changes when another token has replaced it
   * meanwhile.
   */
  markCredentialRejected(tenure: number): void {
    if (tenure !== this.getServedCredential()?.tenure || this.isCredentialRejected(tenure)) return
    this.#rejectedTenure = tenure
    this.#options.announceRejection(this.readAuthState().state)
  }

  readAuthState({ emitOnExpiry = true } = {}): { state: AuthState; token: string | null } {
    const hasMemoryChanged = this.#dropExpiredMemoryToken()
    const hasStoredExpired = !this.#memory && this.#dropExpiredStoredToken()
    const token = (this.#memory ?? this.#options.stored.read())?.token ?? null
    if (token !== this.#tokenOfTenure) {
      this.#tokenOfTenure = token
      this.#tenure++
    }
    const state = {
      authenticated: token !== null,
      credentialRejected: this.isCredentialRejected(this.#tenure),
      serviceConfigured: this.#options.serviceConfigured,
    }
    if (emitOnExpiry && (hasMemoryChanged || hasStoredExpired)) this.#options.announceChange(state)
    return { state, token }
  }

  setAccessToken(token: string, expiresAt: number | null, holderId?: string): PushedTokenAnswer {
    const { logger } = this.#options
    if (token === '') {
      logger.warn('setAccessToken rejected: empty token')
      return { ...this.readAuthState().state, authenticated: false, error: 'empty token' }
    }
    const before = this.#memory
    const holder = holderId ?? unnamedHolder
    this.#memory = { token, expiresAt }
    this.#holders.delete(holder)
    this.#holders.set(holder, this.#memory)
    this.#epoch++

    const fields = {
      holders: this.#holders.size,
      tokenDigest: shortDigest(token),
      hasExpiry: expiresAt !== null,
      expiresInMs: expiresAt === null ? null : expiresAt - this.#now(),
    }
    if (before?.token === token) logger.info('setAccessToken: memory token re-pushed', fields)
    else logger.info('setAccessToken: memory token stored', { ...fields, replaced: before !== null })
    return this.#announce()
  }

  clearInMemoryAuth({ reason, tokenDigest, mode = 'release', holderId }: AccessTokenClear = {}): AuthState {
    const { logger } = this.#options
    const isSignOut = reason === 'sign-out'
    if (isSignOut) {
      logger.info('clearInMemoryAuth: client reports an explicit sign-out')
      this.#forgetStoredToken()
    }
    let outcome: string | undefined
    if (!tokenDigest) outcome = this.#dropUnnamedHolder()
    else if (mode === 'revoke') outcome = this.#revoke(tokenDigest)
    else outcome = this.#release(holderId ?? unnamedHolder, tokenDigest)
    return outcome ? this.#fallBack(outcome, isSignOut) : this.readAuthState().state
  }

  importTokenSnapshot(snapshot: ExpiringToken): boolean {
    const { allowDevTokenImport, stored, logger } = this.#options
    if (!allowDevTokenImport) throw new Error('importTokenSnapshot is not permitted on this host')
    const held = stored.read()
    if (snapshot.token === '') logger.warn('importTokenSnapshot rejected: empty token')
    else if (this.#hasExpired(snapshot)) logger.info('importTokenSnapshot skipped: the offered token has expired')
    else if (held && !this.#hasExpired(held))
      logger.info('importTokenSnapshot skipped: this profile already holds a token')
    else {
      const fields = { tokenDigest: shortDigest(snapshot.token), hasExpiry: snapshot.expiresAt !== null }
      logger.info('importTokenSnapshot: adopted an out-of-band token', fields)
      stored.write(snapshot)
      this.#epoch++
      this.#announce()
      return true
    }
    return false
  }

  /** Puts the profile's own sign-in in force. The person has just asked for it, so all pushed tokens are dropped. */
  signIn(token: ExpiringToken): AuthState {
    this.#options.stored.write(token)
    this.#endMemorySignIn()
    return this.#announce()
  }

  signOut(): void {
    this.#options.stored.clear()
    this.#endMemorySignIn()
    this.#announce(true)
  }

  #forgetStoredToken(): void {
    if (!this.#options.stored.read()) return
    this.#options.stored.clear()
    if (this.#memory) return
    this.#epoch++
    this.#announce(true)
  }

  #dropUnnamedHolder(): string | undefined {
    if (!this.#memory) return undefined
    if (this.#holders.delete(unnamedHolder)) return 'bodyless clear dropped the unnamed holder'
    this.#options.logger.debug('clearInMemoryAuth: bodyless clear ignored, no unnamed holder')
    return undefined
  }

  #revoke(digest: string): string | undefined {
    if (this.#dropHolders(({ token }) => digestToken(token) === digest)) return 'revoked'
    this.#options.logger.debug('clearInMemoryAuth: revoke ignored, no holder has that token')
    return undefined
  }

  #release(holder: string | symbol, digest: string): string | undefined {
    const held = this.#holders.get(holder)
    if (held && digestToken(held.token) === digest) {
      this.#holders.delete(holder)
      return 'released'
    }
    this.#options.logger.debug('clearInMemoryAuth: release ignored', {
      reason: held ? 'digest-mismatch' : 'unknown-holder',
    })
    return undefined
  }

  #fallBack(outcome: string, isSignOut: boolean): AuthState {
    const { logger } = this.#options
    if (!this.#serveLastHolder()) {
      logger.info(`clearInMemoryAuth: ${outcome}, holders remain`, { holders: this.#holders.size })
      return this.readAuthState().state
    }
    if (this.#memory) {
      const fields = { holders: this.#holders.size, tokenDigest: shortDigest(this.#memory.token) }
      logger.info("clearInMemoryAuth: fell back to another holder's token", fields)
    }
    return this.#announce(isSignOut && !this.#memory)
  }

  /** Forgets a pushed token that has expired. Answers whether another token is in force now. */
  #dropExpiredMemoryToken(): boolean {
    if (!this.#memory || !this.#hasExpired(this.#memory)) return false
    this.#dropHolders((held) => this.#hasExpired(held))
    const hasChanged = this.#serveLastHolder()
    if (hasChanged && this.#holders.size > 0) {
      this.#options.logger.info("readAuthState: memory token expired, fell back to another holder's token")
    }
    return hasChanged
  }

  #dropExpiredStoredToken(): boolean {
    const { stored, logger } = this.#options
    const held = stored.read()
    if (!held || !this.#hasExpired(held)) return false
    const [expiresAt, now] = [held.expiresAt!, this.#now()]
    logger.warn('readAuthState: DB token expired', { expiresAt, now, overdueMs: now - expiresAt, reason: 'db-expired' })
    stored.clear()
    this.#epoch++
    return true
  }

  /** Puts the token in force that was pushed last. Answers whether it is another one than before. */
  #serveLastHolder(): boolean {
    const before = this.#memory
    this.#memory = [...this.#holders.values()].at(-1) ?? null
    const hasChanged = this.#memory?.token !== before?.token
    if (hasChanged) this.#epoch++
    return hasChanged
  }

  #dropHolders(isDropped: (held: ExpiringToken) => boolean): boolean {
    const before = this.#holders.size
    for (const [holder, held] of this.#holders) if (isDropped(held)) this.#holders.delete(holder)
    return this.#holders.size < before
  }

  #endMemorySignIn(): void {
    this.#holders.clear()
    this.#memory = null
    this.#epoch++
  }

  #hasExpired({ expiresAt }: ExpiringToken): boolean {
    return expiresAt !== null && expiresAt <= this.#now()
  }

  #announce(isExplicitSignOut = false): AuthState {
    const { state } = this.readAuthState({ emitOnExpiry: false })
    this.#options.announceChange({ ...state, ...(isExplicitSignOut && { explicitSignOut: true }) })
    return state
  }
}
