/*
 * Translates between the drawn DOM of code and positions in its documents. Data attributes on a
 * line and its block tell which side and line number it shows. From a point on the screen, the
 * browser's caret lookup is tried first, and measured boxes of lines serve where it finds no text.
 * Columns count characters of a line's text across all of its text nodes. Everything is read from
 * the DOM at the time of the call, so results hold only until the lines are drawn anew.
 */
import { isSameDocument, type CodePosition, type DocumentReference } from '../code-documents.ts'
import type { CodeHost } from '../selection-surface.ts'

interface DocumentLine {
  doc: DocumentReference
  line: number
}

/** What a drawn line shows. */
export interface LineReference extends DocumentLine {
  element: HTMLElement
  /** The two sides of the diff stand in one column. */
  unified: boolean
  /** The same unchanged line on the other side. */
  mirror?: DocumentLine
}

export interface LineGeometry {
  column: 'left' | 'right' | 'single'
  kind: 'removed' | 'added' | 'context' | 'file'
  /**
   * Left out when the line has no readable index.
   */
  rowIndex?: number
  block: HTMLElement
}

export interface PointPosition {
  doc: DocumentReference
  position: CodePosition
}

const blockSelector = '[data-code]'
const lineSelector = '[data-content] > [data-line]'

/** Whether an event's path leads through lines of code, and not through what stands between them. */
export const isInCodeText = (path: readonly EventTarget[]): boolean => {
  const has = (name: string) => path.some((target) => target instanceof HTMLElement && name in target.dataset)
  // An annotation can lie inside the content, so being in the content isn't enough.
  return has('content') && !has('lineAnnotation')
}

/**
 * Takes digits only: a missing, empty or signed value gives undefined rather than 0 or NaN.
 */
const wholeNumber = (text: string | undefined) => (text && /^\d+$/.test(text) ? Number(text) : undefined)

const isContextLine = ({ dataset: { lineType } }: HTMLElement) =>
  lineType === 'context' || lineType === 'context-expanded'

export function lineRefOfRowElement(element: HTMLElement, itemId: string): LineReference | undefined {
  const line = wholeNumber(element.dataset.line)
  const block = element.closest<HTMLElement>(blockSelector)
  if (line === undefined || !block) return undefined
  const reference = (side: 'old' | 'new', unified: boolean): LineReference => {
    // Only an unchanged line is the same on both sides; for a changed one the other number is
    // ignored.
    const other = isContextLine(element) ? wholeNumber(element.dataset.altLine) : undefined
    const mirror = other !== undefined && {
      doc: { itemId, side: side === 'old' ? 'new' : 'old' } as const,
      line: other,
    }
    return { element, doc: { itemId, side }, line, unified, ...(mirror && { mirror }) }
  }
  if ('deletions' in block.dataset) return reference('old', false)
  if ('additions' in block.dataset) return reference('new', false)
  // In one column, an unchanged line counts to the new side and has the old one as its mirror.
  if ('unified' in block.dataset) return reference(element.dataset.lineType === 'change-deletion' ? 'old' : 'new', true)
  // A block without a mark of a diff shows a plain file.
  return { element, doc: { itemId, side: 'file' }, line, unified: false }
}

export function rowGeometryOfLine({ element, doc, unified }: LineReference): LineGeometry | undefined {
  const block = element.closest<HTMLElement>(blockSelector)
  if (!block) return undefined
  const column = 'deletions' in block.dataset ? 'left' : 'additions' in block.dataset ? 'right' : 'single'
  const { lineType, lineIndex = '' } = element.dataset
  const changed = lineType === 'change-deletion' ? 'removed' : lineType === 'change-addition' ? 'added' : 'context'
  // The index may hold two numbers, the first for one column and the second for two. From "4,7" a
  // unified line takes 4 and any other 7; a lone "4" serves both.
  const [first, second = first] = lineIndex.split(',')
  const rowIndex = wholeNumber(unified ? first : second)
  return { column, kind: doc.side === 'file' ? 'file' : changed, ...(rowIndex !== undefined && { rowIndex }), block }
}

