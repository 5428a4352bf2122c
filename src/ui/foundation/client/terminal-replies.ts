/*
 * Turns messages sent over a connection into promises that settle when the matching answer comes
 * back. The correlator makes up an id for each request, while the tracker finds an action by the
 * producer and sequence number it already has. Both enter the call in a map before they send it,
 * and whatever ends it, be it an answer, a timeout, a failed send or an interruption, first takes
 * it out through `forget`. What arrives is untyped and is checked before a promise resolves with
 * it.
 */
import { isRecord, textOf } from '#common/json/read.ts'
import { decodeErrorText } from '#common/server/coded-error.ts'
import type { TerminalActionReceipt } from '#common/terminal/actions.ts'
import type { AckRange } from '#contract/desktop-channels/ack-batcher.ts'

// Every failure whose outcome nobody knows says that delivery is unconfirmed: whoever typed must not take it for refused.

const maxPending = 256
const replyTimeoutMs = 30_000
const ackTimeoutMs = 30_000

const queueFull = () => new Error('Terminal input queue is full. Delivery is unconfirmed.')
const interrupted = () => new Error('Terminal connection interrupted. Delivery is unconfirmed.')

/** Brings each reply to the request that it answers, by the id that the request was sent with. */
export interface ReplyCorrelator<Context> {
  /**
   * `send` runs before this returns; if it throws, the promise rejects with what was thrown.
   */
  request<Value>(
    send: (requestId: string) => void,
    validate: (value: unknown) => value is Value,
    context?: Context,
  ): Promise<Value>
  /** `onValue` sees every value, also one that nobody waits for any more: what it holds can then be let go. */
  receive(reply: unknown, onValue?: (value: unknown, context: Context | undefined) => void): void
  rejectAll(): void
}

interface PendingReply<Context> {
  /**
   * Holds the request's own validator, so that one map can keep requests for values of different
   * types.
   */
  settle(value: unknown): void
  reject(reason: unknown): void
  timer: ReturnType<typeof setTimeout>
  context: Context | undefined
}

/** `valueField` is the reply's member that holds the answer; an absent `result` counts as null. */
export function createReplyCorrelator<Context = undefined>(
  valueField: 'attachment' | 'result' = 'attachment',
): ReplyCorrelator<Context> {
  const pending = new Map<string, PendingReply<Context>>()
  // Not reset by `rejectAll`, so a late reply to an interrupted request can't be taken for the
  // answer to a newer one.
  let lastId = 0

  // Gives the entry to the first caller alone; for an id that is gone or was never known it does
  // nothing and returns undefined.
  function forget(id: string): PendingReply<Context> | undefined {
    const entry = pending.get(id)
    clearTimeout(entry?.timer)
    pending.delete(id)
    return entry
  }

  return {
    request: (send, validate, context) =>
      new Promise((resolve, reject) => {
        // Checked before an id is taken or a timer set: with 256 waiting, the next request is
        // refused without being sent.
        if (pending.size >= maxPending) return reject(queueFull())
        const id = String(++lastId)
        const timer = setTimeout(() => {
          forget(id)
          reject(new Error('Terminal reply timed out. Delivery is unconfirmed.'))
        }, replyTimeoutMs)
        const settle = (value: unknown) => (validate(value) ? resolve(value) : reject(invalidReply()))
        // Must come before `send`, so that a reply arriving while `send` still runs finds its
        // request.
        pending.set(id, { settle, reject, timer, context })
        try {
          send(id)
        } catch (err) {
          // Frees the place at once; otherwise a request that never left would count towards the
          // limit until its timeout.
          forget(id)
          reject(err as Error)
        }
      }),
    receive(reply, onValue) {
      if (!isRecord(reply)) return
      const { requestId, error } = reply
      // Null and absent are treated alike: both become null for `result`, which the validator may
      // accept, and undefined for `attachment`, which counts as no value.
      const value = reply[valueField] ?? (valueField === 'result' ? null : undefined)
      const entry = typeof requestId === 'string' ? pending.get(requestId) : undefined
      // Comes before the check for an entry, because a value whose request has timed out must be
      // shown too, then without a context.
      if (value !== undefined && typeof error !== 'string') onValue?.(value, entry?.context)
      if (!entry) return
      forget(requestId as string)
      // An error text wins over a value in the same reply.
      if (typeof error === 'string') entry.reject(decodeErrorText(error))
      else if (value === undefined) entry.reject(invalidReply())
      else entry.settle(value)
    },
    rejectAll() {
      // A map may lose entries while its keys are walked. Handlers of the rejected promises run
      // only after the loop, so they can't add requests to it.
      for (const id of pending.keys()) forget(id)?.reject(interrupted())
    },
  }
}

