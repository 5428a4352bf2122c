import { commandFailed } from '../errors/git-command-error.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'

/**
 * Git forgets a merge whose conflicts are resolved when another branch is checked out, or when a rebase puts changes aside.
 * A paused rebase would go on, on the other branch.
 */
export async function refusePaused(repo: RepositoryHandle): Promise<void> {
  const paused = await repo.pausedOps.getPausedOperationStatus({ force: true })
  if (paused) throw commandFailed(`A ${paused.type} is in progress here. Finish or abort it first.`)
}
