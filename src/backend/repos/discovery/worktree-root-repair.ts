/*
 * Walks the stored repositories and moves a row whose path is a linked worktree to the root that
 * git resolves for it. A root that another row already holds is only logged and counted. The
 * setting written at the end makes later calls return at once; an abort leaves it unwritten, so
 * the next call starts over.
 */
import { basename, join } from 'node:path'
import { resolveGitDirUris } from '#backend/git/process/git-dir-files.ts'
import { hasGitErrorCode } from '../errors/git-command-error.ts'
import { canonicalKey, findAtPath } from '../worktrees/worktree-entry.ts'
import { exists } from '../worktrees/worktree-folder.ts'
import type { DiscoveryParts } from './discovery-parts.ts'

const repairedAtKey = 'repos.worktreeRootRepair'

/** Once per profile: a repository that was added by one of its linked worktrees moves to its main worktree. */
export async function repairWorktreeRootedRepos({
  db,
  git,
  logger,
  aborted,
}: Pick<DiscoveryParts, 'db' | 'git' | 'logger' | 'aborted'>) {
  const counts = { relocated: 0, duplicates: 0 }
  if (db.getSetting(repairedAtKey) !== undefined) return counts
  for (const { id, path, trusted } of db.getRepos()) {
    if (aborted.aborted) return counts
    try {
      if (!trusted || !(await resolveGitDirUris(path))?.commonUri) continue
      const root = await git.resolveRepoRoot(path)
      if (!root || (await canonicalKey(root)) === (await canonicalKey(path))) continue
      if (!(await exists(join(root, '.git')))) continue
      // The rows are read anew: of two linked worktrees of one repository, the first may just have
      // moved to this root, and the second then counts as a duplicate.
      const main = await findAtPath(db.getRepos(), root)
      if (main) {
        const fields = { worktreeRootedId: id, worktreeRootedPath: path, mainRepoId: main.id, mainRepoPath: main.path }
        logger.warn('repo row duplicates an already-tracked main repository root', fields)
        counts.duplicates++
      } else if (db.relocateRepo(id, root, basename(root))) counts.relocated++
    } catch (err) {
      if (!hasGitErrorCode(err, 'REPO_UNTRUSTED'))
        logger.warn('failed to repair a worktree-rooted repo row', { repoId: id, err })
    }
  }
  if (aborted.aborted) return counts
  // Written even when single rows failed, so those are not tried again.
  db.setSetting(repairedAtKey, new Date().toISOString())
  if (counts.relocated + counts.duplicates > 0) logger.info('worktree-rooted repo repair complete', counts)
  return counts
}
