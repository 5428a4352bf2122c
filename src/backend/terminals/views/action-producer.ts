import { invalidRequest } from '#common/server/coded-error.ts'
import type { TerminalActionReceipt, TerminalActionRequest, TerminalReceiptCode } from '#common/terminal/actions.ts'

/** How many receipts a view may still ask for. */
const keptReceipts = 512

/**
 * The stream of one view's typed input and resizes. Each number is taken once and in order; after one that was not
 * applied nothing is taken until the view says how to go on, so that the rest of a line never runs without its start.
 */
export class ActionProducer {
  #expectedSeq = 1
  #isBlocked = false
  #receipts = new Map<number, { digest: string; receipt: TerminalActionReceipt }>()

  /** What is known of an action; undefined for the one that is next. */
  recall(request: TerminalActionRequest): TerminalActionReceipt | undefined {
    return request.seq === this.#expectedSeq && !this.#isBlocked ? undefined : this.reconcile(request)
  }

  /** What is known of an action whose answer the view did not get. */
  reconcile({ seq, digest }: TerminalActionRequest): TerminalActionReceipt {
    const expectedSeq = this.#expectedSeq
    const reject = (code: TerminalReceiptCode) => ({ status: 'rejected', seq, code, expectedSeq }) as const
    const known = this.#receipts.get(seq)
    if (known) return known.digest === digest ? known.receipt : reject('sequence-conflict')
    if (Number.isSafeInteger(seq) && seq >= expectedSeq) {
      return reject(this.#isBlocked ? 'producer-blocked' : 'sequence-gap')
    }
    return { status: 'unknown', seq, code: 'history-expired', expectedSeq }
  }

  /** Keeps what became of an action, at first perhaps `pending`. */
  note({ seq, digest }: TerminalActionRequest, receipt: TerminalActionReceipt): TerminalActionReceipt {
    this.#expectedSeq = Math.max(this.#expectedSeq, seq + 1)
    const hasFailed = receipt.status === 'rejected' || receipt.status === 'unknown'
    const noted = hasFailed ? { ...receipt, expectedSeq: seq + 1 } : receipt
    this.#receipts.set(seq, { digest, receipt: noted })
    this.#receipts.delete(seq - keptReceipts)
    if (hasFailed) this.#isBlocked = true
    return noted
  }

  /** Opens the stream again. Numbers that were given out are not used twice. */
  resume(nextSeq: number): void {
    if (!Number.isSafeInteger(nextSeq) || nextSeq < this.#expectedSeq) {
      throw invalidRequest(`Terminal input can't resume at ${nextSeq}; expected ${this.#expectedSeq}`)
    }
    this.#expectedSeq = nextSeq
    this.#isBlocked = false
  }
}
