import { LruMap } from '#common/collections/lru-map.ts'
import type { BranchLanded } from '#common/git/branch-sync.ts'
import { isLandedOnTarget } from '#backend/repos/facade/landed-count.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { RepositoryHandle } from '#backend/repos/library/repository-handle.ts'
import { resolveNow, resolveTargetNow } from './sync-target.ts'

const maxRememberedChecks = 1000
const rememberedChecks = new LruMap<string, boolean>(maxRememberedChecks)

/** Whether the checked-out branch's work is in its target. The counts are those of `<target>...HEAD`. */
export async function detectBranchLanded(
  lib: GitLibrary,
  repository: RepositoryHandle,
  repoPath: string,
  currentBranch: string | undefined,
  target: string,
  counts: { left: number; right: number } | undefined,
): Promise<BranchLanded | null> {
  const branch = currentBranch && counts ? await repository.branches.getBranch(currentBranch) : undefined
  if (!branch || !counts || branch.detached || target === branch.name || target === branch.upstream?.name) return null
  if (counts.right === 0) return counts.left > 0 && branch.upstream?.missing ? { confidence: 'highest' } : null

  const [head, targetSha] = await Promise.all([resolveNow(repository, 'HEAD'), resolveTargetNow(repository, target)])
  if (!head || !targetSha) return null
  const key = [repoPath, head, targetSha, counts.right].join('\0')
  const landed = rememberedChecks.get(key) ?? (await isLandedOnTarget(lib, repoPath, targetSha, head))
  // Null: it could not be told this time.
  if (landed !== null) rememberedChecks.set(key, landed)
  return landed ? { confidence: 'high' } : null
}
