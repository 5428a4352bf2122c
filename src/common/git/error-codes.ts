/** The codes by which pages, tasks and tools tell one failed git operation from another. */
export type GitErrorCode =
  | 'COMMAND_FAILED'
  | 'GIT_NOT_FOUND'
  | 'NOT_A_REPO'
  | 'PATH_NOT_FOUND'
  /** `data` is a `RepoUntrustedData`. */
  | 'REPO_UNTRUSTED'
  | 'REPO_HAS_NO_COMMITS'
  | 'CANCELLED'
  | 'MERGE_CONFLICT'
  | 'LOCAL_CHANGES'
  /** `data` is a `HookOutput`. */
  | 'COMMIT_HOOK_FAILED'
  | 'HEAD_CHANGED'
  | 'INDEX_CHANGED'
  | 'INDEX_LOCKED'
  /** A file changed on disk between reading and saving it. */
  | 'STALE_EDIT'
  /** The other files are done. `data` is a `KeptFilesData`. */
  | 'CHANGED_SINCE_SEEN'
  /** The pattern of a diff search did not come to an end. */
  | 'SEARCH_TOO_SLOW'
  /** `data` is a `TrashFailedData`. */
  | 'TRASH_FAILED'
  | 'BRANCH_NOT_MERGED'
  | 'BRANCH_IN_USE'
  | 'AUTH_FAILURE'
  | 'REMOTE_UNREACHABLE'
  | 'PULL_DIVERGED'
  | 'PUSH_LEASE_REJECTED'
  /** `data` is a `PushForceRequiredData`. */
  | 'PUSH_FORCE_REQUIRED'
  | 'PUSH_NO_UPSTREAM'
  | 'WORKTREE_PATH_EXISTS'
  /** `data` is a `WorktreeLockedData`. */
  | 'WORKTREE_LOCKED'
  | 'WORKTREE_DIR_BUSY'
  | 'WORKTREE_DIR_PERMISSION_DENIED'
  | 'STATE_CHANGED_SINCE_SNAPSHOT'
  | 'SERVE_MODE_SIGNING_DISABLED'
  | 'SIGNING_CALLER_ID_MISSING'
  | 'SIGNING_FORMAT_UNSUPPORTED'
  /** `data` holds the `reason`. */
  | 'GPG_FAILED'
  | 'GPG_CANCELLED'

/** What the person would have to trust: a place, or somebody else's copy of a repository. */
export type UntrustedLocation = UntrustedPlace | UntrustedFork

export interface UntrustedPlace {
  /** `path`: a folder outside of the catalogue, whose id is its path. */
  kind: 'repo' | 'folder' | 'path'
  id: string
}

/** What the person's answer names of an untrusted location. */
export type TrustedLocation = UntrustedPlace | Pick<UntrustedFork, 'kind' | 'id' | 'fork'>

export interface UntrustedFork {
  kind: 'fork'
  /** The repository's id. */
  id: string
  /** Whose code the fork has, as far as that is known: `github.com/owner/name`. */
  fork: string
  wouldRun: readonly WouldRun[]
}

export type WouldRunKind = 'mcp-servers' | 'agent-settings' | 'plugins' | 'git-hooks' | 'setup'

/** Something that runs in a folder before anybody is asked. */
export interface WouldRun {
  /** The file's path from the folder's root. Empty for commands that the person has set up for the repository. */
  file: string
  what: WouldRunKind
  /** The command lines in it, as far as they can be told. */
  commands: readonly string[]
}

export interface RepoUntrustedData {
  path?: string
  locations: readonly UntrustedLocation[]
}

export interface HookOutput {
  output: string
  /** The start of the output was cut off. */
  truncated: boolean
}

export interface IndexLockedData {
  /** The lock file, where it is so old that the git that made it was probably killed. */
  leftLock: string
}

export interface KeptFilesData {
  /** The files that are as they were, because they changed after the person had seen them. */
  kept: readonly string[]
}

export interface TrashFailedData {
  /** The paths, as they were asked for, that are not done yet. */
  remaining: string[]
}

export interface PushForceRequiredData {
  branch: string
  ahead: number
  behind: number
}

export interface WorktreeLockedData {
  path: string
  lockReason?: string
}
