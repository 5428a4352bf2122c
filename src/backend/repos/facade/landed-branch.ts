import { isCancellation } from '#common/async/cancellation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { branchRevision } from './branch-revision.ts'

const maxCandidates = 10

/** Entries by which the branch got a commit of its own, unlike its creation, a reset or a fast-forward. */
const ownWork = /^(?:commit|cherry-pick|revert|am)\b/

/**
 * For a branch with nothing ahead of its target: whether its work was merged there, or it never had any. Undefined when
 * that can't be told.
 */
export async function hasBranchLandedInBase(
  repo: RepositoryHandle,
  branch: string,
  target: string,
  signal?: AbortSignal,
): Promise<boolean | undefined> {
  try {
    const remotes = await repo.remotes.getRemotes()
    if (target === branch || remotes.some(({ name }) => target === `${name}/${branch}`)) return false
    const entries = await repo.refs.getReflogEntries(`refs/heads/${branch}`, {}, signal)
    const candidates = new Set(entries.filter(({ message }) => ownWork.test(message)).map(({ sha }) => sha))
    const tip = await branchRevision(repo, target)
    for (const sha of candidates.values().take(maxCandidates)) {
      if ((await repo.refs.getMergeBase(sha, tip, {}, signal)) === sha) return true
    }
    return false
  } catch (err) {
    if (isCancellation(err)) throw err
    return undefined
  }
}
