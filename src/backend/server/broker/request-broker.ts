import { randomUUID } from 'node:crypto'
import type { AnswerReceipt } from '#common/page-requests/page-requests.ts'

/** Lets the back end ask one window for something, and wait a bounded time for that window's answer. */
export interface RequestBroker<Payload, Answer> {
  /** Asks a window. Null when it doesn't answer in time, or `signal` aborts. Never fails. */
  request(
    payload: Payload & { callerId: string },
    options?: { timeoutMs?: number; signal?: AbortSignal },
  ): Promise<Answer | null>
  /** Takes a window's answer. `callerId` is that window's id from the request context. */
  answer(requestId: unknown, answer: unknown, callerId: string | undefined): AnswerReceipt
  /** Settles every waiting request with null. */
  dispose(): void
}

interface BrokerOptions<Payload, Answer> {
  emit: (requestId: string, payload: Payload & { callerId: string }) => void
  isAnswer: (answer: unknown) => answer is Answer
  timeoutMs: number
}

export function createRequestBroker<Payload, Answer>({
  emit,
  isAnswer,
  timeoutMs: defaultTimeoutMs,
}: BrokerOptions<Payload, Answer>): RequestBroker<Payload, Answer> {
  const pending = new Map<string, { callerId: string; settle(answer: Answer | null): void }>()

  return {
    request(payload, { timeoutMs = defaultTimeoutMs, signal } = {}) {
      if (signal?.aborted) return Promise.resolve(null)
      const requestId = randomUUID()
      const { promise, resolve } = Promise.withResolvers<Answer | null>()
      const giveUp = () => settle(null)
      const timer = setTimeout(giveUp, timeoutMs)
      function settle(answer: Answer | null): void {
        clearTimeout(timer)
        signal?.removeEventListener('abort', giveUp)
        pending.delete(requestId)
        resolve(answer)
      }
      signal?.addEventListener('abort', giveUp)
      pending.set(requestId, { callerId: payload.callerId, settle })
      emit(requestId, payload)
      return promise
    },
    answer(requestId, answer, callerId) {
      const request = typeof requestId === 'string' ? pending.get(requestId) : undefined
      if (!request || request.callerId !== callerId || !isAnswer(answer)) return { accepted: false }
      request.settle(answer)
      return { accepted: true }
    },
    dispose() {
      for (const request of pending.values()) request.settle(null)
    },
  }
}
