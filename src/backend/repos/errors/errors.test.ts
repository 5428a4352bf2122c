/*
 * Checks the texts and codes that failed git operations end up with. The first table compares the
 * messages that operation errors build for themselves; the second passes errors through
 * `toGitCommandError` and checks the code and the message, mostly with git output supplied by
 * `failed`. Between them, one test covers how `is` narrows by class and reason, and the last
 * covers the texts for locked worktrees and unsupported signing. The errors are constructed by
 * hand rather than provoked in a repository.
 */
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { CommitError, MergeError, RebaseError, RevertError } from '#backend/git/errors/commit-errors.ts'
import { FetchError, PullError, PushError } from '#backend/git/errors/network-errors.ts'
import { PausedOperationAbortError, PausedOperationContinueError } from '#backend/git/errors/paused-operation-errors.ts'
import { BranchError, ReferenceUpdateError } from '#backend/git/errors/ref-errors.ts'
import { CheckoutError, WorktreeCreateError, WorktreeDeleteError } from '#backend/git/errors/working-tree-errors.ts'
import {
  GitError,
  MissingFolderError,
  RunError,
  UnableToFindGitError,
  UntrustedPathError,
} from '#backend/git/process/errors.ts'
import { describeWorktreeLock } from './git-command-error.ts'
import { describeUnsupportedSigning } from './signing-errors.ts'
import { toGitCommandError } from './to-git-command-error.ts'

/**
 * A git run that failed with the given error output. The exit code defaults to 128, which git uses
 * for its own fatal errors; the hook case passes 1, since a commit counts as refused by a hook
 * only with that code.
 */
const failed = (stderr: string, code = 128) => new GitError(new RunError({ message: 'failed', code }, '', stderr))
/**
 * Shared by the cases of aborting and continuing; its type shows up in the text as `the rebase
 * operation`.
 */
const operation = { type: 'rebase' } as const

// Each row gives the text that `message` and `localizedMessage` must both have. The branch name
// `{0}$&` looks like a placeholder followed by a replacement pattern of `String.replace`, so the
// row proves that names are inserted literally. It is also set only through `update`, and the
// message must name it nonetheless. Without a `ref` the text closes up, with no empty quotes left
// behind.
test.each([
  [new MergeError({ reason: 'aborted', ref: 'main' }), "Merge of 'main' was aborted"],
  [new MergeError({ reason: 'aborted' }), 'Merge was aborted'],
  [new RevertError({ reason: 'aborted', refs: ['a1', 'b2'] }), 'Revert of a1, b2 was aborted'],
  [new BranchError({}).update({ branch: '{0}$&' }), "Unable to perform action with branch '{0}$&'"],
  [new ReferenceUpdateError({ reason: 'checkedOut', action: 'update', ref: 'r' }), "Unable to update reference 'r'"],
  [new PausedOperationAbortError({ operation }, failed('why')), 'Unable to abort the rebase operation: why'],
])('%s', (error, message) => expect([error.message, error.localizedMessage]).toEqual([message, message]))

test('`is` asks for the class and the reason', () => {
  const error = new MergeError({ reason: 'conflicts' })
  // Without a reason only the class counts; with one, both must match. The answers in order: right
  // class, wrong reason, wrong class with the right reason, and null, which must give false rather
  // than throw.
  const answers = [
    MergeError.is(error),
    MergeError.is(error, 'aborted'),
    RebaseError.is(error, 'conflicts'),
    MergeError.is(null),
  ]
  expect([error.name, ...answers]).toEqual(['MergeError', true, false, false, false])
})

