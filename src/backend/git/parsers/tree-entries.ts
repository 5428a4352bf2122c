/*
 * Reads the NUL-separated listings of the index and of trees. `readEntries` cuts each entry into
 * fields and a path, and the parsers for index files, conflicts and trees map those to their
 * records inside a timed log scope. Conflicts go one step further: the entries of one path are
 * grouped, laid out by stage, and the status follows from which stages are there.
 */
import { StringDelimiterIterator } from '#common/collections/iterators.ts'
import { conflictStates, type GitConflictStatus } from '#backend/git/records/file-change.ts'
import { timedListParse } from './timed-parse.ts'

/** What each stage of the index is, by its number. */
const indexVersions = ['normal', 'base', 'current', 'incoming'] as const

export interface GitIndexEntry {
  mode: string
  oid: string
  path: string
  version: (typeof indexVersions)[number]
}

export type GitConflictSide = Omit<GitIndexEntry, 'path'>

/**
 * A side is absent when the index has no entry for that stage, which means the file does not exist
 * there.
 */
export interface GitConflictFile {
  path: string
  repoPath: string
  status: GitConflictStatus
  conflictStatus: GitConflictStatus
  base?: GitConflictSide
  /** Ours. */
  current?: GitConflictSide
  /** Theirs. */
  incoming?: GitConflictSide
}

export interface GitTreeEntry {
  /** The revision that was listed. */
  ref: string
  oid: string
  path: string
  /** In bytes; 0 for what is no file. */
  size: number
  /** `blob`, `tree`, or `commit` for a submodule. */
  type: string
}

/** Entries end with NUL, and hold fields, a tab and the path. */
function* readEntries(output: string): Generator<{ fields: string[]; path: string }> {
  for (const entry of new StringDelimiterIterator(output, '\0')) {
    // The first tab ends the fields; later ones belong to the path. An entry without a tab is
    // skipped.
    const tab = entry.indexOf('\t')
    if (tab >= 0) yield { fields: entry.slice(0, tab).split(/ +/), path: entry.slice(tab + 1) }
  }
}

/**
 * Stage `2` becomes `current`. A stage that is missing or out of range counts as `normal`.
 */
const readIndexEntries = (output: string): GitIndexEntry[] =>
  Array.from(readEntries(output), ({ fields: [mode = '', oid = '', stage], path }) => ({
    mode,
    oid,
    path,
    version: indexVersions[Number(stage)] ?? 'normal',
  }))

/** Reads `git ls-files -z --stage`. */
export const parseLsFiles = (output: string): GitIndexEntry[] =>
  timedListParse('Git.parseLsFiles', 'files', output, readIndexEntries)

/** Reads `git ls-files -z --unmerged`. */
export function parseConflictFiles(output: string, repoPath: string): GitConflictFile[] {
  return timedListParse('Git.parseConflictFiles', 'conflict files', output, (text) =>
    Array.from(
      Map.groupBy(readIndexEntries(text), ({ path }) => path),
      ([path, entries]) => {
        const sides: Pick<GitConflictFile, 'base' | 'current' | 'incoming'> = {}
        // A path has up to three unmerged entries, one for each stage, and each fills the side of
        // its name. Entries of stage 0 are no part of a conflict.
        for (const { mode, oid, version } of entries) if (version !== 'normal') sides[version] = { mode, oid, version }
        const status = conflictStatusOf(sides)
        return { path, repoPath, status, conflictStatus: status, ...sides }
      },
    ),
  )
}

/**
 * The base decides between a change and an addition: with only `current` left, a base means that
 * they deleted the file, and no base that we added it.
 */
function conflictStatusOf({ base, current, incoming }: Pick<GitConflictFile, 'base' | 'current' | 'incoming'>) {
  if (current && incoming) return base ? conflictStates.ModifiedByBoth : conflictStates.AddedByBoth
  if (current) return base ? conflictStates.DeletedByThem : conflictStates.AddedByUs
  if (incoming) return base ? conflictStates.DeletedByUs : conflictStates.AddedByThem
  return conflictStates.DeletedByBoth
}

/** Reads `git ls-tree -lz`. */
export function parseTree(output: string, ref: string): GitTreeEntry[] {
  // Git pads the size with blanks, which is why fields are split at runs of them. It prints `-`
  // for trees and submodules, which is no number and becomes 0.
  return timedListParse('Git.parseTree', 'trees', output, (text) =>
    Array.from(readEntries(text), ({ fields: [, type = 'blob', oid = '', size], path }) => ({
      ref,
      oid,
      path,
      size: Number(size) || 0,
      type,
    })),
  )
}
