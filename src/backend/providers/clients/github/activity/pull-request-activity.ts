/**
 * Reads the comments and reviews of pull requests, each once. A cursor holds a time in seconds, and the items from then
 * on that were delivered.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import type { PullRequestActivityPage } from '#common/providers/pull-request-activity.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import type { GitHubRequests } from '../app/requesters.ts'
import { describeItem, mapSettled } from '../app/settled-items.ts'
import { readItems, type GitHubItemCoordinate } from '../host/items.ts'
import { unlessCutShort } from '../host/read.ts'
import { warn } from '../host/transport.ts'
import { nodesOf, type PagedConnection, type PageInfo } from '../model/nodes.ts'
import { pageInfoFields } from '../model/selections.ts'
import { cursorAt, formatActivityCursor, secondOf, type PullRequestActivityCursor } from './activity-cursor.ts'
import {
  timelineItemFields,
  toActivityItems,
  toTimelineEntries,
  type TimelineEntry,
  type TimelineNode,
} from './timeline-entries.ts'

const pageSize = 100
/**
 * Bounds the follow-up requests of one read. A target that still has a next page after the last
 * pass reports `hasMore`.
 */
const mostCatchUpPasses = 10

export interface PullRequestActivityTarget extends GitHubItemCoordinate {
  cursor?: PullRequestActivityCursor
}

/**
 * The working state of one target. `catchUp` appends to `entries` and replaces `pageInfo` in
 * place, and `toPage` then reads the result.
 */
interface Timeline {
  target: PullRequestActivityTarget
  createdAt: string
  entries: TimelineEntry[]
  pageInfo: PageInfo
}

/**
 * Answers one settled item per target, without a value when the pull request doesn't exist. Only a cancellation throws.
 */
export async function readPullRequestActivity(
  github: GitHubRequests,
  targets: readonly PullRequestActivityTarget[],
  limit: number,
): Promise<SettledItem<PullRequestActivityPage>[]> {
  if (targets.length === 0) return []
  // Requests, answers and targets share one order, so an index is enough to find the target again.
  const targetAt = (index: number) => targets[index] as PullRequestActivityTarget
  const onMappingFailure = (error: unknown, index: number) =>
    warn(`failed to map pull request activity; ${describeItem(targetAt(index))}, ex=${String(error)}`)
  try {
    const reads = targets.map((target) => ({ target }))
    const timelines = mapSettled(
      (await requestTimelines(github, reads, limit)).map((found) => github.settle(unlessCutShort(found))),
      ({ createdAt, timelineItems }, index): Timeline => {
        const entries = toTimelineEntries(nodesOf(timelineItems))
        return { target: targetAt(index), createdAt, entries, pageInfo: timelineItems.pageInfo }
      },
      onMappingFailure,
    )
    // Must run before the pages are made, because it extends the timelines held in `timelines`.
    // Targets that failed or have no value are skipped here and keep their place in the answer.
    await catchUp(
      github,
      timelines.flatMap((item) => (item.status === 'fulfilled' && item.value) || []),
      limit,
    )
    return mapSettled(timelines, (timeline) => toPage(timeline, limit), onMappingFailure)
  } catch (reason) {
    // A cancellation ends the whole call. Any other failure is handed to each target as its own
    // rejection, so the answer still has one item per target.
    if (isCancellation(reason)) throw reason
    warn(`failed to read pull request activity; ex=${String(reason)}`)
    return targets.map(() => ({ status: 'rejected', reason }))
  }
}

function requestTimelines(
  github: GitHubRequests,
  reads: readonly { target: PullRequestActivityTarget; after?: string | null }[],
  limit: number,
) {
  // Without a cursor only the newest items are asked for: a limit of 3 gives `last: 3`, and 250
  // gives `last: 100`. With a cursor the read goes forward from its time in full pages, whatever
  // the limit, because delivered items can fill part of a page.
  const rangeOf = (i: number) => {
    const { target, after } = reads[i]!
    if (!target.cursor) return `last: ${Math.min(Math.trunc(limit), pageSize)}`
    return `first: ${pageSize}, since: $s${i}${after ? `, after: $a${i}` : ''}`
  }
  const read = readItems<{ createdAt: string; timelineItems: PagedConnection<TimelineNode> }>(
    'PullRequest',
    reads.map(({ target }) => target),
    {
      operation: 'getPullRequestActivity',
      what: 'pull request activity',
      // The creation time gives `toPage` a starting point for the cursor when the pull request has
      // no entries yet.
      fields: () => 'createdAt',
      fieldsAt: (i) =>
        `timelineItems(${rangeOf(i)}, itemTypes: [ISSUE_COMMENT, PULL_REQUEST_REVIEW]) {
          nodes { ...item } ${pageInfoFields}
        }`,
      fragments: (abilities) => `fragment item on PullRequestTimelineItems { ${timelineItemFields(abilities)} }`,
      // The names must match those in `rangeOf`, so target 2 uses `$s2` and `$a2`. Each variable
      // is declared only when the range uses it, since GraphQL rejects a declared variable that is
      // unused.
      variablesAt(i) {
        const { target, after } = reads[i]!
        return {
          ...(target.cursor && { [`s${i}`]: ['DateTime!', target.cursor.t] }),
          ...(after && { [`a${i}`]: ['String!', after] }),
        }
      },
    },
  )
  return github.ask(read)
}

