import type { Hunk } from '@pierre/diffs'
import type { CodePosition, DocumentReference, ItemDocuments } from './code-documents.ts'

/** Where a shown item is drawn, in a shadow root of its own. */
export interface CodeHost {
  itemId: string
  element: HTMLElement
}

/** An item's text while it is edited in place. */
export interface EditorAdapter {
  lineCount: number
  eol: string
  version: number
  getLineText: (line: number) => string
  /** What differs now; nothing for a whole file. */
  hunks: () => readonly Hunk[] | undefined
  /** Answers false when the editor refuses. @uncalled */
  setSelection: (start: CodePosition, end: CodePosition) => boolean
  selection: () => { start: CodePosition; end: CodePosition } | undefined
}

/** What a view of code offers to those who select, copy, search and comment in it. */
export interface SelectionSurface {
  root: HTMLElement
  scroller: HTMLElement | null
  hosts: () => readonly CodeHost[]
  itemOrder: () => readonly string[]
  documents: (itemId: string) => ItemDocuments | undefined
  armedEditor: (itemId: string) => EditorAdapter | undefined
  wholeRange: (doc: DocumentReference) => { start: CodePosition; end: CodePosition } | undefined
  revealPosition: (doc: DocumentReference, position: CodePosition, options: RevealOptions) => void
  /** Opens the fold that hides a line of a drawn file, without leading there. */
  unfoldLine: (doc: DocumentReference, line: number) => void
  /** Rejects when the rest of the text can't be read. */
  loadFullText: (doc: DocumentReference) => Promise<void>
  /** Answers the function that ends it. */
  onRowsChanged: (listener: () => void) => () => void
}

export interface RevealOptions {
  align: 'nearest' | 'center'
  focus: boolean
}
