/*
 * Describes failures of the operations that talk to a remote: fetch, pull and push. The
 * classifier's reason selects a text, and fetch and push add the name of the remote or the branch
 * if the details hold one, while pull has a fixed sentence for each reason. The details also carry
 * values that callers can read but that no text shows.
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
 * `refLocked` is a local failure, although it shows up during a fetch: the remote answered, but a
 * ref in this repository could not be written.
 */
const fetchTexts = {
  noFastForward: [
    "Unable to fetch from '{0}' because the local branch cannot be fast-forwarded",
    'Unable to fetch because the local branch cannot be fast-forwarded',
  ],
  noRemote: [
    "Unable to fetch from '{0}' because the remote does not exist",
    'Unable to fetch because the remote does not exist',
  ],
  noRemoteReference: [
    "Unable to fetch from '{0}' because git couldn't find remote ref",
    "Unable to fetch because git couldn't find remote ref",
  ],
  remoteConnectionFailed: [
    "Unable to fetch from '{0}' because the remote repository could not be reached",
    'Unable to fetch because the remote repository could not be reached',
  ],
  refLocked: [
    "Unable to fetch from '{0}' because a local ref could not be updated",
    'Unable to fetch because a local ref could not be updated',
  ],
  other: ["Unable to fetch from '{0}'", 'Unable to fetch'],
} as const

export class FetchError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof fetchTexts>> & { branch?: string; remote?: string }
> {
  protected describe(format: MessageFormatter): string {
    // Only `remote` reaches the text. Changing `branch` through `update` rebuilds the message, but
    // with the same words.
    return describeNamed(format, fetchTexts, this.details.reason, this.details.remote)
  }
}

/**
 * Plain strings instead of pairs, since `PullError` has no name to fill in. The key is `conflict`
 * here, as in the classifier's `pull` table, whereas merge and rebase say `conflicts`; that
 * spelling would not be found here and would end as "Unable to pull".
 */
const pullTexts = {
  conflict: 'Unable to complete pull due to conflicts which must be resolved.',
  gitIdentity: 'Unable to pull because you have not yet set up your Git identity.',
  noFastForward: 'Unable to pull because the branch cannot be fast-forwarded.',
  noUpstream: 'Unable to pull because the branch has no upstream.',
  rebaseMultipleBranches: 'Unable to pull because you are trying to rebase onto multiple branches.',
  refLocked: 'Unable to pull because a local ref could not be updated.',
  remoteConnectionFailed: 'Unable to pull because the remote repository could not be reached.',
  tagConflict: 'Unable to pull because a local tag would be overwritten.',
  uncommittedChanges: 'Unable to pull because you have uncommitted changes.',
  unmergedFiles: 'Unable to pull because you have unmerged files.',
  unstagedChanges: 'Unable to pull because you have unstaged changes.',
  wouldOverwriteChanges: 'Unable to pull because local changes to some files would be overwritten.',
  other: 'Unable to pull',
}

export class PullError extends GitOperationError<GitOperationDetails<ReasonOf<typeof pullTexts>>> {
  protected describe(format: MessageFormatter): string {
    // `format` gets no values, so a placeholder added to one of the pull texts would show up
    // unfilled in the message.
    return format(textFor(pullTexts, this.details.reason))
  }
}

/**
 * Several reasons are special cases of a refused push. `rejectedWithLease` and
 * `rejectedWithLeaseIfIncludes` come from the checks of a forced push with a lease, `remoteAhead`
 * and `tipBehind` from a push that is no fast-forward. `rejected` is what remains when git's
 * output names none of these.
 */
const pushTexts = {
  noUpstream: [
    "Unable to push '{0}' because the branch has no upstream",
    'Unable to push because the branch has no upstream',
  ],
  permissionDenied: [
    "Unable to push '{0}' because you don't have permission",
    "Unable to push because you don't have permission",
  ],
  rejected: ["Unable to push '{0}' because the remote rejected it", 'Unable to push because the remote rejected it'],
  rejectedRefDoesNotExist: [
    "Unable to push '{0}' because the remote reference does not exist",
    'Unable to push because the remote reference does not exist',
  ],
  rejectedWithLease: [
    "Unable to push '{0}' because the remote branch has moved",
    'Unable to push because the remote branch has moved',
  ],
  rejectedWithLeaseIfIncludes: [
    "Unable to push '{0}' because the remote has commits that were never integrated",
    'Unable to push because the remote has commits that were never integrated',
  ],
  remoteAhead: [
    "Unable to push '{0}' because the remote contains work that you do not have",
    'Unable to push because the remote contains work that you do not have',
  ],
  remoteConnectionFailed: [
    "Unable to push '{0}' because the remote repository could not be reached",
    'Unable to push because the remote repository could not be reached',
  ],
  tipBehind: [
    "Unable to push '{0}' because the branch is behind its remote counterpart",
    'Unable to push because the branch is behind its remote counterpart',
  ],
  other: ["Unable to push '{0}'", 'Unable to push'],
} as const

export class PushError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof pushTexts>> & { branch?: string; remote?: string }
> {
  protected describe(format: MessageFormatter): string {
    // Names the branch, not the remote: `tipBehind` with the branch `main` gives "Unable to push
    // 'main' because the branch is behind its remote counterpart".
    return describeNamed(format, pushTexts, this.details.reason, this.details.branch)
  }
}
