import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { isSessionWorking } from '#common/attention/session-buckets.ts'
import { isPreparing, isTaskWorking } from '#common/attention/task-rows.ts'
import { isFoundAgain } from '#common/session/activity.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'

/** Which tasks stand among the running ones. */
export interface RunningPresence {
  /** Since when each task has stood there, in milliseconds, by its id. */
  enteredAt: ReadonlyMap<string, number>
  /** Tasks that rest by now, and are still shown there for a moment. */
  lingering: ReadonlySet<string>
}

export interface PresenceState {
  /** Some task has been seen working. */
  seeded: boolean
  entries: ReadonlyMap<string, PresenceEntry>
}

interface PresenceEntry {
  enteredAt: number
  /** Since when it rests; absent while it works. */
  restsSince?: number
  /** So far, the task's agents have only been found again. */
  hasNotWorked: boolean
}

type PresenceRow = Pick<DashboardTaskRow, 'id' | 'task' | 'sessions' | 'sortStamp'>

/** Agents pause between two turns, and their rows must not jump each time. */
export const lingerMs = 8000

export const noPresence: RunningPresence = { enteredAt: new Map(), lingering: new Set() }

export function stepRunningPresence(
  previous: PresenceState | undefined,
  rows: readonly PresenceRow[],
  now: number,
): { state: PresenceState; presence: RunningPresence; nextExpiryAt: number | undefined } {
  const entries = new Map<string, PresenceEntry>()
  const enteredAt = new Map<string, number>()
  const lingering = new Set<string>()
  let nextExpiryAt: number | undefined
  let isAnyWorking = false
  for (const row of rows) {
    const { id, task, sortStamp } = row
    const isWorking = isTaskWorking(row)
    isAnyWorking ||= isWorking
    if (task.status !== 'active') continue
    const known = previous?.entries.get(id)
    if (isWorking) {
      const stamp = previous?.seeded ? Number.NaN : Date.parse(sortStamp)
      const entered = known?.enteredAt ?? (Number.isFinite(stamp) ? stamp : now)
      const hasNotWorked = !isPreparing(row) && row.sessions.filter(isSessionWorking).every(isFoundAgain)
      entries.set(id, { enteredAt: entered, hasNotWorked })
      enteredAt.set(id, entered)
    } else if (known && !known.hasNotWorked) {
      // Not since the last news of its work: an agent may have been silent for minutes.
      const restsSince = known.restsSince ?? now
      const expiresAt = restsSince + lingerMs
      if (now >= expiresAt) continue
      entries.set(id, { ...known, restsSince })
      enteredAt.set(id, known.enteredAt)
      lingering.add(id)
      nextExpiryAt = Math.min(nextExpiryAt ?? expiresAt, expiresAt)
    }
  }
  const seeded = (previous?.seeded ?? false) || isAnyWorking
  return { state: { seeded, entries }, presence: { enteredAt, lingering }, nextExpiryAt }
}

const isSamePresence = (one: RunningPresence, other: RunningPresence) =>
  one.enteredAt.size === other.enteredAt.size &&
  [...one.enteredAt].every(([id, at]) => other.enteredAt.get(id) === at) &&
  one.lingering.size === other.lingering.size &&
  one.lingering.isSubsetOf(other.lingering)

export function useRunningPresence(rows: readonly PresenceRow[]): RunningPresence {
  const state = useRef<PresenceState>(undefined)
  const [presence, setPresence] = useState(noPresence)
  const step = useEffectEvent(() => {
    const next = stepRunningPresence(state.current, rows, Date.now())
    state.current = next.state
    setPresence((before) => (isSamePresence(before, next.presence) ? before : next.presence))
    return next.nextExpiryAt
  })
  useLayoutEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const run = () => {
      const expiryAt = step()
      if (expiryAt !== undefined) timer = setTimeout(run, Math.max(0, expiryAt - Date.now()))
    }
    run()
    return () => clearTimeout(timer)
  }, [rows])
  return presence
}

interface HeldUnreadOptions {
  /** Rows whose tasks are open beside the list. */
  openIds: ReadonlySet<string>
  lingering: ReadonlySet<string>
  blockedTerminalTaskIds: ReadonlySet<string>
  /** Where the person is moving each task, by its id. */
  placements: ReadonlyMap<string, unknown> | null
  enabled: boolean
  /** An open row stays even while its agent works. */
  holdThroughRunning: boolean
}

/** A row that was unread when it was opened stays there until it is closed: it must not go from under the reader. */
export function heldUnreadRows(
  held: ReadonlySet<string>,
  rows: readonly Pick<DashboardTaskRow, 'id' | 'bucket'>[],
  options: Omit<HeldUnreadOptions, 'enabled'>,
): ReadonlySet<string> {
  const { openIds, lingering, blockedTerminalTaskIds, placements, holdThroughRunning } = options
  const holds = ({ id, bucket }: Pick<DashboardTaskRow, 'id' | 'bucket'>) => {
    if (!openIds.has(id) || placements?.has(id) || blockedTerminalTaskIds.has(id)) return false
    if (bucket === 'unread') return true
    if (!held.has(id) || bucket === 'needs-attention' || bucket === 'archived') return false
    return holdThroughRunning || (bucket !== 'running' && !lingering.has(id))
  }
  return new Set(rows.filter(holds).map(({ id }) => id))
}

const nobody: ReadonlySet<string> = new Set()

export function useHeldUnreadRows(
  rows: readonly Pick<DashboardTaskRow, 'id' | 'bucket'>[],
  { enabled, ...options }: HeldUnreadOptions,
): ReadonlySet<string> {
  const [held, setHeld] = useState(nobody)
  const next = enabled && options.openIds.size > 0 ? heldUnreadRows(held, rows, options) : nobody
  const isSame = next.size === held.size && next.isSubsetOf(held)
  if (!isSame) setHeld(next)
  return isSame ? held : next
}