/**
 * The second of the cursor itself belongs to the window, because more items can arrive within it.
 * With a cursor at second 5 that holds `a`, the entries `a` and `b` at 5 and `c` at 4 give the
 * window `a`, `b` and only `b` as fresh.
 */
function freshEntries(entries: readonly TimelineEntry[], cursor: PullRequestActivityCursor) {
  const [since, delivered] = [secondOf(cursor.t), new Set(cursor.ids)]
  const window = entries.filter(({ second }) => second >= since)
  return { window, fresh: window.filter(({ node }) => !delivered.has(node.id)) }
}

/** Reads on while pages hold only delivered items. A target whose next page fails keeps what it has. */
async function catchUp(github: GitHubRequests, timelines: readonly Timeline[], limit: number): Promise<void> {
  // A first read has no cursor and so never reads on.
  const needsPage = ({ target: { cursor }, entries, pageInfo }: Timeline) =>
    cursor && pageInfo.hasNextPage && pageInfo.endCursor && freshEntries(entries, cursor).fresh.length < limit

  let behind = timelines.filter(needsPage)
  for (let pass = 0; pass < mostCatchUpPasses && behind.length > 0; pass++) {
    let answer
    try {
      const reads = behind.map(({ target, pageInfo }) => ({ target, after: pageInfo.endCursor }))
      answer = await requestTimelines(github, reads, limit)
    } catch (error) {
      // Any other failure stops reading on for all targets. Their `pageInfo` still names a next
      // page, so they report `hasMore`.
      if (isCancellation(error)) throw error
      return warn(`failed to read past pull request activity pages; ex=${String(error)}`)
    }
    // `i` counts in the old `behind`, from which the requests were built, so `answer[i]` belongs
    // to this timeline.
    behind = behind.filter((timeline, i) => {
      const found = answer[i]
      const page = found?.is === 'found' && found.withheld.length === 0 && found.value.timelineItems
      if (!page) {
        warn(`failed to read past a pull request activity page; ${describeItem(timeline.target)}`)
        return false
      }
      // An item that arrives between two pages can shift another onto both.
      const known = new Set(timeline.entries.map(({ node }) => node.id))
      // Appending keeps the timeline order that `toPage` relies on when it cuts at the limit.
      timeline.entries.push(...toTimelineEntries(nodesOf(page).filter(({ id }) => !known.has(id))))
      timeline.pageInfo = page.pageInfo
      return needsPage(timeline)
    })
  }
}

const idsFrom = (entries: readonly TimelineEntry[], boundary: number) =>
  entries.filter(({ second }) => second >= boundary).map(({ node }) => node.id)

function toPage(
  { target: { cursor }, createdAt, entries, pageInfo }: Timeline,
  limit: number,
): PullRequestActivityPage {
  const page = (taken: TimelineEntry[], next: PullRequestActivityCursor, hasMore: boolean) => ({
    items: taken.flatMap(toActivityItems),
    cursor: formatActivityCursor(next),
    hasMore,
  })
  if (!cursor) {
    // A first read starts the cursor at the newest entry. Entries at seconds 4 and 5 give a cursor
    // at 5 with only the second id. `hasMore` is false even if older items exist, as they are not
    // delivered later.
    const boundary = Math.max(secondOf(createdAt), ...entries.map(({ second }) => second))
    return page(entries, cursorAt(boundary, idsFrom(entries, boundary)), false)
  }

  const { window, fresh } = freshEntries(entries, cursor)
  const [taken, rest] = [fresh.slice(0, limit), fresh.slice(limit)]
  const hasMore = rest.length > 0 || pageInfo.hasNextPage
  const last = taken.at(-1)
  // With nothing to deliver the cursor stays as it was, including its ids.
  if (!last) return page([], cursor, hasMore)

  // Whatever was not read lies after `last` in the timeline, and so was neither created nor changed before it.
  const boundary = hasMore
    ? Math.max(secondOf(cursor.t), Math.min(last.second, last.createdSecond, ...rest.map(({ second }) => second)))
    : Math.max(...taken.map(({ second }) => second))
  // For example, with the cursor at 10, a last taken entry created at 15 and changed at 20, and a
  // remaining one at 18, the boundary is 15. It never moves back behind the cursor.
  const seen = new Set([...cursor.ids, ...taken.map(({ node }) => node.id)])
  const read = new Set(entries.map(({ node }) => node.id))
  // These ids may still turn up on a later page, where they would be delivered again if the cursor
  // forgot them.
  const onUnreadPages = hasMore ? cursor.ids.filter((id) => !read.has(id)) : []
  // Entries beyond the limit are not in `seen`, so they stay out of the cursor and come with the
  // next read. Ids before the boundary are dropped, which keeps the cursor short.
  const ids = [...idsFrom(window, boundary).filter((id) => seen.has(id)), ...onUnreadPages]
  return page(taken, cursorAt(boundary, ids), hasMore)
}
