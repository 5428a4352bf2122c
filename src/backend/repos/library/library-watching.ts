import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import type { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import type { PollingOptions } from '../watch/git-dir-poller.ts'
import { RepositoryWatchService } from '../watch/watch-service.ts'
import type { WatchingProvider } from '../watch/watching-provider.ts'
import { readWorkingTreeFingerprint } from '../watch/working-tree-fingerprint.ts'

export interface WatchingOptions {
  watchingProvider: WatchingProvider
  watchPolling?: Pick<PollingOptions, 'gitDirIntervalMs' | 'workingTreeIntervalMs'>
}

/** Joins watching to the engine: what watchers see is evicted, and what the engine writes reaches their subscribers. */
export function createWatchService(provider: CliGitProvider, options: WatchingOptions): RepositoryWatchService {
  const { cache, git } = provider
  /** A fetch brings thousands of events at once; they are evicted together, and still before anyone can read. */
  const seen = new Map<string, Record<'first' | 'repeated', Set<RepositoryChange>>>()
  function evictSeen() {
    const observedAt = performance.now()
    for (const [path, { first, repeated }] of seen) {
      seen.delete(path)
      cache.onRepositoryChanged(path, first, { observedAt })
      cache.onRepositoryChanged(path, repeated, { worktreeOnly: true })
    }
  }

  const service = new RepositoryWatchService({
    watchingProvider: options.watchingProvider,
    polling: { ...options.watchPolling, getWorkingTreeFingerprint: (path) => readWorkingTreeFingerprint(git, path) },
    getIgnoreFilter: (path) => provider.getIgnoreFilter(path),
    getIgnoredDirectories: (path) => provider.getIgnoredDirectories(path),
    getIgnoredWorktreeRoots: (path) => provider.getIgnoredWorktreeRoots(path),
    getIgnoredWorktreeFolders: () => provider.getIgnoredWorktreeFolders(),
    onChangeSeen(path, kinds, repeated) {
      if (seen.size === 0) queueMicrotask(evictSeen)
      const pending = seen.getOrInsert(path, { first: new Set(), repeated: new Set() })
      for (const kind of kinds) pending[repeated ? 'repeated' : 'first'].add(kind)
    },
  })

  // A path that is not registered would drop only its own copies of what its repository shares.
  service.onDidChangeRepoWatched(({ repoPath, watched }) => void (watched && cache.ensureRegistered(repoPath)))
  service.onDidChangeWorkingTree((path) => cache.evictCaches(path, 'status', 'diff', 'blame'))
  provider.onDidAnnounceChanges(({ repoPath, changes, refs, configConfinedToRefs, movedWorktrees }) => {
    const details = { refs, movedWorktrees, configBranches: configConfinedToRefs && refs }
    service.pushAnnounced(repoPath, changes.length > 0 ? changes : ['unknown'], details)
  })
  return service
}
