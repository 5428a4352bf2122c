// oxlint-disable-next-line no-restricted-imports -- the source is checked first
import { copyFile, stat, utimes } from 'node:fs/promises'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { refuseOwnFile } from '#backend/foundation/files/outside-files.ts'

/** Large enough for some million files. */
export const maxIndexBytes = 1024 * 1024 * 1024

/**
 * Copies a worktree's index; a repository without a commit may have none. The copy is as old as the original: by its age git
 * tells which files may have changed right after they were added, and would else miss those of the same size.
 */
export async function copyIndex(from: string, to: string): Promise<void> {
  const stats = await unlessMissing(stat(from))
  if (!stats) return
  await refuseOwnFile(from)
  await copyFile(from, to)
  await utimes(to, stats.atime, stats.mtime)
}
