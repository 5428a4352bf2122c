import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'

/** How many providers, organizations, targets or parts of a batch are read at a time. */
export const providerConcurrency = 6

/**
 * Maps items and answers the values in their order. The first failure is thrown at once, and no further item begins
 * then.
 */
export function mapWithConcurrency<T, R>(
  items: readonly T[],
  limit: number,
  operation: (item: T) => Promise<R>,
): Promise<R[]> {
  const { promise, resolve, reject } = Promise.withResolvers<R[]>()
  let hasFailed = false
  const run = async (item: T) => {
    try {
      return hasFailed ? undefined : await operation(item)
    } catch (err) {
      hasFailed = true
      return reject(err)
    }
  }
  mapSettledWithConcurrency(items, limit, run).then(
    (outcomes) => resolve(outcomes.map((outcome) => (outcome as PromiseFulfilledResult<R>).value)),
    reject,
  )
  return promise
}
