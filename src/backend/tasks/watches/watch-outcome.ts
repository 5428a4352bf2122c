/*
 * Decides what one watch has to tell, and words it. `watchOutcome` copies the baseline, and the
 * `follow` functions compare the link with that copy and bring it up to date. News that wasn't
 * asked for is then dropped, and the rest becomes one report. Nothing is stored here: the caller
 * has to save the new baseline together with the report, and to look again at `rereadAt`.
 */
import type { ActivityEntry } from '#common/providers/read-answers.ts'
import type { PrWatchBaseline } from '#common/tasks/link-facts.ts'
import { isOpenStatus, pullRequestStatus } from '#common/tasks/link-status.ts'
import type { PrWatchEvent } from '#common/tasks/pr-watch.ts'
import { inboxTextMaxChars } from '#backend/agents/sessions/inbox/payloads.ts'
import type { HostClocks } from '#backend/providers/data/metering/host-clocks.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import type { PrWatch } from '#backend/storage/tables/pr-watches.ts'
import { currentChecks, knownReviews, noChecksAfterMs } from '../links/snapshots/link-readings.ts'
import { hasComeSince, newReviews, parseReviewEntry, reviewsWhenAsked, rememberReviews } from '../news/item-news.ts'
import { readableEvents } from './readable-events.ts'
import { baselineOf, failedCheckIdsOf, hasChecks, knownMergeability } from './watch-baseline.ts'
import {
  composeReport,
  describeFailedChecks,
  describeMergeQueue,
  pullRequestLabel,
  shortSha,
  type LogTail,
} from './watch-texts.ts'

export interface WatchOutcome {
  /**
   * Absent when there is nothing to tell; the baseline may have changed even so.
   */
  report?: string
  ended: boolean
  baseline: PrWatchBaseline
  /** When to read the pull request again although nothing has changed, in milliseconds. */
  rereadAt?: number
}

export interface WatchNews {
  now: number
  activity: readonly ActivityEntry[]
  /** Whether these are all recent comments, because the host had answered none before. */
  isFirstActivity: boolean
  /**
   * Used only when this very outcome reports failed checks.
   */
  tails: readonly LogTail[]
  clocks: Pick<HostClocks, 'toHostTime'>
}

/**
 * After this many reports in a row about reviews alone, they stop. An agent and a review bot could otherwise answer
 * each other for ever.
 */
const maxReviewOnlyReports = 20

const reviewWords = { 'changes-requested': 'requested changes', approved: 'approved', reviewed: 'reviewed' }

/**
 * True when at least one of the wanted events was both requested and is readable on the link's
 * host.
 */
export const asksFor = ({ events, binding }: PrWatch, ...wanted: PrWatchEvent[]): boolean =>
  readableEvents(binding.link, events).some((event) => wanted.includes(event))

/** Updates the checks in the known state, and answers what is news about them. */
function followChecks(link: LinkRecord, next: PrWatchBaseline, now: number) {
  const checks = currentChecks(link)
  // Compares with the head that the known checks belong to, which may be older than the head last
  // seen.
  const isSameHead = link.headSha === next.headSha
  const failedIds = failedCheckIdsOf(link)
  const known = next.failedCheckIds
  // Between two looks, a check may have run again, and failed again.
  const hasFailedAgain = isSameHead && known && checks === 'failure' && failedIds?.some((id) => !known.includes(id))
  // After a success on commit a, a success on b is new because the head differs. On the same head,
  // only another state or a failed check with an unknown id is.
  const isNew = checks !== null && (checks !== next.checks || !isSameHead || hasFailedAgain)
  if (checks !== null) {
    // Ids that are missing now are kept for the same head. Those of an earlier head would mean
    // nothing for this one.
    const failedCheckIds = failedIds ?? (isSameHead ? known : null)
    Object.assign(next, { checks, headSha: link.headSha, failedCheckIds })
  }
  next.checksSeen ||= hasChecks(link)
  const sha = shortSha(link.headSha)
  if (isNew && checks === 'success') return { news: `checks passed on ${sha}` }
  if (isNew && checks === 'failure')
    return { news: `checks failed on ${sha}${describeFailedChecks(link)}`, failed: true }
  // Once checks were seen on this head, or their absence was reported, there is nothing left to
  // wait for.
  if (next.checksSeen || !next.headSeen || next.headSeen.noChecksReported) return {}
  const dueAt = Date.parse(next.headSeen.seenAt) + noChecksAfterMs
  // Asks to be called again at the exact end of the wait, since no new snapshot may come to
  // trigger it.
  if (now < dueAt) return { rereadAt: dueAt }
  next.headSeen = { ...next.headSeen, noChecksReported: true }
  // A token may read the pull request and not its checks.
  const what = checks === null ? 'could be read' : 'have started'
  return { news: `no checks ${what} on ${sha} after ${noChecksAfterMs / 60_000} minutes` }
}

