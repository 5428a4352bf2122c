export interface ItemTiming<T> {
  item: T
  /** The time from the start of the whole call to the item's start. */
  queuedMs: number
  runMs: number
  outcome: 'fulfilled' | 'rejected'
}

/** Like `Promise.allSettled` over `items.map(operation)`, with at most `limit` operations in flight. */
export async function mapSettledWithConcurrency<T, R>(
  items: readonly T[],
  limit: number,
  operation: (item: T) => R | Promise<R>,
  onTiming?: (timing: ItemTiming<T>) => void,
): Promise<PromiseSettledResult<R>[]> {
  if (!(limit >= 1)) throw new RangeError(`At least one operation must be allowed to run, got a limit of ${limit}`)
  const outcomes: PromiseSettledResult<R>[] = []
  const callStart = performance.now()
  const waiting = items.entries()

  // All workers draw from the same iterator, so that none takes an item twice.
  const work = async () => {
    for (const [index, item] of waiting) {
      const start = performance.now()
      const outcome = await settle(() => operation(item))
      outcomes[index] = outcome
      try {
        onTiming?.({
          item,
          queuedMs: start - callStart,
          runMs: performance.now() - start,
          outcome: outcome.status,
        })
      } catch {
        // Measuring must not cost the caller its results.
      }
    }
  }
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work))
  return outcomes
}

async function settle<R>(operation: () => R | Promise<R>): Promise<PromiseSettledResult<R>> {
  try {
    return { status: 'fulfilled', value: await operation() }
  } catch (reason) {
    return { status: 'rejected', reason }
  }
}

/** Raises the first failure, but only when nothing succeeded: for outcomes of which each is of use by itself. */
export function throwIfAllFailed(outcomes: readonly PromiseSettledResult<unknown>[]): void {
  const [first] = outcomes
  if (first?.status === 'rejected' && outcomes.every(({ status }) => status === 'rejected')) throw first.reason
}
