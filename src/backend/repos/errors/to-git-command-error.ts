/*
 * Turns whatever a git operation threw into a coded error with a text that a person can act on.
 * Errors with a code pass through, then come the failures that can befall any operation, then the
 * mapping for the particular operation, and last the error that the operation wrapped, which goes
 * through the same steps again. The first match wins, so the order of the checks decides which
 * explanation is given. What nothing recognizes becomes `COMMAND_FAILED` with the error's own
 * message.
 */
import { isRecent } from '#common/schedules/recent.ts'
import { statSync } from 'node:fs'
import { CancellationError, isCancellation } from '#common/async/cancellation.ts'
import type { GitErrorCode, IndexLockedData, UntrustedLocation } from '#common/git/error-codes.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isGone } from '#backend/foundation/files/is-gone.ts'
import { failureOutput, isFatal } from '#backend/git/errors/failure-output.ts'
import { GitOperationError } from '#backend/git/errors/git-operation-error.ts'
import { normalizePath, pathBelow } from '#backend/git/paths.ts'
import { flattenGitMessage, gitErrorPatterns } from '#backend/git/process/error-patterns.ts'
import {
  GitError,
  MissingFolderError,
  RemovedWorktreeError,
  UnableToFindGitError,
  UntrustedPathError,
} from '#backend/git/process/errors.ts'
import { commandFailed, GitCommandError, repoUntrusted } from './git-command-error.ts'
import { identityText, mapOperationError, withHint } from './reason-mappings.ts'
import { recognizeAuthFailure, recognizeSingleSignOn } from './sign-in-failures.ts'

/** Any failure of a git operation as it leaves the back end. An error that has its code already keeps it. */
export function toGitCommandError(
  error: unknown,
  repoPath: string,
  untrustedLocations: (path: string) => readonly UntrustedLocation[] = () => [],
): CodedError {
  // Returns the same object, so an error that is converted twice keeps its code and its details.
  if (error instanceof CodedError) return error
  if (error instanceof RemovedWorktreeError)
    return new GitCommandError('PATH_NOT_FOUND', error.message, { cause: error })
  // The locations are looked up only in this case, and for the same path that the error then
  // names: its own, or the repository's where it has none.
  if (error instanceof UntrustedPathError) {
    const path = error.path ?? repoPath
    return repoUntrusted({ path, locations: untrustedLocations(path) })
  }
  const recognized = recognize(error, repoPath)
  if (recognized) return recognized

  const { stderr } = failureOutput(error)
  // An error that no operation wrapped has no operation-specific mapping, so only its output is
  // left to examine for refused credentials. A wrapped one reaches this check through the
  // recursion below, once its `original` is unwrapped.
  if (!(error instanceof GitOperationError))
    return recognizeAuthFailure(stderr) ?? commandFailed(errorMessage(error).trim(), stderr)
  const mapped = mapOperationError(error)
  // The mapping for the operation wins over anything that the wrapped error could tell. Without a
  // wrapped error there is nothing further to look into.
  if (mapped || !error.original) return mapped ?? commandFailed(error.message, stderr)
  const underlying = toGitCommandError(error.original, repoPath, untrustedLocations)
  // A more telling code from below, such as `AUTH_FAILURE`, replaces the operation's error
  // altogether. A plain `COMMAND_FAILED` adds only its words, as a hint to the operation's
  // message.
  if (underlying.code !== 'COMMAND_FAILED') return underlying
  return commandFailed(withHint(error.message, flattenGitMessage(underlying.message)), stderr)
}

/** Git holds the lock while it commits, and with it while hooks run. */
const longestCommitMs = 5 * 60_000

/**
 * Names the lock only if it still exists and was last written more than five minutes ago. A lock
 * from two minutes ago may belong to a commit whose hooks still run, so it is not reported as left
 * behind. Without a path, or once the file is gone, the result is undefined.
 */
function findLeftLock(leftLock: string | undefined): IndexLockedData | undefined {
  const made = leftLock && statSync(leftLock, { throwIfNoEntry: false })
  return made && !isRecent(made.mtimeMs, longestCommitMs) ? { leftLock } : undefined
}

/** Another git process held the index for longer than git is tried again. */
export function recognizeIndexLock(error: unknown): GitCommandError | undefined {
  const { stderr } = failureOutput(error)
  // The text alone is not enough: the error must also count as fatal.
  if (!gitErrorPatterns.indexLocked.test(stderr) || !isFatal(error)) return undefined
  // From `Unable to create '/work/app/.git/index.lock': File exists.` this takes
  // `/work/app/.git/index.lock`. Where no quoted path is found, the error is the same but carries
  // no lock.
  return indexLocked(/'([^\n]*index\.lock)'/.exec(stderr)?.[1], { stderr, cause: error })
}

