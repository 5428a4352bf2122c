import { withTimeout } from '#common/async/cancellation.ts'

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
