import type { LandedFile, LandedGroup, LandedOnTarget } from '#common/git/branch-sync.ts'
import type { DiffSummaryFile } from '#common/git/diffs.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'

export const incomingFilters = ['conflict', 'overlap', 'all'] as const
export type IncomingFilter = (typeof incomingFilters)[number]

/** `theirs`: only the target changed it. `overlap`: both did. `conflict`: an update would stop at it. */
export type IncomingFate = 'theirs' | 'overlap' | 'conflict'

interface OwnChanges {
  /** The files that the branch's commits and the working tree change. */
  changed: ReadonlySet<string>
  conflicting: ReadonlySet<string>
  /** What the branch calls files now, by what the target calls them. */
  renamed: ReadonlyMap<string, string>
}

export function fateOfIncoming(
  { path, oldPath = path }: LandedFile,
  { changed, conflicting, renamed }: OwnChanges,
): IncomingFate {
  const names = [path, oldPath, renamed.get(oldPath) ?? oldPath]
  if (names.some((name) => conflicting.has(name))) return 'conflict'
  return names.some((name) => changed.has(name)) ? 'overlap' : 'theirs'
}

export interface IncomingScope {
  rows: readonly DiffSummaryFile[]
  keys: readonly FileKey[]
  totals: { files: number; additions: number; deletions: number }
}

/** The files of the target's new commits that pass the filter. */
export function incomingScope(
  files: readonly LandedFile[],
  filter: IncomingFilter,
  fateOf: (file: LandedFile) => IncomingFate,
): IncomingScope {
  const kept = files
    .filter(
      (file) => filter === 'all' || fateOf(file) === 'conflict' || (filter === 'overlap' && fateOf(file) !== 'theirs'),
    )
    .toSorted((one, other) => (one.path < other.path ? -1 : 1))
  const sum = (pick: (file: LandedFile) => number | undefined) =>
    kept.reduce((total, file) => total + (pick(file) ?? 0), 0)
  return {
    rows: kept.map((file) => ({ ...file, hunks: [] })),
    keys: kept.map(({ path }) => ({ path, section: 'incoming' })),
    totals: {
      files: kept.length,
      additions: sum(({ additions }) => additions),
      deletions: sum(({ deletions }) => deletions),
    },
  }
}

export const countFates = (files: readonly LandedFile[], fateOf: (file: LandedFile) => IncomingFate) => {
  const fates = files.map(fateOf)
  return {
    conflict: fates.filter((fate) => fate === 'conflict').length,
    overlap: fates.filter((fate) => fate !== 'theirs').length,
    all: fates.length,
  }
}

/** Commits that the person turns to may have no files of the kind that was chosen before. */
export const offeredFilter = (
  chosen: IncomingFilter,
  counts: Record<IncomingFilter, number>,
  isChecking: boolean,
): IncomingFilter => (counts[chosen] > 0 || (chosen === 'conflict' && isChecking) ? chosen : 'all')

/** The new commits that are shown: `all`, or the `groupKey` of those that came together. */
export type IncomingGroup = string

/** Stays the same while the target gains more commits. */
export const groupKey = ({ pullRequest, commits }: LandedGroup): IncomingGroup =>
  pullRequest === null ? (commits[0]?.sha ?? '') : `#${pullRequest}`

export const findGroup = (groups: readonly LandedGroup[], chosen: IncomingGroup): LandedGroup | undefined =>
  groups.find((group) => groupKey(group) === chosen)

export function groupOf({ groups, files, mergeBaseSha, targetTipSha }: LandedOnTarget, chosen: IncomingGroup) {
  const group = findGroup(groups, chosen)
  // Commits that others lie between have no range of their own.
  return group?.range
    ? { files: group.files, range: group.range }
    : { files, range: { from: mergeBaseSha, to: targetTipSha } }
}
