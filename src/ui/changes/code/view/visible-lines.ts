import { listen, readDatasetNumber } from '#ui/foundation/helpers/dom-elements.ts'
import type { CodeHost } from '../selection-surface.ts'
import { drawnLinesOf, type LineReference } from '../rows/drawn-lines.ts'

const edgePx = 1

export interface TopLine {
  itemId: string
  line: number
  /** How far the line's top lies above that of the view. */
  offset: number
}

/** The line to hold in its place while what stands around it changes. */
export function findTopLine(
  container: HTMLElement,
  hosts: readonly CodeHost[],
  accepts: (line: LineReference) => boolean,
): TopLine | undefined {
  const { top, bottom } = container.getBoundingClientRect()
  const visible = hosts.flatMap(drawnLinesOf).flatMap((drawn) => {
    if (!accepts(drawn)) return []
    const box = drawn.element.getBoundingClientRect()
    return box.bottom > top + edgePx && box.top < bottom ? [{ drawn, top: box.top }] : []
  })
  const [first] = visible.toSorted((one, other) => one.drawn.line - other.drawn.line || one.top - other.top)
  return first && { itemId: first.drawn.doc.itemId, line: first.drawn.line, offset: Math.max(0, top - first.top) }
}

export function findFirstLineInside(container: HTMLElement, hosts: readonly CodeHost[]): number | undefined {
  const { top, bottom } = container.getBoundingClientRect()
  const lines = hosts.flatMap(drawnLinesOf).flatMap(({ element, line }) => {
    const box = element.getBoundingClientRect()
    return box.top >= top && box.top < bottom ? [line] : []
  })
  return lines.length > 0 ? Math.min(...lines) : undefined
}

/** `character`: from the start of the line, 0 where the browser can't tell. */
export function findLineUnderPointer(event: MouseEvent): { line: number; character: number } | undefined {
  const element = event
    .composedPath()
    .find((target) => target instanceof HTMLElement && target.dataset.line !== undefined)
  if (!(element instanceof HTMLElement) || !element.parentElement || !('content' in element.parentElement.dataset)) {
    return undefined
  }
  const line = readDatasetNumber(element)
  if (line === undefined) return undefined
  const root = element.getRootNode()
  const shadowRoots = root instanceof ShadowRoot ? [root] : []
  const caret = document.caretPositionFromPoint?.(event.clientX, event.clientY, { shadowRoots })
  if (!caret || !element.contains(caret.offsetNode)) return { line, character: 0 }
  const range = document.createRange()
  range.selectNodeContents(element)
  range.setEnd(caret.offsetNode, caret.offset)
  return { line, character: range.toString().length }
}

const controls =
  'a, button, input, select, textarea, label, summary, [role="button"], [role="checkbox"], [role="menuitem"]'

/** Clicks on the head of a drawn file, but not on the controls in it. Answers the function that ends it. */
export function onHeaderClick(header: HTMLElement, handler: () => void): () => void {
  return listen(header, 'click', (event) => {
    const path = event.composedPath()
    const inside = path.slice(0, path.indexOf(header))
    if (!inside.some((target) => target instanceof Element && target.matches(controls))) handler()
  })
}
