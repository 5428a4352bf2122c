import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { ServiceContext } from '../services.ts'

/** The longest time that an agent waits for a disk that doesn't answer. */
const longestWaitMs = 15_000

/** Creates a function that completes or undoes a change of a checkout which the last back end did not finish. */
export function createCheckoutFinisher(
  { logger }: Pick<ServiceContext, 'logger'>,
  { checkouts, isPathTrusted }: Pick<GitLibrary, 'checkouts' | 'isPathTrusted'>,
): (path: string) => Promise<void> {
  async function finish(path: string): Promise<void> {
    try {
      if (isPathTrusted(path)) await checkouts.finishChanges(path)
    } catch (err) {
      logger.warn('a change of a checkout that was cut off could not be finished', { path, err })
    }
  }
  return async (path) => {
    const limit = new AbortController()
    await Promise.race([finish(path), sleep(longestWaitMs, { signal: limit.signal })])
    limit.abort()
  }
}

export async function finishCutOffChanges(
  { db }: Pick<ServiceContext, 'db'>,
  finishCheckout: (path: string) => Promise<void>,
): Promise<void> {
  const worktrees = db.listLiveWorktrees().flatMap(({ path }) => path ?? [])
  const places = new Set([...db.getRepos().map(({ path }) => path), ...worktrees])
  await Promise.all(Array.from(places, finishCheckout))
}
