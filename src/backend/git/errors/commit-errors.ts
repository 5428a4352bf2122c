/*
 * Describes failures of the operations that write commits: committing, signing, merging, rebasing,
 * reverting and cherry-picking. Each error class is paired with a table of texts, and the keys of
 * the table are also the type of the reasons that the class accepts. The base class calls
 * `describe` while it constructs the error and again whenever `details` is set, which keeps
 * `message` in step with the reason; `localizedMessage` calls it with the other formatter.
 * `describe` should therefore depend on the details alone and change nothing.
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
 * Apart from `other`, the keys are the reasons that the classifier finds for `commit`. A reason
 * added there needs a text here, or people read only "Unable to commit".
 */
const commitTexts = {
  nothingToCommit: 'Unable to commit because there are no staged changes',
  conflicts: 'Unable to commit because there are unresolved merge conflicts',
  noUserNameConfigured: 'Please configure your git user name and email before committing',
  other: 'Unable to commit',
}

export class CommitError extends GitOperationError<GitOperationDetails<ReasonOf<typeof commitTexts>>> {
  protected describe(format: MessageFormatter): string {
    // With no reason, or one that the table lacks, `textFor` answers the `other` text, so a
    // message is never empty.
    return format(textFor(commitTexts, this.details.reason))
  }
}

/**
 * The reasons are those of the classifier's `signing` table, which is separate from `commit`: a
 * caller has to classify with that kind to get them.
 */
const signingTexts = {
  noKey: 'Unable to sign commit because no signing key is configured',
  gpgNotFound: 'Unable to sign commit because GPG program was not found',
  sshNotFound: 'Unable to sign commit because SSH program was not found',
  passphraseFailed: 'Unable to sign commit because GPG passphrase failed or was cancelled',
  other: 'Unable to sign commit',
}

export class SigningError extends GitOperationError<GitOperationDetails<ReasonOf<typeof signingTexts>>> {
  protected describe(format: MessageFormatter): string {
    return format(textFor(signingTexts, this.details.reason))
  }
}

/**
 * Each reason has two texts, the first for when the name is known and the second for when it
 * isn't. `as const` keeps them as pairs; without it they would be string arrays, which
 * `describeNamed` does not accept.
 */
const mergeTexts = {
  aborted: ["Merge of '{0}' was aborted", 'Merge was aborted'],
  alreadyInProgress: [
    "Unable to merge '{0}' because a merge is already in progress",
    'Unable to merge because a merge is already in progress',
  ],
  conflicts: [
    "Unable to merge '{0}' due to conflicts. Resolve the conflicts first and continue the merge",
    'Unable to merge due to conflicts. Resolve the conflicts first and continue the merge',
  ],
  uncommittedChanges: [
    "Unable to merge '{0}' because there are uncommitted changes",
    'Unable to merge because there are uncommitted changes',
  ],
  wouldOverwriteChanges: [
    "Unable to merge '{0}' because some local changes would be overwritten",
    'Unable to merge because some local changes would be overwritten',
  ],
  other: ["Unable to merge '{0}'", 'Unable to merge'],
} as const

export class MergeError extends GitOperationError<GitOperationDetails<ReasonOf<typeof mergeTexts>> & { ref?: string }> {
  protected describe(format: MessageFormatter): string {
    // The reason `conflicts` with the ref `feature` gives "Unable to merge 'feature' due to
    // conflicts. …"; without a ref, or with an empty one, it gives "Unable to merge due to
    // conflicts. …".
    return describeNamed(format, mergeTexts, this.details.reason, this.details.ref)
  }
}

/**
 * The name that fills `{0}` is what the branch is rebased onto, not the branch that is being
 * rebased.
 */
