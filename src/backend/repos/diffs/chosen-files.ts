import type { ChangedFileDiff, Diff } from '#common/git/diffs.ts'
import { uncommittedRevision } from '#common/git/revisions.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { maxFileDiffLength, mergeRereadFiles, parseDiffWithBudget, sectionPaths } from './changed-files.ts'
import type { Comparison } from './comparison.ts'
import { readContextLines, trimDiffContext } from './trim-context.ts'

/** More than any file has. */
const allContextLines = 1_000_000_000

const pathsOf = ({ path, oldPath }: ChangedFileDiff) => (oldPath === undefined ? [path] : [path, oldPath])

/** One diff for each file choice, from one read for all of them. */
export async function diffFileChoices(
  repo: RepositoryHandle,
  comparison: Comparison,
  choices: readonly string[][],
  isWhole: boolean,
): Promise<Diff[]> {
  const read = await readDiffOfPaths(repo, comparison, [...new Set(choices.flat())], isWhole)
  const files = await compareRecreated(repo, comparison, read, isWhole)
  return Promise.all(
    choices.map(async (choice) => {
      const touched = files.filter((file) => pathsOf(file).some((path) => choice.includes(path)))
      // Git paired it with a path of another choice; by itself it is no rename.
      const isPartial = touched.some((file) => pathsOf(file).some((path) => !choice.includes(path)))
      return isPartial && choices.length > 1
        ? (await diffFileChoices(repo, comparison, [choice], isWhole))[0]!
        : { files: joinTypeChanges(touched) }
    }),
  )
}

async function readDiffOfPaths(
  repo: RepositoryHandle,
  { rev, from }: Comparison,
  paths: readonly string[],
  isWhole: boolean,
): Promise<ChangedFileDiff[]> {
  // By these ids a page says later what it showed.
  const fullIds = rev === uncommittedRevision
  const read = async (some: readonly string[], context?: number) =>
    (await repo.diff.getDiff(rev, from, { paths: some, context, renames: true, fullIds, errors: 'throw' }))?.contents ??
    ''
  const parse = (text: string, { length }: readonly string[]) =>
    parseDiffWithBudget(text, maxFileDiffLength * length).files

  if (isWhole) return parse(await read(paths, allContextLines), paths)

  // That variable overrides the number of context lines, which trimming must know.
  const trimmed =
    !process.env.GIT_DIFF_OPTS &&
    trimDiffContext(await read(paths, readContextLines), { maxSectionBytes: 3 * maxFileDiffLength })
  if (!trimmed) return parse(await read(paths), paths)

  const files = parse(trimmed.contents, paths).map((file, at) => {
    const surround = trimmed.surround[at]
    return surround && file.hunks.length > 0 ? { ...file, surround } : file
  })
  if (trimmed.oversized.length === 0) return files
  const oversized = [...new Set(trimmed.oversized.flatMap(({ header }) => sectionPaths(header)))]
  return mergeRereadFiles(files, trimmed.oversized, parse(await read(oversized), oversized))
}

/** Git calls a file deleted that has left the index, also when there is one in its place again, which it doesn't track. */
async function compareRecreated(
  repo: RepositoryHandle,
  { rev, from }: Comparison,
  files: readonly ChangedFileDiff[],
  isWhole: boolean,
): Promise<ChangedFileDiff[]> {
  const deleted = files.flatMap(({ path, status }) => (status === 'deleted' ? [path] : []))
  if (rev !== uncommittedRevision || deleted.length === 0) return [...files]
  const untracked = new Set((await repo.status.getUntrackedFiles({ paths: deleted })).map(({ path }) => path))
  const compared = await Promise.all(
    files.map(async (file) => {
      if (!untracked.has(file.path)) return [file]
      const options = { paths: [file.path], context: isWhole ? allContextLines : undefined, errors: 'throw' } as const
      const diff = await repo.diff.getDiff(rev, `${from}:${file.path}`, options)
      return parseDiffWithBudget(diff?.contents ?? '').files
    }),
  )
  return compared.flat()
}

/**
 * Joins what git tells twice of a file that became a link, or a link that became a file: that one is deleted, and one
 * is added.
 */
function joinTypeChanges(files: readonly ChangedFileDiff[]): ChangedFileDiff[] {
  const joined: ChangedFileDiff[] = []
  for (const file of files) {
    const before = joined.at(-1)
    if (before?.path === file.path) joined[joined.length - 1] = joinSections(before, file)
    else joined.push(file)
  }
  return joined
}

function joinSections(removed: ChangedFileDiff, added: ChangedFileDiff): ChangedFileDiff {
  const { path, deletions, oldMode } = removed
  const { additions, mode, id } = added
  const truncated = removed.truncated ?? added.truncated
  const [before, after] = [removed.hunks[0], added.hunks[0]]
  const rangeOf = (header: string, at: 1 | 2) => header.split(' ')[at]!
  const whole = before &&
    after && {
      header: `@@ ${rangeOf(before.header, 1)} ${rangeOf(after.header, 2)} @@`,
      body: `${before.body}\n${after.body}`,
    }
  const hunk = whole ?? before ?? after
  return {
    path,
    status: 'type-changed',
    additions,
    deletions,
    hunks: truncated || !hunk ? [] : [hunk],
    ...(oldMode && { oldMode }),
    ...(mode && { mode }),
    ...(id && { id }),
    ...(truncated && { truncated }),
  }
}
