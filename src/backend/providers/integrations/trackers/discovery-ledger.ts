/** True while what was read with a session may still be stored and used. */
export type DiscoveryLifetime = () => boolean

interface SessionIdentity {
  id: string
  /** The same id on the two sides names two sessions. */
  cloud: boolean
}

export interface PublishedSession extends SessionIdentity {
  accessToken: string
}

export interface Publication {
  /** Absent when a session was removed. */
  session?: PublishedSession
  cloud?: boolean
  previousSessionId?: string
  connectionId?: string
  /** Every credential of the side is gone, or of both sides when `cloud` is unknown. */
  retireAll?: boolean
}

const keyOf = ({ id, cloud }: SessionIdentity) => `${cloud ? 'cloud' : 'local'}:${id}`

/**
 * Knows when what a tracker discovered has gone stale. Every invalidation and every published session takes the next
 * stamp, so that a reader can tell after a wait whether something that concerns its session has happened.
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

  /** Moves with everything. */
  get generation(): number {
    return this.#sequence
  }

  /** Moves with what concerns one session, read through a connection id or, without one, as the primary. */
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
