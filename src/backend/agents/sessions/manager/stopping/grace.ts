import { sleep } from '#backend/foundation/processes/sleep.ts'

/** Waits until one of the promises ends, however it does, or until the time is over. */
export async function allow(ms: number, ...awaited: Promise<unknown>[]): Promise<void> {
  const enough = new AbortController()
  await Promise.race([sleep(ms, { signal: enough.signal }), ...awaited.map((each) => each.catch(() => {}))])
  enough.abort()
}
