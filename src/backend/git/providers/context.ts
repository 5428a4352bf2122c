import type { CacheResetKind, RepositoryChange } from '../cache/changes.ts'
import type { GitCache } from '../cache/git-cache.ts'
import type { Git } from '../process/git.ts'
import type { IndexRefresher } from '../process/index-refresher.ts'
import type { CliGitProvider } from './cli-git-provider.ts'

export interface AnnounceOptions {
  /** A `config` change touched only the sections of the named refs' branches. */
  configConfinedToRefs?: boolean
  /** Admin ids of the linked worktrees whose HEAD moved. */
  movedWorktrees?: readonly string[]
}

export interface ProviderHooks {
  cache: {
    /** Drops these groups of the cache; with no kinds, everything of the path. */
    onReset(repoPath: string, ...kinds: CacheResetKind[]): void
  }
  repository: {
    /** Evicts what the changes made stale, in all worktrees that they concern, and then announces them. */
    onChanged(
      repoPath: string,
      changes: readonly RepositoryChange[],
      refs?: readonly string[],
      options?: AnnounceOptions,
    ): void
  }
}

/** What the factory of every sub-provider receives. */
export interface SubProviderContext {
  git: Git
  cache: GitCache
  indexRefresher: IndexRefresher
  hooks: ProviderHooks
  /**
   * The provider that is being built. Its sub-providers are there once all factories have run: use them in operations,
   * not while building.
   */
  provider: CliGitProvider
}
