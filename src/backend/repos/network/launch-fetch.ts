import { CancellationError, withTimeout } from '#common/async/cancellation.ts'
import { firstFetchBudgetMs, refreshBudgetMs } from '#common/git/network.ts'
import { GitCommandError } from '../errors/git-command-error.ts'

/** Waits for a branch that a launch needs, and not without end for a silent host. The fetch itself goes on. */
export async function awaitLaunchFetch(fetching: Promise<void>, remote: string, hasCopy: boolean): Promise<void> {
  if (hasCopy) return withTimeout(fetching, refreshBudgetMs)
  return withTimeout(fetching, firstFetchBudgetMs).catch((err: unknown) => {
    if (!(err instanceof CancellationError && err.reason === 'timeout')) throw err
    const minutes = firstFetchBudgetMs / 60_000
    const text = `The branch did not come from '${remote}' within ${minutes} minutes. Check the connection, or try again in a while.`
    throw new GitCommandError('REMOTE_UNREACHABLE', text)
  })
}
