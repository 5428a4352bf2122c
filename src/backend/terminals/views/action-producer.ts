import { invalidRequest } from '#common/server/coded-error.ts'
import type { TerminalActionReceipt, TerminalActionRequest, TerminalReceiptCode } from '#common/terminal/actions.ts'

/** For how many actions a view may still ask for the receipt. */
const keptReceipts = 512

/**
 * The input and resizes of one view. Each number is accepted once and in order. After an action that was not applied,
 * nothing is accepted until the view says how to continue, so that the rest of a line never runs without its beginning.
 */
export class ActionProducer {
  #expectedSeq = 1
  #isBlocked = false
  #receipts = new Map<number, { digest: string; receipt: TerminalActionReceipt }>()

  /** The receipt of an earlier action; undefined for the one that is next. */
  recall(request: TerminalActionRequest): TerminalActionReceipt | undefined {
    return request.seq === this.#expectedSeq && !this.#isBlocked ? undefined : this.reconcile(request)
  }

  /** The receipt of an action for which the view did not get an answer. */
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

  /** Stores the receipt of an action, which may be `pending` at first. */
  note({ seq, digest }: TerminalActionRequest, receipt: TerminalActionReceipt): TerminalActionReceipt {
    this.#expectedSeq = Math.max(this.#expectedSeq, seq + 1)
    const hasFailed = receipt.status === 'rejected' || receipt.status === 'unknown'
    const noted = hasFailed ? { ...receipt, expectedSeq: seq + 1 } : receipt
    this.#receipts.set(seq, { digest, receipt: noted })
    this.#receipts.delete(seq - keptReceipts)
    if (hasFailed) this.#isBlocked = true
    return noted
  }

  /** Continues after an action that was not applied. Numbers that were used before aren't accepted again. */
  resume(nextSeq: number): void {
    if (!Number.isSafeInteger(nextSeq) || nextSeq < this.#expectedSeq) {
      throw invalidRequest(`Terminal input can't resume at ${nextSeq}; expected ${this.#expectedSeq}`)
    }
    this.#expectedSeq = nextSeq
    this.#isBlocked = false
  }
}
