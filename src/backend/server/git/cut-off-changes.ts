import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { ServiceContext } from '../services.ts'

/** A disk that doesn't answer keeps no agent waiting for longer. */
const longestWaitMs = 15_000

/** Completes, or takes back, what the last back end was changing in a checkout when it ended. */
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
