/*
 * Holds the connection, record and ownership of one Orbiter while this back end drives it.
 * Detaching closes the connection and gives up ownership but lets the Orbiter run; stopping ends
 * it first and then gives up ownership. Redialing swaps in a new connection and a freshly read
 * record. These calls may overlap, so they share the pending stop and two flags, and ownership is
 * released once at most.
 */
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterLedgerStore } from '#backend/storage/ledger/orbiter-ledger.ts'
import type { OrbiterOwner, OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { OrbiterConnection } from '../orbiter-link/connection.ts'
import { connectOrbiter } from './connect.ts'
import { endOwnedOrbiter } from './end-orbiter.ts'
import { OrbiterHostError } from './errors.ts'
import type { HostContext } from './host-context.ts'
import type { OrbiterBinding } from './orbiter-lifecycle.ts'
import { releaseOwner, scopeOf, type OwnedRecord } from './owner-claim.ts'

/** An Orbiter that this back end drives, until it detaches from it or ends it. */
export class OpenedOrbiter implements OrbiterBinding {
  readonly #context: HostContext
  readonly owner: OrbiterOwner
  #record: OrbiterSessionRecord
  #connection: OrbiterConnection
  /**
   * The stop under way or completed, shared by all callers. It is cleared only when the stop
   * fails.
   */
  #ending: Promise<void> | undefined
  #isDetached = false
  #isReleased = false

  constructor(context: HostContext, { record, owner }: OwnedRecord, connection: OrbiterConnection) {
    this.#context = context
    this.#record = record
    this.owner = owner
    this.#connection = connection
  }

  get connection(): OrbiterConnection {
    return this.#connection
  }

  get record(): OrbiterSessionRecord {
    return this.#record
  }

  get db(): OrbiterLedgerStore {
    return this.#context.db
  }

  get scope(): OrbiterScope {
    return scopeOf(this)
  }

  get mcpHandoverKeepsPairs(): boolean {
    return this.#connection.keepsMcpPairsAcrossHandover
  }

  setMcpUpstream(port: number | null): Promise<void> {
    return this.#connection.setMcpUpstream(port)
  }

  detach(): Promise<void> {
    this.#connection.close()
    // Set even while a stop is pending, so that the stop releases ownership itself if it fails
    // later.
    this.#isDetached = true
    // Only the owner may note the end that is under way.
    if (!this.#ending) this.#release()
    return Promise.resolve()
  }

  /** Ends the Orbiter. A stop that could not be confirmed may be tried again. */
  stop(): Promise<void> {
    // Because #end is async, even an error from rereading the record arrives here as a rejection,
    // and clearing the field lets the next call try again.
    this.#ending ??= this.#end().catch((err: unknown) => {
      this.#ending = undefined
      if (this.#isDetached) this.#release()
      throw err
    })
    return this.#ending
  }

  async redial(): Promise<void> {
    this.#connection.close()
    const record = this.#reread()
    const connection = await connectOrbiter(this.#context, record, { startup: true })
    // Detaching or stopping may have happened during the await. The new connection would then
    // belong to nobody, so it is closed instead of kept.
    if (this.#isReleased || this.#ending) {
      connection.close()
      throw new Error('Orbiter was let go while it was being redialed')
    }
    this.#record = record
    this.#connection = connection
  }

  async #end(): Promise<void> {
    await endOwnedOrbiter(this.#context, { record: this.#reread(), owner: this.owner }, this.#connection)
    this.#release()
  }

  /**
   * Both the incarnation and the owner token must still match. The same session with a newer
   * incarnation, or with another owner's token, fails as 'owner-race'.
   */
  #reread(): OrbiterSessionRecord {
    const { sessionId, incarnationId } = this.#record
    const record = this.db.getOrbiterSession(sessionId)
    if (record?.incarnationId === incarnationId && record.owner?.token === this.owner.token) return record
    throw new OrbiterHostError('owner-race', 'Orbiter is driven by another back end by now')
  }

  #release(): void {
    if (this.#isReleased) return
    this.#isReleased = true
    releaseOwner(this.#context, this)
  }
}
