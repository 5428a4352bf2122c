import type { StatusAnswer } from '#common/git/status.ts'
import type { BranchComparison } from './sync-reads.ts'

/** The commits that a branch has of its own. */
export interface CommitSummary {
  count: number
  files: number
  additions: number
  deletions: number
  /** What they are counted against. */
  basis: 'target' | 'upstream'
  /** Null unless there is one that still exists. */
  upstream: string | null
}

export interface MergeTargetSummary {
  target: string
  ahead: number
  behind: number
  conflicts: boolean
  conflictFiles: number
}

/** Where a branch stands, for the top of its changes. */
export interface BranchStatusSummary {
  uncommittedFiles: number
  /** There are untracked folders that the count leaves out. */
  uncountedFolders: boolean
  /** Absent until it is known. */
  commits: CommitSummary | undefined
  liveUpstream: string | null
  upstreamAhead: number
  upstreamBehind: number
  mergeTarget: MergeTargetSummary | undefined
}

type UpstreamFacts = Pick<StatusAnswer, 'upstream' | 'upstreamMissing'>

/** One that is configured, but gone from the remote, is none. */
export const liveUpstreamOf = ({ upstream, upstreamMissing }: UpstreamFacts): string | null =>
  upstreamMissing ? null : upstream

/** Each file once, also where it is both staged and unstaged. */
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

/** A branch is measured by its target, by its upstream where it has none, and else by the base that git knows of. */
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
  /** Says also of a detached head how it stands to the target. */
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
 * The remote branch that is the branch's own. A branch that was started from `origin/main` may track that, and is not published
 * by it; a push there would land it.
 */
export function publishedUpstreamOf(
  status: UpstreamFacts & Pick<StatusAnswer, 'branch' | 'detached'>,
  target: string | null | undefined,
): string | null {
  const live = liveUpstreamOf(status)
  if (live === null || status.detached) return null
  return live.slice(live.indexOf('/') + 1) === status.branch || live !== target ? live : null
}
