/*
 * Tells agent sessions, through their inboxes, what has changed on the pull requests they watch.
 * `watch` refreshes the link and stores a baseline, the state that the session already knows.
 * Stored snapshots, finished read passes and the timer all lead to `linkChanged`, whose queue runs
 * one pass for a link at a time. A pass reads comments and logs first, then compares, writes the
 * message and moves the baseline in one transaction. Watches and baselines live in the database,
 * while the times for looking again are only in memory.
 */
import { isDeepStrictEqual } from 'node:util'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { isOpenStatus, pullRequestStatus } from '#common/tasks/link-status.ts'
import type { PrWatchEvent } from '#common/tasks/pr-watch.ts'
import { InboxRecipientMissingError, type Inbox } from '#backend/agents/sessions/inbox/inbox-service.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { HostClocks } from '#backend/providers/data/metering/host-clocks.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import type { PrWatch } from '#backend/storage/tables/pr-watches.ts'
import type { LinkReadParticipant } from '../links/refresh/link-read-participant.ts'
import type { LinkReader } from '../links/refresh/link-reader.ts'
import { currentChecks } from '../links/snapshots/link-readings.ts'
import { readableEvents } from './readable-events.ts'
import { baselineOf, mergeBaselines } from './watch-baseline.ts'
import { asksFor, watchOutcome, type WatchOutcome } from './watch-outcome.ts'
import { createWatchReads, type ActivityRead } from './watch-reads.ts'
import { describeState, type LogTail } from './watch-texts.ts'

export type WatchResult =
  | { kind: 'not-found' }
  /** The session has too many watches. `watching` are the present ones. */
  | { kind: 'limit'; watching: PrWatch[] }
  | { kind: 'ended'; link: LinkRecord; status: 'merged' | 'closed' }
  /** The pull request can't be read through any connection, so there would never be news. */
  | { kind: 'not-connected' }
  /** The watch was added. `events` are those that can be reported from the pull request's host. */
  | { kind: 'watching'; link: LinkRecord; events: PrWatchEvent[]; replaced: boolean; state: string }

/** Watches pull requests for agents, and writes changes into their inboxes. */
export interface PullRequestWatch extends LinkReadParticipant {
  /**
   * Adds a watch, or replaces the one that the session has on the same binding. With any result
   * but `watching`, no watch was stored, and an earlier one stays.
   */
  watch(
    sessionId: string,
    taskId: string,
    request: { bindingId: string; events: readonly PrWatchEvent[] },
  ): Promise<WatchResult>
  /**
   * Includes watches that rest, such as those on a link that was set aside. They count towards the
   * limit too.
   */
  list(sessionId: string): PrWatch[]
  stop(sessionId: string, bindingId: string): void
  /** To be called when a new snapshot of the link was stored. Never fails. */
  linkChanged(linkId: string): Promise<void>
  /** Reads the links that are due. @uncalled */
  timerPass(): Promise<void>
  /**
   * Stops the timer. A pass that is still reading finds no watches afterwards and so writes
   * nothing.
   */
  dispose(): void
}

export const maxWatchesPerSession = 5
const nextPageDelayMs = 2_000

