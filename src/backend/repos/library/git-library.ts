import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isFlatpakSandbox } from '#backend/foundation/processes/process-table.ts'
import type { GitCache } from '#backend/git/cache/git-cache.ts'
import { UnwatchedCacheValidator } from '#backend/git/cache/validation/unwatched-cache-validator.ts'
import { normalizePath } from '#backend/git/paths.ts'
import type { RemovedPlace } from '#backend/git/process/errors.ts'
import { createGitLogHooks } from '#backend/git/process/command-log.ts'
import type { GitOptions } from '#backend/git/process/git.ts'
import { createGitLocator, withShellFallback } from '#backend/git/process/locator.ts'
import type { ChangeAnnouncement } from '#backend/git/providers/change-announcer.ts'
import { CliGitProvider } from '#backend/git/providers/cli-git-provider.ts'
import { createCheckoutWriter, type CheckoutWriter } from '../checkout/checkout-change.ts'
import type { RepositoryWatchService } from '../watch/watch-service.ts'
import { WorktreeSummaryService } from '../summaries/summary-service.ts'
import { changeKindsToScopes, scopeToCacheKinds } from './change-scopes.ts'
import { flatpakGit } from './flatpak-git.ts'
import { createWatchService, type WatchingOptions } from './library-watching.ts'
import { bindRepository, type RepositoryHandle } from './repository-handle.ts'

/** In the common git directory: where branch sync keeps its scratch worktrees. */
export const scratchWorktreesFolder = 'sync-tools-worktrees'

export interface GitLibraryOptions
  extends WatchingOptions, Pick<GitOptions, 'env' | 'spawn' | 'reads' | 'getEnvironment' | 'onMissingFolder'> {
  logger: ScopedLogger
  /** Where the person's own programs are found. */
  getToolEnvironment: () => Promise<NodeJS.ProcessEnv>
  isPathTrusted: (path: string) => boolean
  /** What a person would have to trust for git to run at a path. */
  untrustedLocations: (path: string) => UntrustedLocation[]
  /** For a path that is not trusted, in a known worktree: what made it one is gone, or its repository is. */
  findRemoved: (path: string) => RemovedPlace | undefined
  /** The folders of the catalog's repositories that have this git directory, wherever it lies. */
  findRepositoryFolders: (gitDir: string) => string[]
  gitLocationCacheFile: string
  /** Settles when the search path is that of the person's shell. */
  whenPathKnown: () => Promise<unknown>
  refreshIndexAfterWrites: boolean
  validateUnwatchedCaches: boolean
}

/** The back end's one git engine, joined to the event bus in both directions. */
export interface GitLibrary extends Pick<GitLibraryOptions, 'isPathTrusted' | 'untrustedLocations'> {
  /** One for all repositories. */
  readonly provider: CliGitProvider
  readonly watchService: RepositoryWatchService
  readonly summaries: WorktreeSummaryService
  /** Whatever changes refs, index and files of a checkout together. */
  readonly checkouts: CheckoutWriter
  /** A path needs no opening: it is registered with its first read. */
  forRepo(path: string): RepositoryHandle
  /** Registers the path now, so that writes in the repository's other worktrees are announced for it too. */
  open(path: string): Promise<RepositoryHandle>
  /** Forgets a worktree that was removed, or a repository that left the catalog. */
  close(path: string): void
  onDidChangeMergeTargets: GitCache['onDidChangeMergeTargets']
  dispose(): void
}

export function createGitLibrary(events: BackendEventEmitter, options: GitLibraryOptions): GitLibrary {
  const { logger, isPathTrusted, untrustedLocations, env, getEnvironment, onMissingFolder } = options
  const { locator, spawn, reads } = isFlatpakSandbox()
    ? { ...flatpakGit(), reads: undefined }
    : {
        locator: withShellFallback(
          createGitLocator({ cacheFile: options.gitLocationCacheFile, whenPathKnown: options.whenPathKnown, logger }),
          options.getToolEnvironment,
        ),
        spawn: options.spawn,
        reads: options.reads,
      }
  const provider = new CliGitProvider({
    locator,
    gitOptions: {
      env,
      spawn,
      reads,
      getEnvironment,
      onMissingFolder,
      isTrusted: isPathTrusted,
      findRemoved: options.findRemoved,
      hooks: createGitLogHooks(logger),
    },
    ignoredWorktreeFolders: [scratchWorktreesFolder],
    refreshIndexAfterWrites: options.refreshIndexAfterWrites,
    findRepositoryFolders: options.findRepositoryFolders,
  })
  const { cache } = provider
  const watchService = createWatchService(provider, options)
  if (options.validateUnwatchedCaches) {
    const watchedSince = (path: string) => watchService.watchedSince(path)
    const getIgnoredWorktreeRoots = (path: string) => provider.getIgnoredWorktreeRoots(path)
    cache.setReadValidator(
      new UnwatchedCacheValidator({ cache, watchedSince, getIgnoredWorktreeRoots, env: { ...process.env, ...env } }),
    )
  }

  function announce({ repoPath, changes }: ChangeAnnouncement) {
    const scopes = changes.length === 0 ? (['all'] as const) : changeKindsToScopes(changes)
    try {
      if (scopes.length > 0) events.emit('git-changed', { repoPath, scopes, origin: 'core' })
    } catch (err) {
      logger.warn('announcing a git write failed', { repoKey: repoPath, scopes, err })
    }
  }

  /** The engine and the watchers have reset what they report; any other writer has not. */
  function resetForOtherWriter({ repoPath, repoPaths = [repoPath], scopes, origin }: GitChangedEvent) {
    if (origin !== undefined || scopes.length === 0) return
    const kinds = scopes.includes('all') ? [] : [...new Set(scopes.flatMap(scopeToCacheKinds))]
    for (const path of repoPaths) if (cache.isRegistered(path)) provider.hooks.cache.onReset(path, ...kinds)
  }

  provider.onDidAnnounceChanges(announce)
  events.on('git-changed', resetForOtherWriter)

  const summaries = new WorktreeSummaryService({ provider, watchService, logger })
  const checkouts = createCheckoutWriter({ provider, logger })
  const forRepo = (path: string) => bindRepository(provider, normalizePath(path))
  return {
    provider,
    watchService,
    summaries,
    checkouts,
    forRepo,
    isPathTrusted,
    untrustedLocations,
    onDidChangeMergeTargets: cache.onDidChangeMergeTargets,
    async open(path) {
      await cache.ensureRegistered(path)
      return forRepo(path)
    },
    close: (path) => cache.unregisterRepoPath(path),
    dispose() {
      events.off('git-changed', resetForOtherWriter)
      summaries.dispose()
      checkouts.dispose()
      watchService.dispose()
      provider.dispose()
    },
  }
}
