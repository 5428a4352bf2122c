/*
 * Keeps a JSON file that notes, per route, how offering WebGPU went. A claim reads it under a lock
 * and either answers from a settled `on` or `off` of the same runtime version, or stores a pending
 * record under this process's pid. That record is later changed by its own process, replaced by a
 * verdict, or found by a later claim, which counts a strike if `opening` is still set.
 * `writeRecord` reads and rewrites the whole file, so it counts on its caller to hold the lock.
 */
import { readFileSync, rmSync } from 'node:fs'
import { finiteNumberOf, isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'
import { acquireBackendDatabaseLock } from '#backend/storage/backend-lock.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { readBootId, readStartTicks } from '../start/process-facts.ts'

/** One way to offer WebGPU on this machine, and where launches note how it went. */
export interface GpuVerdict {
  file: string
  route: string
}

export type OffReason = 'hung' | 'no-paint' | 'software'

/** `runtime` is the version of what shows the pages: another one may do better. */
export type GpuRecord = { runtime: string } & (
  | { state: 'on' }
  | { state: 'off'; reason: OffReason }
  | {
      state: 'pending'
      pid: number
      /** Launches that died while they opened their first window. */
      strikes: number
      /** Present while the launch opens its first window. */
      opening?: true
      /**
       * Tells the launch from a later process that was given the same pid. Absent when either fact
       * could not be read.
       */
      identity?: { bootId: string; startTicks: string }
    }
)

/**
 * `verified` holds only for a stored `on`. `discovered` holds only for the claim that itself turns
 * the strikes into `off`; later ones read the stored verdict.
 */
export type GpuClaim =
  | { status: 'claimed'; verified: boolean; discardedHang: boolean }
  | { status: 'off'; reason: OffReason; discovered: boolean }
  | { status: 'starting-elsewhere' }
  | { status: 'unrecorded' }

export type PendingGpuRecord = Extract<GpuRecord, { state: 'pending' }>

const strikeLimit = 2
const lockWaitMs = 500

/** Decides whether this launch tries the route, and notes that it does. */
export function claimGpuRoute(verdict: GpuVerdict, version: string): GpuClaim {
  return (
    underLock<GpuClaim>(verdict.file, () => {
      const routes = readRoutes(verdict.file)
      // Looks at all routes, not just this one, and returns before anything is written, so the
      // other launch's record stays as it is.
      if (Object.values(routes).some((each) => isStartingElsewhere(readRecord(each))))
        return { status: 'starting-elsewhere' }
      const record = readRecord(routes[verdict.route])
      // A record of another runtime version counts as none: its verdict and its strikes are
      // dropped.
      const known = record?.runtime === version ? record : undefined
      if (known?.state === 'on') return { status: 'claimed', verified: true, discardedHang: false }
      if (known?.state === 'off') return { status: 'off', reason: known.reason, discovered: false }

      // The mark outlives only a launch that ended before taking it away. With one strike stored,
      // 1 + 1 reaches the limit of 2 and the route goes off; with none, the new pending record
      // carries 1. Without the mark, strikes carry over unchanged.
      const discardedHang = known?.opening === true
      const strikes = (known?.strikes ?? 0) + (discardedHang ? 1 : 0)
      if (strikes >= strikeLimit) {
        writeRecord(verdict, { state: 'off', runtime: version, reason: 'hung' })
        return { status: 'off', reason: 'hung', discovered: true }
      }
      // Stored before the route is tried, since a hang could not be noted afterwards. If that
      // fails, the route is not claimed.
      const isWritten = writeRecord(verdict, createPendingRecord(version, strikes))
      return isWritten ? { status: 'claimed', verified: false, discardedHang } : { status: 'unrecorded' }
    }) ?? { status: 'unrecorded' }
  )
}

/** Stores how a route went. Without a record, the stored one is taken away. Answers whether that succeeded. */
export function writeGpuVerdict(verdict: GpuVerdict, record?: GpuRecord): boolean {
  return underLock(verdict.file, () => writeRecord(verdict, record)) ?? false
}

/** Changes the record of this very launch, as long as it is still being judged. */
export function changeOwnPendingRecord(verdict: GpuVerdict, change: (record: PendingGpuRecord) => GpuRecord): boolean {
  const changed = underLock(verdict.file, () => {
    const record = readRecord(readRoutes(verdict.file)[verdict.route])
    // By now another launch may have claimed the route; its pid differs, so `change` is not called
    // and the answer is false.
    return record?.state === 'pending' && record.pid === process.pid && writeRecord(verdict, change(record))
  })
  return changed ?? false
}

function createPendingRecord(runtime: string, strikes: number): PendingGpuRecord {
  const [bootId, startTicks] = [readBootId(), readStartTicks(process.pid)]
  const identity = bootId && startTicks ? { identity: { bootId, startTicks } } : {}
  return { state: 'pending', runtime, pid: process.pid, strikes, ...identity }
}

function isStartingElsewhere(record: GpuRecord | undefined): boolean {
  if (record?.state !== 'pending' || record.pid === process.pid || !isPidTaken(record.pid)) return false
  const { identity, pid } = record
  // Without an identity, a taken pid is enough to count as that launch.
  return !identity || (identity.bootId === readBootId() && identity.startTicks === readStartTicks(pid))
}

/** Runs work while no other launch decides. Undefined when the file is out of reach. */
function underLock<Result>(file: string, work: () => Result): Result | undefined {
  try {
    const lock = acquireBackendDatabaseLock(file, { waitMs: lockWaitMs })
    try {
      return work()
    } finally {
      lock.release()
    }
  } catch {
    // Also reached when `work` itself throws, after the lock is released.
    return undefined
  }
}

function writeRecord({ file, route }: GpuVerdict, record: GpuRecord | undefined): boolean {
  // Other routes are carried over as they stand, even those that `readRecord` would reject.
  const { [route]: _old, ...others } = readRoutes(file)
  const routes = record ? { ...others, [route]: record } : others
  try {
    if (Object.keys(routes).length === 0) rmSync(file, { force: true })
    else replacePrivateFileSync(file, JSON.stringify({ routes }))
    return true
  } catch {
    return false
  }
}

function readRoutes(file: string): Record<string, unknown> {
  try {
    return recordOf(recordOf(parseJson(readFileSync(file, 'utf8')))?.routes) ?? {}
  } catch {
    return {}
  }
}

function readRecord(value: unknown): GpuRecord | undefined {
  const { state, runtime, reason, pid, strikes, opening, identity } = recordOf(value) ?? {}
  if (!textOf(runtime)) return undefined
  const base = { runtime: String(runtime) }
  if (state === 'on') return { ...base, state }
  // An `off` with an unknown reason falls through to the next check and counts as no record, so
  // the route may be tried again.
  if (state === 'off' && (reason === 'hung' || reason === 'no-paint' || reason === 'software'))
    return { ...base, state, reason }
  if (state !== 'pending' || finiteNumberOf(pid) === undefined) return undefined
  const { bootId, startTicks } = isRecord(identity) ? identity : {}
  return {
    ...base,
    state,
    pid: Number(pid),
    strikes: finiteNumberOf(strikes) ?? 0,
    ...(opening === true && { opening }),
    ...(typeof bootId === 'string' && typeof startTicks === 'string' && { identity: { bootId, startTicks } }),
  }
}
