/*
 * Scrolls the viewer to a line and then, where lines are wider than their block, sideways to the
 * column. If the line can't be reached yet, the view goes to the start of its item and the attempt
 * is repeated at each change of the rows, until it succeeds, the person turns the wheel or another
 * reveal begins. Folded lines are opened first, and for a partial diff the whole texts are brought
 * in before that.
 */
import { listen } from '#ui/foundation/helpers/dom-elements.ts'
import type { CodePosition, DiffItemModel, DocumentReference, ItemDocuments } from '../code-documents.ts'
import { isPlaceholderDiff } from '../patch/file-diffs.ts'
import { drawnLinesOf, lineOn, lineRange } from '../rows/drawn-lines.ts'
import type { RevealOptions, SelectionSurface } from '../selection-surface.ts'
import type { Viewer } from './code-surface.ts'

interface RevealParts {
  viewer: Viewer
  documents: (itemId: string) => ItemDocuments | undefined
  onRowsChanged: SelectionSurface['onRowsChanged']
}

const sideMarginPx = 40

/** Leads to a place also when its file isn't read or drawn yet, or folds the line away. */
export function createReveal({ viewer, documents, onRowsChanged }: RevealParts) {
  // Ends the wait of an earlier reveal, and does nothing when none is waiting. At most one waits
  // at a time.
  let endWaiting = () => {}

  const findRendered = (id: string) => viewer.getRenderedItems().find((item) => item.id === id)

  function scrollToLine({ itemId: id, side }: DocumentReference, lineNumber: number, align: RevealOptions['align']) {
    const target = { type: 'line', id, lineNumber, align } as const
    viewer.scrollTo(side === 'file' ? target : { ...target, side: rendererSide(side) })
  }

  /** Answers whether the view is at the line. */
  function tryReveal(doc: DocumentReference, line: number, align: RevealOptions['align']): boolean {
    const model = documents(doc.itemId)
    if (!model) return false
    const { side } = doc
    const isFolded = model.kind === 'diff' && side !== 'file' && isOutsideHunks(model, side, line)
    const rendered = findRendered(doc.itemId)
    if (isFolded) {
      // Unfolding needs the drawn instance. The false answer makes `reveal` scroll to the item,
      // which gets it drawn, and try again.
      if (rendered?.type !== 'diff') return false
      const { instance, item } = rendered
      // The file was just read, and the view still has what stood for it.
      if (isPlaceholderDiff(item.fileDiff)) return false
      if (item.fileDiff.isPartial) {
        // It reads the whole texts into the drawn diff, also when that can't be edited yet.
        const again = () => {
          const drawn = findRendered(doc.itemId)
          // Called on success and failure alike, so what counts is whether the diff is whole by
          // now. Without this check a failed load would start the same reveal over and over.
          if (drawn?.type === 'diff' && !drawn.item.fileDiff.isPartial) reveal(doc, { line, column: 0 }, align)
        }
        void instance.prepareForEditing().then(again, again)
        // Counts as done although the view hasn't moved: `again` carries on from here, so waiting
        // for rows as well would do the work twice.
        return true
      }
      const column = rendererSide(side)
      // Must come before the scroll, as a folded line has no row to scroll to.
      if (instance.isLineInCollapsedContext(line, column)) instance.revealLine(line, column)
    }
    scrollToLine(doc, line, align)
    return true
  }

  function revealColumn(doc: DocumentReference, { line, column }: CodePosition) {
    const element = findRendered(doc.itemId)?.element
    const drawn = element && drawnLinesOf({ itemId: doc.itemId, element }).find((each) => lineOn(each, doc) === line)
    const block = drawn?.element.closest<HTMLElement>('[data-code]')
    // Nothing to do when the block doesn't overflow, as with wrapped lines.
    if (!drawn || !block || block.scrollWidth <= block.clientWidth) return
    const { startContainer, startOffset } = lineRange(drawn.element, column, column)
    const caret = document.createRange()
    caret.setStart(startContainer, startOffset)
    const [{ left: x }, { left, right }] = [caret.getBoundingClientRect(), block.getBoundingClientRect()]
    // Moves only if the caret is outside the block or within 40 px of its edge, and then centres
    // it. In a block from 100 to 900, a caret at 880 lies beyond 860, so the block scrolls on by
    // 880 − 500 = 380.
    if (x < left + sideMarginPx || x > right - sideMarginPx) block.scrollLeft += x - (left + right) / 2
  }

  function reveal(doc: DocumentReference, position: CodePosition, align: RevealOptions['align']) {
    endWaiting()
    // Waits a frame, so that the line is drawn where the scroll has put it before it is measured.
    const finish = () => void requestAnimationFrame(() => revealColumn(doc, position))
    if (tryReveal(doc, position.line, align)) return finish()
    viewer.scrollTo({ type: 'item', id: doc.itemId, align: 'start' })
    const scroller = viewer.getContainerElement()
    const stops = [
      onRowsChanged(() => {
        if (!tryReveal(doc, position.line, align)) return
        endWaiting()
        finish()
      }),
      // Whoever scrolls on wants to be elsewhere by now.
      ...(scroller ? [listen(scroller, 'wheel', () => endWaiting(), { passive: true })] : []),
    ]
    endWaiting = () => {
      for (const stop of stops) stop()
      // Puts the empty function back, so that a second call doesn't stop the same listeners again.
      endWaiting = () => {}
    }
  }

  return reveal
}

export const rendererSide = (side: 'old' | 'new') => (side === 'old' ? 'deletions' : 'additions')

function isOutsideHunks(model: DiffItemModel, side: 'old' | 'new', line: number): boolean {
  // A partial diff has no rows for what it leaves out, so a line without text on that side counts
  // as outside. A whole diff has such lines as context rows marked `gap`.
  if (model.partial) return model.hasUnheldContext && model[side].lineText(line) === undefined
  return model.rows.some(
    (row) => row.kind === 'context' && row.gap === true && (side === 'old' ? row.oldLine : row.newLine) === line,
  )
}
