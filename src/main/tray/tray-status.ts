import {
  groupSessionBuckets,
  sessionBucket,
  sessionBuckets,
  type SessionBuckets,
} from '#common/attention/session-buckets.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { localMachine } from '../windows/app-windows.ts'
import type { BucketSource, RemoteBucketReports } from './machine-reports.ts'

/** How much a machine asks for its person, the least first. */
export const trayLevels = ['none', 'working', 'unread', 'failed', 'answer'] as const
export type TrayLevel = (typeof trayLevels)[number]

export type SessionCounts = Record<keyof SessionBuckets, number>

export interface TrayStatus {
  /** The highest of all machines. */
  level: TrayLevel
  levels: Readonly<Record<string, TrayLevel>>
  /** The sessions of all machines. */
  counts: SessionCounts
}

export interface TrayStatusOptions {
  events: Pick<BackendEventEmitter, 'on' | 'off'>
  listSessions: () => readonly SessionRecord[]
  remote: Pick<RemoteBucketReports, 'sources' | 'subscribe'>
  /** The level that follows from what pages say of each machine's tasks. */
  needsYou: { levels(): ReadonlyMap<string, TrayLevel>; subscribe(listener: () => void): () => void }
  onChange: (status: TrayStatus) => void
}

export interface TrayStatusTracker {
  getStatus(): TrayStatus
  levelOf(machine: string): TrayLevel
  dispose(): void
}

/** Agents pause for a moment between two turns; the icon doesn't flicker with them. */
const lingerMs = 3_000
const recountMs = 100
const startMs = 1_000

const noCounts: SessionCounts = { blocked: 0, failed: 0, unread: 0, working: 0 }
const higher = (one: TrayLevel, other: TrayLevel) => (trayLevels.indexOf(one) > trayLevels.indexOf(other) ? one : other)

export function trayStatusTracker(options: TrayStatusOptions): TrayStatusTracker {
  const { events, listSessions, remote, needsYou, onChange } = options
  let sessions = new Map<string, SessionRecord>()
  /** By machine and session. The time when it stopped working; nothing while it does. */
  const seenWorking = new Map<string, { machine: string; id: string; stoppedAt?: number }>()
  let status: TrayStatus = { level: 'none', levels: {}, counts: noCounts }
  let timer: NodeJS.Timeout | undefined
  let lingerTimer: NodeJS.Timeout | undefined

  const recountSoon = () => void (timer ??= setTimeout(recount, recountMs).unref())
  const replaceSessions = (records: readonly SessionRecord[]) => {
    sessions = new Map(records.map((record) => [record.id, record]))
    recountSoon()
  }
  const replaceSession = (record: SessionRecord) => {
    const known = sessions.get(record.id)
    if (!known) return
    sessions.set(record.id, record)
    if (sessionBucket(known) !== sessionBucket(record)) recountSoon()
  }

  function recount() {
    clearTimeout(timer)
    timer = undefined
    const attention = needsYou.levels()
    const sources = [
      { machine: localMachine, buckets: groupSessionBuckets([...sessions.values()]) },
      ...remote.sources(),
    ]
    const lingering = countLingering(sources)

    const levels: Record<string, TrayLevel> = Object.fromEntries(attention)
    const total = { ...noCounts }
    for (const { machine, buckets } of sources) {
      const counts = countBuckets(buckets)
      counts.working += lingering.get(machine) ?? 0
      for (const bucket of sessionBuckets) total[bucket] += counts[bucket]
      levels[machine] = higher(levelOfCounts(counts), levels[machine] ?? 'none')
    }
    const next: TrayStatus = { level: Object.values(levels).reduce(higher, 'none'), levels, counts: total }
    if (JSON.stringify(next) === JSON.stringify(status)) return
    status = next
    onChange(status)
  }

  /** How many sessions of each machine stopped working so recently that they still count. */
  function countLingering(sources: readonly BucketSource[]): Map<string, number> {
    const now = Date.now()
    const byMachine = new Map(sources.map(({ machine, buckets }) => [machine, buckets]))
    for (const { machine, buckets } of sources)
      for (const id of buckets.working) seenWorking.set(JSON.stringify([machine, id]), { machine, id })

    const lingering = new Map<string, number>()
    let nextEnd = Infinity
    for (const [key, seen] of seenWorking) {
      const buckets = byMachine.get(seen.machine)
      if (buckets?.working.includes(seen.id)) continue
      seen.stoppedAt ??= now
      const isElsewhere =
        !buckets || [buckets.blocked, buckets.failed, buckets.unread].some((ids) => ids.includes(seen.id))
      const end = seen.stoppedAt + lingerMs
      if (isElsewhere || end <= now) {
        seenWorking.delete(key)
        continue
      }
      lingering.set(seen.machine, (lingering.get(seen.machine) ?? 0) + 1)
      nextEnd = Math.min(nextEnd, end)
    }
    clearTimeout(lingerTimer)
    if (nextEnd !== Infinity) lingerTimer = setTimeout(recount, nextEnd - now).unref()
    return lingering
  }

  events.on('sessions-changed', replaceSessions)
  events.on('state-changed', replaceSession)
  const stops = [remote.subscribe(recountSoon), needsYou.subscribe(recountSoon)]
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

const countBuckets = (buckets: SessionBuckets): SessionCounts => ({
  blocked: buckets.blocked.length,
  failed: buckets.failed.length,
  unread: buckets.unread.length,
  working: buckets.working.length,
})

function levelOfCounts({ blocked, failed, unread, working }: SessionCounts): TrayLevel {
  if (blocked > 0) return 'answer'
  if (failed > 0) return 'failed'
  if (unread > 0) return 'unread'
  return working > 0 ? 'working' : 'none'
}
