/** One text of a shown item: of a diff the text before or after, or a whole file. */
export interface DocumentReference {
  itemId: string
  side: 'old' | 'new' | 'file'
}

export const isSameDocument = (one: DocumentReference, other: DocumentReference): boolean =>
  one.itemId === other.itemId && one.side === other.side

export interface CodePosition {
  /** From 1. */
  line: number
  /** From 0. */
  column: number
}

export const comparePositions = (one: CodePosition, other: CodePosition): number =>
  one.line - other.line || one.column - other.column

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

export interface DiffItemModel {
  kind: 'diff'
  old: DocumentModel
  new: DocumentModel
  rows: readonly DiffRow[]
  partial: boolean
  /** Unchanged lines outside the hunks aren't held. */
  hasUnheldContext: boolean
  /** Lines of the new text that a search of the changes doesn't cover. */
  unsearched?: ReadonlySet<number>
}

export type ItemDocuments = { kind: 'file'; file: DocumentModel } | DiffItemModel

export const documentOf = (documents: ItemDocuments | undefined, side: DocumentReference['side']) => {
  if (documents?.kind === 'file') return side === 'file' ? documents.file : undefined
  return side === 'file' ? undefined : documents?.[side]
}

export interface CodeSelection {
  doc: DocumentReference
  anchor: CodePosition
  active: CodePosition
}

export const orderSelection = ({ anchor, active }: Pick<CodeSelection, 'anchor' | 'active'>) =>
  comparePositions(anchor, active) <= 0 ? { start: anchor, end: active } : { start: active, end: anchor }
