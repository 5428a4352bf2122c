import { recordOf } from '#common/json/read.ts'

/** How many open items a repository may have before it is left out of the lists, unless it is asked for by name. */
export const busyAbove = { pullRequests: 300, issues: 500 } as const
/** How many of its newest ones are listed then. */
export const busyRepositoryCap = 200

/** Which items a list of recently updated ones holds. */
export interface RecentListOptions {
  updatedWithinDays: number
  /** Owner, a slash and name, in lower case and sorted. */
  includeRepos: string[]
}

const defaultDays = 90
const mostDays = 3650
const mostRepos = 200
const longestRepo = 512

export function normalizeRecentListOptions(value: unknown): RecentListOptions {
  const { updatedWithinDays: days, includeRepos } = recordOf(value) ?? {}
  const repos = new Set<string>()
  for (const entry of Array.isArray(includeRepos) ? includeRepos : []) {
    const repo = typeof entry === 'string' ? entry.trim().toLowerCase() : ''
    if (repo && repo.length <= longestRepo && repos.add(repo).size >= mostRepos) break
  }
  const isValid = typeof days === 'number' && Number.isInteger(days) && days >= 1 && days <= mostDays
  return { updatedWithinDays: isValid ? days : defaultDays, includeRepos: [...repos].sort() }
}
