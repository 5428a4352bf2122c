/** What a write, a watcher or a validation says has changed in a repository. */
export type RepositoryChange =
  | 'index'
  | 'head'
  | 'heads'
  | 'remotes'
  | 'ignores'
  | 'config'
  | 'pausedOp'
  | 'qmConfig'
  | 'lastFetched'
  | 'remoteProviders'
  | 'cherryPick'
  | 'merge'
  | 'rebase'
  | 'revert'
  | 'stash'
  | 'tags'
  /** Which commit or branch some worktree has checked out. */
  | 'worktreeHead'
  | 'worktrees'
  | 'unknown'
  | 'closed'
  | 'opened'
  | 'starred'

/** A group of cache entries that go together. */
export type CacheResetKind =
  | 'branch'
  | 'branches'
  | 'blame'
  | 'config'
  | 'contributors'
  | 'diff'
  | 'fileLog'
  | 'gitignore'
  | 'qmConfig'
  | 'lastFetched'
  | 'providers'
  | 'remotes'
  | 'stashes'
  | 'status'
  | 'tags'
  | 'tracking'
  | 'worktrees'
  | 'worktreeList'

/** Changes of the common git directory, which concern every worktree of the repository. */
const sharedKinds: ReadonlySet<RepositoryChange> = new Set([
  'heads',
  'remotes',
  'tags',
  'stash',
  'config',
  'qmConfig',
  'lastFetched',
  'remoteProviders',
  'worktrees',
  'worktreeHead',
] as const)

export const getSharedChanges = (changes: readonly RepositoryChange[]): RepositoryChange[] =>
  changes.filter((change) => sharedKinds.has(change))

/** The kind of change that a write of this ref is; nothing for refs that no cache holds. */
export function refChangeKind(ref: string): 'heads' | 'remotes' | 'tags' | 'stash' | undefined {
  if (ref === 'refs/stash') return 'stash'
  return (['heads', 'remotes', 'tags'] as const).find((kind) => ref.startsWith(`refs/${kind}/`))
}

const resetTable: readonly [RepositoryChange[], CacheResetKind[]][] = [
  [['head'], ['branch']],
  [
    ['index', 'head', 'heads', 'pausedOp'],
    ['blame', 'diff', 'fileLog'],
  ],
  [['index'], ['tracking']],
  [['config'], ['config', 'branches', 'worktrees']],
  [
    ['head', 'heads'],
    ['branches', 'contributors', 'worktrees'],
  ],
  [['remotes'], ['branches', 'contributors', 'remotes', 'worktrees']],
  [['ignores'], ['gitignore']],
  [['lastFetched'], ['lastFetched']],
  [['remoteProviders'], ['providers']],
  [
    ['cherryPick', 'merge', 'rebase', 'revert', 'pausedOp'],
    ['branch', 'status'],
  ],
  [['stash'], ['stashes']],
  [['tags'], ['tags']],
  [['worktreeHead'], ['worktrees']],
]

export function resetKindsFor(changes: ReadonlySet<RepositoryChange>): CacheResetKind[] {
  const kinds = resetTable.flatMap(([causes, resets]) => (causes.some((cause) => changes.has(cause)) ? resets : []))
  if (changes.has('worktrees') && !changes.has('worktreeHead')) kinds.push('worktreeList')
  return [...new Set(kinds)]
}
