import { randomUUID } from 'node:crypto'
import { readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isRecord, parseJson, textOf } from '#common/json/read.ts'
import {
  checkProcessLiveness,
  isForeignPidNamespace,
  readOwnIdentity,
  type RecordedProcess,
} from '#backend/foundation/processes/identity.ts'
import { ownPidNamespace } from '#backend/foundation/processes/process-table.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { createLockFile, removeAbandonedLock, stuckLockMs } from '#backend/foundation/files/lock-files.ts'
import { RuntimeLockTimeoutError } from './errors.ts'

/** How long to wait for a lock: long enough for another back end to unpack a runtime on a slow disk. */
const lockTimeoutMs = 120_000
const firstPauseMs = 25
const longestPauseMs = 250
/** A lock whose holder can't be identified counts as free after this time. */
const abandonedMs = 600_000

export interface RuntimeLock {
  release(): Promise<void>
}

/**
 * Tokens of the locks that this process holds. A lock file with our process id and another token was left by an earlier
 * process with the same id.
 */
const held = new Set<string>()

export const lockFileOf = (runtimeRoot: string, name: string) => join(runtimeRoot, `.lock-${name}`)

/**
 * Takes the lock that only one process at a time can hold among all that share the root. A lock whose holder is gone is
 * taken over.
 */
export async function acquireRuntimeLock(
  runtimeRoot: string,
  name: string,
  { timeoutMs = lockTimeoutMs }: { timeoutMs?: number } = {},
): Promise<RuntimeLock> {
  const path = lockFileOf(runtimeRoot, name)
  const token = randomUUID()
  held.add(token)
  try {
    const own = (await readOwnIdentity()) ?? { pid: process.pid, startIdentity: '' }
    const record = `${JSON.stringify({ ...own, pidNamespace: ownPidNamespace(), token })}\n`
    const isAbandoned = async () => (await inspectLock(path)) === 'abandoned'
    const deadline = performance.now() + timeoutMs
    for (let pauseMs = firstPauseMs; !(await createLockFile(path, record));) {
      if (performance.now() >= deadline) throw new RuntimeLockTimeoutError(name, timeoutMs)
      const state = await inspectLock(path)
      if (state === 'gone') continue
      if (state === 'abandoned' && (await removeAbandonedLock(path, isAbandoned))) continue
      await sleep(pauseMs)
      pauseMs = Math.min(pauseMs * 2, longestPauseMs)
    }
  } catch (err) {
    held.delete(token)
    throw err
  }
  return {
    async release() {
      if (!held.delete(token)) return
      const bytes = await unlessMissing(readFile(path, 'utf8'))
      if (bytes !== undefined && readHolder(bytes)?.token === token) await rm(path, { force: true })
    },
  }
}

export async function withRuntimeLock<T>(
  runtimeRoot: string,
  name: string,
  work: () => Promise<T>,
  options?: { timeoutMs?: number },
): Promise<T> {
  const lock = await acquireRuntimeLock(runtimeRoot, name, options)
  try {
    return await work()
  } finally {
    await lock.release()
  }
}

async function inspectLock(path: string): Promise<'gone' | 'held' | 'abandoned'> {
  const facts = await unlessMissing(stat(path))
  const bytes = facts && (await unlessMissing(readFile(path, 'utf8')))
  if (!facts || bytes === undefined) return 'gone'
  const ageMs = Date.now() - facts.mtimeMs
  return (await isHolderGone(readHolder(bytes), ageMs)) ? 'abandoned' : 'held'
}

async function isHolderGone(holder: Holder | undefined, ageMs: number): Promise<boolean> {
  if (!holder) return ageMs > stuckLockMs
  const isOld = ageMs > abandonedMs
  if (isForeignPidNamespace(holder.pidNamespace)) return isOld
  const own = await readOwnIdentity()
  const isOwn = holder.pid === process.pid && (!holder.startIdentity || holder.startIdentity === own?.startIdentity)
  if (isOwn) return !held.has(holder.token)
  if (!holder.startIdentity) return isOld
  return (await checkProcessLiveness(holder)).liveness === 'dead'
}

interface Holder extends RecordedProcess {
  token: string
}

function readHolder(bytes: string): Holder | undefined {
  const value = parseJson(bytes)
  if (!isRecord(value)) return undefined
  const { pid, startIdentity, pidNamespace } = value
  const token = textOf(value.token)
  if (typeof pid !== 'number' || typeof startIdentity !== 'string' || !token) return undefined
  return { pid, startIdentity, token, pidNamespace: textOf(pidNamespace) ?? null }
}
