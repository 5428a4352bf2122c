/*
 * Judges from facts gathered beforehand whether a held task may come back; nothing here reads the
 * database or asks a host. Conditions on a time or a task are settled at once, those on pull
 * requests go to a function for one named pull request or to one for any of the task's. The answer
 * is a wake with its reason, a baseline, or null. A baseline that was stored comes back at a later
 * check as `reviewsSeen` for one pull request or `prsSeen` for any, and news is what differs from
 * it.
 */
import type { PullRequestWakeCondition, WakeCondition, WakeReason } from '#common/tasks/wake.ts'
import { lacksKnownIds, newReviews, reviewReason } from '../news/item-news.ts'
import { isOpenLink, type WakeContext, type WakeLink } from './wake-context.ts'
import { parseWakeTime } from './wake-validation.ts'

type PrsSeen = Record<string, string[]>
type Wake = { reason: WakeReason; url: string }
type Event = PullRequestWakeCondition['on']

/**
 * The result of a check. Null: the task keeps waiting. A baseline: the task keeps waiting, and the baseline is stored
 * with its hold.
 */
export type WakeVerdict = Wake | { baseline: string[] | PrsSeen } | null

const wakeFor = (reason: WakeReason, url = ''): Wake => ({ reason, url })

export function evaluateWakeCondition(
  wake: WakeCondition,
  reviewsSeen: string[] | null,
  { now, links, tasks }: WakeContext,
  prsSeen: PrsSeen | null,
): WakeVerdict {
  if (wake.on === 'time') {
    const at = parseWakeTime(wake.at)
    // An unreadable time must be caught first: `now >= NaN` is false, so the task would wait
    // forever.
    return Number.isNaN(at) ? wakeFor('gone') : now >= at ? wakeFor('time') : null
  }
  if (wake.on === 'task-done') {
    const target = tasks.get(wake.taskId)
    // Done is asked before archived, so a target that is both still counts as done.
    return target?.done ? wakeFor('task-done') : !target || target.archived ? wakeFor('gone') : null
  }
  return wake.anyPr ? evaluateAny(wake.on, links, prsSeen) : evaluateOne(wake.on, wake.prUrl, links, reviewsSeen)
}

function wakeForReviews({ reviewsBy, url }: WakeLink, seen: readonly string[]): Wake | null {
  const reason = reviewReason(newReviews(reviewsBy ?? [], seen))
  return reason ? wakeFor(reason, url) : null
}

function evaluateOne(on: Event, url: string, links: WakeLink[], reviewsSeen: string[] | null): WakeVerdict {
  const link = links.find((one) => one.url === url && one.live)
  if (!link) return wakeFor('gone', url)
  if (link.status === 'merged' || link.status === 'closed') return wakeFor(link.status, url)
  if (on === 'ci') {
    if (link.checks === 'none' && link.mayGetChecks) return null
    // Unknown checks count as pending. 'none' gets here once no checks are expected any more, and
    // ends the wait.
    const reason = ({ success: 'ci-passed', failure: 'ci-failed', none: 'gone', pending: null } as const)[
      link.checks ?? 'pending'
    ]
    return reason && wakeFor(reason, url)
  }
  if (on === 'pr-closed' || !link.reviewsBy) return null
  if (!reviewsSeen) return { baseline: link.reviewsBy }
  // News comes first. Without any, a stored 'bob:approved@1' that now carries an id is replaced in
  // the baseline, so that a later review by Bob on the same commit can be told apart.
  return (
    wakeForReviews(link, reviewsSeen) ??
    (lacksKnownIds(link.reviewsBy, reviewsSeen) ? { baseline: link.reviewsBy } : null)
  )
}

/**
 * The open pull requests with their reviews. When waiting for a review, one whose reviews were never read is left out
 * for now.
 */
export const currentBaseline = (on: Event, links: readonly WakeLink[]): PrsSeen =>
  Object.fromEntries(
    links
      .filter((link) => isOpenLink(link) && (on !== 'review' || link.reviewsBy))
      .map(({ url, reviewsBy }) => [url, reviewsBy ?? []]),
  )

function evaluateAny(on: Event, links: WakeLink[], prsSeen: PrsSeen | null): WakeVerdict {
  const isSeen = ({ url }: Pick<WakeLink, 'url'>) => prsSeen !== null && Object.hasOwn(prsSeen, url)
  const ended = (status: 'merged' | 'closed') => {
    const link = links.find((one) => one.live && isSeen(one) && one.status === status)
    return link && wakeFor(status, link.url)
  }
  const closed = ended('merged') ?? ended('closed') ?? null
  const open = links.filter(isOpenLink)
  // With nothing left open no condition can fire, so even a wait for checks or reviews ends here.
  if (open.length === 0) return closed ?? wakeFor('gone')
  const current = currentBaseline(on, links)
  if (!prsSeen) return Object.keys(current).length > 0 ? { baseline: current } : null

  const followed = open.filter(isSeen)
  function wakeForChecks(): Wake | null {
    const failed = followed.find(({ checks }) => checks === 'failure')
    if (failed) return wakeFor('ci-failed', failed.url)
    // A run on any open pull request holds back success, even on one linked after the baseline.
    // Unknown checks do so just for followed ones.
    if (open.some(({ checks }) => checks === 'pending') || followed.some(({ checks }) => checks === null)) return null
    const passed = followed.find(({ checks }) => checks === 'success')
    if (passed) return wakeFor('ci-passed', passed.url)
    if (followed.length > 0) return followed.some(({ mayGetChecks }) => mayGetChecks) ? null : wakeFor('gone')
    return Object.keys(prsSeen!).length > 0 ? (closed ?? wakeFor('gone')) : null
  }
  const reviewed = () => followed.map((link) => wakeForReviews(link, prsSeen[link.url]!)).find(Boolean)
  const fired = on === 'pr-closed' ? closed : on === 'review' ? reviewed() : wakeForChecks()
  if (fired) return fired
  const withIds = Object.entries(current).filter(([url, reviewsBy]) => lacksKnownIds(reviewsBy, prsSeen[url] ?? []))
  const hasAll = withIds.length === 0 && Object.keys(current).every((url) => isSeen({ url }))
  // Later spreads win: stored reviews stay as they were, newly linked pull requests are added, and
  // entries whose ids are known now are replaced.
  return hasAll ? null : { baseline: { ...current, ...prsSeen, ...Object.fromEntries(withIds) } }
}
