import { createHash } from 'node:crypto'
import { actionText } from '#common/orbiter/action-text.ts'
import type { HostedAction, OrderedPtyAction, PtyActionResult } from '#common/orbiter/frames.ts'
import { isHostedAction } from '#common/orbiter/checks.ts'

/** Back ends ask again only for what was on its way when a connection broke. */
const maxResultsKept = 512
const maxProducers = 64

type Outcome = Omit<PtyActionResult, 'producerId' | 'seq'>

interface Producer {
  expectedSeq: number
  results: Map<number, { digest: string; outcome: Outcome }>
}

/** Applies what is typed and every resize exactly once, in the order of whoever produced it. */
export class OrderedActions {
  /** Actions applied so far, of all producers. */
  order = 0
  inputBytes = 0
  readonly #apply: (action: HostedAction) => Outcome
  readonly #producers = new Map<string, Producer>()

  /** `apply` answers how it went. */
  constructor(apply: (action: HostedAction) => Outcome) {
    this.#apply = apply
  }

  take({ producerId, seq, digest, action }: OrderedPtyAction): PtyActionResult {
    return { producerId, seq, ...this.#judge(this.#producer(producerId), seq, digest, action) }
  }

  #judge(producer: Producer, seq: number, digest: string, action: HostedAction): Outcome {
    const { expectedSeq, results } = producer
    if (seq < expectedSeq) {
      const known = results.get(seq)
      if (!known) return { status: 'unknown', code: 'history-expired', expectedSeq }
      return known.digest === digest ? known.outcome : { status: 'rejected', code: 'sequence-conflict', expectedSeq }
    }
    if (seq > expectedSeq) return { status: 'rejected', code: 'sequence-gap', expectedSeq }
    if (!isHostedAction(action) || digestOf(action) !== digest) return { status: 'rejected', code: 'invalid-action' }

    const applied = this.#apply(action)
    if (applied.status !== 'applied') return applied
    this.order += 1
    if (action.kind === 'input') this.inputBytes += Buffer.byteLength(action.b64, 'base64')
    const outcome = { ...applied, serverOrder: this.order, inputBytes: this.inputBytes }
    producer.expectedSeq += 1
    results.set(seq, { digest, outcome })
    results.delete(seq - maxResultsKept)
    return outcome
  }

  /** The producer that was silent for longest is forgotten: it asks with a number that then looks like a gap. */
  #producer(id: string): Producer {
    const producer = this.#producers.get(id) ?? { expectedSeq: 1, results: new Map() }
    this.#producers.delete(id)
    this.#producers.set(id, producer)
    if (this.#producers.size > maxProducers) this.#producers.delete(this.#producers.keys().next().value!)
    return producer
  }
}

const digestOf = (action: HostedAction) => createHash('sha256').update(actionText(action)).digest('hex')
