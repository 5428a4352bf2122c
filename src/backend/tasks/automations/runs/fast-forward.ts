/**
 * Moves a worktree to a later commit of its branch while it holds the repository's lock, using git
 * operations that the caller supplies. It compares a snapshot with what the caller expects, makes
 * sure that the target descends from the present commit, and only then resets. Each reason not to
 * move is a result of its own, and so is a failed reset.
 */
export interface FastForwardOperations {
  withLock<T>(repoPath: string, work: () => Promise<T>): Promise<T>
  /** The state of a worktree. Untracked files don't count as changes. */
  snapshot(worktreePath: string): Promise<{ head: string | null; branch: string | null; dirty: boolean }>
  isAncestor(repoPath: string, ancestor: string, descendant: string): Promise<boolean>
  reset(worktreePath: string, sha: string): Promise<void>
  onMoved(): void
}

interface FastForward {
  repoPath: string
  worktreePath: string
  branch: string
  targetSha: string
  /** The commit at which the worktree is expected to be. */
  head?: string
  signal?: AbortSignal
  mayReset?: () => boolean
}

type FastForwardResult =
  | { kind: 'moved' | 'up-to-date' | 'diverged' | 'aborted' }
  | { kind: 'reset-failed'; error: unknown }
  | { kind: 'fast-forwarded'; from: string }

/** Moves a worktree forward only where that loses nothing. */
export function fastForwardWorktree(ops: FastForwardOperations, asked: FastForward): Promise<FastForwardResult> {
  const { repoPath, worktreePath, targetSha } = asked
  return ops.withLock(repoPath, async (): Promise<FastForwardResult> => {
    const { head, branch, dirty } = await ops.snapshot(worktreePath)
    // Without an expected head the last comparison is of `head` with itself, and so never stops
    // the move.
    if (!head || branch !== asked.branch || dirty || head !== (asked.head ?? head)) return { kind: 'moved' }
    if (head === targetSha) return { kind: 'up-to-date' }
    if (!(await ops.isAncestor(repoPath, head, targetSha))) return { kind: 'diverged' }
    // Asked last, right before the reset, because the lock and the git calls may have taken long
    // enough for the answer to change.
    if (asked.signal?.aborted || asked.mayReset?.() === false) return { kind: 'aborted' }
    try {
      await ops.reset(worktreePath, targetSha)
    } catch (error) {
      return { kind: 'reset-failed', error }
    }
    ops.onMoved()
    return { kind: 'fast-forwarded', from: head }
  })
}
