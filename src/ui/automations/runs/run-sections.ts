/*
 * Decides where each automation run stands in the view and whether the person has to act on it.
 * `bucketAutomationRuns` walks the runs from the newest created to the oldest, lets `placeRun`
 * choose a section or leave the run out, and sorts each section by `runTime`. Rows that need the
 * person are then merged by cause, and the other sections are grouped once more by automation. The
 * order of these steps matters, as both merging and grouping keep the first row they meet.
 */
import type { AutomationRunEntry } from '#common/automations/run.ts'

export const runSections = ['needsYou', 'running', 'earlierToday', 'earlier'] as const
export type RunSection = (typeof runSections)[number]
export type RunReason = 'waiting' | 'failed' | 'stopped' | 'skipped'

/** A run at its place in the view. */
export interface AutomationRunRow {
  entry: AutomationRunEntry
  section: RunSection
  reason?: RunReason
  unread?: true
  /** How many runs a grouped row stands for; absent means one. */
  runCount?: number
  /** All runs that a row stands for which needs the person. */
  runIds?: string[]
}

export interface RunContext {
  /** Milliseconds. */
  now: number
  triggerIds?: ReadonlySet<string>
  waitingTaskIds?: readonly string[]
  unreadTaskIds?: readonly string[]
  clearedRunIds?: readonly string[]
}

export interface RunBuckets extends Record<RunSection, AutomationRunRow[]> {
  /** The runs of each automation by its id; the empty text for runs of one that is gone. */
  byTrigger: Map<string, AutomationRunRow[]>
  needsYouCount: number
  unreadCount: number
}

const dayMs = 86_400_000

/**
 * NaN would stop the `??` chain in `runTime`, so an unreadable time becomes undefined and the next
 * one gets its turn.
 */
const timeOf = (text: string | undefined): number | undefined => {
  const time = Date.parse(text ?? '')
  return Number.isNaN(time) ? undefined : time
}

/** When a run ended, or as far as it came. */
export const runTime = ({ finishedAt, startedAt, claimedAt, createdAt }: AutomationRunEntry): number =>
  timeOf(finishedAt) ?? timeOf(startedAt) ?? timeOf(claimedAt) ?? timeOf(createdAt) ?? 0

/**
 * Another machine has claimed the run. Without a claim, a run that isn't on this machine is not
 * yet anybody's.
 */
export const isHandledElsewhere = ({ onThisMachine, claimedAt }: AutomationRunEntry): boolean =>
  !onThisMachine && claimedAt !== undefined

export const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0)

type Placement = Pick<AutomationRunRow, 'section' | 'reason'> | undefined

/**
 * Undefined leaves the run out of the view. The checks go from the most to the least urgent: a
 * waiting task wins over a failure, and a failure over the plain status.
 */
function placeRun(
  entry: AutomationRunEntry,
  now: number,
  waiting: ReadonlySet<string>,
  cleared: ReadonlySet<string>,
): Placement {
  const { status, stoppedByLimit, onThisMachine, taskId, runId, skippedHere } = entry
  const at = runTime(entry)
  const past: Placement = { section: at >= startOfDay(now) ? 'earlierToday' : 'earlier' }
  if (onThisMachine && taskId !== undefined && waiting.has(taskId)) return { section: 'needsYou', reason: 'waiting' }
  if (status === 'failed' || stoppedByLimit) {
    // A failure that isn't of this machine never needs the person here: it is past if another
    // machine claimed the run, and otherwise not shown.
    if (!stoppedByLimit && !onThisMachine) return isHandledElsewhere(entry) ? past : undefined
    // Counts 24 hours, not calendar days. A failure from 23:00 still needs the person at 10:00 the
    // next morning, after 11 hours, but is merely `earlier` from 23:00 on, cleared or not.
    if (now - at >= dayMs) return { section: 'earlier' }
    if (cleared.has(runId)) return past
    return { section: 'needsYou', reason: stoppedByLimit ? 'stopped' : 'failed' }
  }
  switch (status) {
    case 'queued':
      if (!skippedHere) return { section: 'running' }
      // Once cleared, a skipped run disappears and doesn't move to the past, as it is still queued
      // and has not ended.
      return cleared.has(runId) ? undefined : { section: 'needsYou', reason: 'skipped' }
    case 'claimed':
    case 'running':
      return { section: 'running' }
    case 'expired':
      return past
    case 'done':
    case 'dismissed':
      return onThisMachine || isHandledElsewhere(entry) ? past : undefined
    default:
      return undefined
  }
}

