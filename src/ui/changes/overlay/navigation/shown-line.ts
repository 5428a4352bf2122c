import type { CodeSelectionController } from '#ui/changes/code/selection/code-selection.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { findTopLine } from '#ui/changes/code/view/visible-lines.ts'

/** A line of a file's present text. `column`: the caret stands there, and the line isn't just the first one in sight. */
export interface ShownPlace {
  line: number
  column?: number
}

/** Where the person is in a file. */
export function findShownPlace(
  surface: SelectionSurface | undefined,
  itemId?: string,
  selection?: CodeSelectionController,
): ShownPlace | undefined {
  if (!surface?.scroller) return undefined
  const hosts = surface.hosts().filter((host) => itemId === undefined || host.itemId === itemId)
  for (const host of hosts) {
    const caret = surface.armedEditor(host.itemId)?.selection()
    if (caret) return caret.end
  }
  const selected = selection?.current()
  const isHere = selected && (itemId === undefined || selected.doc.itemId === itemId)
  if (isHere && selected.doc.side !== 'old') return selected.active
  // Whoever is at the top has not gone anywhere yet.
  if (surface.scroller.scrollTop <= 0) return undefined
  const top = findTopLine(surface.scroller, hosts, ({ doc }) => doc.side !== 'old')
  return top && { line: top.line }
}
