import {
  OrbiterRpcError,
  parseAcpEnvelope,
  type AcpMessage,
  type AcpRequest,
  type AcpResponse,
  type JsonRpcId,
} from '#common/agents/rpc-envelope.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore } from '#backend/storage/ledger/orbiter-conversation.ts'
import type { OrbiterDelivery, RequestDirection, RpcId } from '#backend/storage/ledger/request-ledger.ts'
import type { ExitReport, ListedProcess, ProcessListReport } from '#common/orbiter/frames.ts'
import type { AgentReport } from './agent-connection.ts'
import type { OrbiterConnection } from './connection.ts'
import { asError, OrbiterAgentUnavailableError, OrbiterPeerGoneError } from './errors.ts'
import { FrameIntake, takeTurn } from './frame-intake.ts'
import { OrbiterModelRead } from './model-read.ts'
import { Outbox } from './outbox.ts'
import {
  failureLine,
  fromRpcId,
  lacksSecret,
  notificationLine,
  oversizeLine,
  requestLine,
  resultLine,
  storedLine,
  toRpcId,
} from './rpc-lines.ts'
import { effectsOf, type StagedBatch } from './staged-batch.ts'

/**
 * The session whose agent a link reaches. The staging methods change the session's state in memory and answer what of
 * it must be stored. They never wait, so that the stored state is exactly the one after this line.
 */
export interface DurableRpcHooks {
  /** Called before a request of the session is stored. */
  stageOutgoing?(request: AcpRequest): StagedBatch | undefined
  /** Called before a message of the agent is stored. All effects of a notification happen here. */
  stage(message: AcpMessage): StagedBatch | undefined
  /**
   * Called after a question of the agent was stored, and again after a restart while it is open. Completes with the
   * answer.
   */
  serve(request: AcpRequest): Promise<unknown>
  stderr(bytes: Uint8Array): void
  /** Called when the agent has exited. `replayed`: that happened while no back end was there. */
  exited(exit: ExitReport, how: { replayed: boolean }): void | Promise<void>
  /** Called when the last staged changes could not be stored, so that the session is ahead of the ledger. */
  stagedStateInvalidated(error: Error): void
  /** Called when a line of the agent can't be used. The conversation goes on without it. */
  discardedFrame(seq: number, error: Error): void
  ledgerPruneFailed(error: Error): void
  disconnected(error: Error): void | Promise<void>
  disconnectHandlerFailed?(error: Error): void
}

const maxPendingRequests = 1024
const processListWaitMs = 5000

/**
 * The JSON-RPC link to an agent in an Orbiter. Every line is in the ledger before it is sent, acted on or acknowledged.
 * So after a restart, the back end learns from the ledger and from the Orbiter's replay what was said, sends what
 * wasn't sent, and asks the open questions again. No line reaches the agent twice.
 */
export class DurableOrbiterRpc {
  /** Completes with the reason when the link has ended. */
  readonly closed: Promise<Error>
  readonly #connection: OrbiterConnection
  readonly #db: OrbiterConversationStore
  readonly #scope: OrbiterScope
  readonly #hooks: DurableRpcHooks
  readonly #intake: FrameIntake
  readonly #outbox: Outbox
  readonly #processes: OrbiterModelRead<void, ProcessListReport, ListedProcess[]>
  #phase: 'new' | 'attaching' | 'live' | 'ended' = 'new'
  #agentExited = false
  /** The number of the first line that came too late for the agent. */
  #lostTx = Infinity
  #peerDropped = false
  #hasUnacknowledged = false
  #nextId: number
  /** Requests that wait for the agent's answer, by their id. */
  readonly #pending = new Map<JsonRpcId, PromiseWithResolvers<unknown>>()
  /** Questions of the agent whose answer isn't stored yet, by their id. */
  readonly #answering = new Map<JsonRpcId, Promise<unknown>>()
  #lastAnswer: Promise<void> = Promise.resolve()
  readonly #abort = new AbortController()
  readonly #end = Promise.withResolvers<Error>()

