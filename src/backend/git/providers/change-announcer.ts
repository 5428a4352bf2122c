import { Emitter } from '#backend/foundation/events/emitter.ts'
import { getSharedChanges, type CacheResetKind, type RepositoryChange } from '../cache/changes.ts'
import type { GitCache } from '../cache/git-cache.ts'
import { normalizePath } from '../paths.ts'
import type { Git } from '../process/git.ts'
import type { AnnounceOptions } from './context.ts'

type Changes = readonly RepositoryChange[]

export interface ChangeAnnouncement {
  repoPath: string
  /** Empty: anything may have changed. */
  changes: Changes
  /** Full names; absent when they are not known. */
  refs?: readonly string[]
  configConfinedToRefs?: true
  /** Only with `worktreeHead`. */
  movedWorktrees?: readonly string[]
}

const changesEverything = (changes: Changes) =>
  changes.length === 0 || changes.includes('unknown') || changes.includes('closed')

const everySharedChange: Changes = ['heads', 'remotes', 'tags', 'stash', 'config', 'worktrees', 'worktreeHead']

/** How a change in one worktree looks from another. */
function siblingView(changes: Changes): Changes {
  if (changesEverything(changes)) return everySharedChange
  const shared = getSharedChanges(changes)
  // A moved branch shows as `heads`; only a detached HEAD has nothing else to tell of it.
  const movesUnseen = changes.includes('head') && !shared.includes('heads') && !shared.includes('worktreeHead')
  return movesUnseen ? [...shared, 'worktreeHead'] : shared
}

const isSharedRef = (ref: string) => /^refs\/(?!bisect\/|worktree\/|rewritten\/)/.test(ref)

/** Where a write becomes an announcement. Everything stale is evicted first, so a listener that reads gets what is new. */
export class ChangeAnnouncer {
  readonly #cache: GitCache
  readonly #git: Git
  readonly #announced = new Emitter<ChangeAnnouncement>()
  readonly onDidAnnounceChanges = this.#announced.event

  constructor(cache: GitCache, git: Git) {
    this.#cache = cache
    this.#git = git
  }

  reset(repoPath: string, kinds: CacheResetKind[]): void {
    this.#cache.evictCaches(repoPath, ...kinds)
    if (kinds.length === 0) this.#git.clearPendingCommands(this.#cache.getRepositoryPaths(repoPath))
  }

  /** `sharedPaths` get the part that all worktrees share, and so do the other worktrees of every path. */
  notifyChanged(
    repoPaths: readonly string[],
    changes: Changes,
    sharedPaths: readonly string[] = [],
    { refs, ...options }: AnnounceOptions & { refs?: readonly string[] } = {},
  ): void {
    const cache = this.#cache
    const changed = new Set(repoPaths.map((path) => normalizePath(path)))
    const movedWorktrees = options.movedWorktrees ?? this.#getMovedWorktrees(changed, changes)
    const told = new Map<string, Changes>()
    const evict = (path: string, seen: Changes, how: { announced?: true; worktreeOnly?: true }) => {
      if (told.has(path) || (seen.length === 0 && !how.announced)) return
      told.set(path, seen)
      if (changesEverything(seen)) this.reset(path, [])
      else cache.applyRepositoryChanges(path, seen, 'evict', { ...how, movedWorktrees })
    }

    for (const path of changed) evict(path, changes, { announced: true })
    for (const path of sharedPaths) evict(normalizePath(path), getSharedChanges(changes), {})
    for (const [path, seen] of Array.from(told)) {
      for (const sibling of cache.getRepositoryPaths(path)) evict(sibling, siblingView(seen), { worktreeOnly: true })
    }
    for (const [path, seen] of told) {
      this.announce(path, seen, changed.has(path) ? refs : refs?.filter(isSharedRef), { ...options, movedWorktrees })
    }
  }

  /** Evicts nothing. */
  announce(repoPath: string, changes: Changes, refs?: readonly string[], options: AnnounceOptions = {}): void {
    const { configConfinedToRefs, movedWorktrees } = options
    const isConfined =
      configConfinedToRefs && changes.includes('config') && refs?.some((ref) => ref.startsWith('refs/heads/'))
    this.#announced.fire({
      repoPath,
      changes,
      ...(refs && { refs }),
      ...(isConfined && { configConfinedToRefs: true }),
      ...(movedWorktrees && changes.includes('worktreeHead') && { movedWorktrees }),
    })
  }

  dispose(): void {
    this.#announced.dispose()
  }

  /** Known only when the writers moved their own heads. */
  #getMovedWorktrees(repoPaths: ReadonlySet<string>, changes: Changes): string[] | undefined {
    const ids = [...repoPaths].map((path) => this.#cache.getLinkedWorktreeId(path))
    return changes.includes('head') && ids.every((id) => id !== undefined) ? ids : undefined
  }
}
