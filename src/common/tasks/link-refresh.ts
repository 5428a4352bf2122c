import type { ProviderId } from '../providers/provider-ids.ts'

/** What reading a task's pull requests and issues again has brought. */
export interface LinkRefreshResult {
  /** `skipped`: the task is archived, has nothing to read, or nobody is signed in. */
  status: 'refreshed' | 'cooling-down' | 'failed' | 'skipped'
  changedLinks: number
  /** A pull request of one of its branches was linked to it. */
  branchChanged: boolean
  /** Every host answered for the task's branches. */
  branchesProven: boolean
  rateLimited: { providerId: ProviderId; retryAfterMs: number }[]
  rateLimitedProviderIds: ProviderId[]
  /** When to try again, while a refresh cools down or a provider limits requests. */
  retryAfterMs?: number
}
