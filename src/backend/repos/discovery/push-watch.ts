import type { GitChangeScope } from '#common/git/change-scopes.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { CatalogParts } from '../catalog/catalog-parts.ts'

/** Finds out whether a change in a task's checkout was a push. */
export interface PushWatcher {
  onGitChanged(checkoutPath: string, scopes: readonly GitChangeScope[]): void
  dispose(): void
}

/** Feeds the push watcher, and drops the baselines of worktrees that no open task has. Answers what ends both. */
export function installTaskPushWatch(
  { db, events }: Pick<CatalogParts, 'db' | 'events'>,
  watcher: PushWatcher,
): () => void {
  let timer: NodeJS.Timeout | undefined
  function prune() {
    timer ??= setTimeout(() => {
      timer = undefined
      if (!db.isClosed()) db.prunePushBaselines()
    }).unref()
  }

  const stopListening = listen(events, {
    'git-changed': ({ repoPath, repoPaths = [repoPath], scopes }) =>
      repoPaths.forEach((path) => watcher.onGitChanged(path, scopes)),
    'tasks-changed': prune,
    'task-resources-changed': prune,
    'worktrees-changed': prune,
    'worktree-gone': prune,
  })
  prune()
  return () => {
    stopListening()
    clearTimeout(timer)
    watcher.dispose()
  }
}
