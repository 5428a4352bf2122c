import type { SessionRecord } from '#common/session/record.ts'
import { compareText } from '#common/text/compare-text.ts'
import { needsYouReasons, type AttentionTarget, type NeedsYouReason } from './needs-you.ts'
import { sessionBucket } from './session-buckets.ts'
import { reasonOfAttention, taskAttention } from './task-attention.ts'
import { trayTaskRows, type TrayTaskSource } from './task-rows.ts'

/** `needs-you`: whatever asks for something first, and then what is only unread. */
export type AttentionScope = 'attention' | 'unread' | 'needs-you'

export interface AttentionModel extends TrayTaskSource {
  /** Sessions that belong to no task. Each is a place of its own. */
  looseSessions: readonly SessionRecord[]
  /** Terminals whose program waits for the person. */
  blockedTerminals: readonly { id: string; taskId: string }[]
  now: number
}

/** What waits in one task, or in a session without one. */
interface WaitingPlace {
  id: string
  sortStamp: string
  attention: AttentionTarget[]
  unread: AttentionTarget[]
}

/** Targets of one place lead to the same page. */
export const placeOfTarget = ({ taskId, sessionId }: AttentionTarget): string | undefined => taskId ?? sessionId

export const isSameTarget = (one: AttentionTarget, other: AttentionTarget): boolean =>
  one.taskId === other.taskId && one.sessionId === other.sessionId && one.terminalId === other.terminalId

/** Every place that waits in that scope, in the order in which the person is led through them. */
export function collectAttentionTargets(model: AttentionModel, scope: AttentionScope): AttentionTarget[] {
  const places = listWaitingPlaces(model).sort(
    (one, other) => compareText(other.sortStamp, one.sortStamp) || compareText(one.id, other.id),
  )
  const needing = places.filter(({ attention }) => attention.length > 0)
  const readable = places.filter(({ attention }) => attention.length === 0)
  if (scope === 'attention') return needing.flatMap(({ attention }) => attention)
  const unread = readable.flatMap((place) => place.unread)
  if (scope === 'unread') return unread
  return [...needing.flatMap(({ attention }) => attention), ...needing.flatMap((place) => place.unread), ...unread]
}

function listWaitingPlaces(model: AttentionModel): WaitingPlace[] {
  const terminals = Map.groupBy(model.blockedTerminals, ({ taskId }) => taskId)
  const context = { blockedTerminalTaskIds: new Set(terminals.keys()) }
  // Most tasks rest, and a page comes by here whenever one session changes.
  const tasks = model.tasks.filter(
    ({ id, ciFailing, notices }) =>
      ciFailing || notices || terminals.has(id) || model.sessionsByTaskId.get(id)?.some(mayWait),
  )
  const ofTasks = trayTaskRows({ ...model, tasks }, model.now, context).flatMap(
    ({ id, task, sessions, bucket, sortStamp }) => {
      if (bucket !== 'needs-attention' && bucket !== 'unread') return []
      const { attention, unread } = targetsOfSessions(id, sessions)
      if (bucket === 'unread') return [{ id, sortStamp, attention: [], unread }]
      const blocked = (terminals.get(id) ?? []).map(
        (terminal) => ({ taskId: id, reason: 'answer', terminalId: terminal.id }) satisfies AttentionTarget,
      )
      const asking = [...attention, ...blocked]
      const cause = asking.length === 0 ? taskAttention({ task, sessions }) : null
      if (cause) asking.push({ taskId: id, reason: reasonOfAttention(cause, task) })
      return [{ id, sortStamp, attention: asking, unread }]
    },
  )
  const ofSessions = model.looseSessions.flatMap((session) => {
    const targets = targetsOfSessions(null, [session])
    const waits = targets.attention.length + targets.unread.length > 0
    return waits ? [{ id: session.id, sortStamp: session.lastActiveAt, ...targets }] : []
  })
  return [...ofTasks, ...ofSessions]
}

function mayWait(session: SessionRecord): boolean {
  const bucket = sessionBucket(session)
  return bucket !== undefined && bucket !== 'working'
}

const reasonOfBucket = { blocked: 'answer', failed: 'failed', unread: 'unread' } as const

/** The most urgent session of a task leads, and then the oldest. */
function targetsOfSessions(taskId: string | null, sessions: readonly SessionRecord[]) {
  const targets = sessions
    .toSorted((one, other) => compareText(one.createdAt, other.createdAt))
    .flatMap((session): AttentionTarget[] => {
      const bucket = sessionBucket(session)
      if (!bucket || bucket === 'working') return []
      return [{ taskId, reason: reasonOfBucket[bucket], sessionId: session.id }]
    })
    .sort(compareUrgency)
  return {
    attention: targets.filter(({ reason }) => reason !== 'unread'),
    unread: targets.filter(({ reason }) => reason === 'unread'),
  }
}

export const compareUrgency = (one: { reason: NeedsYouReason }, other: { reason: NeedsYouReason }): number =>
  needsYouReasons.indexOf(one.reason) - needsYouReasons.indexOf(other.reason)

/** The last step that a person made through the waiting places. */
export interface LastInboxJump {
  target: AttentionTarget
  /** All targets of that moment. */
  order: readonly AttentionTarget[]
  scope: AttentionScope
  /** The place that was shown before. */
  fromPlace: string | undefined
}

interface NextTargetOptions {
  scope: AttentionScope
  /** The task on screen, or the session without one. */
  currentPlace: string | undefined
  last: LastInboxJump | undefined
}

/** Goes on from the last target while the person is still where it led, or where they came from. */
export function nextAttentionTarget(
  targets: readonly AttentionTarget[],
  { scope, currentPlace, last }: NextTargetOptions,
): AttentionTarget | undefined {
  const isGoingOn =
    last?.scope === scope && (currentPlace === placeOfTarget(last.target) || currentPlace === last.fromPlace)
  if (!isGoingOn) return targets[0]
  const position = targets.findIndex((target) => isSameTarget(target, last.target))
  if (position >= 0) return targets[(position + 1) % targets.length]
  const start = last.order.findIndex((target) => isSameTarget(target, last.target))
  const walk = [...last.order.slice(start + 1), ...last.order.slice(0, start)]
  const next = walk.find((known) => targets.some((target) => isSameTarget(target, known)))
  return targets.find((target) => next && isSameTarget(target, next)) ?? targets[0]
}
