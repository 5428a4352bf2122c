import type { CodeView } from '@pierre/diffs'
import type { ItemDocuments } from '../code-documents.ts'
import { diffNotesOf, isPlaceholderDiff } from '../patch/file-diffs.ts'
import { splitLines, type FullTexts } from '../patch/full-texts.ts'
import { diffItemModel } from '../rows/diff-rows.ts'
import { wholeDocument } from '../rows/document-model.ts'
import type { EditorAdapter, SelectionSurface } from '../selection-surface.ts'
import type { ViewerAnnotation, ViewerItem } from '../viewer-item.ts'

export type Viewer = CodeView<ViewerAnnotation>

interface SurfaceParts {
  root: HTMLElement
  viewer: Viewer
  items: () => readonly ViewerItem[]
  texts: FullTexts
  armedEditor: (itemId: string) => EditorAdapter | undefined
  onRowsChanged: SelectionSurface['onRowsChanged']
}

const fileDocuments = new WeakMap<object, ItemDocuments>()
/** By the list of lines: the renderer puts others into a diff when it gets the whole texts. */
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
  return {
    root,
    get scroller() {
      return viewer.getContainerElement() ?? null
    },
    hosts: () => viewer.getRenderedItems().map(({ id, element }) => ({ itemId: id, element })),
    itemOrder: () => items().map(({ id }) => id),
    documents(itemId) {
      const item = find(itemId)
      return item && documentsOf(item, texts)
    },
    armedEditor,
    wholeRange: () => ({ start: { line: 1, column: 0 }, end: { line: Infinity, column: Infinity } }),
    revealPosition(doc, { line }, { align, focus }) {
      const { itemId: id } = doc
      const side = doc.side === 'old' ? 'deletions' : 'additions'
      const rendered = viewer.getRenderedItems().find((item) => item.id === id)
      if (rendered?.type === 'diff') unfold(rendered.instance, line, side)
      const target = doc.side === 'file' ? {} : { side: side as 'deletions' | 'additions' }
      viewer.scrollTo({ type: 'line', id, lineNumber: line, align, ...target })
      if (focus) root.focus({ preventScroll: true })
    },
    async loadFullText({ itemId }) {
      const item = find(itemId)
      if (item?.type === 'diff') await texts.load(item.fileDiff)
    },
    onRowsChanged,
  }
}

type Unfolding = Extract<ReturnType<Viewer['getRenderedItems']>[number], { type: 'diff' }>['instance']

function unfold(instance: Unfolding, line: number, side: 'deletions' | 'additions') {
  if (instance.isLineInCollapsedContext(line, side)) instance.revealLine(line, side)
}
