/*
 * Gives failed working-tree operations (checkout, reset, stash, worktree, patch) a message that
 * depends on a reason. Each table of texts also defines its class's reason type through
 * `ReasonOf<typeof …>`, so a key and its text are added or renamed in one place. The classes
 * supply `describe`, which looks up the text for `details.reason` and fills it in with the given
 * formatter. The patch error goes further: it can end its message with that of the error that
 * caused it, which may be one of the other classes here.
 */
import {
  describeNamed,
  GitOperationError,
  textFor,
  type GitOperationDetails,
  type ReasonOf,
} from './git-operation-error.ts'
import type { MessageFormatter } from './messages.ts'

/**
 * Each reason has two wordings: one with `{0}` for the ref, and one that reads well without a
 * name. Keep both in step when changing a text. `as const` keeps the pairs as fixed two-element
 * tuples, where they would otherwise widen to `string[]`.
 */
const checkoutTexts = {
  invalidRef: [
    "Unable to checkout '{0}' because the reference is invalid",
    'Unable to checkout because the reference is invalid',
  ],
  pathspecNotFound: [
    "Unable to checkout '{0}' because the path or reference does not exist",
    'Unable to checkout because the path or reference does not exist',
  ],
  wouldOverwriteChanges: [
    "Unable to checkout '{0}'. Your local changes would be overwritten. Please commit or stash your changes before switching branches.",
    'Unable to checkout. Your local changes would be overwritten. Please commit or stash your changes before switching branches.',
  ],
  other: ["Unable to checkout '{0}'", 'Unable to checkout'],
} as const

export class CheckoutError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof checkoutTexts>> & { ref?: string }
> {
  protected describe(format: MessageFormatter): string {
    // `ref` is optional, so the whole table goes along with it: the lookup needs both wordings of
    // a reason, not one finished text.
    return describeNamed(format, checkoutTexts, this.details.reason, this.details.ref)
  }
}

/**
 * No text here has a placeholder, so `describe` passes the formatter nothing but the text. A text
 * with `{0}` would need an argument there too.
 */
const resetTexts = {
  ambiguousArgument: 'Unable to reset because the argument is ambiguous',
  detachedHead: 'Unable to reset because you are in a detached HEAD state',
  notUpToDate: 'Unable to reset because the index is not up to date (you may have unresolved merge conflicts)',
  permissionDenied: "Unable to reset because you don't have permission to modify affected files",
  refLocked: 'Unable to reset because the ref is locked',
  unmergedChanges: 'Unable to reset because there are unmerged changes',
  wouldOverwriteChanges: 'Unable to reset because your local changes would be overwritten',
  other: 'Unable to reset',
}

export class ResetError extends GitOperationError<GitOperationDetails<ReasonOf<typeof resetTexts>>> {
  protected describe(format: MessageFormatter): string {
    return format(textFor(resetTexts, this.details.reason))
  }
}

const stashApplyTexts = {
  uncommittedChanges:
    'Unable to apply stash. Your working tree changes would be overwritten. Please commit or stash your changes before trying again',
  other: 'Unable to apply stash',
}

export class StashApplyError extends GitOperationError<GitOperationDetails<ReasonOf<typeof stashApplyTexts>>> {
  protected describe(format: MessageFormatter): string {
    return format(textFor(stashApplyTexts, this.details.reason))
  }
}

/**
 * `conflictingStagedAndUnstagedLines` differs from the other reasons: its text says that the stash
 * was made and that just the working tree stayed as it was. Code that handles this error can't
 * take it to mean that nothing was stashed.
 */
const stashPushTexts = {
  conflictingStagedAndUnstagedLines:
    'Changes were stashed, but the working tree cannot be updated because at least one file has staged and unstaged changes on the same line(s)',
  nothingToSave: 'No files to stash',
  other: 'Unable to stash',
}

export class StashPushError extends GitOperationError<GitOperationDetails<ReasonOf<typeof stashPushTexts>>> {
  protected describe(format: MessageFormatter): string {
    return format(textFor(stashPushTexts, this.details.reason))
  }
}

const worktreeCreateTexts = {
  alreadyCheckedOut: 'Unable to create worktree because it is already checked out',
  alreadyExists: 'Unable to create worktree because it already exists',
  other: 'Unable to create worktree',
}

export class WorktreeCreateError extends GitOperationError<GitOperationDetails<ReasonOf<typeof worktreeCreateTexts>>> {
  protected describe(format: MessageFormatter): string {
    return format(textFor(worktreeCreateTexts, this.details.reason))
  }
}

const worktreeDeleteTexts = {
  defaultWorkingTree: 'Cannot delete worktree because it is the default working tree',
  directoryNotEmpty: 'Unable to delete worktree because the directory is not empty',
  locked: 'Unable to delete worktree because it is locked',
  uncommittedChanges: 'Unable to delete worktree because there are uncommitted changes',
  other: 'Unable to delete worktree',
}

export class WorktreeDeleteError extends GitOperationError<GitOperationDetails<ReasonOf<typeof worktreeDeleteTexts>>> {
  protected describe(format: MessageFormatter): string {
    return format(textFor(worktreeDeleteTexts, this.details.reason))
  }
}

/**
 * These are the wordings without a cause; `describe` holds the longer ones that end with the
 * cause's message. `appliedWithConflicts` is a reason here although its text says that the patch
 * was applied.
 */
const applyPatchTexts = {
  applyFailed: 'Unable to apply patch',
  appliedWithConflicts: 'Patch applied with conflicts',
  checkoutFailed: "Unable to apply patch as we were unable to checkout the branch '{0}'",
  createWorktreeFailed: 'Unable to apply patch as we were unable to create a worktree',
  stashFailed: 'Unable to apply patch as we were unable to stash your working changes',
  wouldOverwriteChanges: 'Unable to apply patch as some local changes would be overwritten',
  other: 'Unable to apply patch',
}

/** @uncalled */
export class ApplyPatchCommitError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof applyPatchTexts>> & { branch?: string }
> {
  protected describe(format: MessageFormatter): string {
    const { reason, branch = '' } = this.details
    const { original } = this
    // Reason and kind of cause must both fit before the cause's message is added. This case takes
    // any `GitOperationError`, while the ones below ask for the one class that belongs to their
    // step.
    if (reason === 'applyFailed' && original instanceof GitOperationError)
      return format('Unable to apply patch. {0}', original.message)
    // The order of the arguments matters: `{0}` is the branch and `{1}` the checkout error's
    // message.
    if (reason === 'checkoutFailed' && original instanceof CheckoutError)
      return format(
        "Unable to apply patch as we were unable to checkout the branch '{0}'. {1}",
        branch,
        original.message,
      )
    if (reason === 'createWorktreeFailed' && original instanceof WorktreeCreateError)
      return format('Unable to apply patch as we were unable to create a worktree. {0}', original.message)
    // For example, a `StashPushError` whose message is "No files to stash" gives "Unable to apply
    // patch as we were unable to stash your working changes. No files to stash".
    if (reason === 'stashFailed' && original instanceof StashPushError)
      return format('Unable to apply patch as we were unable to stash your working changes. {0}', original.message)
    // Reached by reasons without a longer wording, and by the four above when the cause is absent
    // or of another class. The branch is passed for whichever reason it is, though
    // `checkoutFailed` alone has a `{0}` to take it.
    return format(textFor(applyPatchTexts, reason), branch)
  }
}
