import { createHash } from 'node:crypto'
import type { BigIntStats, Stats } from 'node:fs'
import { readlink, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { once } from '#common/collections/once.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { isAsSeen, parseIndex, statsLength, submoduleMode } from '#backend/repos/checkout/index-file.ts'
import { maxIndexBytes } from '#backend/git/process/copy-index.ts'
import { isSplitIndex } from '../index-marks.ts'

/** Larger ones are kept rather than read. */
const maxComparedBytes = 16 * 1024 * 1024

/** What the index of a removed worktree tells of its files. Paths have one character for each byte. */
export interface TrackedFiles {
  /** The blob that the file had in the last commit; null for one that was added since. Undefined for what git didn't track. */
  committedBlobOf(path: string): string | null | undefined
  isSubmodule(path: string): boolean
  /** Git tracked something below the folder. */
  holdsTracked(folder: string): boolean
  /** The file is as it was committed, so git has it. */
  isCommitted(path: string, file: Buffer, stats: BigIntStats): Promise<boolean>
}

/** Reads the content of a file, or where a link leads to. Fails for a larger one. */
export const readContent = (path: Buffer, stats: Stats | BigIntStats, maxBytes: number): Promise<Buffer> =>
  stats.isSymbolicLink() ? readlink(path, { encoding: 'buffer' }) : readOutsideFile(path, { maxBytes })

export const hashBlob = (content: Buffer, hashLength: number): string =>
  createHash(hashLength === 32 ? 'sha256' : 'sha1')
    .update(`blob ${content.length}\0`)
    .update(content)
    .digest('hex')

/** `staged` has the committed blob of each path whose entry in the index differs from that. Nothing without a whole index. */
export async function readTrackedFiles(
  gitEntry: string,
  hashLength: number,
  staged: ReadonlyMap<string, string | null>,
): Promise<TrackedFiles | undefined> {
  const file = join(gitEntry, 'index')
  const bytes = await unlessMissing(readOutsideFile(file, { maxBytes: maxIndexBytes }))
  const written = await unlessMissing(stat(file, { bigint: true }))
  if (!bytes || !written || isSplitIndex(bytes, hashLength)) return undefined
  const index = parseIndex(bytes, hashLength)
  const entries = new Map(index.entries.map((entry) => [entry.path, entry]))
  const blobOf = (at: number) => bytes.toString('hex', at + statsLength, at + statsLength + hashLength)

  const listFolders = once(() => {
    const folders = new Set<string>()
    for (const path of entries.keys()) for (const folder of ancestorsOf(path)) folders.add(folder)
    return folders
  })

  return {
    holdsTracked: (folder) => listFolders().has(folder),
    committedBlobOf(path) {
      const entry = entries.get(path)
      return staged.has(path) ? staged.get(path) : entry && blobOf(entry.at)
    },
    isSubmodule: (path) => entries.get(path)?.mode === submoduleMode,
    async isCommitted(path, file, stats) {
      const entry = entries.get(path)
      if (!entry || entry.stage > 0 || staged.has(path) || !(stats.isFile() || stats.isSymbolicLink())) return false
      // What was written at the same moment as the index may have been edited after git had looked.
      if (stats.mtimeNs < written.mtimeNs && isAsSeen(index, entry, stats)) return true
      if (stats.size > maxComparedBytes) return false
      const content = await readContent(file, stats, maxComparedBytes).catch(() => undefined)
      if (!content) return false
      return hashBlob(content, hashLength) === blobOf(entry.at)
    },
  }
}
