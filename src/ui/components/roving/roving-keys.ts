import type { KeyboardEvent } from 'react'
import { positionOf, type RovingItem, type RovingPosition } from './roving-items.ts'

export interface RovingKeyOptions {
  /** Escape on an item puts the focus on the container. */
  escapeToGrid?: boolean
  /** The menu key and Shift+F10 open the item's context menu. */
  contextMenuKeys?: boolean
  /** Down (1) or up (-1) was pressed; `from` is null when the container itself had the focus. */
  onVertical?: ((direction: 1 | -1, from: RovingPosition | null) => void) | undefined
}

const textEntry = 'input, textarea, select, [contenteditable=true]'

/** Every key of a grid but Tab. */
export function handleRovingKey(
  event: KeyboardEvent,
  container: HTMLElement,
  items: readonly RovingItem[],
  { escapeToGrid, contextMenuKeys, onVertical }: RovingKeyOptions,
): void {
  const { key, target, altKey, shiftKey } = event
  if (!(target instanceof Element) || target.matches(textEntry)) return
  const isCommand = event.ctrlKey || event.metaKey
  const hasModifier = isCommand || altKey || shiftKey
  const direction = isCommand || shiftKey ? undefined : ({ ArrowDown: 1, ArrowUp: -1 } as const)[key as 'ArrowUp']
  const consume = () => {
    event.preventDefault()
    event.stopPropagation()
  }

  if (target === container) {
    if (!direction || !onVertical) return
    consume()
    return onVertical(direction, null)
  }
  const item = items.find(({ element }) => element === target)
  if (!item) return
  const { element } = item

  if (key === 'Escape' && !hasModifier && escapeToGrid) {
    consume()
    return container.focus()
  }
  if (contextMenuKeys && !isCommand && !altKey && (key === 'ContextMenu' || (key === 'F10' && shiftKey))) {
    consume()
    return openContextMenu(element)
  }
  if (direction && (onVertical || !altKey)) {
    if (hasOpenPopup(element) || (key === 'ArrowDown' && opensPopup(element, event))) return
    consume()
    if (!opensPopup(element, event)) onVertical?.(direction, positionOf(items, item))
    return
  }
  if (hasModifier) return

  const inZone = items.filter(({ zone }) => zone === item.zone)
  const index = inZone.indexOf(item)
  const next = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: inZone.length - 1 }[key]
  if (next === undefined) return
  consume()
  inZone[next]?.element.focus()
}

/** A disclosure is expanded too, but what it shows takes no keys. */
const hasOpenPopup = (element: Element) =>
  element.ariaExpanded === 'true' && (element.hasAttribute('aria-haspopup') || !element.hasAttribute('aria-controls'))

/** Menu buttons open with Down, selects with Up too, and every kind of popup with Alt+Down. */
function opensPopup({ ariaHasPopup: popup, role }: Element, { key, altKey }: KeyboardEvent): boolean {
  if (role === 'combobox' || popup === 'listbox') return true
  if (!popup || popup === 'false' || key !== 'ArrowDown') return false
  return altKey || popup === 'menu' || popup === 'true'
}

function openContextMenu(element: Element) {
  const { left: clientX, bottom: clientY } = element.getBoundingClientRect()
  element.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, clientX, clientY }))
}
