/*
 * Remembers, per repository and remote, until when automatic fetches pause after a failed sign-in.
 * A caller asserts before such a fetch and reports its outcome afterwards; the pause grows with
 * repeated failures and ends early on a success. The state lives in memory only, so a restart
 * forgets it.
 */
import { GitCommandError } from '../errors/git-command-error.ts'
import { isSignInFailure, markAsSignInFailure } from '../errors/sign-in-failures.ts'

export const allRemotes = '*'

/** Keeps automatic fetches from a remote whose sign-in asks for a password. `remote` is a name or `allRemotes`. */
export interface FetchCooldown {
  assertNotCoolingDown(repository: string, remote: string): void
  recordFailure(repository: string, remote: string, failure: unknown): void
  /** Notes that a fetch, pull or push has succeeded. */
  recordSuccess(repository: string, remote: string): void
}

const firstPauseMs = 30 * 60_000
const longestPauseMs = 24 * 3_600_000

export function createFetchCooldown(now = Date.now): FetchCooldown {
  const repositories = new Map<string, Map<string, { until: number; pauseMs: number }>>()

  return {
    assertNotCoolingDown(repository, remote) {
      // A remote without an entry counts as paused until 0, which is long past. `allRemotes` has
      // an entry of its own, so its pause doesn't stop a fetch from a named remote.
      const leftMs = (repositories.get(repository)?.get(remote)?.until ?? 0) - now()
      if (leftMs > 0) throw cooldownError(remote, leftMs)
    },
    recordFailure(repository, remote, failure) {
      if (!isSignInFailure(failure)) return
      const pauses = repositories.get(repository) ?? new Map<string, { until: number; pauseMs: number }>()
      const before = pauses.get(remote)?.pauseMs
      // Pauses run 30, 60, 120, 240, 480 and 960 minutes, then stay at 1440. An entry outlives its
      // pause, so a failure after that still doubles it.
      const pauseMs = before ? Math.min(before * 2, longestPauseMs) : firstPauseMs
      repositories.set(repository, pauses.set(remote, { until: now() + pauseMs, pauseMs }))
    },
    recordSuccess(repository, remote) {
      // A success with all remotes clears every pause; one with a single remote clears its own and
      // that of `allRemotes`, but not those of other remotes.
      if (remote === allRemotes) repositories.delete(repository)
      for (const ended of [remote, allRemotes]) repositories.get(repository)?.delete(ended)
    },
  }
}

function cooldownError(remote: string, leftMs: number): GitCommandError {
  // Rounded up, so 61 seconds are told as 2 minutes.
  const minutes = Math.max(1, Math.ceil(leftMs / 60_000))
  const [target, condition] =
    remote === allRemotes
      ? ["this repository's remotes", 'any fetch, pull or push in this repository succeeds']
      : [`the remote ${remote}`, `a fetch, pull or push with ${remote}, or a fetch of all remotes, succeeds`]
  const message = `Skipped an automatic fetch from ${target}: the last sign-in to it asked for a password or a one-time code Orvane has no answer for, so Orvane stopped it before an empty answer could count against the account. Automatic fetches resume in about ${minutes} minute${minutes === 1 ? '' : 's'}, or as soon as ${condition}.`
  return markAsSignInFailure(new GitCommandError('AUTH_FAILURE', message))
}
