import type { FindOptions } from '#common/text/find-in-text.ts'
import type { UntrackedFolder } from './status.ts'

export type ChangedFileStatus = 'added' | 'deleted' | 'modified' | 'renamed' | 'copied' | 'type-changed'

export interface ChangedFileHunk {
  /** The `@@` line. */
  header: string
  /** The lines after the header, each with its marker `+`, `-` or a blank, joined by line breaks. */
  body: string
}

/** One file of a diff, as the views receive it. */
export interface ChangedFileDiff {
  path: string
  /** The earlier path of a renamed file. */
  oldPath?: string
  status: ChangedFileStatus
  additions: number
  deletions: number
  /** Empty for a binary file and for a placeholder. */
  hunks: ChangedFileHunk[]
  /** Octal digits. */
  mode?: string
  oldMode?: string
  /** Git's id of the new content, where the working tree was read. */
  id?: string
  /** Set on a placeholder: the file itself was too large, or the diff's budget was spent before it. */
  truncated?: { cause: 'file' | 'diff'; patchBytes: number }
  surround?: DiffSurround
}

/** Lines next to a file's hunks that came with the diff, so that a view can expand a small gap without a read. */
export interface DiffSurround {
  /** The one to three lines between hunk `at` and the hunk before it, or the top of the file. */
  before: { at: number; lines: string[] }[]
  /** The lines from the last hunk to the end of the file; absent when that end is not known to be near. */
  after?: string[]
  /** The last of the `after` lines has no line break. */
  afterUnterminated?: boolean
}

export interface DiffSearchMatch {
  path: string
  matches: number
}

/**
 * What is compared. `working`: the working tree with the last commit. `base`: the working tree with a commit, by default
 * the one where the branch left its base. `commit`: a commit with its first parent.
 */
export type DiffSource =
  | { kind: 'working' }
  | { kind: 'base'; baseSha?: string | null }
  | { kind: 'commit'; hash: string }
  | { kind: 'range'; from: string; to: string }

export interface DiffFileReference {
  path: string
  /** The earlier path of a renamed or copied file. */
  oldPath?: string
}

export interface Diff {
  files: ChangedFileDiff[]
}

/** A file without its lines, so `hunks` is empty. An untracked one has no counts. */
export type DiffSummaryFile = Omit<ChangedFileDiff, 'additions' | 'deletions'> &
  Partial<Pick<ChangedFileDiff, 'additions' | 'deletions'>> & {
    /** Identifies an untracked file, whose renames git doesn't tell: it keeps this id whatever it is called. */
    fileId?: string
  }

export interface DiffSummary {
  files: DiffSummaryFile[]
  /** Untracked folders, only where the working tree is compared. */
  untrackedFolders: UntrackedFolder[]
}

export interface DiffSearchTarget {
  source: DiffSource
  /** `changes`, the default, searches the hunks; `files` the whole of each changed file. */
  scope?: 'changes' | 'files'
}

export interface DiffSearchRequest extends DiffSearchTarget {
  query: string
  options?: FindOptions
}

export interface DiffSearchAnswer {
  files: DiffSearchMatch[]
  /** The diff was too large to be searched. */
  tooLarge?: true
  /** The whole files were too large, so only the hunks were searched. */
  narrowedToChanges?: true
}
