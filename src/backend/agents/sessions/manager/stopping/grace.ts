import { sleep } from '#backend/foundation/processes/sleep.ts'

/** Waits for something that is worth a while, or until somebody no longer wants to wait. */
export async function allow(ms: number, hurried: Promise<void>, awaited: Promise<unknown>): Promise<void> {
  const enough = new AbortController()
  await Promise.race([sleep(ms, { signal: enough.signal }), hurried, awaited.catch(() => {})])
  enough.abort()
}
