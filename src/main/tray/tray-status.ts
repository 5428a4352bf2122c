/*
 * Works out a level for each machine and the highest of them, and tells `onChange` when the result
 * differs from the last one. Session events, remote reports and needs-you notices don't change the
 * status themselves: they ask for a recount, which reads all sources anew a moment later. What
 * waits comes from `needsYou`, while sessions can only add `working`. `dispose` has to be called
 * to end the timers and subscriptions.
 */
import { groupSessionBuckets, sessionBucket } from '#common/attention/session-buckets.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { localMachine } from '../windows/app-windows.ts'
import type { BucketSource, RemoteBucketReports } from './machine-reports.ts'

/** How much a machine asks for its person, the least first. */
export const trayLevels = ['none', 'working', 'unread', 'failed', 'answer'] as const
export type TrayLevel = (typeof trayLevels)[number]

export interface TrayStatus {
  /** The highest of all machines. */
  level: TrayLevel
  /**
   * By machine. One without an entry counts as `none`.
   */
  levels: Readonly<Record<string, TrayLevel>>
}

export interface TrayStatusOptions {
  events: Pick<BackendEventEmitter, 'on' | 'off'>
  listSessions: () => readonly SessionRecord[]
  remote: Pick<RemoteBucketReports, 'sources' | 'subscribe'>
  /** What menu and badge say of each machine. Its sessions only tell that an agent works, and when it pauses. */
  needsYou: { levels(): ReadonlyMap<string, TrayLevel>; subscribe(listener: () => void): () => void }
  /**
   * Not called for the first status, which is `none` without machines; `getStatus` gives that.
   */
  onChange: (status: TrayStatus) => void
}

export interface TrayStatusTracker {
  getStatus(): TrayStatus
  /** @uncalled */
  levelOf(machine: string): TrayLevel
  dispose(): void
}

/** Agents pause for a moment between two turns; the icon doesn't flicker with them. */
const lingerMs = 3_000
/**
 * Changes that come in a burst share one recount after this time.
 */
const recountMs = 100
const startMs = 1_000

/**
 * The place in `trayLevels` is the rank, so reordering that list changes which level wins.
 */
const higher = (one: TrayLevel, other: TrayLevel) => (trayLevels.indexOf(one) > trayLevels.indexOf(other) ? one : other)

export function trayStatusTracker(options: TrayStatusOptions): TrayStatusTracker {
  const { events, listSessions, remote, needsYou, onChange } = options
  let sessions = new Map<string, SessionRecord>()
  /** Sessions that were at work, by machine and id. `stoppedAt` is absent while one still is. */
  const seenWorking = new Map<string, { machine: string; id: string; stoppedAt?: number }>()
  let status: TrayStatus = { level: 'none', levels: {} }
  let timer: NodeJS.Timeout | undefined
  let lingerTimer: NodeJS.Timeout | undefined

  // A pending timer is kept, not restarted, so a steady stream of events can't put off the
  // recount. `unref` lets the process end while it waits.
  const recountSoon = () => void (timer ??= setTimeout(recount, recountMs).unref())
  const replaceSessions = (records: readonly SessionRecord[]) => {
    sessions = new Map(records.map((record) => [record.id, record]))
    recountSoon()
  }
  const replaceSession = (record: SessionRecord) => {
    const known = sessions.get(record.id)
    // A record for an unknown id is left out until a whole list brings it in.
    if (!known) return
    sessions.set(record.id, record)
    // The new record is stored in either case, but a change within one bucket can't alter the
    // level.
    if (sessionBucket(known) !== sessionBucket(record)) recountSoon()
  }

  function recount() {
    // The linger timer also calls this, so a recount still pending is dropped. `timer` must become
    // undefined, or `recountSoon` would never schedule again.
    clearTimeout(timer)
    timer = undefined
    const attention = needsYou.levels()
    const sources = [
      { machine: localMachine, buckets: groupSessionBuckets([...sessions.values()]) },
      ...remote.sources(),
    ]
    const lingering = findLingering(sources)

    const levels: Record<string, TrayLevel> = Object.fromEntries(attention)
    for (const { machine, buckets } of sources) {
      const isWorking = buckets.working.length > 0 || lingering.has(machine)
      // `working` ranks below all that waits, so it shows just where `needsYou` reports nothing
      // higher.
      levels[machine] = higher(isWorking ? 'working' : 'none', levels[machine] ?? 'none')
    }
    const next: TrayStatus = { level: Object.values(levels).reduce(higher, 'none'), levels }
    if (JSON.stringify(next) === JSON.stringify(status)) return
    status = next
    onChange(status)
  }

  /** The machines on which a session stopped working so recently that it still counts. */
  function findLingering(sources: readonly BucketSource[]): Set<string> {
    const now = Date.now()
    const byMachine = new Map(sources.map(({ machine, buckets }) => [machine, buckets]))
    // A fresh entry replaces the old one and so forgets `stoppedAt`: a session that resumes gets
    // the full time at its next pause.
    for (const { machine, buckets } of sources)
      for (const id of buckets.working) seenWorking.set(JSON.stringify([machine, id]), { machine, id })

    const lingering = new Set<string>()
    let nextEnd = Infinity
    for (const [key, seen] of seenWorking) {
      const buckets = byMachine.get(seen.machine)
      if (buckets?.working.includes(seen.id)) continue
      // Set by the first recount that misses the session and then kept, so further recounts don't
      // extend the time. A stop seen at 1000 ends at 4000, however many recounts lie between.
      seen.stoppedAt ??= now
      // A session that now waits, failed or is unread has not merely paused, and a machine that is
      // gone has nothing to show.
      const isElsewhere =
        !buckets || [buckets.blocked, buckets.failed, buckets.unread].some((ids) => ids.includes(seen.id))
      const end = seen.stoppedAt + lingerMs
      if (isElsewhere || end <= now) {
        seenWorking.delete(key)
        continue
      }
      lingering.add(seen.machine)
      nextEnd = Math.min(nextEnd, end)
    }
    clearTimeout(lingerTimer)
    // No event marks the end of a pause, so this timer wakes the recount when the earliest one is
    // over.
    if (nextEnd !== Infinity) lingerTimer = setTimeout(recount, nextEnd - now).unref()
    return lingering
  }

  events.on('sessions-changed', replaceSessions)
  events.on('state-changed', replaceSession)
  const stops = [remote.subscribe(recountSoon), needsYou.subscribe(recountSoon)]
  // The sessions are read late, and `sessions-changed` may have brought a list before. This one
  // then replaces it.
  const startTimer = setTimeout(() => replaceSessions(listSessions()), startMs).unref()

  return {
    getStatus: () => status,
    levelOf: (machine) => status.levels[machine] ?? 'none',
    dispose() {
      for (const each of [timer, lingerTimer, startTimer]) clearTimeout(each)
      for (const stop of stops) stop()
      events.off('sessions-changed', replaceSessions)
      events.off('state-changed', replaceSession)
    },
  }
}
