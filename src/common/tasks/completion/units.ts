import type { EvidenceContext, EvidenceCorrelation, EvidenceEntry, WorktreeGitState } from './evidence.ts'

/** One piece of a task's work in one repository. */
export interface WorkUnit {
  worktreeId: string
  repoId: string
  branches: Set<string>
  /** Null for a branch that was recorded when the worktree was bound, and is checked out no more. */
  live: { git: WorktreeGitState | undefined; correlation: EvidenceCorrelation | undefined } | null
}

/** Hosts and some file systems ignore the case of a branch. Undefined for a text that names none. */
export const branchKey = (branch: string | null | undefined): string | undefined =>
  branch
    ?.trim()
    .replace(/^refs\/heads\//, '')
    .toLowerCase() || undefined

export function unitsOfWorktreeEntry(
  { worktreeId, repoId, branch, goneAt }: EvidenceEntry,
  { gitByWorktree, correlations }: EvidenceContext,
): WorkUnit[] {
  const recorded = branchKey(branch)
  const recordedUnits = recorded ? [{ worktreeId, repoId, branches: new Set([recorded]), live: null }] : []
  if (goneAt) return recordedUnits

  const git = gitByWorktree.get(worktreeId)
  const branches = new Set([git?.branch, git?.upstreamBranch].flatMap((name) => branchKey(name) ?? []))
  const live = { worktreeId, repoId, branches, live: { git, correlation: correlations.get(worktreeId) } }
  const defaultBranch = branchKey(git?.defaultBranch)
  if (!recorded || recorded === defaultBranch || branches.has(recorded)) return [live]
  // A main worktree goes on to other work, which is not the task's.
  if (git?.isMainWorktree) return defaultBranch ? recordedUnits : [live]
  return branches.size > 0 ? [live, ...recordedUnits] : [live]
}
