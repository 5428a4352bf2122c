import { startTimeLimit } from '#backend/foundation/processes/time-limit.ts'

/** The outcome of the work, or a `TimeoutError` when it takes too long; the work itself goes on. */
export async function within<T>(ms: number, label: string, work: Promise<T>): Promise<T> {
  const expired = Promise.withResolvers<never>()
  const cancel = startTimeLimit(ms, () => {
    expired.reject(new DOMException(`${label} took longer than ${ms} ms`, 'TimeoutError'))
  })
  try {
    return await Promise.race([work, expired.promise])
  } finally {
    cancel()
  }
}
