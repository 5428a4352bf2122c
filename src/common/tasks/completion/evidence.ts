import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import type { LinkCheckout, WorktreeCorrelations } from '../correlations.ts'
import type { PullRequestMarks } from '../link-status.ts'
import type { TaskHold } from '../wake.ts'

interface EvidenceLink {
  providerId: string
  url: string
  identifier: string | null
  bindingState: string
}

export interface EvidenceEntry {
  repoId: string
  worktreeId: string
  /** The branch as it was when the worktree was bound. */
  branch: string | null
  goneAt: string | null
}

/** What the rules of completion read of a task's summary. */
export interface EvidenceTask {
  id: string
  hold: Pick<TaskHold, 'kind'> | null
  worktreeEntries: readonly EvidenceEntry[]
  prLinks: readonly (EvidenceLink & PullRequestMarks & { repoId: string | null; headBranch: string | null })[]
  issueLinks: readonly EvidenceLink[]
  plannedPlaces?: readonly { repoId: string }[]
}

export interface WorktreeGitState {
  branch: string | null
  /** The upstream branch without its remote, as is `defaultBranch`. */
  upstreamBranch: string | null
  defaultBranch: string | null
  isMainWorktree: boolean
  signals: WorktreeSignals
}

export type EvidenceCorrelation = Pick<
  WorktreeCorrelations,
  'pullRequests' | 'unresolvedPullRequestUrls' | 'pullRequestCompleteness'
>

/** What is known so far. A worktree that is missing in a map has not been read yet. */
export interface EvidenceContext {
  gitByWorktree: ReadonlyMap<string, WorktreeGitState>
  correlations: ReadonlyMap<string, EvidenceCorrelation>
  /** The checkouts of a task's linked items, by task id. */
  linkCheckouts: ReadonlyMap<string, readonly LinkCheckout[]>
}
