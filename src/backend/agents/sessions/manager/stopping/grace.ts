import { sleep } from '#backend/foundation/processes/sleep.ts'

/** Waits until one of the promises settles, however it does, and at most for so long. */
export async function allow(ms: number, ...awaited: Promise<unknown>[]): Promise<void> {
  const enough = new AbortController()
  await Promise.race([sleep(ms, { signal: enough.signal }), ...awaited.map((each) => each.catch(() => {}))])
  enough.abort()
}
