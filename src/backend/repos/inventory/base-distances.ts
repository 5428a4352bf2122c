/*
 * Counts how far many tips are from one base commit, going from the cheapest way to the dearest.
 * One git listing covers all refs at once, a shared walk takes over when many tips are left, and
 * the remaining tips are counted one by one. Each stage fills the same map and the next asks only
 * for what is still missing, so a failed stage costs time but not the answer.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { LruMap } from '#common/collections/lru-map.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { getShallowStamp } from '#backend/git/providers/refs/commit-answers.ts'
import { walkDistances, type Distance } from '#backend/git/providers/commits/distance-walk.ts'
import { runGit } from '../facade/run-git.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { InventoryParts } from './parts.ts'

type Distances = Map<string, Distance>

const maxRememberedRepositories = 20
const maxCountsAtOnce = 4
const minTipsForWalk = 20
/** About what counting for one tip takes. A walk through a long history for few tips is given up for that. */
const walkMsPerTip = 20

/** Makes what answers, by tip, how far ahead of a base commit and behind it each tip is. One that fails is left out. */
export function createBaseDistances({ lib, logger }: Pick<InventoryParts, 'lib' | 'logger'>) {
  const known = new LruMap<string, { countedFrom: string; distances: Distances }>(maxRememberedRepositories)

  async function countAll(repo: RepositoryHandle, baseTip: string, into: Distances) {
    const format = `--format=%(objectname) %(ahead-behind:${baseTip})`
    const { stdout } = await runGit(lib, repo.path, ['for-each-ref', format, 'refs/heads', 'refs/remotes'])
    for (const [, tip, ahead, behind] of stdout.matchAll(/^(\w+) (\d+) (\d+)$/gm))
      into.set(tip!, { ahead: Number(ahead), behind: Number(behind) })
  }

  return async (repo: RepositoryHandle, baseTip: string, tips: readonly string[]): Promise<Distances> => {
    // Counts depend on the base commit and on where a shallow history is cut off, so a change in
    // either starts an empty map.
    const countedFrom = `${baseTip}\0${await getShallowStamp({ provider: lib.provider, repoPath: repo.path })}`
    const before = known.get(repo.path)
    const distances: Distances = before?.countedFrom === countedFrom ? before.distances : new Map()
    // Stored before anything is counted, so a later call with the same base continues with this
    // map. Callers receive that very map: it may hold tips from earlier calls and must not be
    // altered.
    known.set(repo.path, { countedFrom, distances })
    const listMissing = () => [...new Set(tips)].filter((tip) => !distances.has(tip))
    const warn = (err: unknown) => logger.warn('left-right commit count failed', { repoPath: repo.path, err })

    // A single missing tip is not worth listing every ref, and goes straight to its own count.
    if (listMissing().length > 1 && (await lib.provider.git.supports('git:for-each-ref:ahead-behind')))
      await countAll(repo, baseTip, distances).catch(warn)
    const missing = listMissing()
    if (missing.length >= minTipsForWalk) {
      // The limit grows with the tips: 20 missing ones allow 400 ms, 100 allow 2 seconds.
      const options = { cwd: repo.path, timeout: missing.length * walkMsPerTip }
      // Running out of time is expected here and goes unlogged; other failures are logged. Either
      // way the tips stay missing and are counted below.
      const walked = await walkDistances(lib.provider.git, options, baseTip, missing).catch((err: unknown) =>
        isCancellation(err) ? undefined : warn(err),
      )
      for (const [tip, distance] of walked ?? []) distances.set(tip, distance)
    }
    await mapSettledWithConcurrency(listMissing(), maxCountsAtOnce, async (tip) => {
      const counts = await repo.commits.getLeftRightCommitCount(`${baseTip}...${tip}`).catch(warn)
      if (counts) distances.set(tip, { ahead: counts.right, behind: counts.left })
    })
    return distances
  }
}
