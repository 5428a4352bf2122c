import { hostname } from 'node:os'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TunnelApi, TunnelCredentials } from './tunnel-api.ts'
import {
  TunnelCredentialRejectedError,
  TunnelFatalError,
  TunnelRegistrationError,
  TunnelSessionLimitError,
  type TunnelDialRefusedError,
} from './tunnel-errors.ts'
import type { TunnelAccount, TunnelIdentities, TunnelIdentity } from './tunnel-identity.ts'
import type { TunnelKey, TunnelKeyFile } from './tunnel-key.ts'
import { acceptRegistration, createHeldSessionStore, type TunnelSession } from './tunnel-session.ts'

/** Keeps the only tunnel session. It outlives lost connections, because a new session would have a new address. */
export interface SessionKeeper {
  readonly held: TunnelSession | undefined
  /** The present session, a stored one or a new one. Undefined once `superseded` has fired. */
  obtain(options: { mayReuse: boolean; superseded: AbortSignal }): Promise<TunnelSession | undefined>
  noteDialled(): void
  /** Drops the session if connecting with it again can't succeed. */
  noteRefusedDial(refusal: TunnelDialRefusedError, superseded: AbortSignal): Promise<void>
  /** The newest known credentials of the session's user. */
  credentialsOf(session: TunnelSession): TunnelCredentials
  /** Tells the identity service that a session has ended. Never fails. */
  release(credentials: TunnelCredentials, sessionId: string): Promise<void>
  drop(): void
  resetRefusals(): void
  forgetRejectedToken(): void
}

interface SessionKeeperOptions {
  db: AppDatabase
  api: TunnelApi
  account: TunnelAccount
  identities: TunnelIdentities
  keyFile: TunnelKeyFile
  consoleUrl: string
  logger: ScopedLogger
}

const registrationRefusalLimit = 2
const refusedDialLimit = 3
const longestRefusalMs = 30 * 60_000
const sessionLimitCode = 'tunnel_session_limit'

export function createSessionKeeper(options: SessionKeeperOptions): SessionKeeper {
  const { db, api, account, identities, keyFile, logger } = options
  const store = createHeldSessionStore(db, options)
  let held: TunnelSession | undefined
  let rejectedToken: string | undefined
  let registrationRefusals = 0
  let refusedDials: { inARow: number; since: number } | undefined

  function hold(session: TunnelSession | undefined) {
    if (session?.sessionId !== held?.sessionId) refusedDials = undefined
    held = session
    store.save(session)
  }

  const credentialsOf = (session: TunnelSession) =>
    identities.captured?.userId === session.userId ? identities.captured : session

  async function release(credentials: TunnelCredentials, sessionId: string) {
    try {
      await api.release(credentials, sessionId)
    } catch (err) {
      logger.warn('tunnel: the session could not be released', { sessionId, err })
    }
  }

  /** Ends sessions that this machine has forgotten, because they would count for the account's limit. */
  async function releaseLeftovers(identity: TunnelIdentity, fingerprint: string, superseded: AbortSignal) {
    const listed = await api.list(identity).catch((err: unknown) => {
      logger.debug('tunnel: earlier sessions could not be listed', { err })
      return []
    })
    // The list may already hold what a newer attempt has registered.
    if (superseded.aborted) return
    const leftovers = listed.filter(({ keyFingerprint }) => keyFingerprint === fingerprint)
    await Promise.all(leftovers.map(({ id }) => release(identity, id)))
  }

  async function explainRefusal(err: unknown, { token }: TunnelIdentity): Promise<unknown> {
    if (!(err instanceof TunnelRegistrationError)) return err
    if ((err.status === 401 || err.status === 403) && (await account.confirmRejected(token))) {
      rejectedToken = token
      return new TunnelCredentialRejectedError()
    }
    if (err.status !== 400 || ++registrationRefusals <= registrationRefusalLimit) return err
    return err.code === sessionLimitCode ? new TunnelSessionLimitError(err.message) : new TunnelFatalError(err.message)
  }

  async function register(identity: TunnelIdentity, key: TunnelKey): Promise<TunnelSession> {
    const body = { publicKey: key.publicKeyLine, signature: key.provePossession(identity.userId), name: hostname() }
    const registration = await api.register(identity, body).catch(async (err: unknown) => {
      throw await explainRefusal(err, identity)
    })
    registrationRefusals = 0
    return { ...acceptRegistration(registration, options), ...identity, keyFingerprint: key.fingerprint }
  }

  function dropBecause(reason: string) {
    logger.warn(reason, { sessionId: held?.sessionId })
    hold(undefined)
  }

  return {
    get held() {
      return held
    },
    async obtain({ mayReuse, superseded }) {
      const usesRejected = rejectedToken !== undefined && identities.captured?.token === rejectedToken
      if (usesRejected && (await identities.resolve()).token === rejectedToken) {
        throw new TunnelCredentialRejectedError()
      }
      if (mayReuse && held) return held
      const identity = await identities.resolve()
      if (superseded.aborted) return undefined
      const key = keyFile.load()
      let session = store.find(identity, key.fingerprint)
      if (!session) {
        await releaseLeftovers(identity, key.fingerprint, superseded)
        if (superseded.aborted) return undefined
        session = await register(identity, key)
        if (superseded.aborted) {
          await release(identity, session.sessionId)
          return undefined
        }
      }
      hold(session)
      return session
    },
    noteDialled() {
      refusedDials = undefined
      store.save(held)
    },
    async noteRefusedDial({ isAuthRefusal }, superseded) {
      const session = held
      if (!session) return
      const refusals = (refusedDials ??= { inARow: 0, since: Date.now() })
      const listed = await api.list(credentialsOf(session)).catch((err: unknown) => {
        logger.warn('tunnel: unable to confirm the held session with identity; keeping it', { err })
      })
      if (!listed || superseded.aborted || held !== session) return
      if (!listed.some(({ id }) => id === session.sessionId)) {
        return dropBecause('tunnel: identity no longer lists the held session; registering a new one')
      }
      refusals.inARow = isAuthRefusal ? refusals.inARow + 1 : 0
      if (refusals.inARow >= refusedDialLimit) {
        dropBecause('tunnel: the relay keeps refusing the held session; registering a new one')
      } else if (Date.now() - refusals.since >= longestRefusalMs) {
        dropBecause('tunnel: the held session has failed every dial for 30 minutes; registering a new one')
      }
    },
    credentialsOf,
    release,
    drop: () => hold(undefined),
    resetRefusals: () => void (registrationRefusals = 0),
    forgetRejectedToken: () => void (rejectedToken = undefined),
  }
}
