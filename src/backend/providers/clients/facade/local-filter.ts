import type { PullRequestSearchCriteria } from '#common/providers/search-criteria.ts'

/** A date of the search criteria in milliseconds since the epoch. */
export function readCriteriaDate(field: string, value: string | undefined): number | undefined {
  if (value === undefined || value.trim() === '') return undefined
  const time = Date.parse(value)
  if (Number.isNaN(time)) throw new Error(`Invalid '${field}' date '${value}'; expected an ISO 8601 date`)
  return time
}

interface FilteredPullRequest {
  title: string
  description?: string | null
  body?: string
  isDraft?: boolean
  createdDate: Date
  updatedDate: Date
}

/** Makes a test for criteria by which a host can't search. It takes the host's records or the models made from them. */
export function pullRequestLocalFilter(criteria: PullRequestSearchCriteria = {}) {
  const text = criteria.text?.trim().toLowerCase() ?? ''
  const updatedAfter = readCriteriaDate('updatedAfter', criteria.updatedAfter) ?? -Infinity
  const createdAfter = readCriteriaDate('createdAfter', criteria.createdAfter) ?? -Infinity
  return ({ title, description, body, isDraft = false, createdDate, updatedDate }: FilteredPullRequest): boolean =>
    [title, description ?? body].some((words) => (words ?? '').toLowerCase().includes(text)) &&
    (criteria.draft === undefined || criteria.draft === isDraft) &&
    updatedDate.getTime() >= updatedAfter &&
    createdDate.getTime() >= createdAfter
}
