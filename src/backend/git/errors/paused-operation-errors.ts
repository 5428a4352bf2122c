import type { PausedOperationType } from '#common/git/status.ts'
import { GitOperationError, textFor, type GitOperationDetails, type ReasonOf } from './git-operation-error.ts'
import type { MessageFormatter } from './messages.ts'

const abortTexts: Record<PausedOperationType, { nothingToAbort: string; withCause: string; other: string }> = {
  'cherry-pick': {
    nothingToAbort: 'Cannot abort as there is no cherry-pick operation in progress',
    withCause: 'Unable to abort the cherry-pick operation: {0}',
    other: 'Unable to abort the cherry-pick operation',
  },
  merge: {
    nothingToAbort: 'Cannot abort as there is no merge operation in progress',
    withCause: 'Unable to abort the merge operation: {0}',
    other: 'Unable to abort the merge operation',
  },
  rebase: {
    nothingToAbort: 'Cannot abort as there is no rebase operation in progress',
    withCause: 'Unable to abort the rebase operation: {0}',
    other: 'Unable to abort the rebase operation',
  },
  revert: {
    nothingToAbort: 'Cannot abort as there is no revert operation in progress',
    withCause: 'Unable to abort the revert operation: {0}',
    other: 'Unable to abort the revert operation',
  },
}

export class PausedOperationAbortError extends GitOperationError<
  GitOperationDetails<'nothingToAbort'> & { operation: { type: PausedOperationType } }
> {
  protected describe(format: MessageFormatter): string {
    const texts = abortTexts[this.details.operation.type]
    if (this.details.reason === 'nothingToAbort') return format(texts.nothingToAbort)
    return this.original ? format(texts.withCause, this.original.message) : format(texts.other)
  }
}

/** `{0}` is the verb, `{1}` the operation. */
const continueTexts = {
  conflicts: 'Unable to {0} the {1} because there are conflicts. Resolve them first',
  nothingToContinue: 'Cannot {0} as there is no {1} operation in progress',
  uncommittedChanges: 'Unable to {0} the {1} because there are uncommitted changes',
  unmergedFiles: 'Unable to {0} the {1} because there are unmerged files',
  unstagedChanges: 'Unable to {0} the {1} because there are unstaged changes',
  emptyCommit: 'Unable to {0} the {1} because the commit would be empty',
  wouldOverwriteChanges: 'Unable to {0} the {1} because some local changes would be overwritten',
  messageEditFailed: 'Unable to {0} the {1} because the commit message could not be edited',
  other: 'Unable to {0} the {1}',
}

export class PausedOperationContinueError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof continueTexts>> & { operation: { type: PausedOperationType }; skip?: boolean }
> {
  protected describe(format: MessageFormatter): string {
    const { reason, skip, operation } = this.details
    return format(textFor(continueTexts, reason), format(skip ? 'skip a commit of' : 'continue'), operation.type)
  }
}
