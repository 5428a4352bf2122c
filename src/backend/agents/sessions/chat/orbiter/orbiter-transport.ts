import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore } from '#backend/storage/ledger/orbiter-conversation.ts'
import type { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import { DurableOrbiterRpc, type DurableRpcHooks } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import { asError } from '#backend/terminals/orbiter-link/errors.ts'
import { persistOrbiterRecovery } from '#backend/terminals/orbiter-link/recovery.ts'
import { resultLine, toRpcId } from '#backend/terminals/orbiter-link/rpc-lines.ts'
import type { StagedBatch } from '#backend/terminals/orbiter-link/staged-batch.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { AgentTransport, PromptDispatch } from '#backend/agents/sessions/acp/agent-transport.ts'
import {
  serveAgentRequest,
  takeAgentNotification,
  type AcpClientHandlers,
} from '#backend/agents/sessions/acp/client-handlers.ts'
import type { TransportHost } from '#backend/agents/sessions/acp/direct-transport.ts'
import type { AcpMessage, AcpRequest, JsonRpcId } from '#common/agents/rpc-envelope.ts'

/** The session, as the transport of a hosted agent calls back into it. */
export interface OrbiterTransportHost<Entry> extends TransportHost<Entry> {
  readonly handlers: AcpClientHandlers
  /** Another object, or another back end, has taken over the conversation. */
  readonly isLetGo: boolean
  /** Adds updates to the stream that are in the stored log already. */
  publishStored(updates: readonly SessionUpdate[]): void
  /** Called when a request of the session is about to be stored. */
  stageRequest(request: AcpRequest): void
  /** Runs a handler for a question that the ledger knows by this id. */
  withRequest<T>(requestId: string, restoredAt: number | undefined, run: () => T): T
}

/** What the session changed while a line was applied. */
interface OpenBatch {
  updates: SessionUpdate[]
  effects: Set<() => void>
  /** The step has changed the state that the next back end needs. */
  changesRecovery: boolean
}

const recoveryVersion = 1
const newBatch = (): OpenBatch => ({ updates: [], effects: new Set(), changesRecovery: false })

/**
 * The transport for an agent in an Orbiter: whatever a line changes in the session is stored with the line, and only
 * then shown.
 */
export class OrbiterTransport<Entry> implements AgentTransport<Entry> {
  readonly ledgered = true
  readonly ledger: DurableOrbiterRpc
  readonly #host: OrbiterTransportHost<Entry>
  readonly #connection: OrbiterConnection
  readonly #db: OrbiterConversationStore
  readonly #scope: OrbiterScope
  #open: OpenBatch | null = null
  /** The prompt that is being sent, until the request that carries it is stored. */
  #outgoing: { batch: OpenBatch; stored(id: JsonRpcId): void } | null = null
  /** Answers that a handler works on, by the id of a question that is not stored yet. */
  readonly #begun = new Map<JsonRpcId, Promise<unknown>>()

  constructor(
    host: OrbiterTransportHost<Entry>,
    connection: OrbiterConnection,
    db: OrbiterConversationStore,
    scope: OrbiterScope,
    hooks: Omit<DurableRpcHooks, 'stage' | 'stageOutgoing' | 'serve'>,
  ) {
    this.#host = host
    this.#connection = connection
    this.#db = db
    this.#scope = scope
    this.ledger = new DurableOrbiterRpc(connection, db, scope, {
      ...hooks,
      stage: (message) => this.#stageIncoming(message),
      stageOutgoing: (request) => this.#stageOutgoing(request),
      serve: (request) => this.#serve(request),
    })
  }

  captureUpdate(update: SessionUpdate): boolean {
    if (!this.#open) this.#storeHeldRun()
    this.#open?.updates.push(update)
    return this.#open !== null
  }

  captureEffect(effect: () => void): boolean {
    this.#open?.effects.add(effect)
    return this.#open !== null
  }

  runSettlement<T>(settle: () => T): T {
    if (this.#open || this.#host.holdsRecoveryWrites || this.#host.isLetGo) return settle()
    this.ledger.commitHeldRun()
    const { batch, result } = this.#collect(settle)
    this.#commit(batch)
    return result
  }

  persistRecovery(): void {
    if (this.#host.isLetGo) return
    if (this.#open) this.#open.changesRecovery = true
    persistOrbiterRecovery(this.#host, { batching: this.#open !== null, detach: () => this.detach() })
  }

  persistPromotion(): void {
    this.persistRecovery()
  }

  oversizeRequest(method: string, params: unknown): boolean {
    return this.ledger.oversizeRequest(method, params)
  }

  commitDecision(requestId: string, response: unknown, apply: () => void): void {
    const id = this.#rpcIdOf(requestId)
    const { batch } = this.#collect(apply)
    this.ledger.persistAnswer(id, resultLine(id, response), this.#stagedBatch(batch))
  }

  openPromptDispatch(): PromptDispatch<Entry> {
    const batch = newBatch()
    this.#open = batch
    let requestId: JsonRpcId | undefined
    const isUndelivered = () => requestId !== undefined && !this.ledger.hasReachedAgent(toRpcId(requestId))
    return {
      handOver: (entry) => {
        const committed = this.#host.commitInjectedBlocks(entry, { mark: true, report: true })
        this.#host.settleAbsorbed(entry)
        return committed
      },
      send: (run) => {
        this.#open = null
        this.#outgoing = { batch, stored: (id) => (requestId = id) }
        const result = run()
        // Refused before it was stored: what was to go with it is told all the same, and its failure after that.
        if (requestId === undefined) this.#commit(batch)
        this.#outgoing = null
        return result
      },
      get undelivered() {
        return isUndelivered()
      },
    }
  }

  detach(): void {
    this.ledger.end(new Error('Session detached'))
  }

  /** Runs a step and collects what it changes. A step within another one adds to that one's batch. */
  #collect<T>(step: () => T): { batch: OpenBatch; result: T } {
    const outer = this.#open
    const batch = outer ?? newBatch()
    this.#open = batch
    try {
      return { batch, result: step() }
    } finally {
      this.#open = outer
    }
  }

  #stagedBatch({ updates, effects, changesRecovery }: OpenBatch): StagedBatch | undefined {
    if (updates.length === 0 && effects.size === 0 && !changesRecovery) return undefined
    return {
      updates,
      ...(changesRecovery && { pendingPrompts: this.#host.pendingPromptRows() }),
      ...(changesRecovery && !this.#host.holdsRecoveryWrites && { recovery: this.#recovery() }),
      publish: (stored) => this.#publish(stored, effects),
    }
  }

  #recovery() {
    return { version: recoveryVersion, state: this.#host.recoverySnapshot() }
  }

  /** Stores a batch that belongs to no line. */
  #commit(batch: OpenBatch): void {
    try {
      this.#db.persistOrbiterSemanticState({
        ...this.#scope,
        updates: batch.updates,
        recovery: { ...this.#recovery(), updatedAt: new Date().toISOString() },
        pendingPrompts: this.#host.pendingPromptRows(),
      })
    } catch (err) {
      // The session is ahead of what is stored. Whoever attaches next goes on from there.
      const error = asError(err, 'Orbiter state could not be stored')
      this.#host.invalidateRecovery(error)
      this.#connection.close(error)
      return
    }
    this.#publish(batch.updates, batch.effects)
  }

  #publish(stored: readonly SessionUpdate[], effects: ReadonlySet<() => void>): void {
    this.#host.publishStored(stored)
    for (const effect of effects) {
      try {
        effect()
      } catch (err) {
        this.#host.logger.error('an effect of the agent failed', { err })
      }
    }
  }

  /** Stores the agent's text that was held back to be joined, so that whatever is appended next comes after it. */
  #storeHeldRun(): void {
    try {
      this.ledger.commitHeldRun()
    } catch {
      // The link has ended over it, and tells so itself.
    }
  }

  #stageOutgoing(request: AcpRequest): StagedBatch | undefined {
    const outgoing = this.#outgoing
    this.#outgoing = null
    const { batch } = this.#collect(() => this.#host.stageRequest(request))
    if (!outgoing) return this.#stagedBatch(batch)
    outgoing.stored(request.id)
    return this.#stagedBatch({ ...outgoing.batch, changesRecovery: true })
  }

  #stageIncoming(message: AcpMessage): StagedBatch | undefined {
    if (message.method === undefined) return undefined
    const { batch } = this.#collect(() => {
      if (message.id !== undefined) this.#begun.set(message.id, this.#begin(message))
      else void takeAgentNotification(this.#host.handlers, message.method, message.params)
    })
    return this.#stagedBatch(batch)
  }

  #begin({ id, method, params }: AcpRequest, restoredAt?: number): Promise<unknown> {
    const answer = this.#host.withRequest(this.#requestIdOf(id), restoredAt, () =>
      serveAgentRequest(this.#host.handlers, method, params),
    )
    // Whoever sends the answer sees the failure, too; should the question never be stored, nobody does.
    answer.catch(() => {})
    return answer
  }

  #serve(request: AcpRequest): Promise<unknown> {
    const begun = this.#begun.get(request.id)
    this.#begun.delete(request.id)
    if (begun) return begun
    const { sessionId, incarnationId } = this.#scope
    const entry = this.#db.getOrbiterLedgerEntry(sessionId, incarnationId, 'rx', toRpcId(request.id))
    return this.#begin(request, entry ? Date.parse(entry.createdAt) : Date.now())
  }

  /**
   * The id of a question in the ledger. Agents number their questions from the start again with each process, so the
   * agent's own id alone would not do.
   */
  #requestIdOf(id: JsonRpcId): string {
    return `${this.#scope.incarnationId}/${JSON.stringify(id)}`
  }

  #rpcIdOf(requestId: string): JsonRpcId {
    return JSON.parse(requestId.slice(this.#scope.incarnationId.length + 1)) as JsonRpcId
  }
}
