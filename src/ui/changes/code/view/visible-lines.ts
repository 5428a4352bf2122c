import { listen } from '#ui/foundation/helpers/dom-elements.ts'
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
