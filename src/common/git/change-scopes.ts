/** What a `git-changed` event says is to be read again. */
export type GitChangeScope =
  /** Files of the working tree. */
  | 'working-tree'
  /** The index, or the state of the worktree. */
  | 'worktree-state'
  | 'ignores'
  /** Branches, tags, stashes or remote refs. */
  | 'refs'
  /** Refs that all worktrees share. */
  | 'shared-refs'
  /** Refs that a base is measured against. */
  | 'base-refs'
  | 'worktree-list'
  | 'config'
  | 'merge-target'
  | 'all'

export interface GitChangedEvent {
  /** A repository or a worktree. */
  repoPath: string
  /** The paths concerned, in place of `repoPath`. */
  repoPaths?: readonly string[]
  scopes: readonly GitChangeScope[]
  /** `core`: the git library announced its own write; `watcher`: files were seen to change. Other writers give none. */
  origin?: 'core' | 'watcher'
  /** The files concerned, where they are known. */
  paths?: readonly string[]
}
