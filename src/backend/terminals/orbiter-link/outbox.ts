import { parseAcpEnvelope } from '#common/agents/rpc-envelope.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore } from '#backend/storage/ledger/orbiter-conversation.ts'
import type { OrbiterDelivery } from '#backend/storage/ledger/request-ledger.ts'
import type { LineReport } from '#common/orbiter/frames.ts'
import type { AgentConnection } from './agent-connection.ts'
import { asError, OrbiterAgentUnavailableError } from './errors.ts'
import { deliveryKey, lacksSecret, storedLine, toRpcId } from './rpc-lines.ts'

const maxQueuedDeliveries = 128
/** How many answers may wait in the queue. The rest is for the session's own requests and notifications. */
const maxQueuedAnswers = maxQueuedDeliveries / 4

export interface OutboxOwner {
  /** Whether nobody is left to deliver to. */
  isOver(): boolean
  acknowledge(): Promise<void>
  /** Ends the link, because it can't go on. */
  fail(error: Error): void
}

/** Sends lines of the ledger to the agent, one at a time and each of them once. */
export class Outbox {
  readonly #connection: AgentConnection
  readonly #db: OrbiterConversationStore
  readonly #scope: OrbiterScope
  readonly #owner: OutboxOwner
  readonly #deliveries = new Map<string, Promise<void>>()
  #last: Promise<unknown> = Promise.resolve()

  constructor(connection: AgentConnection, db: OrbiterConversationStore, scope: OrbiterScope, owner: OutboxOwner) {
    this.#connection = connection
    this.#db = db
    this.#scope = scope
    this.#owner = owner
  }

  enqueue(line: string, delivery: OrbiterDelivery): Promise<void> {
    const key = deliveryKey(delivery)
    const running = this.#deliveries.get(key)
    if (running) return running
    if (this.#deliveries.size >= maxQueuedDeliveries) {
      return Promise.reject(new Error('Durable ACP dispatch queue full'))
    }
    const turn = this.#last.then(() => this.#deliver(line, delivery)).finally(() => this.#deliveries.delete(key))
    this.#last = turn.catch(() => {})
    this.#deliveries.set(key, turn)
    return turn
  }

  /** Completes when the agent has taken enough for another answer to be sent. */
  async whenReadyForAnswer(): Promise<void> {
    while (this.#deliveries.size >= maxQueuedAnswers) {
      const [oldest] = this.#deliveries.values()
      await oldest?.catch(() => {})
    }
  }

  /** Completes when the delivery is over, whatever became of it. */
  async whenDelivered(delivery: OrbiterDelivery): Promise<void> {
    await this.#deliveries.get(deliveryKey(delivery))?.catch(() => {})
  }

  /** Sends what an earlier link has stored, but not sent, or not provably. */
  async drain(): Promise<void> {
    for (const { line, delivery } of this.#listUndelivered()) await this.enqueue(line, delivery)
  }

  /** Notes that the Orbiter has the line under this number, so that it is never sent again. */
  recordDelivery({ seq, line }: LineReport, delivery: OrbiterDelivery): void {
    this.#db.recordOrbiterTxDelivery({ ...this.#scope, seq, line: storedLine(line), delivery })
  }

  /** Finds the entry of the ledger that a line to the agent delivers. */
  findDelivery({ seq, line }: LineReport): OrbiterDelivery {
    const message = parseAcpEnvelope(line)
    if (message.id !== undefined) {
      const rpcId = toRpcId(message.id)
      if (message.method === undefined) return { frameKind: 'response', requestDirection: 'rx', rpcId }
      return { frameKind: 'request', requestDirection: 'tx', rpcId }
    }
    // Notifications carry no id, so equal ones are told apart by the number with which one was delivered.
    const equal = this.#listNotifications().filter(({ exactJson }) => exactJson === line)
    const found =
      equal.find(({ deliverySeq }) => deliverySeq === seq) ?? equal.find((each) => each.deliverySeq === null)
    if (!found) throw new Error('Orbiter replay has an unknown outbound notification')
    return { frameKind: 'notification', notificationId: found.notificationId }
  }

  async #deliver(line: string, delivery: OrbiterDelivery): Promise<void> {
    if (this.#owner.isOver()) throw new OrbiterAgentUnavailableError()
    try {
      if (this.#isDelivered(delivery)) return
      this.recordDelivery(await this.#connection.send(line), delivery)
      await this.#owner.acknowledge()
    } catch (err) {
      this.#owner.fail(asError(err, 'Orbiter delivery failed'))
      throw err
    }
  }

  /** Whether a delivery is done. An entry that is no longer in the ledger was delivered long ago. */
  #isDelivered(delivery: OrbiterDelivery): boolean {
    const { sessionId, incarnationId } = this.#scope
    if (delivery.frameKind === 'notification') {
      const stored = this.#listNotifications().find((each) => each.notificationId === delivery.notificationId)
      return stored?.deliverySeq !== null
    }
    const { frameKind, requestDirection, rpcId } = delivery
    const entry = this.#db.getOrbiterLedgerEntry(sessionId, incarnationId, requestDirection, rpcId)
    return (frameKind === 'request' ? entry?.requestDeliverySeq : entry?.responseDeliverySeq) !== null
  }

  #listUndelivered(): { line: string; delivery: OrbiterDelivery }[] {
    const waiting: { line: string; at: string; delivery: OrbiterDelivery }[] = []
    for (const entry of this.#db.listOrbiterLedgerEntries(this.#scope.sessionId, this.#scope.incarnationId)) {
      const { requestDirection, rpcId, requestJson, responseJson, createdAt, settledAt } = entry
      if (requestDirection === 'rx') {
        if (responseJson === null || entry.responseDeliverySeq !== null) continue
        const delivery = { frameKind: 'response', requestDirection, rpcId } as const
        waiting.push({ line: responseJson, at: settledAt ?? createdAt, delivery })
      } else if (entry.requestDeliverySeq === null && !lacksSecret(requestJson)) {
        waiting.push({ line: requestJson, at: createdAt, delivery: { frameKind: 'request', requestDirection, rpcId } })
      }
    }
    for (const { notificationId, exactJson, deliverySeq, createdAt } of this.#listNotifications()) {
      if (deliverySeq !== null) continue
      waiting.push({ line: exactJson, at: createdAt, delivery: { frameKind: 'notification', notificationId } })
    }
    return waiting.sort((a, b) => (a.at < b.at ? -1 : Number(a.at > b.at)))
  }

  #listNotifications() {
    return this.#db.getOrbiterOutboundNotifications(this.#scope.sessionId, this.#scope.incarnationId)
  }
}
