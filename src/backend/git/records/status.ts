import { stagedRevision } from '#common/git/revisions.ts'
import {
  _GitFileChange,
  isConflictStatus,
  type GitChangeLetter,
  type GitConflictStatus,
  type GitFileStatus,
  type GitSubmoduleIds,
} from './file-change.ts'

export interface GitTrackingState {
  ahead: number
  behind: number
}

export interface GitStatusFile {
  repoPath: string
  /** An untracked or ignored folder ends in a slash. */
  path: string
  originalPath?: string
  /** The conflict, else the index's letter, else the working tree's. */
  status: GitFileStatus | '!'
  /** Git's X letter. Absent when blank, and for an untracked, ignored or unmerged file. */
  indexStatus?: GitChangeLetter
  /** Git's Y letter: `?` for an untracked file, `!` for an ignored one. Absent when blank or unmerged. */
  workingTreeStatus?: GitChangeLetter | '!'
  conflictStatus?: GitConflictStatus
  staged: boolean
  /** There are changes in the working tree. */
  wip: boolean
  conflicted: boolean
  submodule?: GitSubmoduleIds
  /** Mode and id in the index, of a staged file. Null where it is deleted there. */
  stagedId?: string | null
  /** All that is new in the working tree of the submodule are untracked files: no diff shows them, and none can be staged. */
  hasOnlyUntracked?: boolean
}

export interface GitStatus {
  repoPath: string
  /** As git prints it: `(detached)` without a branch, empty when it was not asked for. */
  branch: string
  /** `(initial)` before the first commit; empty in version 1 of git's format. */
  sha: string
  files: GitStatusFile[]
  upstream?: { name: string; missing: boolean; state: GitTrackingState }
}

/** `code` is git's XY pair. Version 1 writes a blank for "unchanged", version 2 a dot. */
export function createStatusFile(
  repoPath: string,
  code: string,
  path: string,
  more: Pick<GitStatusFile, 'originalPath' | 'submodule' | 'hasOnlyUntracked' | 'stagedId'> = {},
): GitStatusFile {
  const conflictStatus = isConflictStatus(code) ? code : undefined
  const letter = (at: number) =>
    conflictStatus || code[at] === ' ' || code[at] === '.' ? undefined : (code[at] as GitChangeLetter)
  const indexStatus = code === '??' || code === '!!' ? undefined : letter(0)
  const workingTreeStatus = letter(1)
  return {
    repoPath,
    path,
    ...more,
    status: conflictStatus ?? indexStatus ?? workingTreeStatus ?? 'M',
    indexStatus,
    workingTreeStatus,
    conflictStatus,
    staged: indexStatus !== undefined,
    wip: workingTreeStatus !== undefined,
    conflicted: conflictStatus !== undefined,
  }
}

/** Git's two characters again, with a blank for "unchanged". */
export function statusFileCode({ conflictStatus, indexStatus, workingTreeStatus }: GitStatusFile): string {
  if (workingTreeStatus === '?') return '??'
  return conflictStatus ?? `${indexStatus ?? ' '}${workingTreeStatus ?? ' '}`
}

/** A file that is staged and changed again is two changes: the working tree's against the index, and the index's. */
export function statusFileToChanges(file: GitStatusFile): _GitFileChange[] {
  const { repoPath, path, status, originalPath } = file
  if (status === '!') return []
  const change = (previousSha: string, staged: boolean) =>
    new _GitFileChange({ repoPath, path, status, originalPath, previousSha, staged })
  if (file.conflicted) return [change('HEAD', false)]
  return [
    ...(file.wip ? [change(file.staged ? stagedRevision : 'HEAD', false)] : []),
    ...(file.staged ? [change('HEAD', true)] : []),
  ]
}
