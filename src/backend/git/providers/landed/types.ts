import type { ConflictCheckResult } from '#common/git/conflict-check.ts'
import type { MergeChanges } from './merge-changes.ts'

/**
 * Whether a branch's work is in its target, and what isn't. Nothing is deleted, offered or promised on the strength of an
 * `unknown`.
 */
export type Landing =
  /** `contained`: the target has the commits themselves. `copied`: each in another form. `squashed`: several as one. */
  | { is: 'landed'; how: 'contained' | 'copied' | 'squashed' }
  /** The newest first. */
  | { is: 'unlanded'; commits: readonly string[] }
  /** For people. */
  | { is: 'unknown'; reason: string }

export interface LandedGitSubProvider {
  /**
   * A commit after the landed part counts as work also where it takes back what has landed, and so does what the target
   * itself has reverted.
   */
  findUnlanded(repoPath: string, head: string, target: string, signal?: AbortSignal): Promise<Landing>
  /** The newest commit up to which the target has the branch's work as squashed commits. Raises git's failure. */
  findSquashed(repoPath: string, head: string, target: string, signal?: AbortSignal): Promise<string | undefined>
  /** Raises git's failure, and refuses where this git would lose something in a rebase. */
  planReplay(
    repoPath: string,
    head: string,
    target: string,
    options?: ReplayOptions,
    signal?: AbortSignal,
  ): Promise<Replay>
  /** What the same rebase would run into. No working tree is touched, and a failure is an answer. */
  predictReplay(
    repoPath: string,
    head: string,
    target: string,
    options?: Pick<ReplayOptions, 'ref'>,
    signal?: AbortSignal,
  ): Promise<ConflictCheckResult>
  /** Finds what hasn't landed of a branch, by its name. `untouched`: it never had any work, and so none has landed. */
  findUnlandedOf(
    repoPath: string,
    branch: string,
    target: string,
    signal?: AbortSignal,
  ): Promise<Landing | { is: 'untouched' }>
}

export interface ReplayOptions {
  /** The target's ref, where the target is given as its commit. Only a ref has a log of where it was. */
  ref?: string
  /** False for a branch and its own copy on a remote, where a commit is left out only by git's own judgement. */
  mayHaveLanded?: boolean
  /** A commit that is left out, with all that it builds on. */
  done?: string | undefined
  env?: NodeJS.ProcessEnv | undefined
}

/** How a branch is to be rebased so that all that its target lacks is replayed, and nothing else. */
export interface Replay {
  /** What the rebase names as its upstream, in place of its target. */
  upstream: string | undefined
  /** Where the branch left a target that was rewritten since. */
  fork: string | undefined
  mergeChanges: MergeChanges | undefined
}
