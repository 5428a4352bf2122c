import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { classifyRemoteError } from '#backend/git/providers/remotes/remote-errors.ts'
import { GitCommandError } from '../errors/git-command-error.ts'

/**
 * For a launch that goes on with what was fetched before. Whoever is offline wants just that. But a remote that refuses goes on
 * refusing, and nobody would notice how old the work's base is.
 */
export function reportRefusedFetch(
  events: BackendEventEmitter,
  repoId: string,
  branch: string,
  failure: unknown,
): void {
  if (!(failure instanceof GitCommandError)) return
  const { code, message, stderr = '' } = failure
  const isRefusal =
    code === 'AUTH_FAILURE' ||
    /couldn't find remote ref/i.test(stderr) ||
    !['hostNotFound', 'other'].includes(classifyRemoteError(stderr))
  if (isRefusal) events.emit('branch-fetch-refused', { repoId, branch, reason: message })
}
