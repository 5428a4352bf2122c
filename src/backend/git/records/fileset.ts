import { _GitFileChange } from './file-change.ts'

export interface GitCommitFileset {
  /** Every file of the commit; absent while they are not loaded. */
  files?: _GitFileChange[]
  /** The commit was read for one path or folder. */
  filtered?: { files?: _GitFileChange[]; pathspec: string }
}

export interface GitCommitStats {
  additions: number
  deletions: number
  /** A count as git gives it, or the breakdown once the files are known. */
  files: number | { added: number; deleted: number; changed: number }
}

/** The one file that a filtered fileset is about. What it lacks is taken from the file chosen before. */
export function selectFile(
  filtered: GitCommitFileset['filtered'],
  previous: _GitFileChange | undefined,
  isUncommitted: boolean,
): _GitFileChange | undefined {
  if (!filtered?.pathspec || !filtered.files) return undefined
  const { files, pathspec } = filtered
  let candidates = files.length === 1 ? files : files.filter(({ path }) => path === pathspec)
  // Uncommitted work lists a file twice when it is staged and changed again.
  if (candidates.length > 1 && isUncommitted) candidates = [previous ?? candidates[0]!]
  if (candidates.length === 0) candidates = files.filter(({ path }) => path.startsWith(pathspec))
  const [file] = candidates
  if (!file || candidates.length > 1) return undefined
  return new _GitFileChange({
    repoPath: file.repoPath,
    path: file.path,
    status: file.status,
    originalPath: file.originalPath ?? previous?.originalPath,
    previousSha: file.previousSha ?? previous?.previousSha,
    stats: file.stats ?? previous?.stats,
    staged: file.staged ?? previous?.staged,
    range: file.range ?? previous?.range,
    mode: file.mode ?? previous?.mode,
    submodule: file.submodule ?? previous?.submodule,
  })
}

/** Files that were read without their line counts leave the known totals alone. */
export function sumFileStats(files: readonly _GitFileChange[], known: GitCommitStats | undefined): GitCommitStats {
  const breakdown = { added: 0, deleted: 0, changed: 0 }
  let additions = 0
  let deletions = 0
  for (const { status, stats } of files) {
    additions += stats?.additions ?? 0
    deletions += stats?.deletions ?? 0
    breakdown[status === 'A' || status === '?' ? 'added' : status === 'D' ? 'deleted' : 'changed']++
  }
  return {
    files: breakdown,
    additions: additions || (known?.additions ?? 0),
    deletions: deletions || (known?.deletions ?? 0),
  }
}
