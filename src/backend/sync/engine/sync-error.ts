import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { failureOutput, failureText } from '#backend/git/errors/failure-output.ts'
import { commandFailed, GitCommandError, hasGitErrorCode } from '#backend/repos/errors/git-command-error.ts'
import { recognizeIndexLock } from '#backend/repos/errors/to-git-command-error.ts'

export type SyncErrorCode =
  | 'INVALID_OPTIONS'
  | 'WORKTREE_PATH_OCCUPIED'
  | 'ISOLATION_SCOPE_IGNORED'
  | 'BRANCH_HAS_NEW_COMMITS'
  | 'CHECKOUT_REFRESH_BLOCKED'
  | 'PUBLISH_TARGET_CHANGED'
  | 'REVIEW_REF_STALE'
  | 'UNDO_MANIFEST_NOT_SAVED'

/** What the engine refuses, and why. Callers branch on the code. */
export class SyncError extends CodedError {
  override name = 'SyncError'
  declare readonly code: SyncErrorCode

  constructor(code: SyncErrorCode, message: string, cause?: unknown) {
    super(code, message, { kind: code === 'INVALID_OPTIONS' ? 'invalid' : 'conflict', cause })
  }
}

/** The worktree is as it was. */
export class UnwrittenFilesError extends GitCommandError {
  override name = 'UnwrittenFilesError'

  constructor(reason: string, cause: unknown) {
    const message = `Git could not write all files, so they were left as they were: ${reason}. Is the disk full?`
    super('COMMAND_FAILED', message, { cause })
  }
}

/** A refusal whose text says what to do next. */
export const syncRefusal = (message: string, cause?: unknown): CodedError =>
  new CodedError('sync-refused', message, { kind: 'conflict', cause })

const overwritesChanges = /would be (?:overwritten|removed)|not uptodate/

/** A refusal of the engine, in words that tell an agent which tool to use. */
export class ActionableSyncError extends CodedError {
  override name = 'ActionableSyncError'
  declare readonly cause: SyncError
}

export function toActionableSyncError(
  error: SyncError,
  branch: string,
  tool: 'sync_apply' | 'sync_rollback',
): ActionableSyncError | GitCommandError {
  // An untracked file is in the way, and may be one that is ignored: nothing could be committed then.
  if (hasGitErrorCode(error.cause, 'LOCAL_CHANGES', 'INDEX_LOCKED') || error.cause instanceof UnwrittenFilesError)
    return error.cause
  const locked = recognizeIndexLock(error.cause)
  if (locked) return locked
  // Whoever has no changes there would look for them in vain.
  if (error.code === 'CHECKOUT_REFRESH_BLOCKED' && !overwritesChanges.test(failureText(error.cause)))
    return commandFailed(errorMessage(error.cause), failureOutput(error.cause).stderr)
  const instructions: Partial<Record<SyncErrorCode, string>> = {
    CHECKOUT_REFRESH_BLOCKED: `'${branch}' has uncommitted changes in its worktree. Commit or stash them, then retry ${tool}.`,
    BRANCH_HAS_NEW_COMMITS: `'${branch}' has moved since the sync was prepared, so ${tool} would discard that work. Run sync_abort and re-sync.`,
  }
  const { code, kind, message } = error
  return new ActionableSyncError(code, instructions[code] ?? message, { kind, cause: error })
}

/** A commit id as people read it. */
export const shortSha = (sha: string): string => sha.slice(0, 8)
