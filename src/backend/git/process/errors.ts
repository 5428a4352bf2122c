import { CancellationError, isCancellation } from '#common/async/cancellation.ts'
import { redactSecrets } from '#backend/foundation/crash-privacy/redact-secrets.ts'
import type { GitResult } from './run-options.ts'

/** Git's exit for a fatal error, which many readers take for an absent answer. */
export const fatalExitCode = 128

/** A program that failed or did not start. Its texts may hold an address with a token, so they are redacted. */
export class RunError extends Error {
  override readonly name = 'RunError'
  readonly cmd: string | undefined
  /** The exit code, or the system's code, such as `ENOENT`, when the program did not start. */
  readonly code: number | string | undefined
  readonly stdout: string
  readonly stderr: string

  constructor(failure: { message: string; cmd?: string; code?: number | string }, stdout: string, stderr: string) {
    super(redactSecrets(failure.message))
    this.cmd = failure.cmd && redactSecrets(failure.cmd)
    this.code = failure.code
    this.stdout = redactSecrets(stdout)
    this.stderr = redactSecrets(stderr)
  }
}

/** Git had no folder to run in. The system reports that as a missing program. */
export class MissingFolderError extends RunError {
  declare readonly code: 'ENOENT'

  constructor(folder: string, cmd: string) {
    super({ message: `The folder '${folder}' does not exist`, cmd, code: 'ENOENT' }, '', '')
  }
}

export class NoRepositoryError extends Error {
  override readonly name = 'NoRepositoryError'

  constructor(path: string) {
    super(`No repository found for '${path}'`)
  }
}

export class CancelledRunError extends Error {
  override readonly name = 'CancelledRunError'
  readonly cmd: string
  readonly killed = true
  readonly code: number | undefined
  readonly signal: NodeJS.Signals
  readonly reason: 'aborted' | 'timeout' | 'unknown'

  constructor(cmd: string, code: number | undefined, signal: NodeJS.Signals, reason: CancelledRunError['reason']) {
    super(`Operation cancelled; ${reason === 'timeout' ? 'timed out: ' : ''}${redactSecrets(cmd)}`)
    this.cmd = redactSecrets(cmd)
    this.code = code
    this.signal = signal
    this.reason = reason
  }
}

/** A git command that failed. */
export class GitError extends Error {
  override readonly name = 'GitError'
  readonly original: Error
  readonly cmd: string | undefined
  readonly exitCode: number | string | undefined
  readonly stdout: string | undefined
  readonly stderr: string | undefined

  constructor(original: Error) {
    const run = original instanceof RunError ? original : undefined
    super(run?.stderr || run?.stdout || redactSecrets(original.message))
    this.original = original
    this.cmd = run?.cmd
    this.exitCode = run?.code
    this.stdout = run?.stdout
    this.stderr = run?.stderr
  }
}

/** Raised before any process starts: git runs a repository's own programs, such as its hooks. */
export class UntrustedPathError extends Error {
  override readonly name = 'UntrustedPathError'
  /** Absent when the working folder can't be told. */
  readonly path: string | undefined

  constructor(path?: string) {
    super(path ? `Git does not run in '${path}', which is not trusted` : 'Git does not run in an unknown folder')
    this.path = path
  }

  static is(err: unknown): err is UntrustedPathError {
    return err instanceof UntrustedPathError
  }
}

export type RemovedPlace = 'worktree' | 'repository'

/** A worktree that is being deleted loses what made it one first, and its folder last. */
export class RemovedWorktreeError extends UntrustedPathError {
  constructor(path: string, removed: RemovedPlace) {
    super(path)
    this.message =
      removed === 'worktree'
        ? `The worktree of '${path}' no longer exists`
        : `The repository of '${path}' was moved or deleted. The files of this worktree are still there. Move the repository back, or add it from its new place.`
  }
}

export class UnableToFindGitError extends Error {
  override readonly name = 'UnableToFindGitError'
  readonly original: unknown

  constructor(original?: unknown) {
    super('Unable to find git. Install it, and start Orvane again.', { cause: original })
    this.original = original
  }
}

export class InvalidGitConfigError extends Error {
  override readonly name = 'InvalidGitConfigError'
  readonly original: Error

  constructor(original: Error) {
    super(`Git does not start, because its configuration is invalid: ${original.message}`, { cause: original })
    this.original = original
  }
}

export const isExitCode128 = (err: unknown): boolean => err instanceof GitError && err.exitCode === fatalExitCode

/** @uncalled */
export const isUnexpectedGitFailure = (err: unknown): boolean =>
  isCancellation(err) || (err instanceof GitError && err.exitCode !== fatalExitCode)

/** Errors that say nothing about the command itself. No operation wraps them, and no read turns them into an answer. */
export const isPassThroughError = (err: unknown): boolean =>
  isCancellation(err) ||
  err instanceof UntrustedPathError ||
  err instanceof UnableToFindGitError ||
  err instanceof InvalidGitConfigError

/** For a run whose errors were ignored. Exit code 128 passes: the caller looks at it. */
export function throwOnFailedCompletion({ completion, stderr }: GitResult<string | Buffer>): void {
  if (completion.status === 'cancelled') throw new CancellationError(completion.error, completion.reason)
  if (completion.status === 'failed') throw new GitError(completion.error)
  const { code } = completion
  if (code === 0 || code === fatalExitCode) return
  throw new GitError(new RunError({ message: `Command exited with code ${code}`, code }, '', stderr))
}
