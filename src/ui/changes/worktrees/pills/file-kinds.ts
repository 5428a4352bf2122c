/*
 * Reduces a git status to one kind for each changed path, and words the number of files of a kind.
 * A map keyed by path keeps each file single, and the order in which the groups fill it decides
 * which kind wins.
 */
import type { StatusAnswer, StatusFileKind } from '#common/git/status.ts'
import type { Translator } from '#contract/messages/translator.ts'

export type ChangedFileKind = Exclude<StatusFileKind, 'copied'> | 'untracked'

export interface ChangedFile {
  path: string
  kind: ChangedFileKind
}

const kindOf = (status: StatusFileKind): ChangedFileKind => (status === 'copied' ? 'renamed' : status)

/** Each file of a working tree once, by path. */
export function listFileKinds(status: StatusAnswer | undefined): ChangedFile[] {
  if (!status) return []
  const kinds = new Map<string, ChangedFileKind>()
  // Unstaged entries come second and overwrite: a file staged as added and then modified is listed
  // as modified.
  for (const entry of [...status.staged, ...status.unstaged]) kinds.set(entry.path, kindOf(entry.status))
  // getOrInsert leaves a kind that is already there, so untracked and conflicted entries only fill
  // gaps.
  for (const path of status.untracked) kinds.getOrInsert(path, 'untracked')
  for (const { path, kind } of status.conflicted) {
    kinds.getOrInsert(path, kind === 'both-deleted' ? 'deleted' : 'modified')
  }
  return [...kinds]
    .map(([path, kind]) => ({ path, kind }))
    .toSorted((one, other) => (one.path < other.path ? -1 : one.path > other.path ? 1 : 0))
}

/**
 * Has no entry for type-changed, which is why kindCountText returns before the lookup.
 */
const kindKeys = {
  modified: 'dashboard.preview.worktree.tipKindModified',
  added: 'dashboard.preview.worktree.tipKindAdded',
  deleted: 'dashboard.preview.worktree.tipKindDeleted',
  renamed: 'dashboard.preview.worktree.tipKindRenamed',
  untracked: 'dashboard.preview.worktree.tipKindUntracked',
} as const

/** Nothing for a kind that isn't told apart. */
export const kindCountText = (t: Translator, kind: ChangedFileKind, count: number): string | undefined =>
  kind === 'type-changed' ? undefined : t(kindKeys[kind], { count })