const invalidReply = () => new Error('Terminal reply was invalid.')

type ActionPlace = Pick<{ producerId: string; seq: number }, 'producerId' | 'seq'>

/** Keeps each terminal action until the back end has said what became of it. */
export interface ActionAckTracker {
  /**
   * Resolves with whatever receipt comes, also one that reports a rejection; it rejects when the
   * action ends without a receipt.
   */
  track(action: ActionPlace, send: () => void): Promise<TerminalActionReceipt>
  /**
   * Both ends of a range belong to it.
   */
  acknowledged(ranges: readonly AckRange[]): void
  answered(answer: unknown): void
  rejectAll(): void
}

interface PendingAction extends ActionPlace {
  resolve(receipt: TerminalActionReceipt): void
  reject(reason: unknown): void
  timer: ReturnType<typeof setTimeout>
}

/**
 * The separator keeps producer and number apart: without it, 'p1' with 2 and 'p' with 12 would
 * both be 'p12'.
 */
const keyOf = (producerId: string, seq: number) => `${producerId}\0${seq}`

export function createActionAckTracker(): ActionAckTracker {
  const pending = new Map<string, PendingAction>()

  function forget(key: string): PendingAction | undefined {
    const entry = pending.get(key)
    clearTimeout(entry?.timer)
    pending.delete(key)
    return entry
  }
  // An action that is no longer waiting is passed over, so ranges may repeat or overlap.
  const acknowledge = (key: string) => {
    const entry = forget(key)
    entry?.resolve({ status: 'applied', seq: entry.seq })
  }

  return {
    track: ({ producerId, seq }, send) =>
      new Promise((resolve, reject) => {
        if (pending.size >= maxPending) return reject(queueFull())
        const key = keyOf(producerId, seq)
        // The earlier entry must go together with its timer, which would otherwise remove the new
        // entry under the same key.
        forget(key)?.reject(new Error('Terminal action was sent again. Delivery is unconfirmed.'))
        const timer = setTimeout(() => {
          forget(key)
          reject(new Error('Terminal action acknowledgment timed out. Delivery is unconfirmed.'))
        }, ackTimeoutMs)
        pending.set(key, { producerId, seq, resolve, reject, timer })
        try {
          send()
        } catch (err) {
          forget(key)
          reject(err instanceof Error ? err : new Error(String(err)))
        }
      }),
    acknowledged(ranges) {
      for (const [producerId, first, last] of ranges) {
        // Walks whichever is shorter: a range may be as long as a peer likes.
        if (last - first < pending.size) {
          for (let seq = first; seq <= last; seq++) acknowledge(keyOf(producerId, seq))
          continue
        }
        for (const [key, action] of pending) {
          if (action.producerId === producerId && action.seq >= first && action.seq <= last) acknowledge(key)
        }
      }
    },
    answered(answer) {
      // An answer that doesn't name its action can't end one; the action waits on for another
      // answer or its timeout.
      if (!isRecord(answer) || typeof answer.producerId !== 'string' || typeof answer.seq !== 'number') return
      const entry = forget(keyOf(answer.producerId, answer.seq))
      if (!entry) return
      // Here the receipt comes first: an error text counts only if there is no well-formed
      // receipt.
      if (isReceipt(answer.receipt)) entry.resolve(answer.receipt)
      else entry.reject(new Error(textOf(answer.error) ?? 'Terminal acknowledgment was invalid.'))
    },
    rejectAll() {
      for (const key of pending.keys()) forget(key)?.reject(interrupted())
    },
  }
}

/**
 * Looks at the two types only; which status it is, the caller of `track` has to read.
 */
const isReceipt = (value: unknown): value is TerminalActionReceipt =>
  isRecord(value) && typeof value.status === 'string' && typeof value.seq === 'number'
