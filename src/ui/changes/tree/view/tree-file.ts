import type { ReactNode } from 'react'
import type { ChangedFileStatus } from '#common/git/diffs.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import type { DirectoryNode } from '../model/build-tree.ts'

export interface TreeFile {
  key: FileKey
  /** Absent for an unchanged file. */
  status?: ChangedFileStatus | undefined
  oldPath?: string | undefined
  /** Absent where nobody counted. */
  additions?: number | undefined
  deletions?: number | undefined
  isConflicted?: boolean
  isSymlink?: boolean
  /** Git ignores it. */
  tone?: 'muted'
}

/** What a row stands for. A folder's path ends in a slash. */
export type RowTarget =
  | { kind: 'file'; path: string; file: TreeFile }
  | { kind: 'folder'; path: string; node: DirectoryNode }

export interface CommentCount {
  count: number
  /** Empty where the badge needs no name. */
  label: string
}

/** What the host of a tree adds to its rows. */
export interface RowParts {
  /** A row is drawn again when its key changes, or its place. */
  renderKey: (target: RowTarget) => string
  /** Stands before the name. Without it no row has a cell there. */
  leading?: ((target: RowTarget) => ReactNode) | undefined
  /** Gets whether the row is the tree's tab stop. */
  actions?: ((target: RowTarget, isTabStop: boolean) => ReactNode) | undefined
  comments?: ((path: string) => CommentCount | undefined) | undefined
  /** Shown after the path in a file's tooltip. */
  notes?: ((path: string) => readonly string[]) | undefined
}