  constructor(
    connection: OrbiterConnection,
    db: OrbiterConversationStore,
    scope: OrbiterScope,
    hooks: DurableRpcHooks,
  ) {
    this.#connection = connection
    this.#db = db
    this.#scope = scope
    this.#hooks = hooks
    this.closed = this.#end.promise
    this.#intake = new FrameIntake(db, scope, {
      stage: (message) => hooks.stage(message),
      stderr: (bytes) => hooks.stderr(bytes),
      discardedFrame: (seq, error) => hooks.discardedFrame(seq, error),
      store: (write) => this.#store(write, { staged: true }),
      settle: (response) => this.#settle(response),
      serve: (request) => this.#serve(request),
      whenAnswered: (rpcId) => this.#outbox.whenDelivered({ frameKind: 'response', requestDirection: 'rx', rpcId }),
    })
    this.#outbox = new Outbox(connection, db, scope, {
      isOver: () => this.#isOver,
      acknowledge: () => this.#acknowledge(),
      fail: (error) => this.#fail(error),
    })
    this.#processes = new OrbiterModelRead(
      {
        send: () => {
          if (!this.live || !connection.supportsProcessList) return undefined
          return { id: connection.requestProcessList(), connection, pump: this }
        },
        shares: () => true,
        take: ({ processes }) => processes,
      },
      processListWaitMs,
    )
    // Answered requests leave the ledger, so its highest id doesn't tell which were used. But whatever has an id either
    // waits in the ledger or was delivered under a number of its own, and there are never more ids than that.
    const waiting = this.#entries('tx').filter(({ requestDeliverySeq }) => requestDeliverySeq === null)
    this.#nextId = this.#watermarks.tx + waiting.length
    void connection.closed.then((error) => this.end(error))
  }

  get live(): boolean {
    return this.#phase === 'live'
  }

  get ended(): boolean {
    return this.#phase === 'ended'
  }

  get agentExited(): boolean {
    return this.#agentExited
  }

  /** Whether the link ended because its connection broke. The Orbiter may still be there. */
  get peerDropped(): boolean {
    return this.#peerDropped
  }

  /** Aborted when the agent exits or the link ends. */
  get signal(): AbortSignal {
    return this.#abort.signal
  }

  /** Continues the conversation where the ledger ends. Completes when nothing is left to catch up with. */
  async attach(): Promise<void> {
    this.#requireNew('Orbiter links are attached once')
    this.#phase = 'attaching'
    try {
      await this.#connection.attach(this.#watermarks, (frame) => this.ingest(frame))
      this.commitHeldRun()
      if (this.ended) throw new Error('Orbiter connection closed during recovery')
      this.#phase = 'live'
      await this.#acknowledge()
      if (this.#agentExited) return
      for (const { request } of this.#openRequests()) this.#serve(request)
      void this.#readLive()
      await this.#outbox.drain()
    } catch (err) {
      this.#fail(asError(err, 'Orbiter recovery failed'))
      throw err
    }
    try {
      this.#db.pruneOrbiterLedger(this.#scope)
    } catch (err) {
      this.#hooks.ledgerPruneFailed(asError(err, 'Orbiter ledger prune failed'))
    }
  }

  /* What the session says */

  async request(method: string, params: unknown): Promise<unknown> {
    this.#requireLive()
    const id = this.#nextId + 1
    if (!Number.isSafeInteger(id)) throw new Error('ACP request id space exhausted')
    if (this.#pending.size >= maxPendingRequests) throw new Error('Too many pending ACP requests')
    const line = requestLine(id, method, params)
    this.#requireSendable(line)
    this.#nextId = id

    const rpcId = toRpcId(id)
    const requestJson = storedLine(line)
    this.commitHeldRun()
    const batch = this.#store(
      () => {
        const staged = this.#hooks.stageOutgoing?.(parseAcpEnvelope(requestJson) as AcpRequest)
        const createdAt = now()
        const effects = effectsOf(staged, createdAt)
        this.#db.persistOrbiterOutboundRequest({ ...this.#scope, ...effects, rpcId, requestJson, createdAt })
        return staged
      },
      { staged: this.#hooks.stageOutgoing !== undefined },
    )
    batch?.publish(batch.updates)
    const answer = this.#waitFor(id)
    this.#deliver(line, { frameKind: 'request', requestDirection: 'tx', rpcId })
    return answer
  }

  /** Sends a notification. Completes when the Orbiter has it. */
  async notify(method: string, params: unknown): Promise<void> {
    this.#requireLive()
    const line = notificationLine(method, params)
    this.#requireSendable(line)
    const notificationId = crypto.randomUUID()
    this.commitHeldRun()
    this.#store(() =>
      this.#db.persistOrbiterOutboundNotification({
        ...this.#scope,
        notificationId,
        exactJson: line,
        createdAt: now(),
      }),
    )
    await this.#outbox.enqueue(line, { frameKind: 'notification', notificationId })
  }

  /** Whether a request would be refused for its size. */
  oversizeRequest(method: string, params: unknown): boolean {
    return this.#connection.refusalOf(requestLine(this.#nextId + 1, method, params)) !== null
  }

  /** Whether a request has reached the agent. False for one that was stored but came too late. */
  hasReachedAgent(rpcId: RpcId): boolean {
    const entry = this.#find('tx', rpcId)
    // Only what was answered leaves the ledger.
    if (!entry) return true
    const { requestDeliverySeq } = entry
    return requestDeliverySeq !== null && requestDeliverySeq < this.#lostTx
  }

  /** Continues the request that was under way when an earlier connection broke, or sends it when there was none. */
  async resumeStartupRequest(method: string, params: unknown): Promise<unknown> {
    this.commitHeldRun()
    const sent = this.#entries('tx').filter(
      ({ requestJson, requestDeliverySeq }) =>
        parseAcpEnvelope(requestJson).method === method && (requestDeliverySeq !== null || !lacksSecret(requestJson)),
    )
    const [entry] = sent
    if (!entry) return this.request(method, params)
    if (sent.length > 1) throw new Error('Ambiguous durable startup request')
    if (entry.responseJson === null && this.#pending.has(fromRpcId(entry.rpcId))) {
      throw new Error('Startup request already has a waiter')
    }
    return this.waitForRecoveredRequest(entry.rpcId)
  }

  /** The answer to a request that an earlier link sent. */
  async waitForRecoveredRequest(rpcId: RpcId): Promise<unknown> {
    if (this.#isOver) throw new OrbiterAgentUnavailableError()
    const entry = this.#find('tx', rpcId)
    if (!entry) throw new Error('Unknown recovered request')
    if (entry.responseJson !== null) return resultOf(parseAcpEnvelope(entry.responseJson) as AcpResponse)
    if (this.#pending.has(fromRpcId(rpcId))) throw new Error('Recovered request already has a waiter')
    return this.#waitFor(fromRpcId(rpcId))
  }

  /* What the agent asks */

  /** Answers a question of the agent with the result of `response`. Only the first call for a question counts. */
  answer(id: JsonRpcId, response: Promise<unknown>): void {
    if (this.#answering.has(id)) return
    this.#answering.set(id, response)
    void response
      .then(
        (result) => resultLine(id, result),
        (failure: unknown) => failureLine(id, failure),
      )
      .then((line) => this.#finishInTurn(() => this.#finishAnswer(id, response, line)))
      .catch((err: unknown) => this.#fail(asError(err, 'Orbiter answer failed')))
  }

  /** Stores an answer together with its effects on the session, and sends it. */
  persistAnswer(id: JsonRpcId, answerLine: string, batch?: StagedBatch): void {
    this.commitHeldRun()
    const refusal = this.#connection.refusalOf(answerLine)
    const responseJson = refusal ? oversizeLine(id, refusal) : answerLine
    const rpcId = toRpcId(id)
    const settledAt = now()
    const answer = { ...this.#scope, ...effectsOf(batch, settledAt), rpcId, responseJson, settledAt }
    this.#store(() => this.#db.decideOrbiterInboundRequest(answer), { staged: batch !== undefined })
    batch?.publish(batch.updates)
    // Whatever the handler still answers is too late. The agent may use the id for its next question by then.
    this.#answering.delete(id)
    this.#deliverAnswer(rpcId, responseJson)
  }

  /**
   * Asks open questions with these methods again; those that `isPreferred` accepts come first. To be called before
   * `attach`.
   */
  restoreOpenRequests(methods: string[], isPreferred: (rpcId: RpcId) => boolean = () => false): void {
    this.#requireNew('Open requests are restored only before attach')
    const wanted = this.#openRequests().filter(({ request }) => methods.includes(request.method))
    const { first = [], later = [] } = Object.groupBy(wanted, ({ rpcId }) => (isPreferred(rpcId) ? 'first' : 'later'))
    for (const { request } of [...first, ...later]) this.#serve(request)
  }

  /**
   * Takes over questions that somebody is still deciding, so that the decision reaches the agent. To be called before
   * `attach`.
   */
  adoptOpenAnswers(previous: DurableOrbiterRpc): void {
    this.#requireNew('Open answers are adopted only before attach')
    if (!previous.ended) throw new Error('Open answers are adopted only from an ended link')
    const { sessionId, incarnationId } = previous.#scope
    if (sessionId !== this.#scope.sessionId || incarnationId !== this.#scope.incarnationId) {
      throw new Error('Open answers are adopted only within one incarnation')
    }
    for (const [id, response] of previous.#answering) if (this.#isOpen(id)) this.answer(id, response)
  }

  /* What the Orbiter reports */

  /** Handles one frame. Frames come in order, each after the one before is done. */
  async ingest(frame: AgentReport | ProcessListReport): Promise<void> {
    if (this.ended) return
    if (frame.t === 'process_list_result') this.#processes.accept(frame.id, this.#connection, frame)
    else {
      if (frame.t === 'exit') await this.#takeExit(frame)
      else if (frame.t === 'stderr') this.#intake.takeStderr(frame)
      else if (frame.dir === 'rx') await this.#intake.takeLine(frame)
      else this.#outbox.recordDelivery(frame, this.#outbox.findDelivery(frame))
      // Not sooner: an acknowledgement that went out meanwhile didn't cover this frame.
      this.#hasUnacknowledged = true
    }
    // While more is waiting, notifications gather: a burst of them costs one transaction and one acknowledgement.
    if (this.#connection.hasUnread) return
    if (this.#intake.holdsFrames) {
      await takeTurn()
      if (this.#connection.hasUnread) return
      this.commitHeldRun()
    }
    if (this.live && this.#hasUnacknowledged) {
      this.#acknowledge().catch((err: unknown) => this.#fail(asError(err, 'Orbiter acknowledgement failed')))
    }
  }

  /**
   * Stores the notifications that are applied and not yet stored. This must happen before any other write of the
   * session's state.
   */
  commitHeldRun(): void {
    this.#intake.commitHeldRun()
  }

  /** The agent's process and all that it started; undefined when the Orbiter can't tell in time. */
  readProcesses(deadline?: number): Promise<ListedProcess[] | undefined> {
    return this.#processes.read(undefined, deadline)
  }

  end(error: Error): void {
    if (this.ended) return
    this.#phase = 'ended'
    this.#peerDropped = error instanceof OrbiterPeerGoneError
    try {
      this.commitHeldRun()
    } catch {
      // Nobody acknowledged these frames, so the next link gets them again.
    }
    this.#giveUpWaiting(error)
    this.#end.resolve(error)
    void this.#tellDisconnected(error)
  }

  get #isOver(): boolean {
    return this.ended || this.#agentExited
  }

  get #watermarks() {
    return this.#db.getOrbiterWatermarks(this.#scope.sessionId, this.#scope.incarnationId)
  }

  #requireLive(): void {
    if (!this.live || this.#agentExited) throw new OrbiterAgentUnavailableError()
  }

  #requireNew(message: string): void {
    if (this.#phase !== 'new' || this.#agentExited) throw new Error(message)
  }

  #requireSendable(line: string): void {
    const refusal = this.#connection.refusalOf(line)
    if (refusal) throw refusal
  }

  #find(direction: RequestDirection, rpcId: RpcId) {
    return this.#db.getOrbiterLedgerEntry(this.#scope.sessionId, this.#scope.incarnationId, direction, rpcId)
  }

  #entries(direction: RequestDirection) {
    return this.#db
      .listOrbiterLedgerEntries(this.#scope.sessionId, this.#scope.incarnationId)
      .filter(({ requestDirection }) => requestDirection === direction)
  }

  #openRequests() {
    return this.#entries('rx')
      .filter(({ responseJson }) => responseJson === null)
      .map(({ rpcId, requestJson }) => ({ rpcId, request: parseAcpEnvelope(requestJson) as AcpRequest }))
  }

  #isOpen(id: JsonRpcId): boolean {
    return this.#find('rx', toRpcId(id))?.responseJson === null
  }

  /**
   * Finishes answers one after another, each when there is room for it: an agent may ask more at once than can be on
   * its way to it.
   */
  #finishInTurn(finish: () => void): Promise<void> {
    const turn = this.#lastAnswer.then(() => this.#outbox.whenReadyForAnswer()).then(finish)
    this.#lastAnswer = turn.catch(() => {})
    return turn
  }

  #finishAnswer(id: JsonRpcId, response: Promise<unknown>, line: string): void {
    // What is decided too late stays here for the link that adopts it, or the agent's question is asked again.
    if (this.#isOver || this.#answering.get(id) !== response) return
    const stored = this.#find('rx', toRpcId(id))?.responseJson
    if (stored === null) return this.persistAnswer(id, line)
    // An earlier link has stored the decision and could not send it any more.
    this.#answering.delete(id)
    if (stored !== undefined) this.#deliverAnswer(toRpcId(id), stored)
  }

  /** Sends a stored answer. When the link isn't live, the next `drain` does that. */
  #deliverAnswer(rpcId: RpcId, line: string): void {
    if (this.live) this.#deliver(line, { frameKind: 'response', requestDirection: 'rx', rpcId })
  }

  #serve(request: AcpRequest): void {
    if (this.#answering.has(request.id)) return
    const { promise, resolve } = Promise.withResolvers<unknown>()
    this.answer(request.id, promise)
    // The session may decide, and store its decision, before it returns.
    resolve((async () => this.#hooks.serve(request))())
  }

  #waitFor(id: JsonRpcId): Promise<unknown> {
    const waiter = Promise.withResolvers<unknown>()
    this.#pending.set(id, waiter)
    return waiter.promise
  }

  #settle(response: AcpResponse): void {
    const waiter = this.#pending.get(response.id)
    this.#pending.delete(response.id)
    waiter?.resolve(resultOf(response))
  }

  #deliver(line: string, delivery: OrbiterDelivery): void {
    this.#outbox.enqueue(line, delivery).catch((err: unknown) => {
      if (!this.#isOver) this.#fail(asError(err, 'Orbiter delivery failed'))
    })
  }

  async #acknowledge(): Promise<void> {
    // What is held isn't stored yet, so this covers the rest alone.
    this.#hasUnacknowledged = this.#intake.holdsFrames
    await this.#connection.ack(this.#watermarks)
  }

  async #readLive(): Promise<void> {
    try {
      while (!this.ended) await this.ingest(this.#connection.admitLiveFrame(await this.#connection.read()))
    } catch (err) {
      this.#fail(asError(err, 'Orbiter frames could not be read'))
    }
  }

  async #takeExit(exit: ExitReport): Promise<void> {
    this.commitHeldRun()
    if (this.#agentExited) return
    this.#agentExited = true
    this.#lostTx = exit.lostTx ?? Infinity
    this.#giveUpWaiting(new Error('Orbiter agent exited'))
    try {
      await this.#hooks.exited(exit, { replayed: !this.live })
    } catch (err) {
      this.#hooks.stagedStateInvalidated(asError(err, 'Orbiter exit handler failed'))
      throw err
    }
  }

  #giveUpWaiting(error: Error): void {
    this.#processes.abandon(this)
    this.#abort.abort(error)
    for (const waiter of this.#pending.values()) waiter.reject(error)
    this.#pending.clear()
  }

  /** Runs a write of the ledger. A failure ends the link, and with it all that was staged for the write. */
  #store<T>(write: () => T, { staged } = { staged: false }): T {
    try {
      return write()
    } catch (err) {
      const error = asError(err, 'Orbiter ledger write failed')
      if (staged) this.#hooks.stagedStateInvalidated(error)
      this.#fail(error)
      throw err
    }
  }

  #fail(error: Error): void {
    this.#connection.close(error)
    this.end(error)
  }

  async #tellDisconnected(error: Error): Promise<void> {
    try {
      await this.#hooks.disconnected(error)
    } catch (err) {
      this.#hooks.disconnectHandlerFailed?.(asError(err, 'Orbiter disconnect handler failed'))
    }
  }
}

const now = () => new Date().toISOString()

/** The result of an answer as a promise, also for a refusal, so that a waiting caller can simply adopt it. */
function resultOf(response: AcpResponse): Promise<unknown> {
  return response.error ? Promise.reject(new OrbiterRpcError(response.error)) : Promise.resolve(response.result)
}
