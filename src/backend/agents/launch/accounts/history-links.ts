import { cp, mkdir, readdir, rename, rm, unlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { HistoryMode } from '#common/agents/accounts.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { backupPathOf, entryAt, linkSharedEntry, type HomePair } from './shared-entries.ts'

/**
 * Shares an account's history, or gives it one of its own. Answers whether every entry followed. The first entry holds
 * the transcripts: when it can't follow, the others stay as they are.
 */
export async function applyHistoryMode(
  homes: HomePair,
  entries: readonly string[],
  mode: HistoryMode,
  logger: ScopedLogger,
): Promise<boolean> {
  let followed = true
  for (const entry of entries) {
    try {
      await (mode === 'shared' ? shareEntry(homes, entry, logger) : isolateEntry(join(homes.own, entry)))
    } catch (err) {
      logger.warn('sandbox: history entry could not follow the mode', { entry, mode, err })
      if (entry === entries[0]) return false
      followed = false
    }
  }
  return followed
}

async function isolateEntry(own: string): Promise<void> {
  if ((await entryAt(own))?.isSymbolicLink()) await unlink(own)
  await mkdir(own, { recursive: true, mode: 0o700 })
}

async function shareEntry(homes: HomePair, name: string, logger: ScopedLogger): Promise<void> {
  const [own, shared] = [join(homes.own, name), join(homes.normal, name)]
  await mkdir(shared, { recursive: true, mode: 0o700 })
  if ((await entryAt(own))?.isDirectory()) await mergeHistoryInto(own, shared, logger)
  if ((await linkSharedEntry(homes, { name, kind: 'dir' }, logger)) !== 'linked') throw new Error('It was not linked')
}

/**
 * Moves a history into another one. `source` is gone afterwards; files whose names `destination` had already are kept
 * in a backup beside it.
 */
async function mergeHistoryInto(source: string, destination: string, logger: ScopedLogger): Promise<void> {
  const { kept, failed } = await moveHistoryTree(source, destination, logger)
  // In a backup, the agent would no longer find conversations that it has nowhere else.
  if (failed > 0) throw new Error(`${failed} files could not be moved`)
  if (kept > 0) {
    await rename(source, backupPathOf(source)).catch((err: unknown) =>
      logger.warn('sandbox: history backup rename failed', { source, err }),
    )
  } else {
    await rm(source, { recursive: true }).catch((err: unknown) =>
      logger.warn('sandbox: history cleanup failed', { source, err }),
    )
  }
}

async function moveHistoryTree(
  source: string,
  destination: string,
  logger: ScopedLogger,
  left = { kept: 0, failed: 0 },
) {
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(destination, entry.name)]
    if (entry.isDirectory()) await moveHistoryTree(from, to, logger, left)
    else if (await entryAt(to)) left.kept++
    else {
      await moveFile(from, to).catch((err: unknown) => {
        logger.warn('sandbox: history move failed', { from, err })
        left.failed++
      })
    }
  }
  return left
}

async function moveFile(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true, mode: 0o700 })
  try {
    await rename(from, to)
  } catch (err) {
    if (codeOf(err) !== 'EXDEV') throw err
    // Half a copy under the real name would count as the file at the next try.
    const partial = `${to}.orvane-partial`
    await cp(from, partial, { preserveTimestamps: true, verbatimSymlinks: true })
    await rename(partial, to)
    await unlink(from)
  }
}
