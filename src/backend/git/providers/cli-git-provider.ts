/*
 * Ties the git runner, the cache and the change announcer together with callbacks, and hands them
 * to the sub-providers in one shared context. A write reaches the announcer from the runner's
 * write listener, through `hooks`, or by a direct `announceWrite`; the announcer evicts what is
 * stale and then tells the listeners. The cache learns through `#register` which paths it can
 * treat as worktrees of one repository, and eviction uses that to find the siblings of a changed
 * path. The constructor has a fixed order, since its callbacks lean on sub-providers that exist
 * only after its loop.
 */
import type { RepositoryChange } from '../cache/changes.ts'
import { GitCache } from '../cache/git-cache.ts'
import { getIgnoredDirectories, getIgnoredPaths } from '../ignore/check-ignore.ts'
import { createIgnoreFilter, type IgnoreFilter } from '../ignore/ignore-filter.ts'
import { normalizePath } from '../paths.ts'
import { commonGitDirOf } from '../process/git-dir-files.ts'
import { Git, type GitOptions } from '../process/git.ts'
import { readHeadState } from '../process/head-state.ts'
import { IndexRefresher } from '../process/index-refresher.ts'
import type { GitLocator } from '../process/locator.ts'
import type { GitPriority, GitRunOptions } from '../process/run-options.ts'
import { ChangeAnnouncer } from './change-announcer.ts'
import { cloneRepository } from './clone.ts'
import type { AnnounceOptions, ProviderHooks, SubProviderContext } from './context.ts'
import { IgnoredWorktreeRoots } from './ignored-worktree-roots.ts'
import { subProviderFactories, type SubProviders } from './sub-providers.ts'

export interface GitProviderOptions {
  locator: GitLocator
  gitOptions: GitOptions
  /** Folders in a common git directory whose worktrees don't count as the person's. */
  ignoredWorktreeFolders: readonly string[]
  refreshIndexAfterWrites: boolean
  /** The folders of known repositories that have this git directory, wherever it lies. */
  findRepositoryFolders: (gitDir: string) => string[]
}

/** The constructor below adds one member for each sub-provider. */
const WithSubProviders = Object as unknown as new () => Readonly<SubProviders>

/** The git engine for all repositories: one runner, one cache, and a sub-provider for each area. */
export class CliGitProvider extends WithSubProviders {
  readonly git: Git
  readonly cache = new GitCache()
  readonly indexRefresher: IndexRefresher
  readonly hooks: ProviderHooks
  readonly findRepositoryFolders: GitProviderOptions['findRepositoryFolders']
  readonly onDidAnnounceChanges: ChangeAnnouncer['onDidAnnounceChanges']
  readonly #announcer: ChangeAnnouncer
  readonly #ignoredRoots: IgnoredWorktreeRoots
  readonly #context: SubProviderContext

