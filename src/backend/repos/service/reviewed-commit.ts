/*
 * Compares a commit request with the repository as it is now: the tip of HEAD when amending, then
 * the staged paths and their ids, and a mismatch throws a coded error. The second function turns
 * exactly those two codes into a `git-changed` event and passes over other errors. A request
 * without an expectation is not checked.
 */
import type { CommitOptions } from '#common/git/status.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { GitCommandError, hasGitErrorCode } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/** Refuses to commit anything but what the person reviewed. */
export async function assertReviewed(repo: RepositoryHandle, { amend, expected }: CommitOptions): Promise<void> {
  if (!expected) return
  if (amend && expected.headSha && (await repo.refs.validateReference('HEAD', { force: true })) !== expected.headSha)
    throw new GitCommandError('HEAD_CHANGED', 'The last commit changed since you chose to amend it')
  const { files } = await repo.status.readStatus({ untracked: 'no', branch: false })
  const staged = files.filter((file) => file.staged)
  const stagedPaths = staged.map(({ path }) => path)
  // Paths staged on one side only: with a and b staged now and a and c expected, this holds b and
  // c.
  const others = new Set(stagedPaths).symmetricDifference(new Set(expected.stagedPaths))
  const seen = new Map(expected.files?.map((file) => [file.path, file.staged]))
  // A path without a recorded id passes here.
  const edited = staged.filter(({ path, stagedId }) => ![undefined, stagedId].includes(seen.get(path)))
  const changedPaths = [...others, ...edited.map(({ path }) => path)]
  if (changedPaths.length > 0)
    throw new GitCommandError('INDEX_CHANGED', 'The staged changes changed since you reviewed them', {
      data: { stagedPaths, changedPaths },
    })
}

/** The page that asked shows something else than there is. */
export function announceUnreviewed(events: BackendEventEmitter, repoPath: string, err: unknown): void {
  if (hasGitErrorCode(err, 'INDEX_CHANGED', 'HEAD_CHANGED')) events.emit('git-changed', { repoPath, scopes: ['all'] })
}
