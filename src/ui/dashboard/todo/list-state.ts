/** What stands in the place of the person's issues and pull requests. */
export type TodoListState = 'failed' | 'connect' | 'list' | 'filtered-loading' | 'filtered-empty' | 'prompt'

interface ListFacts {
  /** There is an issue or a pull request, whether or not a search or a filter hides it. */
  hasUnfilteredProviderItems: boolean
  everyProviderFailed: boolean
  /** `empty`: what is connected has nothing for the person. */
  connectBranch: 'listed' | 'empty' | 'loading' | 'noProviders'
  refreshPending: boolean
  /** The person is still connecting what they use. */
  introDue: boolean
  groupCount: number
  feedLoading: boolean
}

export function todoListState(facts: ListFacts): TodoListState {
  const { hasUnfilteredProviderItems, everyProviderFailed, connectBranch } = facts
  const isSettled = connectBranch === 'empty' || (connectBranch === 'loading' && facts.refreshPending)
  if (!hasUnfilteredProviderItems && everyProviderFailed && isSettled) return 'failed'
  if (facts.introDue && (connectBranch === 'noProviders' || connectBranch === 'empty')) return 'connect'
  if (hasUnfilteredProviderItems) {
    if (facts.groupCount > 0) return 'list'
    return facts.feedLoading ? 'filtered-loading' : 'filtered-empty'
  }
  return connectBranch === 'noProviders' ? 'connect' : 'prompt'
}
