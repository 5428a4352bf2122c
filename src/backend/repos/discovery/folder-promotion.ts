import { join } from 'node:path'
import type { FsResourceRecord } from '#common/repositories/catalog.ts'
import { hasGitErrorCode } from '../errors/git-command-error.ts'
import { canonicalKey, findAtPath } from '../worktrees/worktree-entry.ts'
import { exists } from '../worktrees/worktree-folder.ts'
import type { DiscoveryParts } from './discovery-parts.ts'

/** Makes a pass that turns trusted folders in which somebody ran `git init` into repositories, and counts them. */
export function createFolderPromotion({ db, git, events, aborted, logger, isInUse }: DiscoveryParts) {
  const putAside = new Set<string>()

  /** Answers the tasks whose resources changed; nothing when it is not promoted. */
  async function promote({ id: resourceId, path }: FsResourceRecord): Promise<string[] | undefined> {
    const root = await git.resolveRepoRoot(path)
    if (!root || (await canonicalKey(root)) !== (await canonicalKey(path))) return void putAside.add(resourceId)
    const { id: repoId, path: repoPath } = (await findAtPath(db.getRepos(), root)) ?? { id: resourceId, path: root }
    const main = (await git.worktreeDiscover(root, repoId, { fresh: true })).find((entry) => entry.isMainWorktree)
    if (!main) return void putAside.add(resourceId)
    if (aborted.aborted || isInUse(resourceId)) return undefined

    const taskIds = db.transaction(() => {
      const promoted = db.promoteFolderToRepo({ resourceId, repoId, repoPath, mainWorktreeId: main.id })
      // The folder's sessions and terminals name the main worktree from now on.
      const origin = { base: null, createdBy: null, sessionId: null }
      if (promoted) db.upsertWorktree({ ...main, head: main.head || null, isMain: true, ...origin })
      return promoted
    })
    if (taskIds) logger.info('promoted folder to repository', { resourceId, repoId })
    return taskIds
  }

  async function pass(): Promise<number> {
    const candidates = db
      .listFsResources()
      .filter(({ id, kind, ownerTaskId, trusted }) => kind === 'folder' && !ownerTaskId && trusted && !putAside.has(id))
    const hasDotGit = await Promise.all(candidates.map(({ path }) => exists(join(path, '.git')).catch(() => false)))
    const promoted: string[][] = []
    for (const folder of candidates.filter((_, at) => hasDotGit[at])) {
      if (aborted.aborted) break
      if (isInUse(folder.id)) continue
      try {
        const taskIds = await promote(folder)
        if (taskIds) promoted.push(taskIds)
      } catch (err) {
        if (hasGitErrorCode(err, 'REPO_UNTRUSTED') || aborted.aborted) continue
        putAside.add(folder.id)
        logger.warn('folder to repository promotion failed', { resourceId: folder.id, err })
      }
    }
    for (const taskId of new Set(promoted.flat())) events.emit('task-resources-changed', { taskId })
    return promoted.length
  }

  // Not inside `deferTaskRowChanges`: a folder on a drive that doesn't answer would hold back the news of all tasks.
  return (): Promise<number> =>
    pass().catch((err: unknown) => {
      logger.warn('folder to repository promotion failed', { err })
      return 0
    })
}
