/*
 * Goes through the entries of one folder and deletes those last modified longer ago than the given
 * age; an unreadable folder counts as empty, and an entry that fails is logged and passed over.
 */
import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Deletes uploads that were never sent with a prompt. Never fails. */
export async function sweepStagedUploads(
  folder: string,
  logger: ScopedLogger,
  maxAgeMs: number,
  now: number,
): Promise<void> {
  let count = 0
  for (const name of await readdir(folder).catch(() => [])) {
    const entryPath = join(folder, name)
    try {
      // `lstat` takes the age of a symbolic link itself, not of its target. An entry exactly
      // `maxAgeMs` old stays.
      if (now - (await lstat(entryPath)).mtimeMs <= maxAgeMs) continue
      await rm(entryPath, { recursive: true, force: true })
      count += 1
    } catch (err) {
      logger.warn('staged attachment sweep skipped an entry', { entryPath, err })
    }
  }
  if (count > 0) logger.info('swept stale staged attachments', { count })
}
