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
  /** Only for a rename. */
  oldPath?: string
  status: ChangedFileStatus
  additions: number
  deletions: number
  /** Empty for a binary file and for a placeholder. */
  hunks: ChangedFileHunk[]
  /** Octal digits. */
  mode?: string
  oldMode?: string
  /** On a placeholder: the file itself was too large, or the diff's budget was spent before it. */
  truncated?: { cause: 'file' | 'diff'; patchBytes: number }
}

/** Lines next to a file's hunks that came with the diff, so that a view can expand a small gap without a read. */
export interface DiffSurround {
  /** The one to three lines between hunk `at` and the hunk before it, or the top of the file. */
  before: { at: number; lines: string[] }[]
  /** From the last hunk to the end of the file; absent when that end is not known to be near. */
  after?: string[]
  /** The last of the `after` lines has no line break. */
  afterUnterminated?: boolean
}

export interface DiffSearchMatch {
  path: string
  matches: number
}
