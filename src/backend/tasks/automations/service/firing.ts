import { randomUUID } from 'node:crypto'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { runEndReasons } from '#common/automations/run-end-reasons.ts'
import { isRecent } from '#common/schedules/recent.ts'
import { nextScheduleOccurrences } from '#common/schedules/occurrences.ts'
import { dayMs, minuteMs } from '#common/schedules/time-zones.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { FoundItem, ItemSearch } from '#backend/providers/data/queries/item-search.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import {
  keptRunsPerAutomation,
  type LocalAutomation,
  type LocalRun,
} from '#backend/storage/tables/local-automations.ts'
import { stoppedByLimitReason } from '../records.ts'
import { jiraSiteOf, scheduleOf } from '../trigger-input.ts'

type Definition = LocalAutomation['definition']

export interface FiringParts {
  db: AppDatabase
  logger: ScopedLogger
  now: () => number
  searchItems: ItemSearch
  /** Called when an automation was checked or fired, and may have new runs. */
  onFired: () => void
}

const checkIntervalMs = 5 * minuteMs
/**
 * The most runs for one item in a day. An agent could otherwise fire its own automation again and again by changing the
 * item.
 */
const maxRunsPerItemAndDay = 20
/**
 * The most runs of one automation in a day, since its agents may create ever new items. The other runs wait for the
 * next day.
 */
const maxRunsPerDay = 200
export const waitsForNextDay = `the automation has begun ${maxRunsPerDay} runs within a day, which is the most; this one begins as soon as it may`

/**
 * How long after a launch that failed before it had a task the next attempt is made. The time doubles with each
 * attempt.
 */
const firstRelaunchMs = 15 * minuteMs
const maxLaunches = 6
const relaunchedWithinMs = 3 * dayMs

/** Identifies what fires an automation. Two definitions with the same source have the same key. */
export function sourceKey(definition: Definition): string {
  const { provider, query, domain, scheduleRRule, scheduleTimezone, scheduleStartDate } = definition
  const source = provider === 'schedule' ? [scheduleRRule, scheduleTimezone, scheduleStartDate] : [query, domain]
  return [provider, ...source].join('\n')
}

/** Recognises an item under a new reference. All items get one when their repository or project is renamed. */
const renamedItemKey = (ref: string, changedAt: string) => `${/\d+$/.exec(ref)?.[0]} ${changedAt}`

/** When an automation is first due. A query is checked at once. */
export function firstDueAt(definition: Definition, now: number): string | null {
  if (definition.provider !== 'schedule') return new Date(now).toISOString()
  const schedule = scheduleOf(definition)
  const [next] = schedule ? nextScheduleOccurrences(schedule, 1, now) : []
  return next === undefined ? null : new Date(next).toISOString()
}

/**
 * Creates the runs of schedules and queries. A run is stored in one transaction with what keeps it from being created
 * again.
 */