const newestFirst = (a: AutomationRunRow, b: AutomationRunRow) => runTime(b.entry) - runTime(a.entry)

/** Failures of one automation for one reason are one thing to look at. */
function mergeNeedsYou(rows: readonly AutomationRunRow[]): AutomationRunRow[] {
  // A Map keeps the order of insertion and the rows come newest first, so the newest run stands
  // for its group and the older ones only add their ids. Waiting and stopped runs have their own
  // id as the key and stay single.
  const merged = new Map<string, AutomationRunRow>()
  for (const row of rows) {
    const { entry, reason } = row
    const key =
      reason === 'failed' || reason === 'skipped' ? `${reason} ${entry.triggerId} ${entry.sourceRef}` : entry.runId
    const first = merged.get(key)
    if (first) first.runIds!.push(entry.runId)
    else merged.set(key, { ...row, runIds: [entry.runId] })
  }
  return [...merged.values()]
}

export function bucketAutomationRuns(entries: readonly AutomationRunEntry[], context: RunContext): RunBuckets {
  const { now, triggerIds = new Set(), clearedRunIds = [] } = context
  // New sets, because the loop below removes tasks from them; the lists of the context stay as
  // they are.
  const waiting = new Set(context.waitingTaskIds)
  const unread = new Set(context.unreadTaskIds)
  const cleared = new Set(clearedRunIds)
  const buckets: RunBuckets = {
    needsYou: [],
    running: [],
    earlierToday: [],
    earlier: [],
    byTrigger: new Map(),
    needsYouCount: 0,
    unreadCount: 0,
  }
  // Newest first, so that the newest run of a task is the one that takes its unread or waiting
  // mark.
  for (const entry of entries.toSorted((a, b) => (timeOf(b.createdAt) ?? 0) - (timeOf(a.createdAt) ?? 0))) {
    const placed = placeRun(entry, now, waiting, cleared)
    if (!placed) continue
    const { taskId, onThisMachine } = entry
    // Of several runs of one task only the newest is news, or waits.
    const isUnread = onThisMachine && taskId !== undefined && unread.delete(taskId)
    // An older run of the same task is then placed by its own status.
    if (placed.reason === 'waiting') waiting.delete(taskId!)
    buckets[placed.section].push({ entry, ...placed, ...(isUnread && { unread: true }) })
    if (isUnread) buckets.unreadCount++
  }
  // Has to come before the merging and grouping below, which let the first row stand for the
  // others.
  for (const section of runSections) buckets[section].sort(newestFirst)
  buckets.needsYou = mergeNeedsYou(buckets.needsYou)
  buckets.needsYouCount = buckets.needsYou.length
  // Rows that need the person are left out here. Running ones come first, so a group with a
  // running run is represented by it.
  buckets.byTrigger = groupByTrigger([...buckets.running, ...buckets.earlierToday, ...buckets.earlier], triggerIds)
  return buckets
}

function groupByTrigger(
  rows: readonly AutomationRunRow[],
  triggerIds: ReadonlySet<string>,
): Map<string, AutomationRunRow[]> {
  const byTrigger = new Map<string, AutomationRunRow[]>()
  const groups = new Map<string, AutomationRunRow>()
  for (const row of rows) {
    const { triggerId = '' } = row.entry
    // Runs of an automation that is gone share the empty key, whatever their former id was.
    const trigger = triggerIds.has(triggerId) ? triggerId : ''
    const key = `${trigger}\0${subjectOf(row.entry)}`
    const first = groups.get(key)
    if (first) {
      first.runCount = (first.runCount ?? 1) + 1
      if (row.unread) first.unread = true
      continue
    }
    // The copy takes the count and the unread mark of its group. Without it, the same row in its
    // section would change too.
    const copy = { ...row }
    groups.set(key, copy)
    byTrigger.set(trigger, [...(byTrigger.get(trigger) ?? []), copy])
  }
  return byTrigger
}

/** What several runs have in common. Those that a limit stopped are never one. */
function subjectOf(entry: AutomationRunEntry): string {
  // The order matters: a stopped run is unique by its id, and expired runs or those handled
  // elsewhere are grouped by source even if they have a task. All others go by task, or by source
  // without one.
  const { stoppedByLimit, runId, status, triggerId = '', sourceKind, sourceRef, taskId } = entry
  const source = `${sourceKind}:${sourceRef}`
  if (stoppedByLimit) return `stop:${runId}`
  if (status === 'expired') return `expired:${triggerId}:${source}`
  if (isHandledElsewhere(entry)) return `elsewhere:${source}`
  return taskId ?? source
}
