export type ListState =
  /** Everybody's items are asked for, and nowhere in particular. */
  | { state: 'no-scope' }
  /** There are more items than a list is good for. */
  | { state: 'expensive'; count: number }
  | { state: 'rows' }
  | { state: 'loading' }
  /** All rows belong to tasks that the person leaves out. */
  | { state: 'linked-hidden'; count: number }
  | { state: 'provider-failure'; count: number }
  | { state: 'failure' }
  | { state: 'empty' }

interface ListFacts {
  hasScope: boolean
  /** Set when it is too many. */
  expensiveCount: number | undefined
  /** Whether it is too many is not known yet. */
  isCounting: boolean
  rowCount: number
  hiddenCount: number
  isLoading: boolean
  isRefused: boolean
  failure: { failed: boolean; namedCount: number }
}

/** What is there always shows, whoever has failed meanwhile. */
export function listState(facts: ListFacts): ListState {
  const { expensiveCount, failure, hasScope, hiddenCount, isCounting, isLoading, isRefused, rowCount } = facts
  if (!hasScope) return { state: 'no-scope' }
  if (expensiveCount !== undefined) return { state: 'expensive', count: expensiveCount }
  // Rows would vanish under the person's pointer.
  if (isCounting) return { state: 'loading' }
  if (rowCount > 0) return { state: 'rows' }
  if (isLoading) return { state: 'loading' }
  if (hiddenCount > 0) return { state: 'linked-hidden', count: hiddenCount }
  if (failure.failed && !isRefused) {
    return failure.namedCount > 0 ? { state: 'provider-failure', count: failure.namedCount } : { state: 'failure' }
  }
  return { state: 'empty' }
}
