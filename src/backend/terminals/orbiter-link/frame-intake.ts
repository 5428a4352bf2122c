import { setImmediate as nextTurn } from 'node:timers/promises'
import { parseAcpEnvelope, type AcpMessage, type AcpRequest, type AcpResponse } from '#common/agents/rpc-envelope.ts'
import type { OrbiterScope } from '#backend/storage/ledger/ledger-transaction.ts'
import type { OrbiterConversationStore, OrbiterLedgerChange } from '#backend/storage/ledger/orbiter-conversation.ts'
import type { RpcId } from '#backend/storage/ledger/request-ledger.ts'
import type { LineReport, StderrReport } from '#common/orbiter/frames.ts'
import { asError } from './errors.ts'
import { toRpcId } from './rpc-lines.ts'
import { effectsOf, storeRun, type StagedBatch, type StagedFrame } from './staged-batch.ts'

export interface IntakeOwner {
  stage(message: AcpMessage): StagedBatch | undefined
  stderr(bytes: Uint8Array): void
  discardedFrame(seq: number, error: Error): void
  /** Runs a write of the ledger; one that fails ends the link. */
  store<T>(write: () => T): T
  /** Called when the agent's answer to a request is stored. */
  settle(response: AcpResponse): void
  /** Called when a question of the agent is stored. */
  serve(request: AcpRequest): void
  /** Completes when an answer that is on its way to the agent has arrived. */
  whenAnswered(rpcId: RpcId): Promise<void>
}

const longestRun = 256

let lastTurn: Promise<void> = Promise.resolve()
/**
 * Waits for its turn to store a run. Between two runs the event loop turns, so that requests are served however many
 * agents write.
 */
export const takeTurn = (): Promise<void> => (lastTurn = lastTurn.then(() => nextTurn()))

/** Handles the lines of an agent: each is stored with all its effects, and only then acted on. */
export class FrameIntake {
  readonly #db: OrbiterConversationStore
  readonly #scope: OrbiterScope
  readonly #owner: IntakeOwner
  #lastLine: number
  /** Notifications and discarded lines that are staged and not yet stored. */
  #held: StagedFrame[] = []

  constructor(db: OrbiterConversationStore, scope: OrbiterScope, owner: IntakeOwner) {
    this.#db = db
    this.#scope = scope
    this.#owner = owner
    this.#lastLine = this.#watermarks.rx
  }

  get holdsFrames(): boolean {
    return this.#held.length > 0
  }

  async takeLine({ seq, line }: LineReport): Promise<void> {
    if (seq <= this.#lastLine) return
    this.#lastLine = seq
    await this.#takeMessage(seq, line)
    if (this.#held.length < longestRun) return
    await takeTurn()
    this.commitHeldRun()
  }

  takeStderr({ seq, b64, gap }: StderrReport): void {
    if (seq <= this.#watermarks.stderr) return
    this.commitHeldRun()
    this.#owner.store(() => this.#db.ingestOrbiterFrame({ ...this.#scope, direction: 'stderr', seq, gap }))
    if (gap) {
      const lost = gap.to - gap.from + 1
      this.#owner.stderr(Buffer.from(`\n[${lost} ${lost === 1 ? 'piece' : 'pieces'} of error output lost]\n`))
    }
    this.#owner.stderr(Buffer.from(b64, 'base64'))
  }

  commitHeldRun(): void {
    const run = this.#held
    this.#held = []
    this.commitNotificationRun(run, run.length > 1 ? run.length : 0)
  }

  /** Stores consecutive notifications in one transaction; streamed text of the first `coalesce` of them is joined. */
  commitNotificationRun(run: StagedFrame[], coalesce = 0): void {
    if (run.length === 0) return
    const publish = this.#owner.store(() => storeRun(this.#db, this.#scope, run, coalesce))
    publish()
  }

  get #watermarks() {
    return this.#db.getOrbiterWatermarks(this.#scope.sessionId, this.#scope.incarnationId)
  }

  async #takeMessage(seq: number, line: string): Promise<void> {
    let message: AcpMessage
    try {
      message = parseAcpEnvelope(line)
    } catch (err) {
      return this.#discard(seq, err)
    }
    if (message.method === undefined) this.#takeResponse(seq, line, message)
    else if (message.id === undefined) this.#held.push({ seq, batch: this.#stage(seq, message) })
    else await this.#takeRequest(seq, line, message)
  }

  #takeResponse(seq: number, line: string, response: AcpResponse): void {
    const rpcId = toRpcId(response.id)
    // The ledger refuses such an answer, and refusing the frame would refuse it again in every later replay.
    if (this.#find('tx', rpcId)?.responseJson !== null) {
      return this.#discard(seq, new Error('Agent answered a request that waits for no answer'))
    }
    const settledAt = new Date().toISOString()
    this.#commit(seq, response, { kind: 'response', requestDirection: 'tx', rpcId, responseJson: line, settledAt })
    this.#owner.settle(response)
  }

  async #takeRequest(seq: number, line: string, request: AcpRequest): Promise<void> {
    // Each request is stored by itself, and an agent may send thousands at once.
    await takeTurn()
    const rpcId = toRpcId(request.id)
    // An agent may use an id again once it has the answer, and then the old request must have left the ledger.
    if (this.#find('rx', rpcId)?.responseJson) {
      await this.#owner.whenAnswered(rpcId)
      this.#db.pruneOrbiterLedger(this.#scope)
    }
    if (this.#find('rx', rpcId)) return this.#discard(seq, new Error('Agent uses the id of an open request again'))
    const createdAt = new Date().toISOString()
    this.#commit(seq, request, { kind: 'request', requestDirection: 'rx', rpcId, requestJson: line, createdAt })
    this.#owner.serve(request)
  }

  #commit(seq: number, message: AcpMessage, change: OrbiterLedgerChange): void {
    this.commitHeldRun()
    const batch = this.#stage(seq, message)
    const effects = effectsOf(batch, new Date().toISOString())
    this.#owner.store(() =>
      this.#db.ingestOrbiterFrame({ ...this.#scope, ...effects, direction: 'rx', seq, ledgerChanges: [change] }),
    )
    batch?.publish(batch.updates)
  }

  /**
   * Stages the effects of a message. When the session fails on it, the message is stored without effects, because it
   * would fail again in every replay.
   */
  #stage(seq: number, message: AcpMessage): StagedBatch | undefined {
    try {
      return this.#owner.stage(message)
    } catch (err) {
      this.#owner.discardedFrame(seq, asError(err, 'Agent message could not be applied'))
    }
  }

  #discard(seq: number, err: unknown): void {
    this.#held.push({ seq })
    this.#owner.discardedFrame(seq, asError(err, 'Agent sent a line that is no message'))
  }

  #find(direction: 'rx' | 'tx', rpcId: RpcId) {
    return this.#db.getOrbiterLedgerEntry(this.#scope.sessionId, this.#scope.incarnationId, direction, rpcId)
  }
}