export function createFiring({ db, logger, now, searchItems, onFired }: FiringParts) {
  const turns = createKeyedQueue()
  const time = (afterMs = 0) => new Date(now() + afterMs).toISOString()

  function addRun(
    { id: triggerId, definition: { provider, actionId } }: LocalAutomation,
    source: Pick<LocalRun, 'sourceKind' | 'sourceRef' | 'sourceUrl' | 'sourceEventAt'>,
  ): void {
    const createdAt = time()
    const earlier =
      provider === 'schedule' ? db.listQueuedLocalRuns() : db.listLocalRunsOfItem(triggerId, source.sourceRef)
    for (const run of earlier.filter((each) => each.triggerId === triggerId && each.status === 'queued')) {
      db.updateLocalRun(run.id, { status: 'expired', failureReason: 'superseded', finishedAt: createdAt })
    }
    const dayAgo = time(-dayMs)
    const claimed = earlier.filter(({ claimedAt = '' }) => claimedAt > dayAgo && claimedAt <= createdAt)
    const isOverLimit = claimed.length >= maxRunsPerItemAndDay
    const state = isOverLimit
      ? { status: 'dismissed', failureReason: stoppedByLimitReason, finishedAt: createdAt }
      : { status: 'queued' }
    db.addLocalRun({ id: randomUUID(), triggerId, provider, actionId, createdAt, ...source, ...state })
  }

  /** The queued runs that may begin now. */
  function listRunsInTime(): LocalRun[] {
    const ofAutomations = Map.groupBy(db.listQueuedLocalRuns(), ({ triggerId }) => triggerId)
    return [...ofAutomations].flatMap(([triggerId, queued]) =>
      queued.slice(0, Math.max(0, maxRunsPerDay - db.countClaimedLocalRuns(triggerId, time(-dayMs), time()))),
    )
  }

  /**
   * Creates the run of a schedule. However many times were missed, there is one run, and the next time is counted from
   * now.
   */
  function fireSchedule(automation: LocalAutomation, isAskedFor: boolean): void {
    const { id, definition, enabled } = automation
    db.transaction(() => {
      addRun(automation, { sourceKind: 'schedule', sourceRef: id, sourceEventAt: isAskedFor ? '' : time() })
      const dueAt = enabled ? firstDueAt(definition, now()) : null
      db.updateLocalAutomation(id, { dueAt, lastRun: time(), lastRunStatus: 'success', lastRunError: null })
    })
  }

  const isWorkedOn = (triggerId: string, ref: string) =>
    db.listLocalRunsOfItem(triggerId, ref).some(({ claimedAt, finishedAt }) => claimedAt && !finishedAt)

  async function isNews(automation: LocalAutomation, item: FoundItem, lastSeenAt: string | undefined, askedAt: string) {
    const { id, definition, knownSince } = automation
    let seenAt = lastSeenAt
    if (knownSince === undefined) {
      // The host shows its items for the first time. What was there when somebody asked counts as seen then.
      if (item.createdAt > askedAt) return true
      if (item.changedAt <= askedAt) return false
      seenAt = askedAt
    }
    if (seenAt === undefined) return item.changedAt > knownSince!
    if (definition.runOnce) return false
    // What nobody is known for may be the agent's own doing, which must not give it the next turn.
    if (isWorkedOn(id, item.ref)) return (await item.findChangeAuthor(seenAt)) === 'others'
    return definition.ignoreOwnActivity === false || (await item.findChangeAuthor(seenAt)) !== 'me'
  }

  /**
   * The last run of each item, by the item's reference, if it ended before it had a task, for example because no agent
   * was signed in.
   */
  function listUnbegunRuns(triggerId: string): Map<string, LocalRun> {
    const newest = new Map<string, LocalRun>()
    for (const run of db.listLocalRuns(triggerId, null, keptRunsPerAutomation)) newest.getOrInsert(run.sourceRef, run)
    const unbegun = [...newest].filter(
      ([, { status, failureReason }]) => status === 'failed' || failureReason === runEndReasons.stoppedBeforeProcessing,
    )
    const taskIds = db.getAutomationRunTaskIds(unbegun.map(([, { id }]) => id))
    return new Map(unbegun.filter(([, { id }]) => !taskIds.has(id)))
  }

  /**
   * Whether a run that failed early is launched again. The machine may have been busy, or its git host silent for a
   * night.
   */
  function isLaunchedAgain({ triggerId, sourceRef, sourceEventAt, claimedAt, finishedAt = '' }: LocalRun): boolean {
    const launches = db
      .listLocalRunsOfItem(triggerId, sourceRef)
      .filter((run) => run.claimedAt && run.sourceEventAt === sourceEventAt).length
    const hasEndedWithin = (ms: number) => isRecent(Date.parse(finishedAt), ms, now())
    const isDueAgain = !hasEndedWithin(firstRelaunchMs * 2 ** (launches - 1)) && hasEndedWithin(relaunchedWithinMs)
    return Boolean(claimedAt) && launches < maxLaunches && isDueAgain
  }

  /**
   * Looks for news of a query. `isAskedFor`: a person asked for the check, and may have removed what kept the last runs
   * from beginning.
   */
  async function checkQuery(automation: LocalAutomation, isAskedFor: boolean): Promise<void> {
    const { id, definition, knownSince } = automation
    const { provider, query = '', domain } = definition
    const site = provider === 'jira' ? jiraSiteOf(domain)! : undefined
    const { items, isWhole, toHostTime } = await searchItems(
      site ? { provider: 'jira', query, site } : { provider: 'github', query },
    )
    const askedAt = toHostTime(automation.askedAt ?? automation.updatedAt)
    const seen = db.listLocalAutomationItems(id)
    const found = new Set(items.map(({ ref }) => ref))
    const gone = new Set([...seen].flatMap(([ref, at]) => (found.has(ref) ? [] : renamedItemKey(ref, at))))
    const isRenamed = ({ ref, changedAt }: FoundItem) => !seen.has(ref) && gone.has(renamedItemKey(ref, changedAt))
    const changed = items.filter(({ ref, changedAt }) => changedAt > (seen.get(ref) ?? '')).toReversed()
    const unbegun = new Map([...listUnbegunRuns(id)].filter(([, run]) => isAskedFor || isLaunchedAgain(run)))
    const news = items.filter(({ ref }) => unbegun.has(ref))
    for (const item of changed) {
      if (unbegun.has(item.ref) || isRenamed(item)) continue
      if (await isNews(automation, item, seen.get(item.ref), askedAt)) news.push(item)
    }

    db.transaction(() => {
      const current = db.getLocalAutomation(id)
      // It was edited or switched meanwhile, and its next check is due already.
      if (current?.updatedAt !== automation.updatedAt) return
      for (const { ref, changedAt } of changed) db.noteLocalAutomationItem(id, ref, changedAt)
      for (const { kind, ref, url, changedAt } of news) {
        const replaced = unbegun.get(ref)
        if (replaced) db.updateLocalRun(replaced.id, { status: 'expired', failureReason: 'superseded' })
        addRun(current, { sourceKind: kind, sourceRef: ref, sourceUrl: url, sourceEventAt: changedAt })
      }
      db.updateLocalAutomation(id, { knownSince: knownSince ?? (isWhole ? '' : (items.at(-1)?.changedAt ?? '')) })
      noteCheck(current)
    })
  }

  const noteCheck = ({ id, enabled }: LocalAutomation, error?: unknown) =>
    db.updateLocalAutomation(id, {
      lastRun: time(),
      lastRunStatus: error === undefined ? 'success' : 'failed',
      lastRunError: error === undefined ? null : errorMessage(error),
      dueAt: enabled ? time(checkIntervalMs) : null,
    })

  const isDue = ({ dueAt }: LocalAutomation) => dueAt !== undefined && dueAt <= time()

  /**
   * Corrects a due time that is too far ahead. A clock that was wrong may have left one, and nothing would happen until
   * then.
   */
  function correctDueTime({ id, definition, dueAt }: LocalAutomation): void {
    if (dueAt === undefined || dueAt <= time(definition.provider === 'schedule' ? 0 : checkIntervalMs)) return
    const next = firstDueAt(definition, now())
    if (next && next < dueAt) db.updateLocalAutomation(id, { dueAt: next })
  }

  /**
   * Repeats a run that ended with Orvane before it had a task. An item's event comes only once, and a person asks only
   * once; a schedule fires again by itself. Answers whether there is a new run.
   */
  function repeatCutOffRun({ id, triggerId, ...run }: LocalRun): boolean {
    const automation = db.getLocalAutomation(triggerId)
    const isWanted = run.sourceKind !== 'schedule' || run.sourceEventAt === ''
    const wasEditedSince = !automation || automation.updatedAt > run.createdAt
    if (!isWanted || wasEditedSince || db.getAutomationRunTaskIds([id]).size > 0) return false
    const [newest] = db.listLocalRunsOfItem(triggerId, run.sourceRef).slice(-1)
    if (newest?.id !== id) return false
    const { sourceKind, sourceRef, sourceUrl, sourceEventAt } = run
    addRun(automation, { sourceKind, sourceRef, sourceUrl, sourceEventAt })
    onFired()
    return true
  }

  const fire = (id: string, isAskedFor: boolean) =>
    turns.run(id, async () => {
      const automation = db.isClosed() ? undefined : db.getLocalAutomation(id)
      if (!automation || !(isAskedFor || isDue(automation))) return
      try {
        if (automation.definition.provider === 'schedule') fireSchedule(automation, isAskedFor)
        else await checkQuery(automation, isAskedFor)
      } catch (err) {
        if (db.isClosed()) return
        logger.warn('an automation could not be checked', { triggerId: id, err })
        if (db.getLocalAutomation(id)?.updatedAt === automation.updatedAt) noteCheck(automation, err)
      }
      onFired()
    })

  return {
    listRunsInTime,
    repeatCutOffRun,
    fireNow: (id: string) => fire(id, true),
    async fireDue(this: void): Promise<void> {
      db.listLocalAutomations().forEach(correctDueTime)
      const due = db.listLocalAutomations().filter(isDue)
      await Promise.all(due.map(({ id }) => fire(id, false)))
    },
  }
}
