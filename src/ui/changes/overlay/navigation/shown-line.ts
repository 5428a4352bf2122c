import type { CodeSelectionController } from '#ui/changes/code/selection/code-selection.ts'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { findTopLine } from '#ui/changes/code/view/visible-lines.ts'

/** The line of a file's present text that the person is at: that of the caret, or the first one in sight. */
export function findShownLine(
  surface: SelectionSurface | undefined,
  itemId?: string,
  selection?: CodeSelectionController,
): number | undefined {
  if (!surface?.scroller) return undefined
  const hosts = surface.hosts().filter((host) => itemId === undefined || host.itemId === itemId)
  for (const host of hosts) {
    const caret = surface.armedEditor(host.itemId)?.selection()
    if (caret) return caret.end.line
  }
  const selected = selection?.current()
  if (selected && selected.doc.side !== 'old' && selected.doc.itemId === itemId) return selected.active.line
  // Whoever is at the top has not gone anywhere yet.
  if (surface.scroller.scrollTop <= 0) return undefined
  return findTopLine(surface.scroller, hosts, ({ doc }) => doc.side !== 'old')?.line
}