// Several rows fit two mappings and so pin their order. A rejected push is an AUTH_FAILURE when
// the output says that no username could be read, but stays `Push rejected` when a `remote:` line
// reports a full disk. In the hook row, a carriage return and an erase sequence wipe out `1 of 2
// files`, which leaves `2 problems` as the last line. An `index.lock` that exists gives
// INDEX_LOCKED, while one that could not be written for want of space is told as a full disk.
test.each([
  [
    new CommitError(
      { reason: 'other' },
      failed('lint\n1 of 2 files\r\u001B[2K\u001B[31m2 problems\u001B[39m\r\n\n', 1),
    ),
    'COMMIT_HOOK_FAILED',
    'Git refused the commit: 2 problems',
  ],
  [new CommitError({ reason: 'other' }, failed('fatal: odd')), 'COMMAND_FAILED', 'Unable to commit \u2014 odd'],
  [
    new CommitError({ reason: 'other' }, failed("fatal: Unable to create '/r/index.lock': File exists.")),
    'INDEX_LOCKED',
    'Another git process',
  ],
  [
    new RebaseError({}, failed('Committer identity unknown\n\n*** Please tell me who you are.\n')),
    'COMMAND_FAILED',
    'git config --global user.name',
  ],
  [new CheckoutError({ reason: 'invalidRef' }), 'COMMAND_FAILED', /^Invalid ref:$/],
  [
    new CheckoutError({ ref: 'x' }, failed("fatal: 'x' is already checked out at '/w'")),
    'COMMAND_FAILED',
    "Unable to checkout 'x' \u2014 'x' is already checked out at '/w'",
  ],
  [
    new WorktreeCreateError({}, failed("fatal: not a valid object name: 'HEAD'")),
    'REPO_HAS_NO_COMMITS',
    'no commits yet',
  ],
  [
    new BranchError({ branch: 'x' }, failed("fatal: not a valid object name: 'HEAD'")),
    'REPO_HAS_NO_COMMITS',
    'no commits yet',
  ],
  [
    new WorktreeCreateError({}, failed("fatal: 'x' is already used by worktree at '/w'")),
    'BRANCH_IN_USE',
    "\u2014 'x' is already used",
  ],
  [
    new WorktreeCreateError({}, failed("Preparing worktree (new branch 't')\nerror: unable to write file f\n")),
    'COMMAND_FAILED',
    'The disk is full',
  ],
  [
    new WorktreeCreateError({}, failed('Preparing worktree\nerror: unable to create file a/b: Filename too long\n')),
    'COMMAND_FAILED',
    'core.longpaths',
  ],
  [
    new WorktreeCreateError({}, failed('sh: 1: git-lfs: not found\nfatal: the remote end hung up unexpectedly')),
    'COMMAND_FAILED',
    'Install git-lfs',
  ],
  [
    // A folder that git could not look into has not made the commit fail.
    new CommitError({}, failed("warning: could not open directory 'a/': Filename too long\nfatal: odd")),
    'COMMAND_FAILED',
    'odd',
  ],
  [
    new CommitError({}, failed('fatal: unable to write loose object file: No space left on device')),
    'COMMAND_FAILED',
    'The disk is full',
  ],
  [
    new CommitError({}, failed("fatal: sha1 file '.git/index.lock' write error. Out of diskspace")),
    'COMMAND_FAILED',
    'The disk is full',
  ],
  [new Error('ENOSPC: no space left on device, write'), 'COMMAND_FAILED', 'The disk is full'],
  [
    new Error(`EACCES: permission denied, rename '${tmpdir()}/.git/orvane-change-1-a/next/d/f' -> '${tmpdir()}/d/f'`),
    'COMMAND_FAILED',
    'nobody change d/f. Make',
  ],
  [
    new RebaseError({}, failed(`error: cannot store ${'a1'.repeat(20)}\n`)),
    'COMMAND_FAILED',
    /The disk is full.* missing .* git stash apply (?:a1){20}$/,
  ],
  [
    new PushError({ reason: 'rejected' }, failed('remote: fatal: write error: No space left on device')),
    'COMMAND_FAILED',
    'Push rejected',
  ],
  [new WorktreeDeleteError({}, new Error('EIO')), 'COMMAND_FAILED', 'Unable to delete worktree \u2014 EIO'],
  [
    new PushError({ reason: 'rejected' }, failed("could not read Username for 'https://h'")),
    'AUTH_FAILURE',
    'Authentication required for https://h:',
  ],
  [new PushError({ reason: 'other' }), 'COMMAND_FAILED', 'No remote or upstream configured for this branch'],
  [
    new PullError({ reason: 'other' }, failed('fatal: Need to specify how to reconcile divergent branches.')),
    'PULL_DIVERGED',
    'pull.rebase',
  ],
  [
    new FetchError({ reason: 'remoteConnectionFailed' }, failed("fatal: unable to access 'https://tok@h/'")),
    'REMOTE_UNREACHABLE',
    '[redacted]@h',
  ],
  [
    new PushError(
      { reason: 'permissionDenied' },
      failed(
        "remote: The `acme' organization has enabled or enforced SAML SSO.\nremote: To access this repository, visit https://github.com/orgs/acme/sso?authorization_request=A1 and try your request again.\nfatal: unable to access 'https://github.com/acme/app.git/': The requested URL returned error: 403",
      ),
    ),
    'AUTH_FAILURE',
    /^acme requires single sign-on\. Open \S+\/acme\/sso\?authorization_request=A1 to allow/,
  ],
  [
    new FetchError(
      { reason: 'remoteConnectionFailed' },
      failed(
        "ERROR: The 'acme' organization has enabled or enforced SAML SSO.\nfatal: Could not read from remote repository.",
      ),
    ),
    'AUTH_FAILURE',
    'Authorize your token or SSH key',
  ],
  [
    new PushError(
      { reason: 'remoteConnectionFailed' },
      failed('Host key verification failed.\r\nfatal: Could not read from remote repository.'),
    ),
    'AUTH_FAILURE',
    "does not know the remote's host key",
  ],
  [new PausedOperationContinueError({ operation }), 'COMMAND_FAILED', 'No paused operation to continue'],
  [new UntrustedPathError('/elsewhere'), 'REPO_UNTRUSTED', '/elsewhere is not trusted'],
  [new UnableToFindGitError(), 'GIT_NOT_FOUND', 'Install it'],
  [new GitError(new MissingFolderError('/gone', 'git log')), 'PATH_NOT_FOUND', "'/gone' does not exist"],
])('%s is %s', (error, code, message) => {
  // The temporary folder stands for the repository, so the paths in the EACCES row lie inside it
  // and the message can name the file as `d/f`.
  const mapped = toGitCommandError(error, tmpdir())
  expect(mapped.code).toBe(code)
  // `toMatch` finds a string anywhere in the message, so rows that must fix its start or end use a
  // regular expression. `/^Invalid ref:$/` thus shows that a missing ref leaves no trailing space.
  expect(mapped.message).toMatch(message)
})

test('the texts of locks and of signing formats', () => {
  // The task's number is read out of the lock reason: `Orvane task 7` gives task 7, and the text
  // names the task instead of quoting the reason.
  expect(describeWorktreeLock('/w', 'Orvane task 7')).toMatch('locked by Orvane for task 7.')
  expect(describeWorktreeLock('/w', '')).toBe(
    'Worktree is locked with no reason given. Unlock it first: git worktree unlock /w',
  )
  // The format `ssh` must come out as `SSH keys`, and the operation `commit` as `Signing commits`.
  expect(describeUnsupportedSigning('ssh', 'commit')).toMatch(
    /^Signing commits with SSH keys is not yet supported in Orvane\./,
  )
})
