interface Slot {
  latest: Promise<unknown>
  /** The call that has not started yet. */
  waiting?: { key: string; result: Promise<unknown> }
}

interface SequenceKeys<Args extends unknown[]> {
  /** Calls with different queue keys do not wait for each other. */
  queueKey?: (...args: Args) => string
  /** What tells two calls apart: all arguments by default. */
  dedupeKey?: (...args: Args) => string
}

/**
 * Runs the calls of a method one after the other. A call joins an equal one that still waits, never one that runs, so
 * its answer is always from after it was asked.
 */
export function sequentialize<Args extends unknown[], Result>(
  method: (...args: Args) => Promise<Result>,
  { queueKey, dedupeKey = (...args) => JSON.stringify(args) }: SequenceKeys<Args> = {},
): (...args: Args) => Promise<Result> {
  if (typeof method !== 'function') throw new Error('Not supported')
  const slots = new Map<string, Slot>()

  return (...args) => {
    const queue = queueKey?.(...args) ?? ''
    const key = dedupeKey(...args)
    const slot = slots.get(queue)
    if (slot?.waiting?.key === key) return slot.waiting.result as Promise<Result>

    const start = () => {
      if (slot?.waiting?.result === result) slot.waiting = undefined
      return method(...args)
    }
    const result: Promise<Result> = slot ? slot.latest.then(start, start) : Promise.try(method, ...args)
    if (slot) Object.assign(slot, { latest: result, waiting: { key, result } })
    else slots.set(queue, { latest: result })
    const release = () => slots.get(queue)?.latest === result && slots.delete(queue)
    result.then(release, release)
    return result
  }
}
