import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { ServiceContext } from '../services.ts'

/** A disk that doesn't answer keeps no agent elsewhere waiting. */
const longestWaitMs = 15_000

/** Completes, or takes back, what the last back end was changing in a checkout when it ended. */
export async function finishCutOffChanges(
  { db, logger }: Pick<ServiceContext, 'db' | 'logger'>,
  { checkouts, isPathTrusted }: Pick<GitLibrary, 'checkouts' | 'isPathTrusted'>,
): Promise<void> {
  const worktrees = db.listWorktrees().flatMap(({ path, goneAt }) => (path && !goneAt ? [path] : []))
  const places = new Set([...db.getRepos().map(({ path }) => path), ...worktrees])
  const finished = Array.from(places, async (path) => {
    try {
      if (isPathTrusted(path)) await checkouts.finishChanges(path)
    } catch (err) {
      logger.warn('a change of a checkout that was cut off could not be finished', { path, err })
    }
  })
  await Promise.race([Promise.all(finished), sleep(longestWaitMs)])
}