export function createPullRequestWatch({
  db,
  provider,
  reader,
  inbox,
  hostClocks: clocks,
  isEnabled,
  logger,
}: {
  db: AppDatabase
  provider: Pick<ProviderReads, 'getPullRequestActivity' | 'getPullRequestCheckLogs'>
  reader: Pick<LinkReader, 'refreshLinks'>
  inbox: Pick<Inbox, 'appendInTransaction'>
  hostClocks: Pick<HostClocks, 'toHostTime'>
  isEnabled: () => boolean
  logger: ScopedLogger
}): PullRequestWatch {
  const { readActivity, readLogTails } = createWatchReads(provider, logger)
  // Two passes over one link would read the same comments, and report them twice.
  const perLink = createKeyedQueue()
  // When to look at a link again, in epoch milliseconds by link id.
  const rereads = new Map<string, number>()
  let timer: NodeJS.Timeout | undefined
  let isDisposed = false

  // Asked again after waits, because the database may have been closed in the meantime.
  const isOver = () => isDisposed || db.isClosed()
  const findBinding = (taskId: string, bindingId: string) =>
    db.listWatchablePrBindings(taskId).find(({ id }) => id === bindingId)

  /** Whether a watch is active. It isn't while its link is set aside, or its task or session is archived. */
  function isActive({ sessionId, binding }: PrWatch): boolean {
    const task = db.getTaskSummary(binding.taskId)
    const isLive = task?.links.some(({ id, bindingState }) => id === binding.id && bindingState === 'live')
    return Boolean(isLive) && task?.status !== 'archived' && !db.getSessionMetadata(sessionId)?.archived
  }
  const watchesOf = (linkId: string) => (isOver() ? [] : db.listLinkPrWatches(linkId).filter(isActive))

  // A failed read is logged and answers undefined. Passes then go on with the stored snapshot, and
  // `watch` takes it for a failure rather than a missing connection.
  const refresh = (links: LinkRecord[]) =>
    reader.refreshLinks(links, 'full').catch((err: unknown) => {
      logger.warn('failed to read a watched pull request', { linkIds: links.map(({ id }) => id), err })
    })

  // One timer serves all links and is set for the earliest time: with links due in 2 and 600
  // seconds, it fires after 2 and is then armed anew. A time already past gives a delay of 0. The
  // timer doesn't keep the process alive.
  function armTimer(): void {
    clearTimeout(timer)
    if (isDisposed || rereads.size === 0) return
    timer = setTimeout(() => void timerPass(), Math.max(0, Math.min(...rereads.values()) - Date.now())).unref()
  }

  // The earlier time wins. If 5,000 is noted and 9,000 is asked for, 5,000 stays.
  function reread(linkId: string, at: number | undefined): void {
    if (at !== undefined) rereads.set(linkId, Math.min(at, rereads.get(linkId) ?? at))
  }

  // Writes the message before the baseline. Any error but a missing recipient goes on to the
  // caller's transaction and undoes both, so the same news is found again in the next pass.
  function deliver({ sessionId, binding }: PrWatch, { report, ended, baseline }: WatchOutcome, at: string): void {
    try {
      const from = { fromSessionId: null, fromTaskId: null, wake: true }
      if (report)
        inbox.appendInTransaction({
          recipientSessionId: sessionId,
          ...from,
          payload: { kind: 'message', text: report },
        })
    } catch (err) {
      if (!(err instanceof InboxRecipientMissingError)) throw err
      // Without an inbox, none of this session's watches can be served, so they all go, not just
      // this one.
      return db.deleteSessionPrWatches(sessionId)
    }
    if (ended) db.deletePrWatch(sessionId, binding.id)
    else db.setPrWatchBaseline(sessionId, binding.id, baseline, report ? at : null)
  }

  /**
   * Reports changes to sessions. It reads, decides and writes in one transaction, so that a report is written exactly
   * when the state of its watch is updated.
   */
  function report(linkId: string, activity: ActivityRead | undefined, tails: LogTail[]): void {
    const now = Date.now()
    const news = { now, clocks, tails, activity: activity?.items ?? [], isFirstActivity: activity?.isFirst ?? false }
    db.transaction(() => {
      // A session may reach the same link through more than one binding. It gets at most one
      // message in a pass, but the baselines of its other watches move on too.
      const told = new Set<string>()
      for (const watch of watchesOf(linkId)) {
        const outcome = watchOutcome(watch, news)
        reread(linkId, outcome.rereadAt)
        // Nothing to say and nothing learned, so the row needs no write.
        if (!outcome.report && isDeepStrictEqual(outcome.baseline, watch.baseline)) continue
        const isSecond = told.has(watch.sessionId)
        told.add(watch.sessionId)
        deliver(watch, isSecond ? { ...outcome, report: undefined } : outcome, new Date(now).toISOString())
      }
      // The position in the conversation moves within the same transaction. If a delivery throws,
      // these comments are read and reported again.
      if (activity) db.setPrLinkActivity(linkId, activity.next)
    })
    // The rest of a long conversation follows page by page, each in a pass of its own two seconds
    // later.
    if (activity?.hasMore) reread(linkId, now + nextPageDelayMs)
  }

  async function processLink(linkId: string, mayRefresh = true): Promise<void> {
    const watches = watchesOf(linkId)
    const link = watches[0]?.binding.link
    if (!link || !isEnabled()) return
    const anyAsksFor = (event: PrWatchEvent) => watches.some((watch) => asksFor(watch, event))
    // The checks have failed, but the failed ones that are stored belong to another head, so their
    // logs can't be looked up yet.
    const lacksCheckNames = currentChecks(link) === 'failure' && link.failedChecksHeadSha !== link.headSha
    if (mayRefresh && lacksCheckNames && anyAsksFor('check-logs')) {
      await refresh([link])
      // Starts over, since the refresh may have changed the link and its watches. It may refresh
      // only once, or a host that never names the checks would cause an endless loop. The call
      // skips the queue, where it would wait for itself.
      return processLink(linkId, false)
    }
    const [activity, tails] = await Promise.all([
      anyAsksFor('comments') ? readActivity(link, db.getPrLinkActivity(linkId)) : undefined,
      anyAsksFor('check-logs') ? readLogTails(link) : [],
    ])
    // Must come before `report`, which notes the times that still hold. Afterwards, it would erase
    // them.
    rereads.delete(linkId)
    const current = watchesOf(linkId)[0]?.binding.link
    // Checks that failed meanwhile would be reported without their logs; the pass that their snapshot began follows.
    if (current && isDeepStrictEqual(current.failedChecks, link.failedChecks)) report(linkId, activity, tails)
    armTimer()
  }

  // Also called when no fact is new, because a notice about missing checks depends on time alone.
  async function linkChanged(linkId: string): Promise<void> {
    if (isOver() || db.listLinkPrWatches(linkId).length === 0) return
    await perLink
      .run(linkId, () => processLink(linkId))
      .catch((err: unknown) => logger.warn('failed to report a pull request watch', { linkId, err }))
  }

  async function timerPass(): Promise<void> {
    const due = [...rereads].flatMap(([linkId, at]) => (at <= Date.now() ? [linkId] : []))
    // Removed before the waiting starts, so that a time noted during the pass isn't lost.
    for (const linkId of due) rereads.delete(linkId)
    if (due.length > 0 && !isOver() && isEnabled()) {
      // One refresh covers all due links. A link without an active watch drops out here.
      await refresh(due.flatMap((linkId) => watchesOf(linkId)[0]?.binding.link ?? []))
      await Promise.all(due.map(linkChanged))
    }
    armTimer()
  }

  /**
   * Notes how far the conversation goes when a watch begins, since earlier comments are no news. That also holds where
   * an earlier watch has left its position.
   */
  const takeActivityBaseline = (link: LinkRecord) =>
    perLink.run(link.id, async () => {
      // Another watch already keeps the position. Moving it forward would swallow comments not
      // reported to that one yet.
      if (watchesOf(link.id).some((watch) => asksFor(watch, 'comments'))) return
      const read = await readActivity(link, null)
      // If nothing could be read, an empty position is stored. The first answer later on then
      // counts as first activity and is sorted by publication time.
      if (!isOver()) db.setPrLinkActivity(link.id, read?.next ?? { cursor: null, readFor: null })
    })

  const watch: PullRequestWatch['watch'] = async (sessionId, taskId, { bindingId, events: asked }) => {
    const events = [...new Set(asked)]
    function checkRoom(): WatchResult | undefined {
      // Leaves out the watch being replaced, so a session with five can still change one of them.
      const watching = db.listSessionPrWatches(sessionId).filter(({ binding }) => binding.id !== bindingId)
      return watching.length >= maxWatchesPerSession ? { kind: 'limit', watching } : undefined
    }
    const stale = findBinding(taskId, bindingId)
    const refusal = stale ? checkRoom() : ({ kind: 'not-found' } as const)
    if (refusal) return refusal
    const read = await refresh([stale!.link])
    // Looked up again, since the binding may have gone during the refresh.
    const fresh = findBinding(taskId, bindingId)?.link
    if (!fresh) return { kind: 'not-found' }
    const status = pullRequestStatus(fresh)
    if (!isOpenStatus(status)) return { kind: 'ended', link: fresh, status }
    // Just one link was asked for, so one id means that it was read. If it is neither read nor
    // failed, no connection covers it.
    const isFresh = read?.readLinkIds.length === 1
    const hasFailed = !read || read.failedLinkIds.length + read.rateLimitedProviderIds.length > 0
    if (!isFresh && !hasFailed) return { kind: 'not-connected' }
    if (events.includes('comments')) await takeActivityBaseline(fresh)

    const result = db.transaction((): WatchResult => {
      const link = findBinding(taskId, bindingId)?.link
      if (!link) return { kind: 'not-found' }
      // Counted a second time, because another call may have taken the last place during the waits
      // above.
      const full = checkRoom()
      if (full) return full
      const old = db.listSessionPrWatches(sessionId).find(({ binding }) => binding.id === bindingId)
      // Taken from the same link that `state` describes below, so the baseline matches what the
      // session is told in the answer.
      const first = baselineOf(link, Date.now())
      const baseline = old?.baseline
        ? mergeBaselines(old.baseline, first, { watchedReviews: asksFor(old, 'reviews') })
        : first
      db.upsertPrWatch({ sessionId, taskLinkId: bindingId, events, baseline }, new Date().toISOString())
      const readable = readableEvents(link, events)
      return {
        kind: 'watching',
        link,
        events: readable,
        replaced: old !== undefined,
        state: describeState(link, readable, isFresh),
      }
    })
    // Not waited for. This first pass catches what was stored meanwhile and notes when to look
    // again for checks that haven't started.
    if (result.kind === 'watching') void linkChanged(fresh.id)
    return result
  }

  const listActive = () => (isOver() ? [] : db.listPrWatches().filter(isActive))
  // Several sessions or tasks may watch one link. The map keeps one binding for each link id, so
  // it is read once.
  const oneForEachLink = () => [...new Map(listActive().map(({ binding }) => [binding.linkId, binding])).values()]

  return {
    watch,
    linkChanged,
    timerPass,
    list: (sessionId) => db.listSessionPrWatches(sessionId),
    stop: (sessionId, bindingId) => db.deletePrWatch(sessionId, bindingId),
    standing: () => listActive().length > 0,
    reads: () =>
      oneForEachLink().map(({ linkId, taskId, id, link }) => ({
        linkId,
        taskId,
        bindingId: id,
        provider: link.provider,
        read: 'full',
      })),
    // Also for links whose read failed: the back end may have ended between a snapshot and its report.
    async onPass() {
      await Promise.all(oneForEachLink().map(({ linkId }) => linkChanged(linkId)))
    },
    dispose() {
      isDisposed = true
      clearTimeout(timer)
    },
  }
}
