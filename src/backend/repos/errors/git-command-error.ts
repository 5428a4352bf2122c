/*
 * Defines the coded errors as which git failures leave the back end, with subclasses that hold
 * typed fields for a few codes. The base constructor redacts message and output, so subclasses and
 * builders hand it their texts as they are. `toWire` then prepares an error for sending, and
 * `hasGitErrorCode` lets callers tell errors apart by code.
 */
import type {
  GitErrorCode,
  PushForceRequiredData,
  RepoUntrustedData,
  WorktreeLockedData,
} from '#common/git/error-codes.ts'
import { taskIdOfLockReason } from '#common/git/worktree-lock-reason.ts'
import { CodedError, type ErrorWire } from '#common/server/coded-error.ts'
import { redactSecrets } from '#backend/foundation/crash-privacy/redact-secrets.ts'

/** A failed git operation as it leaves the back end. Message and output are redacted: addresses can hold tokens. */
export class GitCommandError extends CodedError {
  override name = 'GitCommandError'
  /**
   * Narrows the inherited type only. `declare` creates no field; a real one could reset to
   * undefined what the base constructor has set.
   */
  declare readonly code: GitErrorCode
  readonly stderr?: string

  constructor(
    code: GitErrorCode,
    message: string,
    { stderr, data, cause }: { stderr?: string; data?: unknown; cause?: unknown } = {},
  ) {
    super(code, redactSecrets(message), { data, cause })
    if (stderr) this.stderr = redactSecrets(stderr)
  }

  /** Git's output travels as `data.stderr`, where the code has no data of its own. */
  override toWire(): ErrorWire {
    const wire = super.toWire()
    return wire.data === undefined && this.stderr ? { ...wire, data: { stderr: this.stderr } } : wire
  }
}

/**
 * Asks for the class as well as the code, so another error with an equal `code` does not pass.
 * Without any codes the answer is false.
 */
export const hasGitErrorCode = (error: unknown, ...codes: GitErrorCode[]): error is GitCommandError =>
  error instanceof GitCommandError && codes.includes(error.code)

/** The generic failure. */
export const commandFailed = (message: string, stderr?: string): GitCommandError =>
  new GitCommandError('COMMAND_FAILED', message, { stderr })

/**
 * Chooses among three texts: a known fork first, then the reason why the origin could not be told,
 * else the plain advice to trust. If both fork and reason are given, the reason is dropped. Of
 * several forks the first is named, while `data` keeps all locations.
 */
export function repoUntrusted(data: RepoUntrustedData, reason?: string): GitCommandError {
  const path = data.path ?? 'This folder'
  const fork = data.locations.find((location) => location.kind === 'fork')?.fork
  const message = fork
    ? `${path} holds code of ${fork}, which you have not trusted yet. Orvane and its agents run nothing of it until you do.`
    : reason
      ? `It could not be told whose code ${path} holds, so nothing was started there: ${reason}`
      : `${path} is not trusted, so neither git nor an agent runs there. Trust it, then try again.`
  return new GitCommandError('REPO_UNTRUSTED', message, { data })
}

export class PushForceRequiredError extends GitCommandError {
  override name = 'PushForceRequiredError'
  readonly branch: string
  readonly ahead: number
  readonly behind: number

  constructor({ branch, ahead, behind }: PushForceRequiredData) {
    super(
      'PUSH_FORCE_REQUIRED',
      `The current branch '${branch}' has diverged from its upstream (${ahead} ahead, ${behind} behind). A force push is required.`,
      { data: { branch, ahead, behind } },
    )
    this.branch = branch
    this.ahead = ahead
    this.behind = behind
  }
}

export class PushNoUpstreamError extends GitCommandError {
  override name = 'PushNoUpstreamError'
  readonly branch: string

  constructor(branch: string) {
    // `mapPushError` passes an empty name when the failed push names no branch; the text then
    // speaks of the current branch.
    const message = branch
      ? `No upstream configured for the branch '${branch}'. Publish it to set an upstream.`
      : 'No upstream configured for the current branch. Publish it to set an upstream.'
    super('PUSH_NO_UPSTREAM', message, { data: { branch } })
    this.branch = branch
  }
}

export class WorktreeLockedError extends GitCommandError {
  override name = 'WorktreeLockedError'
  readonly path: string
  readonly lockReason?: string

  constructor(path: string, lockReason: string | null | undefined) {
    // Spreading null, undefined or an empty string adds nothing, so without a reason the data has
    // no `lockReason` key at all.
    const data: WorktreeLockedData = { path, ...(lockReason && { lockReason }) }
    super('WORKTREE_LOCKED', describeWorktreeLock(path, lockReason), { data })
    this.path = path
    this.lockReason = data.lockReason
  }
}

export function describeWorktreeLock(path: string, lockReason: string | null | undefined): string {
  // Our own locks have a reason too, so they must be recognized first, or they would be put down
  // to another tool.
  const task = taskIdOfLockReason(lockReason)
  if (task)
    return `Worktree is locked by Orvane for task ${task}. Delete it from that task, or confirm the delete in Orvane, to unlock it.`
  if (lockReason)
    return `Worktree is locked by another tool (lock reason: "${lockReason}"). Unlock it first: git worktree unlock ${path}`
  return `Worktree is locked with no reason given. Unlock it first: git worktree unlock ${path}`
}
