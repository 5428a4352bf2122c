import { realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { OrbiterLedgerStore } from '#backend/storage/ledger/orbiter-ledger.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { collectRuntimeRoot, type CollectRootOptions } from './collect-root.ts'
import { emptyGarbageReport, type GarbageReport } from './garbage-report.ts'
import { sweepSessionFolders, sweepSocketFolders, type SweepResult, type SweepSettings } from './sweep.ts'

export interface GarbageSettings extends CollectRootOptions {
  /** The runtime roots to clean up, the configured one first. */
  runtimeRoots: readonly [string, ...string[]]
  db: Pick<OrbiterLedgerStore, 'listOrbiterSessionPaths' | 'forgetEndedOrbiterSessions' | 'pruneSettledOrbiterRequests'>
  sweep: Omit<SweepSettings, 'referencedFolders'>
  logger: ScopedLogger
  platform?: NodeJS.Platform
  now?: () => number
}

/** How long the record of an ended Orbiter is kept, for somebody who wants to know how its agent ended. */
const endedKeptMs = 60 * 60_000
/**
 * The pause between two deletions. After years there are tens of thousands of records, and a person works meanwhile.
 */
const pauseMs = 100

/** Deletes files and records of Orbiters that nobody needs any more. Answers what was found in the configured root. */
export async function collectGarbage(settings: GarbageSettings): Promise<GarbageReport> {
  const { runtimeRoots, logger } = settings
  const [configuredRoot, ...alternativeRoots] = runtimeRoots
  const report = await collectRoot(configuredRoot, settings)
  for (const root of alternativeRoots) {
    await collectRoot(root, settings).catch((err: Error) =>
      logger.warn('orbiter: collecting an alternative runtime root failed', { root, detail: err.message }),
    )
  }
  await forgetEndedSessions(settings)
  await sweepAbandonedSessions(settings)
  return report ?? emptyGarbageReport()
}

async function collectRoot(root: string, settings: GarbageSettings): Promise<GarbageReport | undefined> {
  const { logger } = settings
  const report = await collectRuntimeRoot(root, settings)
  for (const { path, reason } of report?.quarantinedLeases ?? []) {
    logger.warn('orbiter: quarantined a runtime lease', { path, reason })
  }
  for (const path of report?.restoredLeases ?? [])
    logger.info('orbiter: restored a quarantined runtime lease', { path })
  for (const path of report?.unrecognisedLeases ?? []) {
    logger.warn('orbiter: kept a runtime lease this build cannot validate', { path })
  }
  return report
}

/** Deletes the ledgers of ended Orbiters. What was said to their agents stands in the transcripts, too. */
async function forgetEndedSessions({ db, logger, now = Date.now }: GarbageSettings): Promise<void> {
  const before = new Date(now() - endedKeptMs).toISOString()
  try {
    while (db.forgetEndedOrbiterSessions(before) > 0) await sleep(pauseMs)
    // By now these are few.
    db.pruneSettledOrbiterRequests(before)
  } catch (err) {
    logger.warn('orbiter: forgetting ended sessions failed', { err })
  }
}

async function sweepAbandonedSessions(settings: GarbageSettings): Promise<void> {
  const { runtimeRoots, db, sweep, logger, platform = process.platform } = settings
  try {
    const referencedFolders = new Set(
      db
        .listOrbiterSessionPaths()
        .flatMap(({ endpoint, logDirectory }) => [endpoint, logDirectory ?? []].flat().map((path) => dirname(path))),
    )
    const all = { ...sweep, referencedFolders }
    const results: SweepResult[] = []
    for (const root of runtimeRoots) {
      const found = await unlessMissing(realpath(root))
      if (found) results.push(await sweepSessionFolders(found, all))
    }
    if (platform !== 'win32') results.push(await sweepSocketFolders(all))

    const count = results.reduce((sum, { removed }) => sum + removed.length, 0)
    if (count > 0) logger.info('orbiter: removed abandoned session directories', { count })
    for (const { path, error } of results.flatMap(({ failed }) => failed)) {
      logger.warn('orbiter: kept an abandoned session directory', { path, err: error })
    }
  } catch (err) {
    logger.warn('orbiter: sweeping abandoned session directories failed', { err })
  }
}
