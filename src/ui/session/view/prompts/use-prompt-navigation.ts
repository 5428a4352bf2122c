/*
 * Lets the person jump between their prompts by command or by direct selection. A selection
 * scrolls to its row and counts as the active prompt until it has been visible and is scrolled out
 * of view; after that the scroll position decides again. `useVisibleRange` holds the rows in view
 * that this depends on.
 */
import { useCallback, useState } from 'react'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useKeyboardZone } from '#ui/components/primitives/hotkeys/keyboard-zone.tsx'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import { useScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'
import { nothingVisible, stepAnchor, type PromptAnchor, type VisibleRange } from './prompt-anchors.ts'

export function useVisibleRange(): {
  visibleRange: VisibleRange
  onVisibleRangeChange: (start: number, end: number) => void
} {
  const [visibleRange, setRange] = useState(nothingVisible)
  // The handler keeps its identity between renders, so passing it on causes no needless updates.
  return { visibleRange, onVisibleRangeChange: useCallback((start, end) => setRange({ start, end }), []) }
}

interface PromptNavigationOptions {
  anchors: readonly PromptAnchor[]
  /** The index of the prompt at the scroll position. */
  viewportIndex: number
  range: VisibleRange
  /** The person works in this view. */
  active: boolean
  canRespond: () => boolean
}

/** Steps through the conversation from prompt to prompt. */
export function usePromptNavigation({ anchors, viewportIndex, range, active, canRespond }: PromptNavigationOptions) {
  const { scrollToIndex } = useScrollControls()
  /** The prompt to which the person has moved, and whether it was visible since. */
  const [selected, setSelected] = useState<{ index: number; wasSeen: boolean } | null>(null)
  const selectedAnchor = selected && anchors[selected.index]
  if (selected && selectedAnchor) {
    const isSeen = selectedAnchor.rowIndex >= range.start && selectedAnchor.rowIndex <= range.end
    // State is set during rendering, which React allows when a condition ends it: after either
    // update neither branch applies again. `wasSeen` protects a fresh selection, whose row is
    // still out of view until the scrolling arrives.
    if (isSeen && !selected.wasSeen) setSelected({ ...selected, wasSeen: true })
    // The person has scrolled away from the selected prompt.
    else if (!isSeen && selected.wasSeen) setSelected(null)
  }
  const selectedIndex = selectedAnchor ? selected.index : null
  // The selection wins because a prompt near the end may not reach the top. With prompts at rows
  // 0, 10 and 12, the last selected and row 8 on top, a step back goes to row 10 instead of row 0.
  const activeIndex = selectedIndex ?? viewportIndex

  const select = (index: number) => {
    const anchor = anchors[index]
    if (!anchor) return
    setSelected({ index, wasSeen: false })
    scrollToIndex(anchor.rowIndex)
  }
  const step = (direction: -1 | 1) => {
    if (!canRespond()) return
    const next = stepAnchor(anchors, activeIndex, direction, range)
    // While the view is still scrolling up to a selected prompt, another step back gives the same
    // index and is ignored.
    if (next !== null && next !== selectedIndex) select(next)
  }
  const bus = useCommandBus()
  const options = { zone: useKeyboardZone('chat'), innermostOnly: true, enabled: active }
  useZoneCommand(bus, 'chat-prev-prompt', () => step(-1), options)
  useZoneCommand(bus, 'chat-next-prompt', () => step(1), options)
  return { activeIndex, selectedIndex, select }
}
