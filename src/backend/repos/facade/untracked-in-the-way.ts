import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { ChunkByStringLengthIterator } from '#common/collections/iterators.ts'
import { ancestorsOf } from '#backend/git/paths.ts'
import { isUnreadableName, pathspecBatches } from '#backend/git/process/safe-arguments.ts'

/** For a name that git's output doesn't tell in full. Other names fit it too. */
const toPattern = (path: string) => `:(glob)${path.replace(/[\\*?[]/g, String.raw`\$&`).replace(/\uFFFD+/g, '*')}`
const patternsLength = 20_000

/**
 * Git overwrites an ignored file, such as one with local settings, where a commit brings a file of its name. Answers the
 * first untracked file that stands where one of `added` is to come, or the repository that it lies in. The person has
 * given up those in `given`.
 */
export async function findUntrackedInTheWay(
  exec: (args: readonly string[]) => Promise<string>,
  added: readonly string[],
  given: ReadonlySet<string> = new Set(),
): Promise<string | undefined> {
  if (added.length === 0) return undefined
  const root = (await exec(['rev-parse', '--show-toplevel'])).trim()
  const above = new Set(added.flatMap((path) => [...ancestorsOf(path)])).difference(new Set(added))
  const statsOf = (...path: string[]) => lstat(join(root, ...path)).catch(() => undefined)
  const found = await Promise.all([
    ...added.map(async (path) => ((await statsOf(path)) ? [path] : [])),
    ...[...above].map(async (path) => ((await statsOf(path))?.isDirectory() === false ? [path] : [])),
  ])
  // Of a repository within this one, git lists the folder, and only where no file of it is asked for beside.
  const repositories = await Promise.all([...above].map(async (path) => ((await statsOf(path, '.git')) ? [path] : [])))
  const listOthers = async (pathspecs: readonly string[]) =>
    splitNul(await exec(['ls-files', '--others', '-z', '--', ...pathspecs]))
  for (const pathspecs of [found, repositories].flatMap((each) => pathspecBatches(each.flat()))) {
    const inTheWay = (await listOthers(pathspecs)).find((path) => !given.has(path))
    if (inTheWay !== undefined) return inTheWay
  }
  const unreadable = new Set(added.filter((path) => isUnreadableName(path) && !given.has(path)))
  for (const pathspecs of new ChunkByStringLengthIterator([...unreadable].map(toPattern), patternsLength)) {
    const inTheWay = (await listOthers(pathspecs)).find((path) => unreadable.has(path))
    if (inTheWay !== undefined) return inTheWay
  }
  return undefined
}