export const drawnLinesOf = ({ element, itemId }: CodeHost): LineReference[] =>
  Array.from(element.shadowRoot?.querySelectorAll<HTMLElement>(lineSelector) ?? []).flatMap(
    (line) => lineRefOfRowElement(line, itemId) ?? [],
  )

/** The place of a line's column among its texts. */
export function textPlaceAt(line: HTMLElement, column: number): { node: Node; offset: number } {
  const walker = document.createTreeWalker(line, NodeFilter.SHOW_TEXT)
  let rest = column
  let last: Text | undefined
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    // A column on the border of two texts stays at the end of the earlier one. With texts of 3 and
    // 5 characters, column 3 is offset 3 in the first, and column 4 is offset 1 in the second.
    if (rest <= node.length) return { node, offset: rest }
    rest -= node.length
    last = node
  }
  // A column past the end lands at the end of the last text; a line without texts gives the
  // element itself.
  return last ? { node: last, offset: last.length } : { node: line, offset: 0 }
}

export function lineRange(line: HTMLElement, start: number, end: number): StaticRange {
  const [from, to] = [textPlaceAt(line, start), textPlaceAt(line, end)]
  // A static range doesn't follow later changes of the DOM, so it must be made again after a
  // redraw.
  return new StaticRange({
    startContainer: from.node,
    startOffset: from.offset,
    endContainer: to.node,
    endOffset: to.offset,
  })
}

/** Without the line break that some drawn lines end with. */
export const drawnText = ({ textContent }: HTMLElement): string => textContent.replace(/\r?\n$/, '')

/**
 * The reverse of textPlaceAt: the length of the text from the line's start to the caret. It is
 * capped, so that a caret behind a drawn line break still counts as the line's end. The node must
 * lie in the line.
 */
function columnOf(line: HTMLElement, node: Node, offset: number): number {
  const range = document.createRange()
  range.selectNodeContents(line)
  range.setEnd(node, offset)
  return Math.min(range.toString().length, drawnText(line).length)
}

function caretAt(x: number, y: number, roots: readonly ShadowRoot[]): { node: Node; offset: number } | undefined {
  // The caret is reported inside a shadow tree only if its root is passed along. Where the browser
  // lacks the method the result is undefined, and callers fall back to measuring.
  const position = document.caretPositionFromPoint?.(x, y, { shadowRoots: [...roots] })
  return position ? { node: position.offsetNode, offset: position.offset } : undefined
}

function caretPositionAtPoint(hosts: readonly CodeHost[], x: number, y: number): PointPosition | undefined {
  const roots = hosts.flatMap(({ element }) => element.shadowRoot ?? [])
  const caret = roots.length > 0 ? caretAt(x, y, roots) : undefined
  if (!(caret?.node instanceof Text)) return undefined
  const host = hosts.find(({ element }) => element.shadowRoot?.contains(caret.node))
  const line = caret.node.parentElement?.closest<HTMLElement>('[data-line]')
  // The line must stand directly in a content element, as in lineSelector; other elements with a
  // line number don't count.
  if (!host || !line?.parentElement || !('content' in line.parentElement.dataset)) return undefined
  const reference = lineRefOfRowElement(line, host.itemId)
  if (!reference) return undefined
  const column = columnOf(line, caret.node, caret.offset)
  return { doc: reference.doc, position: { line: reference.line, column } }
}

