/*
 * Cleans a runtime root of stale leases, leftover staging folders and unused runtimes, and notes
 * each outcome in one shared report. Leases come first, because a runtime counts as free only once
 * no lease names it. Each runtime is then judged under its own lock: a lease keeps it, a first run
 * condemns it, and a later run removes it. The condemned mark is kept in the runtime's manifest,
 * so it carries over from one run to the next. Removing everything free at once is done by running
 * the same collection twice without a minimum age.
 */
import { lstat, readdir, rename, rm, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { endedFileName } from '#common/orbiter/settings.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { RuntimeLockTimeoutError, RuntimeVerificationError } from './errors.ts'
import { emptyGarbageReport, type GarbageReport } from './garbage-report.ts'
import {
  holdLease,
  isDigestLeased,
  leaseIndexOf,
  listLeaseFiles,
  quarantineSuffix,
  readLeaseFile,
} from './lease-files.ts'
import { leaseOwnerLiveness, type OwnerLivenessSources } from './lease-owner.ts'
import { isSha256 } from './manifest.ts'
import { readOwnerMarker } from './owner-marker.ts'
import { openPublishedRuntime, setCondemned } from './published-runtime.ts'
import { withRuntimeLock } from './runtime-lock.ts'
import type { RuntimeSettings } from './runtime-settings.ts'
import { isSessionFolderName, sessionsOf } from './session-folders.ts'
import { discardLocked, leftoverPrefixes } from './stage-runtime.ts'

/** How old a runtime must be to be removed. Whoever starts an Orbiter has taken its lease long before that. */
const minRuntimeAgeMs = 3_600_000

export interface CollectRootOptions extends OwnerLivenessSources {
  /**
   * In milliseconds, counted from a folder's last modification. It holds for staging folders as
   * well as runtimes.
   */
  minAgeMs?: number
  now?: () => number
}

/**
 * Removes runtimes that nobody needs any more, in two runs: the first one condemns them, and a later one removes those
 * that are still condemned and unused. Undefined when the root doesn't exist.
 */
export async function collectRuntimeRoot(
  runtimeRoot: string,
  { minAgeMs = minRuntimeAgeMs, now = Date.now, ...sources }: CollectRootOptions = {},
): Promise<GarbageReport | undefined> {
  const names = await unlessMissing(readdir(runtimeRoot))
  if (!names) return undefined
  const report = emptyGarbageReport()
  // Keeps a failure to its own item, so that one bad lease or folder doesn't end the run. A lock
  // that somebody else holds is reported apart from real errors.
  const attempt = async (path: string, work: () => Promise<void>) => {
    try {
      await work()
    } catch (err) {
      if (err instanceof RuntimeLockTimeoutError) report.lockContended.push(path)
      else report.failed.push({ path, error: (err as Error).message })
    }
  }

  for (const path of await listLeaseFiles(runtimeRoot)) {
    await attempt(path, () => collectLease(runtimeRoot, path, sources, report))
  }
  for (const name of names) {
    const path = join(runtimeRoot, name)
    // Looked up only when asked, which for a runtime is under its lock. A folder that has vanished
    // counts as not old, so nothing is removed on its account.
    const isOld = async () => {
      const facts = await unlessMissing(lstat(path))
      return facts !== undefined && now() - facts.mtimeMs >= minAgeMs
    }
    if (leftoverPrefixes.some((prefix) => name.startsWith(prefix))) {
      await attempt(path, async () => {
        // A young one may still be in the making, so it is only reported.
        if (!(await isOld())) return void report.wouldCollectStaging.push(path)
        await rm(path, { recursive: true, force: true })
        report.collectedStaging.push(path)
      })
    } else if (isSha256(name)) {
      const collect = () => collectRuntime(runtimeRoot, name, isOld, report)
      // With no time to wait, a runtime in use by somebody else is left for a later run.
      await attempt(name, () => withRuntimeLock(runtimeRoot, name, collect, { timeoutMs: 0 }))
    }
  }
  return report
}

/**
 * Removes unused runtimes at once, for a machine that Orvane leaves, where no second run would follow. What another
 * data folder still uses stays.
 */
export async function removeFreeRuntimes({
  runtimeRoot,
  installId,
}: Pick<RuntimeSettings, 'runtimeRoot' | 'installId'>): Promise<void> {
  const sessions = sessionsOf(runtimeRoot)
  for (const name of ((await unlessMissing(readdir(sessions))) ?? []).filter(isSessionFolderName)) {
    const folder = join(sessions, name)
    const hasEnded = (await unlessMissing(lstat(join(folder, endedFileName)))) !== undefined
    // Both are needed: a session that hasn't ended may still be running, and one without our
    // marker may belong to another data folder.
    if (hasEnded && (await readOwnerMarker(folder, installId)).owner === 'ours') {
      await rm(folder, { recursive: true, force: true })
    }
  }
  // The first run condemns what is free and the second removes it. With an age of 0, runtimes that
  // were just staged go too.
  await collectRuntimeRoot(runtimeRoot, { minAgeMs: 0 })
  await collectRuntimeRoot(runtimeRoot, { minAgeMs: 0 })
  // Inner folders come before the ones around them, since `rmdir` refuses a folder that isn't
  // empty.
  for (const folder of [sessions, leaseIndexOf(runtimeRoot), runtimeRoot, dirname(runtimeRoot)]) {
    // One that holds something stays.
    await rmdir(folder).catch(() => {})
  }
}

/**
 * Handles one lease file by what reading it gives. A lease whose owner isn't known to be dead is
 * left as it is, without an entry in the report.
 */
async function collectLease(
  runtimeRoot: string,
  path: string,
  sources: OwnerLivenessSources,
  report: GarbageReport,
): Promise<void> {
  const reading = await readLeaseFile(path)
  if (path.endsWith(quarantineSuffix)) {
    // Still unreadable, so it stays in quarantine.
    if (reading.kind !== 'lease') return
    const restored = `${path.slice(0, -quarantineSuffix.length)}.json`
    await rename(path, restored)
    report.restoredLeases.push(restored)
  } else if (reading.kind === 'unrecognised') {
    // Left untouched, since its owner can't be judged from here.
    report.unrecognisedLeases.push(path)
  } else if (reading.kind === 'not-a-lease') {
    const quarantined = `${path.slice(0, -'.json'.length)}${quarantineSuffix}`
    // Its owner may have taken it away since the folder was read.
    if (!(await unlessMissing(rename(path, quarantined).then(() => true)))) return
    report.malformedLeases.push(path)
    report.quarantinedLeases.push({ path: quarantined, reason: reading.reason })
  } else if ((await leaseOwnerLiveness(reading.lease, sources)) === 'dead') {
    report.staleLeases.push(path)
    // Listed as removed only if the release really took it away; it is in `staleLeases` either
    // way.
    if (await holdLease(runtimeRoot, path, reading.lease).release()) report.removedStaleLeases.push(path)
  }
}

/**
 * Must run under the runtime's lock, since it reads the condemned mark and then acts on it. A
 * lease outweighs both age and condemnation.
 */
async function collectRuntime(
  runtimeRoot: string,
  digest: string,
  isOld: () => Promise<boolean>,
  report: GarbageReport,
): Promise<void> {
  const folder = join(runtimeRoot, digest)
  const isCondemned = await readCondemned(folder)
  if (await isDigestLeased(runtimeRoot, digest)) {
    report.pinned.push(digest)
    // Also true for an unreadable runtime, whose mark couldn't be lifted.
    if (!isCondemned) return
    report.condemnedAndPinned.push(digest)
    await setCondemned(folder, digest, false)
    report.revived.push(digest)
  } else if (!(await isOld())) {
    report.tooYoung.push(digest)
  } else if (isCondemned === false) {
    report.wouldCollect.push(digest)
    await setCondemned(folder, digest, true)
  } else {
    // An unreadable runtime can't carry a mark, so it goes in a single run once it is old and has
    // no lease.
    if (isCondemned === undefined) report.invalidRuntimes.push(digest)
    if ((await discardLocked(runtimeRoot, digest)) === 'removed') report.collected.push(digest)
  }
}

/** Whether a runtime is condemned; undefined for one that can't be read, and so can't be used either. */
async function readCondemned(folder: string): Promise<boolean | undefined> {
  try {
    return (await openPublishedRuntime(folder)).manifest.condemned ?? false
  } catch (err) {
    // Only a failed verification makes a runtime invalid. Other errors, such as a denied read, are
    // passed on and end up in `failed`, so they don't lead to its removal.
    if (err instanceof RuntimeVerificationError) return undefined
    throw err
  }
}
