/*
 * Puts the renderer's viewer behind the interface that the selection code works with, and turns
 * viewer items into documents of lines. An item is looked up by its id in the current list, and
 * its documents are built at first use and kept weakly by the file object or the list of lines
 * they came from. Revealing a place is handed to `createReveal`, which gets the same lookup, so
 * both agree on what a line number means.
 */
import type { CodeView } from '@pierre/diffs'
import type { ItemDocuments } from '../code-documents.ts'
import { diffNotesOf, isPlaceholderDiff } from '../patch/file-diffs.ts'
import { splitLines, type FullTexts } from '../patch/full-texts.ts'
import { diffItemModel } from '../rows/diff-rows.ts'
import { wholeDocument } from '../rows/document-model.ts'
import type { EditorAdapter, SelectionSurface } from '../selection-surface.ts'
import type { ViewerAnnotation, ViewerItem } from '../viewer-item.ts'
import { createReveal, rendererSide } from './reveal.ts'

export type Viewer = CodeView<ViewerAnnotation>

interface SurfaceParts {
  root: HTMLElement
  viewer: Viewer
  /**
   * A function, so that a changed list of items needs no new surface.
   */
  items: () => readonly ViewerItem[]
  texts: FullTexts
  armedEditor: (itemId: string) => EditorAdapter | undefined
  onRowsChanged: SelectionSurface['onRowsChanged']
}

const fileDocuments = new WeakMap<object, ItemDocuments>()
/** The documents of a diff, by its list of lines: the renderer puts others into a diff when it gets the whole texts. */
const diffDocuments = new WeakMap<readonly string[], ItemDocuments>()

/** Nothing while the item's lines aren't read. */
export function documentsOf(item: ViewerItem, texts: FullTexts): ItemDocuments | undefined {
  if (item.type === 'file') {
    const { file } = item
    return fileDocuments.getOrInsertComputed(file, () => ({
      kind: 'file',
      file: wholeDocument(splitLines(file.contents)),
    }))
  }
  const { fileDiff } = item
  if (isPlaceholderDiff(fileDiff)) return undefined
  const whole = texts.wholeDiff(fileDiff) ?? fileDiff
  // A deleted file is looked up by its old lines, any other by its new ones. When the whole texts
  // bring another list, the documents of the patch are no longer found and new ones are built.
  const lines = whole.type === 'deleted' ? whole.deletionLines : whole.additionLines
  return diffDocuments.getOrInsertComputed(lines, () => diffItemModel(whole, diffNotesOf(fileDiff)?.foldedLines))
}

export function createCodeSurface({
  root,
  viewer,
  items,
  texts,
  armedEditor,
  onRowsChanged,
}: SurfaceParts): SelectionSurface {
  const find = (itemId: string) => items().find(({ id }) => id === itemId)
  const documents = (itemId: string) => {
    const item = find(itemId)
    return item && documentsOf(item, texts)
  }
  const reveal = createReveal({ viewer, documents, onRowsChanged })
  return {
    root,
    // Asked for at each access, since the viewer may have no container yet.
    get scroller() {
      return viewer.getContainerElement() ?? null
    },
    hosts: () => viewer.getRenderedItems().map(({ id, element }) => ({ itemId: id, element })),
    itemOrder: () => items().map(({ id }) => id),
    documents,
    armedEditor,
    // Needs no documents, so it also holds for an item whose lines aren't read.
    wholeRange: () => ({ start: { line: 1, column: 0 }, end: { line: Infinity, column: Infinity } }),
    revealPosition(doc, position, { align, focus }) {
      reveal(doc, position, align)
      // Without `preventScroll` the browser could scroll to the focused root and move away from
      // the place just revealed.
      if (focus) root.focus({ preventScroll: true })
    },
    unfoldLine({ itemId, side }, line) {
      const rendered = viewer.getRenderedItems().find(({ id }) => id === itemId)
      // A partial diff lacks the lines between its hunks, so there is nothing to unfold until the
      // whole texts are in it.
      if (rendered?.type !== 'diff' || side === 'file' || rendered.item.fileDiff.isPartial) return
      const { instance } = rendered
      const column = rendererSide(side)
      if (instance.isLineInCollapsedContext(line, column)) instance.revealLine(line, column)
    },
    async loadFullText({ itemId }) {
      const item = find(itemId)
      if (item?.type === 'diff') await texts.load(item.fileDiff)
    },
    onRowsChanged,
  }
}