/** The column whose edge lies nearest to the point. */
export function nearestColumn(line: HTMLElement, x: number, y: number): number {
  const root = line.getRootNode()
  const box = line.getBoundingClientRect()
  // Keeps the lookup a pixel inside the line's box, so that a point above or below it still finds
  // a caret in this line.
  const middle = Math.min(Math.max(y, box.top + 1), box.bottom - 1)
  const caret = root instanceof ShadowRoot ? caretAt(x, middle, [root]) : undefined
  // The caret may belong to a neighbour of the line, and its offset would then mean nothing here.
  if (caret?.node instanceof Text && line.contains(caret.node)) return columnOf(line, caret.node, caret.offset)
  const text = drawnText(line)
  if (text === '') return 0
  const range = document.createRange()
  range.selectNodeContents(line)
  const { left } = range.getBoundingClientRect()
  // Without a usable caret only the two ends are told apart: left of the text is column 0,
  // anything else the end.
  return x <= left ? 0 : text.length
}

/**
 * The bottom edge is excluded, so where two lines touch at 20, a point at 20 belongs to the lower
 * one alone.
 */
const holdsHeight = ({ top, bottom }: DOMRect, y: number) => top <= y && y < bottom

/** The place in the code at a point, or the nearest one on its height. */
export function positionAtPoint(hosts: readonly CodeHost[], x: number, y: number): PointPosition | undefined {
  const exact = caretPositionAtPoint(hosts, x, y)
  if (exact) return exact
  let nearest: { line: LineReference; distance: number } | undefined
  for (const host of hosts) {
    // Skips a whole host by its own box before any of its lines is measured.
    if (!holdsHeight(host.element.getBoundingClientRect(), y)) continue
    for (const line of drawnLinesOf(host)) {
      const box = line.element.getBoundingClientRect()
      if (!holdsHeight(box, y)) continue
      // The right edge already lies outside, hence the 1. For a box from 100 to 200, x = 90 gives
      // 10, x = 199 gives 0 and x = 200 gives 1.
      const distance = x < box.left ? box.left - x : x >= box.right ? x - box.right + 1 : 0
      // On equal distances the line found first stays.
      if (!nearest || distance < nearest.distance) nearest = { line, distance }
    }
  }
  if (!nearest) return undefined
  const { doc, line, element } = nearest.line
  return { doc, position: { line, column: nearestColumn(element, x, y) } }
}

/** The nearest place in one document, for a selection that grows in it. */
export function positionAtPointInDoc(
  hosts: readonly CodeHost[],
  doc: DocumentReference,
  x: number,
  y: number,
): CodePosition | undefined {
  const host = hosts.find(({ itemId }) => itemId === doc.itemId)
  if (!host) return undefined
  const matching = drawnLinesOf(host).flatMap((drawn) => {
    // Takes in mirrors, so in one column an unchanged line also serves a selection in the old
    // text.
    const line = lineOn(drawn, doc)
    return line === undefined ? [] : [{ element: drawn.element, line, box: drawn.element.getBoundingClientRect() }]
  })
  const hit = matching.find(({ box }) => holdsHeight(box, y))
  if (hit) return { line: hit.line, column: nearestColumn(hit.element, x, y) }
  // The last line above and the first below are the nearest ones because lines come in the order
  // they are drawn, from top to bottom.
  const above = matching.findLast(({ box }) => box.bottom <= y)
  const below = matching.find(({ box }) => box.top > y)
  const start = below && { line: below.line, column: 0 }
  if (!above) return start
  const end = { line: above.line, column: drawnText(above.element).length }
  // Between two lines the nearer edge wins, and the upper one on a tie. With an end at 40 and a
  // start at 60, y = 50 gives the end of the upper line, y = 51 the start of the lower.
  return !below || y - above.box.bottom <= below.box.top - y ? end : start
}

/** The number that a drawn line has in a document, if it shows a line of it. */
export function lineOn({ doc, line, unified, mirror }: LineReference, wanted: DocumentReference): number | undefined {
  if (isSameDocument(doc, wanted)) return line
  // With two columns the mirror is left out, since the other side is drawn as a line of its own
  // there.
  return unified && mirror && isSameDocument(mirror.doc, wanted) ? mirror.line : undefined
}
