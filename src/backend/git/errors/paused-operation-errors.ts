/*
 * Describes why a paused operation, such as a rebase or a merge, could not be aborted, continued
 * or skipped. Both errors need the operation's type in their details and put its readable name
 * into the text. Aborting knows a single reason and otherwise quotes the underlying error;
 * continuing picks from a table by reason.
 */
import type { PausedOperationType } from '#common/git/status.ts'
import { GitOperationError, textFor, type GitOperationDetails, type ReasonOf } from './git-operation-error.ts'
import type { MessageFormatter } from './messages.ts'

/** The operation's name as it stands in sentences. */
export const pausedOperationName = (type: PausedOperationType): string => (type === 'am' ? 'patch series' : type)

/** `{0}` is the operation, `{1}` the cause. */
const abortTexts = {
  nothingToAbort: 'Cannot abort as there is no {0} operation in progress',
  withCause: 'Unable to abort the {0} operation: {1}',
  other: 'Unable to abort the {0} operation',
}

export class PausedOperationAbortError extends GitOperationError<
  GitOperationDetails<'nothingToAbort'> & { operation: { type: PausedOperationType } }
> {
  protected describe(format: MessageFormatter): string {
    const name = pausedOperationName(this.details.operation.type)
    // Tested first, so the cause is left out even if there is one.
    if (this.details.reason === 'nothingToAbort') return format(abortTexts.nothingToAbort, name)
    // The base constructor stores `original` before it builds the message, so the cause is already
    // there. For the type `am` the text begins "Unable to abort the patch series operation: ".
    return this.original ? format(abortTexts.withCause, name, this.original.message) : format(abortTexts.other, name)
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
    // The verb is a text of its own and goes through `format` before it fills `{0}`. With `skip`,
    // the reason `conflicts` in a rebase begins "Unable to skip a commit of the rebase because
    // there are conflicts".
    const verb = format(skip ? 'skip a commit of' : 'continue')
    return format(textFor(continueTexts, reason), verb, pausedOperationName(operation.type))
  }
}
