import type { PrWatchBaseline } from '#common/tasks/link-facts.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import { currentChecks, knownReviews } from '../links/snapshots/link-readings.ts'

/** Whether the pull request can be merged; null while the host is still finding that out, as after every push. */
export const knownMergeability = ({ mergeability }: LinkRecord): string | null =>
  mergeability === 'unknown' ? null : mergeability

/** The ids of failed checks; null while none were read for this head. */
export const failedCheckIdsOf = ({ failedChecks, failedChecksHeadSha, headSha }: LinkRecord): string[] | null =>
  failedChecks.length > 0 && failedChecksHeadSha === headSha ? failedChecks.map(({ id }) => id) : null

export const hasChecks = (link: LinkRecord): boolean => (currentChecks(link) ?? 'none') !== 'none'

/** The state that a session knows after it was told about the pull request. */
export const baselineOf = (link: LinkRecord, now: number): PrWatchBaseline => ({
  headSha: link.checks && currentChecks(link) === null ? link.checksHeadSha : link.headSha,
  checks: link.checks,
  reviewsBy: knownReviews(link),
  failedCheckIds: failedCheckIdsOf(link),
  mergeQueue: link.mergeQueue?.status ?? null,
  mergeability: knownMergeability(link),
  checksSeen: hasChecks(link),
  headSeen: link.headSha ? { sha: link.headSha, seenAt: new Date(now).toISOString(), noChecksReported: false } : null,
  reviewOnlyReports: 0,
})

/**
 * The state for a watch that replaces another. The answer to `watch` names no reviews, so those that weren't reported
 * yet still are.
 */
export function mergeBaselines(
  old: PrWatchBaseline,
  fresh: PrWatchBaseline,
  { watchedReviews }: { watchedReviews: boolean },
): PrWatchBaseline {
  return {
    ...fresh,
    reviewsBy: (watchedReviews && old.reviewsBy) || fresh.reviewsBy,
    headSeen: old.headSeen?.sha === fresh.headSeen?.sha ? old.headSeen : fresh.headSeen,
  }
}
