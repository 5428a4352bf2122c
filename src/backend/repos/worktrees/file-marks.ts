import { createHash } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { readableName } from '../checkout/place.ts'
import { childOf } from './removed/sorting.ts'
import { hashBlob, readContent } from './removed/tracked-files.ts'

/** Larger files are known by size and time. */
const maxReadBytes = 256 * 1024
/**
 * The most files that are read for their marks. Where there are more, none is read, and those of a folder have one
 * mark.
 */
const maxMarkedFiles = 1000
const markedAtOnce = 16
const dotGit = Buffer.from('.git')

export const markOf = (text: string): string => createHash('sha256').update(text).digest('base64url').slice(0, 20)

/** One of this name is lost wherever an object is parsed again. */
const toKey = (name: string) => (name === '__proto__' ? './__proto__' : name)

/**
 * Marks the content of each file, which is the same again when the file only was written anew or staged. Names that aren't
 * valid text may read the same, and then have one mark.
 */
export async function markFiles(
  root: string,
  /**
   * The files by path, with one character for each byte, and the blob that is staged, where it isn't the committed one.
   */
  files: ReadonlyMap<string, string | undefined>,
  hashLength: number,
): Promise<Record<string, string>> {
  const isRead = files.size <= maxMarkedFiles

  async function describe(path: Buffer): Promise<string> {
    const stats = await lstat(path, { bigint: true })
    if (stats.isDirectory()) {
      const names = (await readdir(path, { encoding: 'buffer' })).toSorted((one, other) => one.compare(other))
      // What only a repository holds is known to its git.
      if (names.some((name) => name.equals(dotGit))) return 'repository'
      const within: string[] = []
      for (const name of names) within.push(`${name.toString('latin1')}\0${await describeSafely(childOf(path, name))}`)
      return markOf(within.join('\0'))
    }
    const isSmall = stats.isSymbolicLink() || (isRead && stats.size <= maxReadBytes)
    if (isSmall) return hashBlob(await readContent(path, stats, maxReadBytes), hashLength)
    return `${stats.size} ${stats.mtimeNs}`
  }
  /** What can't be read has at least not become readable. */
  const describeSafely = (path: Buffer) => describe(path).catch((err: unknown) => codeOf(err) ?? 'unreadable')

  const marks: [string, string][] = []
  await mapSettledWithConcurrency([...files], markedAtOnce, async ([path, staged]) => {
    const content = await describeSafely(childOf(Buffer.from(root), Buffer.from(path, 'latin1')))
    marks.push([path, markOf(staged === undefined || staged === content ? content : `${content} ${staged}`)])
  })
  marks.sort(([one], [other]) => (one < other ? -1 : 1))
  const together = Map.groupBy(marks, ([path]) => toKey(readableName((!isRead && /^[^/]+\//.exec(path)?.[0]) || path)))
  return Object.fromEntries(
    Array.from(together, ([name, own]) => [name, isRead && own.length === 1 ? own[0]![1] : markOf(own.join('\0'))]),
  )
}
