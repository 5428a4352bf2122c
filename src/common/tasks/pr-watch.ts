/**
 * What an agent can ask to hear of a pull request; of its merge or close it always hears. `check-logs` adds the logs of
 * failing checks to `checks`, and `comments` is the text of comments and reviews.
 */
export const prWatchEvents = ['checks', 'check-logs', 'merge-queue', 'mergeability', 'reviews', 'comments'] as const
export type PrWatchEvent = (typeof prWatchEvents)[number]

export interface WatchablePullRequest {
  bindingId: string
  url: string
  identifier: string | null
}

export interface WatchedPullRequest extends WatchablePullRequest {
  events: PrWatchEvent[]
}
