import type { FetchIntent, ProposedTarget, PushOptions, RepoFetchOutcome } from '#common/git/network.ts'
import type {
  CommitOptions,
  ConflictedFile,
  ConflictMarkerCheck,
  DiscardOptions,
  LastCommit,
  OperationOutcome,
  OperationStatus,
} from '#common/git/status.ts'

/** Committing, discarding, merging, and the traffic with remotes. */
export interface GitWriteSignatures {
  'git.commit': (repoPath: string, message: string, options?: CommitOptions) => void
  'git.cancelCommit': (repoPath: string) => void
  /** Ends the fetches and pushes that persons have begun in the repository, or the clone of an address. */
  'git.stopRemoteWork': (place: string) => void
  /** Null declines. */
  'git.provideGpgPassphrase': (sessionId: string, passphrase: string | null) => void
  'git.getLastCommit': (repoPath: string) => LastCommit | null
  'git.isHeadPushed': (repoPath: string) => boolean
  /** Without `files`, everything is unstaged. */
  'git.unstage': (repoPath: string, files?: readonly string[]) => void
  'git.discard': (repoPath: string, files: readonly string[], options?: DiscardOptions) => { trashed: boolean }

  'git.merge': (repoPath: string, branch: string) => OperationOutcome
  'git.rebase': (repoPath: string, upstream: string) => OperationOutcome
  'git.getOperationStatus': (repoPath: string) => OperationStatus | null
  /**
   * `stashed` says that meanwhile changes were made that don't fit the branch, and that they wait in git's stash.
   * `keptBranch` is the branch with the commits that were made meanwhile.
   */
  'git.abortOperation': (repoPath: string) => { stashed: boolean; keptBranch?: string }
  'git.continueOperation': (repoPath: string, options?: Pick<CommitOptions, 'expected'>) => OperationOutcome
  'git.getConflictingFiles': (repoPath: string) => ConflictedFile[]
  'git.conflictMarkers': (repoPath: string, paths: readonly string[]) => ConflictMarkerCheck[]

  'git.push': (repoPath: string, options?: PushOptions) => void
  'git.pull': (repoPath: string) => void
  'git.fetch': (repoPath: string) => void
  'git.fetchRepoRemotes': (repoIds: readonly string[], intent: FetchIntent) => RepoFetchOutcome[]
  'git.getPublishTarget': (repoPath: string) => ProposedTarget | null
  'git.getDefaultBranch': (repoPath: string) => string | null
}
