/** One text of a shown item: of a diff the text before or after, or a whole file. */
export interface DocumentReference {
  itemId: string
  side: 'old' | 'new' | 'file'
}

export interface CodePosition {
  /** From 1. */
  line: number
  /** From 0. */
  column: number
}

/** Line numbers start at 1. */
export type DiffRow =
  /** `gap`: outside every hunk. */
  | { kind: 'context'; oldLine: number; newLine: number; gap?: true }
  | { kind: 'deletion'; oldLine: number }
  | { kind: 'addition'; newLine: number }

export interface DocumentModel {
  /** Absent while only a part of the text is known. */
  lineCount?: number
  eol: string
  finalEol: boolean
  /** Nothing for a line that isn't held. */
  lineText: (line: number) => string | undefined
  /** In order. */
  heldLines: () => Iterable<number>
}

export type ItemDocuments =
  | { kind: 'file'; file: DocumentModel }
  | { kind: 'diff'; old: DocumentModel; new: DocumentModel; rows: readonly DiffRow[] }

export interface CodeSelection {
  doc: DocumentReference
  anchor: CodePosition
  active: CodePosition
}
