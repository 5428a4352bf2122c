import { LruMap } from '#common/collections/lru-map.ts'
import type { BranchLanded } from '#common/git/branch-sync.ts'
import { isLandedOnTarget } from '#backend/repos/facade/landed-count.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'

const maxRememberedChecks = 1000
const rememberedChecks = new LruMap<string, boolean>(maxRememberedChecks)

/** Whether the checked-out branch's work is in its target. `head` and `tip` are the commits of the two. */
export async function detectBranchLanded(
  lib: GitLibrary,
  repository: RepositoryHandle,
  currentBranch: string,
  { target, head, tip }: { target: string; head: string; tip: string },
): Promise<BranchLanded | null> {
  const [branch, counts] = await Promise.all([
    repository.branches.getBranch(currentBranch),
    repository.commits.getLeftRightCommitCount(`${tip}...${head}`),
  ])
  if (!branch || !counts || branch.detached || target === branch.name || target === branch.upstream?.name) return null
  if (counts.right === 0) return counts.left > 0 && branch.upstream?.missing ? { confidence: 'highest' } : null
  // A target that got nothing since the branch began has none of its work.
  if (counts.left === 0) return null

  const key = [repository.path, head, tip, counts.right].join('\0')
  const landed = rememberedChecks.get(key) ?? (await isLandedOnTarget(lib, repository.path, tip, head))
  // Null: it could not be told this time.
  if (landed !== null) rememberedChecks.set(key, landed)
  return landed ? { confidence: 'high' } : null
}
