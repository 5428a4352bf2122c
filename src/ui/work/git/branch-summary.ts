import type { StatusAnswer } from '#common/git/status.ts'
import type { BranchComparison } from './sync-reads.ts'

/** The commits that a branch has of its own. */
export interface CommitSummary {
  count: number
  files: number
  additions: number
  deletions: number
  /** Whether the commits are counted against the merge target or the upstream. */
  basis: 'target' | 'upstream'
  /** The upstream branch; null when there is none, or it no longer exists. */
  upstream: string | null
}

export interface MergeTargetSummary {
  target: string
  ahead: number
  behind: number
  conflicts: boolean
  conflictFiles: number
}

/** The summary of a branch's state that stands above its changes. */
export interface BranchStatusSummary {
  uncommittedFiles: number
  /** The count leaves out untracked folders. */
  uncountedFolders: boolean
  /** Absent until it is known. */
  commits: CommitSummary | undefined
  liveUpstream: string | null
  upstreamAhead: number
  upstreamBehind: number
  mergeTarget: MergeTargetSummary | undefined
}

type UpstreamFacts = Pick<StatusAnswer, 'upstream' | 'upstreamMissing'>

/** The upstream branch; null when it is configured but gone from the remote. */
export const liveUpstreamOf = ({ upstream, upstreamMissing }: UpstreamFacts): string | null =>
  upstreamMissing ? null : upstream

/** Counts each uncommitted file once, also when it is both staged and unstaged. */
export function countUncommitted(
  status: Pick<StatusAnswer, 'staged' | 'unstaged' | 'untracked' | 'untrackedFolders' | 'conflicted'>,
): Pick<BranchStatusSummary, 'uncommittedFiles' | 'uncountedFolders'> {
  const { staged, unstaged, untracked, untrackedFolders, conflicted } = status
  const paths = new Set([...staged, ...unstaged, ...conflicted].map(({ path }) => path))
  for (const path of untracked) paths.add(path)
  const inFolders = untrackedFolders.reduce((sum, { fileCount }) => sum + (fileCount ?? 0), 0)
  return {
    uncommittedFiles: paths.size + inFolders,
    uncountedFolders: untrackedFolders.some(({ fileCount }) => fileCount === null),
  }
}

type CommitFacts = UpstreamFacts & Pick<StatusAnswer, 'ahead' | 'aheadOfBase'>

/** Counts a branch's commits against its target, else its upstream, else the base that git knows of. */
export function summarizeCommits(
  status: CommitFacts,
  detection: Pick<BranchComparison, 'target' | 'ahead' | 'diff'> | undefined,
  detectFailed: boolean,
): CommitSummary | undefined {
  if (!detection && !detectFailed) return undefined
  const upstream = liveUpstreamOf(status)
  if (detection?.target) {
    const { files = 0, additions = 0, deletions = 0 } = detection.diff ?? {}
    return { count: detection.ahead, files, additions, deletions, basis: 'target', upstream }
  }
  const uncounted = { files: 0, additions: 0, deletions: 0, upstream }
  if (upstream) return { ...uncounted, count: status.ahead, basis: 'upstream' }
  return status.aheadOfBase === null ? undefined : { ...uncounted, count: status.aheadOfBase, basis: 'target' }
}

interface SummaryOptions {
  detectFailed: boolean
  /** Compare a detached head with the target, too. */
  allowDetached?: boolean
}

export function summarizeBranch(
  status: StatusAnswer,
  detection: BranchComparison | undefined,
  { detectFailed, allowDetached = false }: SummaryOptions,
): BranchStatusSummary {
  const liveUpstream = liveUpstreamOf(status)
  const { target = null, ahead = 0, behind = 0, conflicts = false, files = [] } = detection ?? {}
  return {
    ...countUncommitted(status),
    commits: summarizeCommits(status, detection, detectFailed),
    liveUpstream,
    upstreamAhead: liveUpstream ? status.ahead : 0,
    upstreamBehind: liveUpstream ? status.behind : 0,
    mergeTarget:
      target && (!status.detached || allowDetached)
        ? { target, ahead, behind, conflicts: conflicts === true, conflictFiles: files.length }
        : undefined,
  }
}

/**
 * The remote branch to which this branch is published. A branch that was started from `origin/main` may track that
 * without being published there, and a push would land its work on it.
 */
export function publishedUpstreamOf(
  status: UpstreamFacts & Pick<StatusAnswer, 'branch' | 'detached'>,
  target: string | null | undefined,
): string | null {
  const live = liveUpstreamOf(status)
  if (live === null || status.detached) return null
  return live.slice(live.indexOf('/') + 1) === status.branch || live !== target ? live : null
}
