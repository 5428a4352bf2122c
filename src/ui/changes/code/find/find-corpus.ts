import type { DiffRow, DocumentModel, DocumentReference, ItemDocuments } from '../code-documents.ts'
import type { EditorAdapter } from '../selection-surface.ts'
import { buildDiffRows } from '../rows/diff-rows.ts'

export type FindScope = 'changes' | 'files'

/** One line that can match. */
export interface SearchUnit {
  doc: DocumentReference
  line: number
  text: string
}

/** Every item of the view is there, in order, also one without units. */
export interface FindCorpus {
  units: readonly SearchUnit[]
  /** Where each item's units begin. */
  firstUnits: ReadonlyMap<string, number>
  places: ReadonlyMap<string, number>
}

export interface CorpusItem {
  id: string
  documents: ItemDocuments | undefined
  /** While the item is edited. */
  editor: EditorAdapter | undefined
}

export function buildCorpus(items: readonly CorpusItem[], scope: FindScope): FindCorpus {
  const units: SearchUnit[] = []
  const firstUnits = new Map<string, number>()
  const places = new Map<string, number>()
  for (const item of items) {
    places.set(item.id, places.size)
    firstUnits.set(item.id, units.length)
    // One by one: a list of all would be too long for a call's arguments.
    for (const unit of item.editor ? editedUnits(item, item.editor, scope) : unitsOf(item, scope)) units.push(unit)
  }
  return { units, firstUnits, places }
}

interface ItemSides {
  itemId: string
  old: DocumentModel
  current: Pick<DocumentModel, 'lineText'>
  /** Where the text after the change stands: on a diff's new side, or in the file itself. */
  side: 'new' | 'file'
}

function unitOf({ itemId, old, current, side }: ItemSides, row: DiffRow): SearchUnit[] {
  const isOld = row.kind === 'deletion'
  const line = isOld ? row.oldLine : row.newLine
  const text = (isOld ? old : current).lineText(line)
  return text === undefined ? [] : [{ doc: { itemId, side: isOld ? 'old' : side }, line, text }]
}

function unitsOf({ id: itemId, documents }: CorpusItem, scope: FindScope): SearchUnit[] {
  if (!documents) return []
  if (documents.kind === 'file') {
    const { file } = documents
    return Array.from(file.heldLines(), (line) => ({ doc: { itemId, side: 'file' }, line, text: file.lineText(line)! }))
  }
  const { old, new: current, rows, unsearched } = documents
  const isLeftOut = (row: DiffRow) =>
    row.kind === 'context' && (row.gap === true || unsearched?.has(row.newLine) === true)
  return rows.flatMap((row) =>
    scope === 'changes' && isLeftOut(row) ? [] : unitOf({ itemId, old, current, side: 'new' }, row),
  )
}

/** The text is the editor's; lines that the diff removed stand where they were. */
function editedUnits({ id: itemId, documents }: CorpusItem, editor: EditorAdapter, scope: FindScope): SearchUnit[] {
  const { lineCount } = editor
  const current = { lineText: (line: number) => (line <= lineCount ? editor.getLineText(line) : undefined) }
  const allLines = (side: 'new' | 'file') =>
    Array.from({ length: lineCount }, (_, at): SearchUnit => {
      return { doc: { itemId, side }, line: at + 1, text: editor.getLineText(at + 1) }
    })
  if (documents?.kind !== 'diff') return allLines('file')
  const sides: ItemSides = { itemId, old: documents.old, current, side: 'new' }
  const hunks = editor.hunks()
  const rows = hunks ? buildDiffRows(hunks) : documents.rows
  if (scope === 'changes' && hunks) return rows.flatMap((row) => unitOf(sides, row))

  const removedBefore = new Map<number, SearchUnit[]>()
  let run: SearchUnit[] = []
  for (const row of rows) {
    if (row.kind === 'deletion') run.push(...unitOf(sides, row))
    else if (run.length > 0) {
      removedBefore.set(row.newLine, run)
      run = []
    }
  }
  return [...allLines('new').flatMap((unit) => [...(removedBefore.get(unit.line) ?? []), unit]), ...run]
}
