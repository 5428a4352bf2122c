import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { AdminFolder } from './admin-folder.ts'
import { createPathWatches } from './path-watches.ts'

export interface WorktreeAdminWatcherOptions {
  events: BackendEventEmitter
  logger: ScopedLogger
  /** Lists the paths of the catalog's repositories. */
  listRepoPaths(): readonly string[]
  /** Nothing for a path that is no repository. */
  resolveCommonGitDir(repoPath: string): Promise<string | undefined>
  /** A worktree appeared, moved or was pointed anew: the repository's list of worktrees is to be read again. */
  onWorktreeFound(repoPath: string, worktreePath: string): void
}

/**
 * Notices, without running git, worktrees that are made, moved and deleted outside Orvane, in every repository of the
 * catalog. One whose folder or admin folder vanishes is announced as `worktree-gone`. Answers what ends it.
 */
export function watchWorktreeAdminFolders(options: WorktreeAdminWatcherOptions): () => void {
  const { events, logger } = options
  const announceGone = (worktreePath: string) => void events.emit('worktree-gone', { worktreePath })
  const pathWatches = createPathWatches(logger)
  /** The repositories by path. A resolution counts only while its record is the one held. */
  const repos = new Map<string, { commonGitDir?: string }>()
  const folders = new Map<string, AdminFolder>()

  const reposOf = (commonGitDir: string) =>
    [...repos.keys()].filter((path) => repos.get(path)?.commonGitDir === commonGitDir)

  async function start(repoPath: string) {
    const repo: { commonGitDir?: string } = {}
    repos.set(repoPath, repo)
    const commonGitDir = await options.resolveCommonGitDir(repoPath).catch((err: unknown) => {
      logger.debug('could not find the common git directory', { repoPath, err })
    })
    if (repos.get(repoPath) !== repo) return
    // The next change of the catalog tries again.
    if (!commonGitDir) return void repos.delete(repoPath)
    repo.commonGitDir = commonGitDir
    if (folders.has(commonGitDir)) return
    const folder = new AdminFolder({
      commonGitDir,
      pathWatches,
      logger,
      onReport(report, worktreePath) {
        const repoPaths = reposOf(commonGitDir)
        if (report === 'vanished' || report === 'returned') {
          // Git lists it otherwise from now on, though none of git's own files has changed.
          events.emit('git-changed', { repoPath: repoPaths[0]!, repoPaths, scopes: ['worktree-list'] })
        }
        if (report === 'gone' || report === 'vanished') announceGone(worktreePath)
        else for (const path of repoPaths) options.onWorktreeFound(path, worktreePath)
      },
    })
    folders.set(commonGitDir, folder)
  }

  function follow(repoPaths: readonly string[]) {
    for (const path of repos.keys()) if (!repoPaths.includes(path)) repos.delete(path)
    for (const [commonGitDir, folder] of folders) {
      if (reposOf(commonGitDir).length > 0) continue
      folder.dispose()
      folders.delete(commonGitDir)
    }
    for (const path of repoPaths) if (!repos.has(path)) void start(path)
  }

  const onCatalogChanged = (change: { repos?: unknown }) => change.repos && follow(options.listRepoPaths())
  // Also mends a watch that could not be had before.
  const onWorktreesChanged = ({ repoPath }: { repoPath: string }) =>
    folders.get(repos.get(repoPath)?.commonGitDir ?? '')?.refresh()
  events.on('catalog-changed', onCatalogChanged)
  events.on('worktrees-changed', onWorktreesChanged)
  follow(options.listRepoPaths())

  return () => {
    events.off('catalog-changed', onCatalogChanged)
    events.off('worktrees-changed', onWorktreesChanged)
    follow([])
  }
}
