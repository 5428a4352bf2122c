import type { DiffSummary, DiffSummaryFile } from '#common/git/diffs.ts'
import type { WorkingTreeStatus } from '#common/git/status.ts'

const byCode = (one: { path: string }, other: { path: string }) =>
  one.path < other.path ? -1 : one.path > other.path ? 1 : 0

/**
 * Git compares the files on disk with the last commit. That leaves out some conflicted files, and staged changes that were
 * taken back on disk since, which a commit would have all the same. Answers the same rows when none is missing.
 */
export function addIndexOnlyFiles(
  files: readonly DiffSummaryFile[],
  { conflicted, staged, unstaged }: Pick<WorkingTreeStatus, 'conflicted' | 'staged' | 'unstaged'>,
): readonly DiffSummaryFile[] {
  const known = new Set(files.map(({ path }) => path))
  const inIndex = new Set(staged.map(({ path }) => path))
  const missing = [
    ...conflicted.map(({ path, kind }) => ({ path, isGone: kind === 'both-deleted' })),
    ...unstaged.flatMap(({ path, status }) => (inIndex.has(path) ? [{ path, isGone: status === 'deleted' }] : [])),
  ]
    .filter(({ path }) => !known.has(path))
    .map(({ path, isGone }) => ({ path, status: isGone ? ('deleted' as const) : ('modified' as const), hunks: [] }))
  return missing.length === 0 ? files : [...files, ...missing].sort(byCode)
}

/** Adds the files of untracked folders that are shown. Answers the same summary when there are none. */
export function addListedFiles(summary: DiffSummary, listings: ReadonlyMap<string, readonly string[]>): DiffSummary {
  const known = new Set(summary.files.map(({ path }) => path))
  const added: DiffSummaryFile[] = []
  for (const [folder, paths] of listings) {
    for (const path of paths) {
      if (path.endsWith('/') || !path.startsWith(folder) || known.has(path)) continue
      known.add(path)
      added.push({ path, status: 'added', hunks: [] })
    }
  }
  return added.length === 0 ? summary : { ...summary, files: [...summary.files, ...added].sort(byCode) }
}
