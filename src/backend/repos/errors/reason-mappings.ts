/*
 * Turns an operation error, which carries a reason and the failure beneath it, into a coded error
 * with a text for users. `mapOperationError` goes by class and then by reason, and leaves
 * worktrees, pushes and pulls to helpers. Where the reason says enough a fixed text serves;
 * elsewhere the error's own message is often joined with the line that `hintOf` picks from git's
 * output. That output is also searched for sign-in failures and missing commits, which can hide
 * behind a general reason.
 */
import type { GitErrorCode, HookOutput } from '#common/git/error-codes.ts'
import { printTerminalText } from '#common/text/terminal-escapes.ts'
import { findFailureReason } from '#backend/git/errors/classify-failure.ts'
import { CommitError, MergeError, RebaseError } from '#backend/git/errors/commit-errors.ts'
import { failureOutput } from '#backend/git/errors/failure-output.ts'
import type { GitOperationError } from '#backend/git/errors/git-operation-error.ts'
import { PullError, PushError } from '#backend/git/errors/network-errors.ts'
import { PausedOperationContinueError } from '#backend/git/errors/paused-operation-errors.ts'
import { BranchError } from '#backend/git/errors/ref-errors.ts'
import { CheckoutError, WorktreeCreateError, WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import { GitError } from '#backend/git/process/errors.ts'
import { commandFailed, GitCommandError, PushNoUpstreamError } from './git-command-error.ts'
import { recognizeAuthFailure } from './sign-in-failures.ts'

/**
 * Counted in characters of the string, not bytes. Only the end of a longer output is kept: of
 * 70,000 characters, the last 65,536.
 */
const maxHookOutputLength = 64 * 1024
export const identityText =
  'Your Git identity is not configured. Run `git config --global user.name "Your Name"` and `git config --global user.email you@example.com` in a terminal, then try again.'

/** The one line of git's output that says most. */
export function hintOf(output: string): string | undefined {
  // Splits at carriage returns too, so each state of a progress line that was redrawn in place
  // counts as a line of its own.
  const lines = output.split(/[\r\n]+/).map((line) => line.trim())
  // The first `fatal:` or `error:` line wins; failing that, the last line that is neither empty, a
  // hint nor the notice about preparing a worktree. Of `Preparing worktree` followed by `error:
  // unable to write file f`, the answer is `unable to write file f`.
  const line =
    lines.find((text) => /^(?:fatal|error):/.test(text)) ??
    lines.findLast((text) => text && !/^(?:hint:|Preparing worktree)/.test(text))
  // A bare `fatal:` leaves an empty text, which becomes undefined so that `withHint` adds no
  // dangling dash.
  return line?.replace(/^(?:fatal|error):\s*/, '') || undefined
}

export const withHint = (text: string, hint: string | undefined): string => (hint ? `${text} \u2014 ${hint}` : text)

export function remoteUnreachable(stderr: string): GitCommandError {
  const message = withHint(
    'Unable to reach the remote repository. Check its address and your connection',
    hintOf(stderr),
  )
  // Sign-in failures are looked for first: git ends a failed host key check with the same `Could
  // not read from remote repository` as a lost connection.
  return recognizeAuthFailure(stderr) ?? new GitCommandError('REMOTE_UNREACHABLE', message, { stderr })
}

/** Undefined where the reason tells nothing and the underlying failure must. */
export function mapOperationError(error: GitOperationError): GitCommandError | undefined {
  const { stderr } = failureOutput(error)
  const coded = (code: GitErrorCode, message = error.message) => new GitCommandError(code, message, { stderr })
  const generic = (message = error.message) => coded('COMMAND_FAILED', message)

  if (error instanceof CommitError) {
    const { reason } = error.details
    if (reason === 'conflicts') return coded('MERGE_CONFLICT')
    if (reason === 'nothingToCommit') return generic('Nothing to commit')
    if (reason === 'noUserNameConfigured') return generic(identityText)
    // Must come after the reasons above: with nothing to commit git exits with 1 as well, and that
    // would pass for a hook's refusal.
    return recognizeHookRefusal(error, stderr) ?? generic(withHint(error.message, hintOf(stderr)))
  }
  if (error instanceof MergeError || error instanceof RebaseError) {
    if (error.details.reason === 'conflicts') return coded('MERGE_CONFLICT')
    if (error.details.reason !== 'uncommittedChanges') return generic()
    return generic(error instanceof MergeError ? 'Commit or stash before merging' : 'Commit or stash before rebasing')
  }
  if (error instanceof PausedOperationContinueError) {
    // No reason counts as `nothingToContinue`. The reason `other` has an undefined text, so the
    // default parameter of `generic` puts in the error's own message.
    const { reason = 'nothingToContinue' } = error.details
    return reason === 'conflicts' ? coded('MERGE_CONFLICT') : generic(continueTexts[reason])
  }
  if (error instanceof BranchError) {
    const { reason = 'other' } = error.details
    if (reason === 'notFullyMerged') return coded('BRANCH_NOT_MERGED')
    if (noCommits.test(stderr)) return repoHasNoCommits(stderr)
    return reason === 'other' ? (recognizeAuthFailure(stderr) ?? generic()) : commandFailed(branchTexts[reason])
  }
  if (error instanceof CheckoutError) {
    const { reason, ref = '' } = error.details
    if (reason === 'invalidRef') return commandFailed(`Invalid ref: ${ref}`.trim())
    if (reason === 'pathspecNotFound') return commandFailed(`Ref not found: ${ref}`.trim())
    if (reason !== 'wouldOverwriteChanges') return generic(withHint(error.message, hintOf(stderr)))
    // Git lists the files in the way below this sentence, each indented by a tab. The first is
    // named with advice of its own; without a match, the advice is to commit or stash.
    const untracked = /^error: The following untracked .*:\n\t(.+)/m.exec(stderr)?.[1]
    if (untracked) return coded('LOCAL_CHANGES', untrackedInTheWay(untracked))
    return new GitCommandError('LOCAL_CHANGES', 'Your local changes would be overwritten; commit or stash them')
  }
  if (error instanceof WorktreeCreateError || error instanceof WorktreeDeleteError)
    return mapWorktreeError(error, stderr)
  if (error instanceof PushError) return mapPushError(error, stderr)
  if (error instanceof PullError) return mapPullError(error, stderr)

  if (error.details.reason === 'conflicts') return coded('MERGE_CONFLICT')
  if (error.details.reason === 'remoteConnectionFailed') return remoteUnreachable(stderr)
  // The hint is left out if the message holds the output already, as in `Unable to abort the
  // rebase operation: why`, which would otherwise say `why` twice.
  return (
    recognizeAuthFailure(stderr) ??
    generic(withHint(error.message, error.message.includes(stderr) ? undefined : hintOf(stderr)))
  )
}

/** A stash takes no ignored file. */
export const untrackedInTheWay = (path: string): string =>
  `'${path}' would be overwritten, and git has no copy of it; move or rename it first`

const continueTexts = {
  nothingToContinue: 'No paused operation to continue',
  uncommittedChanges: 'Uncommitted changes; commit or stash first',
  unmergedFiles: 'Unmerged files; resolve conflicts first',
  unstagedChanges: 'Unstaged changes; stage or stash first',
  emptyCommit: 'Empty commit; nothing to commit',
  wouldOverwriteChanges: 'Local changes would be overwritten',
  messageEditFailed: 'Unable to open an editor for the commit message',
  other: undefined,
}

/**
 * `notFullyMerged` and `other` are dealt with before the lookup and need no text here.
 */
const branchTexts = {
  alreadyExists: 'Branch already exists',
  invalidName: 'Invalid branch name',
  noRemoteReference: 'Remote reference does not exist',
}

/** Git adds no word of its own when a hook refuses: it exits with 1, where its own fatal errors give 128. */
function recognizeHookRefusal({ original }: CommitError, stderr: string): GitCommandError | undefined {
  // No git run beneath the error, another exit code or a failed signature each rule a hook out;
  // the commit then gets its general message with a hint.
  if (!(original instanceof GitError) || original.exitCode !== 1 || findFailureReason('signing', original))
    return undefined
  // An empty message makes git exit with 1 as well, though no hook refused anything.
  if (stderr.startsWith('Aborting commit due to empty commit message')) return undefined
  // Trimmed before the split, so blank lines at the end do not hide the last line that says
  // something.
  const line = stderr.trim().split('\n').at(-1)?.trim()
  const data: HookOutput = {
    output: stderr.slice(-maxHookOutputLength),
    truncated: stderr.length > maxHookOutputLength,
  }
  return new GitCommandError(
    'COMMIT_HOOK_FAILED',
    line ? `Git refused the commit: ${line}` : 'Git refused the commit',
    { stderr, data },
  )
}

/**
 * The `m` flag lets `$` match at line ends, so the complaint is found amid longer output. The name
 * must end there: `not a valid object name: 'HEAD'` matches, `'HEAD~3'` in its place does not.
 */
const noCommits = /(?:not a valid object name|invalid reference):? '?HEAD'?\.?$|does not have any commits yet/im

function mapWorktreeError(
  error: WorktreeCreateError | WorktreeDeleteError,
  stderr: string,
): GitCommandError | undefined {
  const hint = hintOf(stderr)
  const hinted = (text: string, code: GitErrorCode = 'COMMAND_FAILED') =>
    new GitCommandError(code, withHint(text, hint), { stderr })
  const isCreate = error instanceof WorktreeCreateError
  if (isCreate && noCommits.test(stderr || error.message)) return repoHasNoCommits(stderr)

  // A create without a reason is classified here, which is how `'x' is already used by worktree at
  // '/w'` becomes BRANCH_IN_USE. A delete without one goes to the default.
  switch (error.details.reason ?? (isCreate ? findFailureReason('worktree-create', error) : undefined)) {
    case 'alreadyCheckedOut':
      return hinted(`Branch already checked out in another worktree: ${error.message}`, 'BRANCH_IN_USE')
    case 'alreadyExists':
      return hinted('Worktree path already exists', 'WORKTREE_PATH_EXISTS')
    case 'defaultWorkingTree':
      return commandFailed('Cannot delete the default working tree', stderr)
    case 'directoryNotEmpty':
      return hinted('Worktree directory is not empty')
    case 'uncommittedChanges':
      return hinted('Uncommitted changes in worktree; commit or stash first')
    case 'locked':
      return hinted('Worktree is locked; unlock it before deleting')
    default:
      // With no hint to add, undefined leaves the caller to judge the failure beneath.
      return hint ? hinted(error.message) : undefined
  }
}

export const repoHasNoCommits = (stderr?: string): GitCommandError =>
  new GitCommandError(
    'REPO_HAS_NO_COMMITS',
    'This repository has no commits yet. Make a first commit, then start the task.',
    { stderr },
  )

const pushTexts = {
  permissionDenied: "You don't have permission to push to this remote repository",
  rejectedRefDoesNotExist: 'Push rejected: the remote reference does not exist',
  remoteAhead: 'Remote contains work you do not have locally; fetch first',
  tipBehind: 'Push rejected: the branch is not up to date with its remote counterpart',
}

/** A `pre-push` hook says why it refuses on either output, where git itself writes only to the one. */
function rejectionOutput(error: PushError, stderr: string): string {
  const words = printTerminalText(failureOutput(error).stdout).trim()
  // Git's words go last, so a cut at the limit takes the beginning of the hook's words first.
  return words ? `${words}\n${stderr}`.slice(-maxHookOutputLength) : stderr
}

function mapPushError(error: PushError, stderr: string): GitCommandError {
  const { details, message } = error
  const { reason = 'other', branch = '', remote, gitCommand } = details
  switch (reason) {
    case 'noUpstream':
      return new PushNoUpstreamError(branch)
    case 'rejected':
      return recognizeAuthFailure(stderr) ?? commandFailed('Push rejected', rejectionOutput(error, stderr))
    case 'rejectedWithLease':
    case 'rejectedWithLeaseIfIncludes':
      return new GitCommandError(
        'PUSH_LEASE_REJECTED',
        'Force push rejected; the remote tip has moved. Try pulling first',
      )
    case 'remoteConnectionFailed':
      return remoteUnreachable(stderr)
    case 'other':
      // A remote or a git command in the details is taken as a sign that a push was tried; with
      // neither, the text says that there is nowhere to push.
      return (
        recognizeAuthFailure(stderr) ??
        (remote || gitCommand
          ? commandFailed(message, stderr)
          : commandFailed('No remote or upstream configured for this branch'))
      )
    default:
      return new GitCommandError('COMMAND_FAILED', pushTexts[reason], { cause: error })
  }
}

const pullTexts = {
  gitIdentity: identityText,
  noUpstream: 'No upstream configured for this branch',
  rebaseMultipleBranches: 'Cannot rebase onto multiple branches',
  refLocked: 'A local ref is locked and could not be updated',
  tagConflict: 'A local tag would be overwritten by the pull',
  uncommittedChanges: 'Uncommitted changes prevent the pull; commit or stash first',
  unmergedFiles: 'Unmerged files prevent the pull; resolve them first',
  unstagedChanges: 'Unstaged changes prevent the pull; stash or commit first',
  wouldOverwriteChanges: 'Local changes would be overwritten by the pull',
}

function mapPullError({ details: { reason = 'other' }, message }: PullError, stderr: string): GitCommandError {
  const diverged = (text: string) => new GitCommandError('PULL_DIVERGED', text, { stderr })
  switch (reason) {
    case 'conflict':
      return new GitCommandError('MERGE_CONFLICT', message, { stderr })
    case 'noFastForward':
      return diverged('The branch has diverged from its upstream and cannot be fast-forwarded')
    case 'remoteConnectionFailed':
      return remoteUnreachable(stderr)
    case 'other':
      // Git says this when both sides have new commits and no way to reconcile them is configured.
      // It arrives under the reason `other`, so only the sentence tells it from the rest.
      if (!/Need to specify how to reconcile divergent branches/.test(stderr))
        return recognizeAuthFailure(stderr) ?? commandFailed(message, stderr)
      return diverged(
        'Your branch and its remote both have new commits, and git needs to know whether to merge or rebase them. Choose one for this repository with `git config pull.rebase false` (merge) or `git config pull.rebase true` (rebase), then pull again.',
      )
    default:
      // The cases above narrow `reason` to the keys of the table, so a new reason without a text
      // shows up as a type error.
      return commandFailed(pullTexts[reason], stderr)
  }
}
