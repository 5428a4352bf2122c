import { createHash } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { hashBlob, readContent } from './removed/tracked-files.ts'

/** Larger files are known by size and time. */
const maxReadBytes = 256 * 1024
/** Of more files than these, none is read, and those of a folder have one mark. */
const maxMarkedFiles = 1000
const markedAtOnce = 16

export const markOf = (text: string): string => createHash('sha256').update(text).digest('base64url').slice(0, 20)

/** Marks the content of each file, which is the same again when the file only was written anew or staged. */
export async function markFiles(
  root: string,
  /** With the blob that is staged, where it isn't the committed one. */
  files: ReadonlyMap<string, string | undefined>,
  hashLength: number,
): Promise<Record<string, string>> {
  const isRead = files.size <= maxMarkedFiles

  async function describe(path: string): Promise<string> {
    const stats = await lstat(path, { bigint: true })
    if (stats.isDirectory()) {
      const names = (await readdir(path)).toSorted()
      // What only a repository holds is known to its git.
      if (names.includes('.git')) return 'repository'
      const within: string[] = []
      for (const name of names) within.push(`${name}\0${await describeSafely(join(path, name))}`)
      return markOf(within.join('\0'))
    }
    const isSmall = stats.isSymbolicLink() || (isRead && stats.size <= maxReadBytes)
    if (isSmall) return hashBlob(await readContent(Buffer.from(path), stats, maxReadBytes), hashLength)
    return `${stats.size} ${stats.mtimeNs}`
  }
  /** What can't be read has at least not become readable. */
  const describeSafely = (path: string) => describe(path).catch((err: unknown) => codeOf(err) ?? 'unreadable')

  const marks: [string, string][] = []
  await mapSettledWithConcurrency([...files], markedAtOnce, async ([name, staged]) => {
    const content = await describeSafely(isAbsolute(name) ? name : join(root, name))
    marks.push([name, markOf(staged === undefined || staged === content ? content : `${content} ${staged}`)])
  })
  marks.sort(([one], [other]) => (one < other ? -1 : 1))
  if (isRead) return Object.fromEntries(marks)
  const byFolder = Map.groupBy(marks, ([name]) => /^[^/]+\//.exec(name)?.[0] ?? name)
  return Object.fromEntries(Array.from(byFolder, ([name, own]) => [name, markOf(own.join('\0'))]))
}
