/*
 * Tells whether a base already has a ref's work, and remembers the verdict by commits instead of
 * ref names. Refs are resolved afresh on each call, so a moved branch or base leads to a new key
 * and an old verdict is never used for it.
 */
import { LruMap } from '#common/collections/lru-map.ts'
import type { LandedCheck } from '#common/git/branch-inventory.ts'
import { isPassThroughError } from '#backend/git/process/errors.ts'
import { getShallowStamp } from '#backend/git/providers/refs/commit-answers.ts'
import { isLandedOnTarget } from '../facade/landed-count.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { InventoryParts } from './parts.ts'

const maxRememberedChecks = 5000

/** Makes what tells whether a base holds all the work of a ref. Null when either cannot be read. */
export function createLandedCheck({ lib, logger }: Pick<InventoryParts, 'lib' | 'logger'>) {
  const landedPairs = new LruMap<string, boolean>(maxRememberedChecks)

  return async (repo: RepositoryHandle, ref: string, baseRef: string): Promise<LandedCheck | null> => {
    // Errors that must pass through are thrown again; others are logged and become undefined,
    // which the callers below turn into null.
    const warnOf = (label: string) => (err: unknown) => {
      if (isPassThroughError(err)) throw err
      logger.warn(`${label} failed`, { repoPath: repo.path, ref, baseRef, err })
      return undefined
    }
    const [tip, base] = await Promise.all([
      repo.refs.validateReference(ref, { force: true }).catch(warnOf('branch tip read')),
      repo.refs.validateReference(baseRef, { force: true }).catch(warnOf('base ref read')),
    ])
    if (!tip || !base) return null
    const shallow = await getShallowStamp({ provider: lib.provider, repoPath: repo.path })
    // The shallow stamp belongs in the key, since a deepened history can change the counts for the
    // same two commits.
    const key = [repo.path, tip, base, shallow].join('\0')
    const known = landedPairs.get(key)
    // A remembered false counts too, hence the comparison with undefined.
    if (known !== undefined) return { tip, landed: known }

    // Left counts what only the base has, right what only the ref has. With right 0 the work has
    // landed; with left 0 and right 3 it has not, and neither needs the costlier comparison.
    const counts = await repo.commits
      .getLeftRightCommitCount(`${base}...${tip}`)
      .catch(warnOf('left-right commit count'))
    if (!counts) return { tip, landed: null }
    // A base that got nothing since the ref's work began has none of it.
    const landed = counts.right === 0 || (counts.left > 0 && (await isLandedOnTarget(lib, repo.path, base, tip)))
    // An undecided result is not remembered, so the next call tries again.
    if (landed !== null) landedPairs.set(key, landed)
    return { tip, landed }
  }
}
