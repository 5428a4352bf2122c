import { randomUUID } from 'node:crypto'
import type { ElicitationResponse } from './elicitation.ts'

/** Holds the questions of an agent until the user, or an end of the turn, answers them. */
export class ElicitationGate {
  readonly #pending = new Map<string, (response: ElicitationResponse) => void>()

  /** The id of the oldest question. */
  get pendingRequestId(): string | undefined {
    return this.#pending.keys().next().value
  }

  request(requestId: string = randomUUID()): { requestId: string; answer: Promise<ElicitationResponse> } {
    // Whoever waits under the same id would otherwise wait for ever.
    this.resolve(requestId, { action: 'cancel' })
    const { promise, resolve } = Promise.withResolvers<ElicitationResponse>()
    this.#pending.set(requestId, resolve)
    return { requestId, answer: promise }
  }

  has(requestId: string): boolean {
    return this.#pending.has(requestId)
  }

  /** Answers a question. False when nobody waits for this answer. */
  resolve(requestId: string, response: ElicitationResponse): boolean {
    const complete = this.#pending.get(requestId)
    this.#pending.delete(requestId)
    complete?.(response)
    return complete !== undefined
  }

  /** Cancels all questions, and answers their ids. */
  cancelAll(): string[] {
    const requestIds = [...this.#pending.keys()]
    for (const requestId of requestIds) this.resolve(requestId, { action: 'cancel' })
    return requestIds
  }
}
