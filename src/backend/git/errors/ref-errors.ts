/*
 * Describes failures around names in a repository: branches, tags, refs that are updated or
 * deleted directly, and files looked up at a revision. Each class selects a text by reason and
 * fills in the name. Branch and ref errors first choose between two tables, since the same reason
 * needs other words depending on what was attempted.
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
 * The wording is neutral because one class serves creating, renaming, deleting and similar steps.
 * `action` in the details is for callers and does not appear in the text.
 */
const branchTexts = {
  alreadyExists: [
    "Unable to perform action with branch '{0}' because it already exists",
    'Unable to perform action on branch because it already exists',
  ],
  notFullyMerged: [
    "Unable to perform action with branch '{0}' because it is not fully merged",
    'Unable to perform action on branch because it is not fully merged',
  ],
  invalidName: [
    "Unable to perform action with branch '{0}' because the branch name is invalid",
    'Unable to perform action on branch because the branch name is invalid',
  ],
  noRemoteReference: [
    "Unable to perform action with branch '{0}' because the remote reference does not exist",
    'Unable to perform action on branch because the remote reference does not exist',
  ],
  other: ["Unable to perform action with branch '{0}'", 'Unable to perform action on branch'],
} as const

/**
 * Needs the same keys as `branchTexts`, from which the type of the reason is taken: a key that is
 * missing here compiles, but yields the `other` text. There is no variant without a name, as this
 * table is used only when `upstream` is filled.
 */
const setUpstreamTexts = {
  alreadyExists: "Unable to set upstream to '{0}' for branch because it already exists",
  notFullyMerged: "Unable to set upstream to '{0}' for branch because it is not fully merged",
  invalidName: "Unable to set upstream to '{0}' for branch because the branch name is invalid",
  noRemoteReference: "Unable to set upstream to '{0}' for branch because the remote reference does not exist",
  other: "Unable to set upstream to '{0}' for branch",
}

/** Only a failed attempt to set an upstream carries `upstream`. */
export class BranchError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof branchTexts>> & { action?: string; branch?: string; upstream?: string }
> {
  protected describe(format: MessageFormatter): string {
    const { reason, branch, upstream } = this.details
    // The upstream wins over the branch. With the branch `dev`, the upstream `origin/dev` and the
    // reason `noRemoteReference`, the text is "Unable to set upstream to 'origin/dev' for branch
    // because the remote reference does not exist". An empty upstream counts as none.
    if (upstream) return format(textFor(setUpstreamTexts, reason), upstream)
    return describeNamed(format, branchTexts, reason, branch)
  }
}

/**
 * `tagConflict` and `remoteRejected` come from pushing a tag, while `alreadyExists` means that the
 * tag is already in the local repository.
 */
const tagTexts = {
  alreadyExists: "Unable to perform action with tag '{0}' because it already exists",
  invalidName: "Unable to perform action with tag '{0}' because the tag name is invalid",
  notFound: "Unable to perform action with tag '{0}' because it does not exist",
  permissionDenied:
    "Unable to perform action with tag '{0}' because you don't have permission to push to this remote repository.",
  remoteRejected: "Unable to perform action with tag '{0}' because the remote repository rejected the push.",
  tagConflict:
    "Unable to perform action with tag '{0}' because the remote already has a tag with that name. Use force to overwrite it.",
  other: "Unable to perform action with tag '{0}'",
}

export class TagError extends GitOperationError<GitOperationDetails<ReasonOf<typeof tagTexts>> & { tag: string }> {
  protected describe(format: MessageFormatter): string {
    // `tag` is required, so single texts are enough and `describeNamed` isn't needed.
    return format(textFor(tagTexts, this.details.reason), this.details.tag)
  }
}

/**
 * The type of the reasons comes from this table because it is the larger one: `checkedOut` can
 * occur only when a ref is deleted.
 */
const deleteReferenceTexts = {
  checkedOut: "Unable to delete reference '{0}' because it is checked out in a worktree",
  conflict: "Unable to delete reference '{0}' because it changed unexpectedly",
  invalidObject: "Unable to delete reference '{0}' because the target object does not exist",
  invalidRef: "Unable to delete reference '{0}' because the name is not a valid reference",
  notFound: "Unable to delete reference '{0}' because it does not exist",
  other: "Unable to delete reference '{0}'",
}

/**
 * Has no `checkedOut`. The type would still allow that reason for an update, which then reads as
 * `other`.
 */
const updateReferenceTexts = {
  conflict: "Unable to update reference '{0}' because it changed unexpectedly",
  invalidObject: "Unable to update reference '{0}' because the target object does not exist",
  invalidRef: "Unable to update reference '{0}' because the name is not a valid reference",
  notFound: "Unable to update reference '{0}' because it does not exist",
  other: "Unable to update reference '{0}'",
}

export class ReferenceUpdateError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof deleteReferenceTexts>> & { action: 'delete' | 'update'; ref: string }
> {
  protected describe(format: MessageFormatter): string {
    const { action, reason, ref } = this.details
    // The action `update` with the reason `conflict` gives "Unable to update reference
    // 'refs/heads/main' because it changed unexpectedly", where the ref no longer had the value
    // that the caller expected.
    return format(textFor(action === 'delete' ? deleteReferenceTexts : updateReferenceTexts, reason), ref)
  }
}

/**
 * In each text `{0}` is the path and `{1}` the revision, even where the sentence is built
 * differently, as in `notInRevision`.
 */
const showTexts = {
  invalidObject: "Unable to show '{0}' at '{1}' because the object does not exist",
  invalidRevision: "Unable to show '{0}' at '{1}' because the revision is invalid",
  notInRevision: "Unable to show '{0}' because it is not in '{1}'",
  notFound: "Unable to show '{0}' at '{1}' because it does not exist",
  other: "Unable to show '{0}' at '{1}'",
}

/** A file could not be read at a revision. */
export class ShowError extends GitOperationError<
  GitOperationDetails<ReasonOf<typeof showTexts>> & { path: string; rev: string }
> {
  protected describe(format: MessageFormatter): string {
    // The order of the two values has to fit the placeholders. They are filled in a single pass,
    // so a path that itself contains `{1}` is shown as it is.
    return format(textFor(showTexts, this.details.reason), this.details.path, this.details.rev)
  }
}