  constructor({ locator, gitOptions, ignoredWorktreeFolders, ...options }: GitProviderOptions) {
    // At run time the base is plain `Object`, so this makes an instance without the members that
    // the type promises. They exist only once the loop below has run.
    super()
    this.findRepositoryFolders = options.findRepositoryFolders
    const { cache } = this
    const git = (this.git = new Git(locator, gitOptions))
    const indexRefresher = (this.indexRefresher = new IndexRefresher(git, {
      afterWrites: options.refreshIndexAfterWrites,
    }))
    const announcer = (this.#announcer = new ChangeAnnouncer(cache, git))
    this.onDidAnnounceChanges = announcer.onDidAnnounceChanges
    // Given as a function because `findCommonGitDir` reads `this.config`, which is still undefined
    // at this point.
    this.#ignoredRoots = new IgnoredWorktreeRoots(ignoredWorktreeFolders, (path) => this.findCommonGitDir(path))
    // A reset without kinds goes further than one with kinds: it also clears the runner's pending
    // commands for the paths of the repository.
    this.hooks = {
      cache: { onReset: (repoPath, ...kinds) => announcer.reset(repoPath, kinds) },
      repository: { onChanged: (...write) => this.announceWrite(...write) },
    }
    // `provider` is this instance, still half built. A factory may keep it for later, but must not
    // read a sub-provider from it that comes after its own in `subProviderFactories`.
    this.#context = { git, cache, indexRefresher, hooks: this.hooks, provider: this }
    for (const [name, create] of Object.entries(subProviderFactories)) {
      Object.assign(this, { [name]: create(this.#context) })
    }

    // Bound after the loop, as both `#register` and `prepare` below go through `this.config`.
    cache.setRepoPathRegistrar((path) => this.#register(path))
    git.bindWriteListener({
      prepare: (path) => this.config.getGitDir(path).then(() => cache.ensureRegistered(path)),
      notifyChanged: (...write) => announcer.notifyChanged(...write),
      readHead: (path) => readHeadState(path, cache),
      getIgnoredWorktreeRoots: (path) => this.getIgnoredWorktreeRoots(path),
    })
  }

  /** Evicts what a write made stale, in every worktree that it concerns, and then announces it for each. */
  announceWrite(
    repoPath: string,
    changes: readonly RepositoryChange[],
    refs?: readonly string[],
    options?: AnnounceOptions,
  ): void {
    this.#announcer.notifyChanged([repoPath], changes, undefined, { refs, ...options })
  }

  /** Announces without evicting. */
  notifyHost(repoPath: string, changes: readonly RepositoryChange[]): void {
    // `announce` passes the path on as it gets it, while `notifyChanged` normalizes by itself;
    // without this, listeners could see two spellings of one folder.
    this.#announcer.announce(normalizePath(repoPath), changes)
  }

  /** The common path and every registered worktree of the repository. */
  getRepositoryPaths(repoPath: string): string[] {
    return this.cache.getRepositoryPaths(repoPath)
  }

  async findCommonGitDir(repoPath: string): Promise<string> {
    return commonGitDirOf(await this.config.getGitDir(repoPath))
  }

  getIgnoredWorktreeFolders(): readonly string[] {
    return this.#ignoredRoots.folders
  }

  getIgnoredWorktreeRoots(repoPath: string): Promise<string[]> {
    return this.#ignoredRoots.get(repoPath)
  }

  getIgnoreFilter(repoPath: string): IgnoreFilter {
    // The normalized path is the key, so different spellings of a folder share one filter. The
    // config and the common git directory are handed over as functions, which lets this method
    // answer without waiting for either.
    return this.cache.gitIgnore.getOrInsertComputed(normalizePath(repoPath), (path) =>
      createIgnoreFilter(path, {
        readConfig: () => this.config.getIgnoreConfig(path),
        readCommonGitDir: () => this.findCommonGitDir(path),
      }),
    )
  }

  getIgnoredPaths(
    repoPath: string,
    paths: readonly string[],
    options?: { priority?: GitPriority },
    cancellation?: AbortSignal,
  ) {
    // The bare name is the imported function, not this method, so nothing recurses here.
    return getIgnoredPaths(this.git, repoPath, paths, options, cancellation)
  }

  getIgnoredDirectories(repoPath: string, cancellation?: AbortSignal): Promise<string[]> {
    return getIgnoredDirectories(this.git, repoPath, cancellation)
  }

  clone(url: string, parentFolder: string, options?: { folderName?: string }, runOptions?: GitRunOptions) {
    return cloneRepository(this.#context, url, parentFolder, options, runOptions)
  }

  dispose(): void {
    // Announcing ends first and the cache is emptied last, after the runner whose answers fill it
    // is disposed.
    this.#announcer.dispose()
    this.indexRefresher.dispose()
    this.git.dispose()
    this.cache.reset()
  }

  async #register(path: string): Promise<void> {
    await this.config.getGitDir(path)
    // Not what that answered: a guess for an untrusted folder is not kept, nor what was read while the path closed.
    const gitDir = this.cache.gitDir.get(path)
    // The path then stays unregistered, and no error is raised.
    if (!gitDir) return
    this.cache.registerRepoPath(path, gitDir)
    const commonPath = this.cache.getCommonPath(path)
    // A linked worktree brings in its common path too. The comparison keeps a path that is its own
    // common path from asking for its registration again while that is still running.
    if (commonPath !== path) await this.cache.ensureRegistered(commonPath)
  }
}
