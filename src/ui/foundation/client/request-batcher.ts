import { AbortAggregate } from '#common/async/abort-aggregate.ts'

export interface RequestBatcher<Request, Answer> {
  /** Rejects with the signal's reason once it fires. */
  ask(request: Request, signal?: AbortSignal): Promise<Answer>
}

interface BatcherParts<Request, Wire, Slot, Answer> {
  /** Requests with the same key that wait together are sent once. */
  keyOf: (request: Request) => string
  toWire: (request: Request) => Wire
  /** Answers one slot for each request, in their order. The signal fires when nobody waits for the batch any more. */
  send: (requests: readonly Wire[], signal: AbortSignal) => Promise<readonly (Slot | undefined)[]>
  toAnswer: (slot: Slot) => Answer
  maxRequests: number
  /** What is read, for messages. */
  label: string
}

interface Waiting<Request, Slot> {
  request: Request
  askers: AbortAggregate
  result: PromiseWithResolvers<Slot>
}

/** Sends what is asked for in the same turn in few calls, and gives each asker its own answer. */
export function createRequestBatcher<Request, Wire, Slot, Answer>(
  parts: BatcherParts<Request, Wire, Slot, Answer>,
): RequestBatcher<Request, Answer> {
  const { keyOf, toWire, send, toAnswer, maxRequests, label } = parts
  let waiting = new Map<string, Waiting<Request, Slot>>()

  function sendWaiting() {
    const entries = [...waiting.values()].filter(({ askers }) => !askers.signal.aborted)
    waiting = new Map()
    for (let start = 0; start < entries.length; start += maxRequests) {
      void sendBatch(entries.slice(start, start + maxRequests))
    }
  }

  async function sendBatch(entries: readonly Waiting<Request, Slot>[]) {
    const everybody = new AbortAggregate()
    for (const { askers } of entries) everybody.add(askers.signal)
    try {
      const slots = await send(
        entries.map(({ request }) => toWire(request)),
        everybody.signal,
      )
      for (const [index, { result }] of entries.entries()) {
        const slot = slots[index]
        if (slot === undefined) result.reject(new Error(`The batched ${label} read returned no answer`))
        else result.resolve(slot)
      }
    } catch (err) {
      for (const { result } of entries) result.reject(err)
    } finally {
      everybody.dispose()
      for (const { askers } of entries) askers.dispose()
    }
  }

  function enqueue(request: Request): Waiting<Request, Slot> {
    const entry = { request, askers: new AbortAggregate(), result: Promise.withResolvers<Slot>() }
    // Whoever gave up hears of the signal, and not of what became of the batch.
    entry.result.promise.catch(() => {})
    if (waiting.size === 0) setTimeout(sendWaiting)
    waiting.set(keyOf(request), entry)
    return entry
  }

  return {
    async ask(request, signal) {
      signal?.throwIfAborted()
      const known = waiting.get(keyOf(request))
      const { askers, result } = known && !known.askers.signal.aborted ? known : enqueue(request)
      askers.add(signal)
      if (!signal) return toAnswer(await result.promise)
      const aborted = Promise.withResolvers<never>()
      const giveUp = () => aborted.reject(signal.reason)
      signal.addEventListener('abort', giveUp, { once: true })
      try {
        return toAnswer(await Promise.race([result.promise, aborted.promise]))
      } finally {
        signal.removeEventListener('abort', giveUp)
      }
    },
  }
}