function followMergeQueue({ mergeQueue }: LinkRecord, next: PrWatchBaseline): string | undefined {
  // No known status counts as `none`, so a first reading of `none` is no news. A link without
  // merge queue data leaves the known status alone.
  const before = next.mergeQueue ?? 'none'
  next.mergeQueue = mergeQueue?.status ?? next.mergeQueue
  return mergeQueue && mergeQueue.status !== before ? describeMergeQueue(mergeQueue) : undefined
}

function followMergeability(link: LinkRecord, next: PrWatchBaseline): string | undefined {
  const [before, mergeability] = [next.mergeability, knownMergeability(link)]
  // An unknown answer keeps the former one. Conflicts, then unknown, then conflicts again
  // therefore make one report, not two.
  next.mergeability = mergeability ?? before
  // The first word that the host has is news only when it is bad.
  const isNews = mergeability && mergeability !== before && (before !== null || mergeability === 'conflicts')
  return isNews ? `mergeability: ${mergeability}` : undefined
}

function followReviews(
  link: LinkRecord,
  next: PrWatchBaseline,
  whenAsked: (reviewsBy: readonly string[]) => string[],
): string[] {
  const reviews = knownReviews(link)
  // Unknown reviews are not the same as none, so the remembered ones stay untouched.
  if (!reviews) return []
  // Without remembered reviews, those that were there when the watch was requested count as seen.
  const seen = next.reviewsBy ?? whenAsked(reviews)
  next.reviewsBy = rememberReviews(reviews, seen)
  return newReviews(reviews, seen)
    .map(parseReviewEntry)
    .map(({ reviewer, reason }) => `${reviewer} ${reviewWords[reason]}`)
}

export function watchOutcome(watch: PrWatch, news: WatchNews): WatchOutcome {
  const { now, activity, tails, clocks } = news
  const { link } = watch.binding
  const asked = { url: link.url, askedAt: watch.createdAt }
  const isLater = hasComeSince(clocks, asked)
  // A shallow copy is enough, because nested values are replaced and never changed in place. The
  // caller still compares the result with the stored baseline.
  const next = { ...(watch.baseline ?? baselineOf(link, now)) }
  // A new head starts a new wait for checks and a new count of review reports. This has to happen
  // before `followChecks`, which relies on both head fields.
  if (link.headSha && link.headSha !== next.headSeen?.sha) {
    Object.assign(next, { headSeen: baselineOf(link, now).headSeen, checksSeen: false, reviewOnlyReports: 0 })
  }
  // The argument is worked out before the question is asked, so the baseline also follows events
  // that nobody requested. If one is requested later, old changes don't come up as news.
  const ifAsked = <News>(news: News, ...events: PrWatchEvent[]) => (asksFor(watch, ...events) ? news : undefined)
  const status = pullRequestStatus(link)
  const ended = !isOpenStatus(status)
  const checks = ifAsked(followChecks(link, next, now), 'checks', 'check-logs')
  // After a merge or a close, the status replaces the other facts, and no watch is left that could
  // need them. Reviews and comments still go into this last report.
  const facts = ended
    ? [`${status}; this watch has ended`]
    : [
        checks?.news,
        ifAsked(followMergeQueue(link, next), 'merge-queue'),
        ifAsked(followMergeability(link, next), 'mergeability'),
      ].filter((news) => news !== undefined)

  const reviews =
    ifAsked(
      followReviews(link, next, (all) => reviewsWhenAsked(clocks, asked, all)),
      'reviews',
    ) ?? []
  // What the agent writes itself goes out under the person's own login.
  const texts = ifAsked(activity, 'comments')
    ?.filter(({ publishedAt }) => !news.isFirstActivity || isLater(publishedAt))
    .filter((item) => !item.byViewer && !item.isMinimized && item.body.trim())
  const talk = [...reviews, ...(texts?.length ? [`${texts.length} new comment${texts.length === 1 ? '' : 's'}`] : [])]
  const outcome = { ended, baseline: next, rereadAt: checks?.rereadAt }
  // Any fact resets the count. Otherwise, the report that raises it from 19 to 20 carries the
  // closing notice, and from then on the function returns above without a report, though the
  // baseline still moves on.
  if (facts.length > 0) next.reviewOnlyReports = 0
  else if (talk.length === 0 || next.reviewOnlyReports >= maxReviewOnlyReports) return outcome
  else if (++next.reviewOnlyReports === maxReviewOnlyReports) {
    talk.push('further reviews and comments are not reported until something else changes or you watch it again')
  }

  const label = pullRequestLabel(link)
  // Log tails go along only with a failure reported here, so a later report about a comment
  // doesn't repeat them.
  const parts = {
    headline: `${label}: ${[...facts, ...talk].join('; ')}.`,
    links: [{ label, url: link.url }],
    tails: (!ended && checks?.failed && ifAsked(tails, 'check-logs')) || [],
    activity: texts ?? [],
  }
  return { ...outcome, report: composeReport(parts, inboxTextMaxChars) }
}