export const indexLocked = (lock: string | undefined, details?: { stderr: string; cause: unknown }): GitCommandError =>
  new GitCommandError(
    'INDEX_LOCKED',
    'Another git process is using this repository. Wait for it to end, then try again. If none is running, remove its index.lock file.',
    { ...details, data: findLeftLock(lock) },
  )

const diskFullText = 'The disk is full or failing. Free some space, then try again.'

/** A system error of our own work on files. One that comes from a thread has nothing but its text. */
export function recognizeFileFailure(error: unknown, repoPath: string): GitCommandError | undefined {
  const text = errorMessage(error)
  // The code is read from the start of the text, as in `EACCES: permission denied, open
  // '/work/app/a.txt'`. Text without such a start leaves it empty, which matches neither list
  // below and ends in undefined.
  const [, code = ''] = /^(E[A-Z]+): /.exec(text) ?? []
  const explain = (message: string) => new GitCommandError('COMMAND_FAILED', message, { cause: error })
  if (['ENOSPC', 'EDQUOT'].includes(code)) return explain(diskFullText)
  if (!['EACCES', 'EPERM', 'EROFS'].includes(code)) return undefined
  // A failed rename quotes two paths, so all of them are collected and the first that lies in the
  // repository, outside the excluded folders, is named.
  const places = Array.from(text.matchAll(/'([^']+)'/g), ([, path]) => pathBelow(repoPath, normalizePath(path!)))
  // The other name of a file that is being replaced lies in a folder of ours.
  const file = places.find((path) => path && !/^\.(?:git|orvane-[^/]+)\//.test(path))
  // With no such file the failure stays unexplained here, and the checks that follow in
  // `recognize` get their turn.
  return file === undefined
    ? undefined
    : explain(`The system lets nobody change ${file}. Make the file and its folder writable, then try again.`)
}

/** A worktree lies deeper than most repositories, so what fits there may be too long in a task. */
const longPathText =
  "A file's path would be longer than git allows on Windows by default. Run `git config --global core.longpaths true` in a terminal, then try again."

const lfsNotFoundText =
  "Git LFS, which keeps some of this repository's files, was not found. Install git-lfs, then try again."

/** Git's own words say `dubious ownership`, and give the command among its other output. */
function foreignOwnerText([, older, newer, command]: RegExpExecArray): string {
  return `Git reads nothing in ${older ?? newer}, because the folder belongs to another user of this machine. If you trust what is in it, run this in a terminal, then try again: ${command}`
}

/** What can befall every operation alike. */
function recognize(error: unknown, repoPath: string): GitCommandError | undefined {
  const { stderr } = failureOutput(error)
  const coded = (code: GitErrorCode, message: string) => new GitCommandError(code, message, { stderr, cause: error })
  if (error instanceof UnableToFindGitError) return coded('GIT_NOT_FOUND', error.message)
  // Comes before the checks of the output, since a git that was stopped midway may have printed
  // something that one of them would match.
  if (isCancellation(error)) {
    const timedOut = error instanceof CancellationError && error.reason === 'timeout'
    return coded(
      'CANCELLED',
      timedOut ? 'Git took too long and was stopped. Try again.' : 'The operation was cancelled',
    )
  }
  // A missing folder explains whatever git printed, so it is settled before the output is read.
  if (isGone(repoPath)) return coded('PATH_NOT_FOUND', "The repository's folder no longer exists")
  if (error instanceof GitError && error.original instanceof MissingFolderError)
    return coded('PATH_NOT_FOUND', error.message)
  const foreign = gitErrorPatterns.unsafeRepository.exec(stderr)
  if (foreign) return coded('COMMAND_FAILED', foreignOwnerText(foreign))
  const known = recognizeIndexLock(error) ?? recognizeSingleSignOn(stderr) ?? recognizeFileFailure(error, repoPath)
  if (known) return known
  const lost = gitErrorPatterns.unstoredAutostash.exec(stderr)?.[1]
  // An autostash that could not be stored counts as a full disk even if the output does not say
  // so. If the pattern captured `3f2a1c`, the text ends with `git stash apply 3f2a1c`, the way
  // back to those changes.
  if (lost || gitErrorPatterns.diskFull.test(stderr)) {
    const way = lost ? ` What is missing of your uncommitted changes comes back with: git stash apply ${lost}` : ''
    return coded('COMMAND_FAILED', diskFullText + way)
  }
  if (gitErrorPatterns.pathTooLong.test(stderr)) return coded('COMMAND_FAILED', longPathText)
  if (gitErrorPatterns.lfsNotFound.test(stderr)) return coded('COMMAND_FAILED', lfsNotFoundText)
  // Merges, rebases and reverts make commits, too.
  if (gitErrorPatterns.noIdentity.test(stderr)) return coded('COMMAND_FAILED', identityText)
  // Without the `m` flag this matches only at the very start of the output. Undefined tells the
  // caller to go on with its more specific mappings.
  return /^fatal: not a git repository/i.test(stderr) ? coded('NOT_A_REPO', 'Not a git repository') : undefined
}
