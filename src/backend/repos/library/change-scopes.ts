/*
 * Translates between what changed in a repository, the scopes that are announced for it and the
 * cache kinds to reset. Change kinds map to scopes and scopes to cache kinds through two tables,
 * and a key missing from its table throws. Written files get their scope from their path, on a
 * ranked scale that lets several writes fold into one.
 */
import type { GitChangeScope } from '#common/git/change-scopes.ts'
import type { CacheResetKind, RepositoryChange } from '#backend/git/cache/changes.ts'

/**
 * Null marks a change that is announced to nobody. The Record type makes the compiler ask for an
 * entry for each new change kind.
 */
const scopeOfChange: Record<RepositoryChange, GitChangeScope | null> = {
  head: 'all',
  pausedOp: 'all',
  cherryPick: 'all',
  merge: 'all',
  rebase: 'all',
  revert: 'all',
  unknown: 'all',
  ignores: 'ignores',
  index: 'worktree-state',
  heads: 'refs',
  tags: 'refs',
  stash: 'refs',
  remotes: 'refs',
  config: 'config',
  worktrees: 'worktree-list',
  worktreeHead: 'worktree-list',
  qmConfig: null,
  closed: null,
  opened: null,
  starred: null,
  remoteProviders: null,
  lastFetched: null,
}

export function changeKindsToScopes(kinds: Iterable<RepositoryChange>): GitChangeScope[] {
  const scopes = new Set<GitChangeScope | null>()
  for (const kind of kinds) {
    // Without this check an unknown kind would add undefined to the set and vanish in the filter
    // below.
    if (!Object.hasOwn(scopeOfChange, kind)) throw new Error(`Unhandled repository change: ${kind}`)
    scopes.add(scopeOfChange[kind])
  }
  if (scopes.has('all')) return ['all']
  // The cache kinds of ignores include those of worktree-state, so naming both would be redundant.
  if (scopes.has('ignores')) scopes.delete('worktree-state')
  // Filtering a fixed list drops null and gives a stable order: heads, index and ignores become
  // ignores, refs.
  return (['ignores', 'worktree-state', 'refs', 'config', 'worktree-list'] as const).filter((scope) =>
    scopes.has(scope),
  )
}

const refKinds: CacheResetKind[] = ['branches', 'tags', 'worktrees', 'stashes']
const worktreeStateKinds: CacheResetKind[] = ['status', 'tracking', 'diff', 'blame', 'fileLog']

const kindsOfScope: Record<GitChangeScope, readonly CacheResetKind[]> = {
  'working-tree': ['status', 'diff', 'blame'],
  'worktree-state': worktreeStateKinds,
  ignores: [...worktreeStateKinds, 'gitignore'],
  refs: refKinds,
  'shared-refs': refKinds,
  'base-refs': refKinds,
  'worktree-list': ['worktrees'],
  config: ['config', 'remotes', 'branches'],
  'merge-target': ['qmConfig'],
  all: [],
}

/** No kinds stands for every cache of the repository. */
export function scopeToCacheKinds(scope: GitChangeScope): readonly CacheResetKind[] {
  if (!Object.hasOwn(kindsOfScope, scope)) throw new Error(`Unhandled git change scope: ${scope}`)
  return kindsOfScope[scope]
}

/** From the narrowest to the broadest. */
const fileScopes = ['working-tree', 'worktree-state', 'ignores', 'all'] as const
export type FileScope = (typeof fileScopes)[number]

/** What a write of this file changes. */
export function scopeOfFilePath(path: string): FileScope {
  // The name must end after .git, so /r/.git/index matches and /r/.gitignore falls through to the
  // next test.
  if (/(?:^|[\\/])\.git(?:[\\/]|$)/i.test(path)) return 'all'
  if (/(?:^|[\\/])\.gitignore$/.test(path)) return 'ignores'
  return /(?:^|[\\/])\.git(?:attributes|modules)$/.test(path) ? 'worktree-state' : 'working-tree'
}

/**
 * The position in fileScopes is the rank, so reordering that list changes which scope wins.
 */
export const broaderScope = (a: FileScope, b: FileScope): FileScope =>
  fileScopes.indexOf(a) >= fileScopes.indexOf(b) ? a : b
