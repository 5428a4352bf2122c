/** Whether data that were read with a session may still be stored and used. */
export type DiscoveryLifetime = () => boolean

interface SessionIdentity {
  id: string
  /** Whether it is a session of the token service. A local one may have the same id. */
  cloud: boolean
}

export interface PublishedSession extends SessionIdentity {
  accessToken: string
}

export interface Publication {
  /** The new session; absent when one was removed. */
  session?: PublishedSession
  cloud?: boolean
  previousSessionId?: string
  connectionId?: string
  /**
   * Set when all credentials of the token service, or all local ones, are gone; or both kinds when `cloud` is unknown.
   */
  retireAll?: boolean
}

const keyOf = ({ id, cloud }: SessionIdentity) => `${cloud ? 'cloud' : 'local'}:${id}`

/**
 * Knows when something that was discovered of a tracker is outdated. Every invalidation and every published session
 * gets the next number, so that a reader can tell after a wait whether something has happened that concerns its
 * session.
 */
export class DiscoveryLedger {
  #sequence = 0
  #primaryPublication = 0
  #globalRetirement = 0
  #isDisposed = false
  readonly #selectorPublications = new Map<string, number>()
  readonly #selectorSessions = new Map<string, SessionIdentity>()
  readonly #actualPublications = new Map<string, number>()
  readonly #actualCredentials = new Map<string, { cloud: boolean; accessToken?: string }>()
  readonly #retiredCredentialVariants = new Set<boolean>()

  /** The last number that was given for anything. */
  get generation(): number {
    return this.#sequence
  }

  /**
   * The last number that concerns one session, which is read through a connection id or, without one, as the primary.
   */
  sessionGeneration(session: SessionIdentity, selector: string | undefined): number {
    const selected = selector === undefined ? this.#primaryPublication : this.#selectorPublications.get(selector)
    return Math.max(this.#globalRetirement, selected ?? 0, this.#actualPublications.get(keyOf(session)) ?? 0)
  }

  /** Whether the session still holds the token that was last published for it. */
  isAlive(session: PublishedSession): boolean {
    if (this.#isDisposed) return false
    const credential = this.#actualCredentials.get(keyOf(session))
    return credential
      ? credential.accessToken === session.accessToken
      : !this.#retiredCredentialVariants.has(session.cloud)
  }

  captureLifetime(session: PublishedSession): DiscoveryLifetime {
    const wasAlive = this.isAlive(session)
    const generation = this.sessionGeneration(session, session.id)
    return () => wasAlive && this.sessionGeneration(session, session.id) === generation
  }

  invalidate(connectionId: string | undefined, primarySession: SessionIdentity | undefined): void {
    const stamp = ++this.#sequence
    if (connectionId === undefined) this.#primaryPublication = stamp
    else this.#selectorPublications.set(connectionId, stamp)
    const session =
      connectionId === undefined
        ? primarySession
        : (this.#selectorSessions.get(connectionId) ?? { id: connectionId, cloud: true })
    if (session) this.#actualPublications.set(keyOf(session), stamp)
  }

  publish({ session, cloud, previousSessionId, connectionId, retireAll }: Publication, replacesPrimary: boolean): void {
    if (this.#isDisposed) return
    const stamp = ++this.#sequence
    const side = session ? session.cloud : cloud
    const sides = side === undefined ? [true, false] : [side]
    if (retireAll) {
      this.#globalRetirement = stamp
      for (const retired of sides) this.#retiredCredentialVariants.add(retired)
      for (const credential of this.#actualCredentials.values()) {
        if (sides.includes(credential.cloud)) credential.accessToken = undefined
      }
    }
    // The new session comes last, since it may have the id of the one before.
    for (const { id, accessToken } of [{ id: previousSessionId, accessToken: undefined }, { ...session }]) {
      if (id === undefined) continue
      for (const cloud of sides) {
        this.#actualPublications.set(keyOf({ id, cloud }), stamp)
        this.#actualCredentials.set(keyOf({ id, cloud }), { cloud, accessToken })
      }
    }
    if (connectionId !== undefined) {
      this.#selectorPublications.set(connectionId, stamp)
      if (session) this.#selectorSessions.set(connectionId, { id: session.id, cloud: session.cloud })
    }
    if (replacesPrimary) this.#primaryPublication = stamp
  }

  dispose(): void {
    this.#isDisposed = true
    this.#globalRetirement = ++this.#sequence
  }
}
