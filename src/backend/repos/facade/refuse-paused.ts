import { pausedOperationName } from '#backend/git/errors/paused-operation-errors.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/**
 * Git forgets a merge whose conflicts are resolved when another branch is checked out, or when a rebase puts changes aside.
 * A paused rebase would go on, on the other branch.
 */
export async function refusePaused(repo: RepositoryHandle): Promise<void> {
  const reason = await describePaused(repo)
  if (reason !== undefined) throw commandFailed(reason)
}

/** Why nothing else may begin here; undefined when nothing is paused. */
export async function describePaused(repo: RepositoryHandle): Promise<string | undefined> {
  const paused = await repo.pausedOps.getPausedOperationStatus({ force: true })
  return paused && `A ${pausedOperationName(paused.type)} is in progress here. Finish or abort it first.`
}
