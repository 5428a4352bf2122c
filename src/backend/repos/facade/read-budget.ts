import { withTimeout } from '#common/async/cancellation.ts'
import { commandFailed } from '../errors/git-command-error.ts'

const readBudgetMs = 15_000

/** For reads that a view waits for: undefined once the time is spent, and the signal ends git. */
export function withinBudget<Result>(
  read: (signal: AbortSignal) => Promise<Result>,
  budgetMs = readBudgetMs,
): Promise<Result | undefined> {
  const budget = new AbortController()
  return withTimeout(read(budget.signal), budgetMs, budget).catch((err: unknown) => {
    if (!budget.signal.aborted) throw err
    return undefined
  })
}

/** Fails once the time is spent. `what` is named to the person. */
export async function readInTime<Result>(
  what: string,
  read: (signal: AbortSignal) => Promise<Result>,
  budgetMs?: number,
): Promise<Result> {
  const answer = await withinBudget(async (signal) => ({ value: await read(signal) }), budgetMs)
  if (!answer) throw commandFailed(`Reading ${what} took too long. Try again.`)
  return answer.value
}
