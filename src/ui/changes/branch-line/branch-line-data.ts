import { useMemo } from 'react'
import type { LogEntry } from '#common/git/branch-log.ts'
import type { MergeBaseAnswer } from '#common/git/merge-targets.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import type { DiffRows, DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import { branchCommitLimit, useBranchCommits, useMergeBase } from '../data/scope-files.ts'
import { unpushedCommitHashes } from '../data/unpushed-commits.ts'
import { useWorktreeStatus } from '#ui/work/git/worktree-git-state.ts'

/** What a branch holds on top of its base: changes that aren't committed, and commits, newest first. */
export interface BranchLineData {
  /** Absent while it is looked for. */
  base: MergeBaseAnswer | undefined
  commits: readonly LogEntry[]
  commitsPending: boolean
  /** The branch has more commits than were read. */
  capped: boolean
  unpushed: ReadonlySet<string>
  status: StatusAnswer | undefined
  /** All of it was read. */
  settled: boolean
  /** Why the commits can't be read. */
  error: Error | null
  retry: () => void
}

const noCommits: readonly LogEntry[] = []

export function useBranchLine(worktreePath: string): BranchLineData {
  const { data: base, error: baseError, refetch: readBase } = useMergeBase(worktreePath)
  const {
    data: log,
    error: logError,
    refetch: readLog,
    isPending: commitsPending,
    isPlaceholderData,
  } = useBranchCommits(worktreePath)
  const status = useWorktreeStatus(worktreePath)
  return useMemo(() => {
    // Without a base, the log is the whole history, and none of it the branch's own.
    const listed = (base?.sha && log) || noCommits
    const commits = listed.slice(0, branchCommitLimit)
    return {
      base,
      commits,
      commitsPending,
      capped: listed.length > branchCommitLimit,
      unpushed: unpushedCommitHashes(commits, status),
      status,
      settled: base !== undefined && log !== undefined && status !== undefined && !isPlaceholderData,
      error: (base ? null : baseError) ?? (log ? null : logError),
      retry() {
        if (!base) void readBase()
        if (!log) void readLog()
      },
    }
  }, [base, baseError, readBase, log, logError, readLog, commitsPending, isPlaceholderData, status])
}

export const countWorkingFiles = ({ staged, unstaged, untracked, untrackedFolders, conflicted }: StatusAnswer) =>
  new Set([...[...staged, ...unstaged, ...conflicted].map(({ path }) => path), ...untracked]).size +
  untrackedFolders.reduce((sum, { fileCount }) => sum + (fileCount ?? 1), 0)

/** The rows that a scope can cover. The working tree has one while it has changes, or is what the person looks at. */
export function toDiffRows({ commits, capped, settled, status }: BranchLineData, scope: DiffScope): DiffRows {
  const working = status !== undefined && countWorkingFiles(status) > 0
  return {
    commits: commits.map(({ hash }) => hash),
    workingShown: working || scope.kind === 'working' || scope.kind === 'working-run',
    capped,
    working,
    settled,
  }
}
