/*
 * Moves the focus between the headings and the rows of a board's lanes with the arrow keys, and
 * folds or unfolds a lane from its heading. Lanes, headings and rows are found by data attributes
 * in the DOM, so the board's markup and these selectors have to agree. The key's default is
 * prevented only when a step was taken.
 */
import type { KeyboardEvent } from 'react'

interface LaneKeyOptions {
  isCollapsed: (laneKey: string) => boolean
  toggle: (laneKey: string) => void
}

/**
 * Takes undefined too, so a position before the first lane or after the last one finds nothing.
 */
const toggleOf = (lane: Element | undefined) =>
  lane?.querySelector<HTMLElement>('[data-lane-header] button[aria-expanded]')
const isEditable = (target: Element) => target.matches('input, textarea, select, [contenteditable]')

/** The keys between the lanes of a board: from a lane's heading into its rows, and to the next lane. */
export function laneKeyHandler(event: KeyboardEvent<HTMLElement>, { isCollapsed, toggle }: LaneKeyOptions): void {
  const { altKey, ctrlKey, currentTarget, defaultPrevented, key, metaKey, shiftKey, target } = event
  // React calls inner handlers first: a key that a list has used up arrives here with its default
  // prevented.
  if (defaultPrevented || altKey || ctrlKey || metaKey || shiftKey) return
  if (!(target instanceof Element) || isEditable(target)) return
  const lanes = [...currentTarget.querySelectorAll<HTMLElement>('[data-lane]')]
  const position = lanes.findIndex((lane) => lane.contains(target))
  const lane = lanes[position]
  if (!lane) return

  const focus = (element: HTMLElement | null | undefined) => {
    element?.focus()
    return element != null
  }
  const enterRows = () => focus(lane.querySelector<HTMLElement>('[data-index] [data-row-focus]'))
  const handle = (): boolean => {
    const laneKey = lane.dataset.lane!
    if (target === toggleOf(lane)) {
      switch (key) {
        case 'ArrowDown':
          // A folded or empty lane has no row to enter, so the focus goes on to the next heading.
          return enterRows() || focus(toggleOf(lanes[position + 1]))
        case 'ArrowUp':
          return focus(toggleOf(lanes[position - 1]))
        case 'ArrowRight':
          if (!isCollapsed(laneKey)) return enterRows()
          toggle(laneKey)
          return true
        case 'ArrowLeft':
          if (isCollapsed(laneKey)) return false
          toggle(laneKey)
          return true
      }
      return false
    }
    // The rows themselves have left the key alone, at their first or last one.
    if (!target.closest('[data-drop-key] [data-index]')) return false
    if (key === 'ArrowUp') return focus(toggleOf(lane))
    return key === 'ArrowDown' && focus(toggleOf(lanes[position + 1]))
  }
  if (handle()) event.preventDefault()
}