const rebaseTexts = {
  aborted: ["Rebase onto '{0}' was aborted", 'Rebase was aborted'],
  alreadyInProgress: [
    "Unable to rebase onto '{0}' because a rebase is already in progress",
    'Unable to rebase because a rebase is already in progress',
  ],
  conflicts: [
    "Unable to rebase onto '{0}' due to conflicts. Resolve the conflicts first and continue the rebase",
    'Unable to rebase due to conflicts. Resolve the conflicts first and continue the rebase',
  ],
  uncommittedChanges: [
    "Unable to rebase onto '{0}' because there are uncommitted changes",
    'Unable to rebase because there are uncommitted changes',
  ],
  wouldOverwriteChanges: [
    "Unable to rebase onto '{0}' because some local changes would be overwritten",
    'Unable to rebase because some local changes would be overwritten',
  ],
  other: ["Unable to rebase onto '{0}'", 'Unable to rebase'],
} as const

export class RebaseError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof rebaseTexts>> & { upstream?: string }
> {
  protected describe(format: MessageFormatter): string {
    // `upstream` is optional: the reason `aborted` reads "Rebase onto 'main' was aborted" with it
    // and "Rebase was aborted" without it.
    return describeNamed(format, rebaseTexts, this.details.reason, this.details.upstream)
  }
}

/**
 * `{0}` has no quotes around it here, as it may be filled with a list of several refs.
 */
const revertTexts = {
  aborted: ['Revert of {0} was aborted', 'Revert was aborted'],
  alreadyInProgress: [
    'Unable to revert {0} because a revert is already in progress',
    'Unable to revert because a revert is already in progress',
  ],
  conflicts: [
    'Unable to revert {0} due to conflicts. Resolve the conflicts first and continue the revert',
    'Unable to revert due to conflicts. Resolve the conflicts first and continue the revert',
  ],
  uncommittedChanges: [
    'Unable to revert {0} because there are uncommitted changes',
    'Unable to revert because there are uncommitted changes',
  ],
  wouldOverwriteChanges: [
    'Unable to revert {0} because some local changes would be overwritten',
    'Unable to revert because some local changes would be overwritten',
  ],
  other: ['Unable to revert {0}', 'Unable to revert'],
} as const

export class RevertError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof revertTexts>> & { refs?: readonly string[] }
> {
  protected describe(format: MessageFormatter): string {
    // The refs `a1` and `b2` read as "Unable to revert a1, b2 …". Missing refs stay undefined and
    // an empty list joins to an empty string; `describeNamed` takes both as no name.
    return describeNamed(format, revertTexts, this.details.reason, this.details.refs?.join(', '))
  }
}

/**
 * Has one reason more than the revert texts: `emptyCommit`, for a pick that leaves nothing to
 * commit.
 */
const cherryPickTexts = {
  aborted: ['Cherry-pick of {0} was aborted', 'Cherry-pick was aborted'],
  alreadyInProgress: [
    'Unable to cherry-pick {0} because a cherry-pick is already in progress',
    'Unable to cherry-pick because a cherry-pick is already in progress',
  ],
  conflicts: [
    'Unable to cherry-pick {0} due to conflicts. Resolve the conflicts first and continue the cherry-pick',
    'Unable to cherry-pick due to conflicts. Resolve the conflicts first and continue the cherry-pick',
  ],
  uncommittedChanges: [
    'Unable to cherry-pick {0} because there are uncommitted changes',
    'Unable to cherry-pick because there are uncommitted changes',
  ],
  wouldOverwriteChanges: [
    'Unable to cherry-pick {0} because some local changes would be overwritten',
    'Unable to cherry-pick because some local changes would be overwritten',
  ],
  emptyCommit: [
    'Unable to cherry-pick {0} because its changes are already there',
    'Unable to cherry-pick because its changes are already there',
  ],
  other: ['Unable to cherry-pick {0}', 'Unable to cherry-pick'],
} as const

export class CherryPickError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof cherryPickTexts>> & { revs?: readonly string[] }
> {
  protected describe(format: MessageFormatter): string {
    // The joined list names all the commits that were requested, so the text does not tell which
    // of them failed.
    return describeNamed(format, cherryPickTexts, this.details.reason, this.details.revs?.join(', '))
  }
}
