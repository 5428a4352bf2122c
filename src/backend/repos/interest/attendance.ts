/*
 * Decides from page reports, provider activity, presence sources and live sessions whether the
 * back end is in use, and tells listeners when that changes. Reports and outside calls lead to
 * `presenceMayHaveChanged`, which compares the present state with the `attended` flag and either
 * switches it on or starts the grace timer. `become` alone sets the flag.
 */
import { presenceLeaseMs } from '#common/git/interest.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Whether anybody uses the back end. Attendance begins at once, and ends only after a grace time. */
export interface AttendanceGate {
  /** Right now, without the grace time. */
  isActive(): boolean
  isAttended(): boolean
  addPresenceSource(isPresent: () => boolean): () => void
  presenceMayHaveChanged(): void
  onAttendanceChange(listener: (attended: boolean) => void): () => void
  /** A page's word on whether somebody looks at it. It holds for `presenceLeaseMs`. */
  report(page: { callerId: string; isDesktop: boolean; timeZone?: string }, attended: boolean): void
  isDesktopAttended(): boolean
  /** Where the person was who looked at a page last. The back end may run on a machine far away. */
  timeZone(): string | undefined
  dispose(): void
}

interface AttendanceOptions {
  hasLiveSessions: () => boolean
  /** In milliseconds since the epoch. */
  lastProviderServedAt: () => number | undefined
  logger: ScopedLogger
}

const providerActivityMs = 5 * 60_000
const recheckMs = 30_000
const graceMs = 60_000

export function createAttendanceGate({
  hasLiveSessions,
  lastProviderServedAt,
  logger,
}: AttendanceOptions): AttendanceGate {
  const sources = new Set<() => boolean>()
  const listeners = new Set<(attended: boolean) => void>()
  const reports = new Map<string, { isDesktop: boolean; until: number }>()
  let lastTimeZone: string | undefined
  let attended = false
  let disposed = false
  let recheck: NodeJS.Timeout | undefined
  let grace: NodeJS.Timeout | undefined

  function currentReports() {
    // Leases have no timers of their own; the lapsed ones are dropped whenever reports are read.
    for (const [callerId, { until }] of reports) if (until <= Date.now()) reports.delete(callerId)
    return [...reports.values()]
  }

  const isActive = () =>
    currentReports().length > 0 ||
    Date.now() - (lastProviderServedAt() ?? -Infinity) < providerActivityMs ||
    sources.values().some((isPresent) => isPresent()) ||
    hasLiveSessions()

  function become(value: boolean) {
    attended = value
    clearInterval(recheck)
    // Leases and provider activity run out without a call, so they are looked at again while
    // attended.
    if (value) recheck = setInterval(presenceMayHaveChanged, recheckMs).unref()
    for (const listener of Array.from(listeners)) {
      // A listener may dispose the gate or cause another change. The rest must not hear an
      // outdated value after the newer one.
      if (disposed || attended !== value) return
      try {
        listener(value)
      } catch (err) {
        logger.debug('an attendance listener threw', { attended: value, err })
      }
    }
  }

  function presenceMayHaveChanged() {
    if (disposed) return
    if (isActive()) {
      clearTimeout(grace)
      grace = undefined
      if (!attended) become(true)
    } else if (attended) {
      // Later rechecks keep the first deadline. Use that ends just after a recheck is noticed
      // about 30 s later, so attendance ends some 90 s after it.
      grace ??= setTimeout(() => {
        grace = undefined
        if (!isActive()) become(false)
      }, graceMs).unref()
    }
  }

  return {
    isActive,
    presenceMayHaveChanged,
    isAttended: () => attended,
    isDesktopAttended: () => currentReports().some(({ isDesktop }) => isDesktop),
    timeZone: () => lastTimeZone,
    report({ callerId, isDesktop, timeZone }, isLookedAt) {
      if (isLookedAt) lastTimeZone = timeZone ?? lastTimeZone
      if (isLookedAt) reports.set(callerId, { isDesktop, until: Date.now() + presenceLeaseMs })
      else reports.delete(callerId)
      presenceMayHaveChanged()
    },
    addPresenceSource(isPresent) {
      // Adding a source checks nothing by itself; its owner calls `presenceMayHaveChanged`, or a
      // recheck finds it.
      sources.add(isPresent)
      return () => void sources.delete(isPresent)
    },
    onAttendanceChange(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    dispose() {
      disposed = true
      clearInterval(recheck)
      clearTimeout(grace)
      listeners.clear()
    },
  }
}
