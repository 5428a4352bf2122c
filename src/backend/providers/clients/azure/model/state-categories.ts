import type { IssueStateCategory } from '#common/providers/provider-records.ts'

const normalizedCategories = {
  Proposed: 'TO_DO',
  InProgress: 'IN_PROGRESS',
  // A resolved work item still waits for somebody to verify it, and stays on the backlog.
  Resolved: 'IN_PROGRESS',
  Completed: 'DONE',
  Removed: 'DONE',
} as const

/** Categories of states. Every process names its states as it likes, but each state belongs to one of these. */
export type AzureStateCategory = keyof typeof normalizedCategories

export interface AzureWorkItemState {
  name: string
  category?: AzureStateCategory
}

export function isAzureStateCategory(value: unknown): value is AzureStateCategory {
  return typeof value === 'string' && Object.hasOwn(normalizedCategories, value)
}

export function normalizeStateCategory(category: AzureStateCategory | undefined): IssueStateCategory | undefined {
  return category && normalizedCategories[category]
}

export function findStateCategory(
  states: readonly AzureWorkItemState[],
  stateName: string,
): IssueStateCategory | undefined {
  const wanted = stateName.toLowerCase()
  return normalizeStateCategory(states.find((state) => state.name.toLowerCase() === wanted)?.category)
}
