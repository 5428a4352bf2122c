import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'

/** How many providers, organizations, targets or chunks of a batch are read at a time. */
export const providerConcurrency = 6

/** The values in input order. The first failure is thrown at once, and what has not begun by then never does. */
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
