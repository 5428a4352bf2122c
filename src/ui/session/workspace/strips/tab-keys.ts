import type { KeyboardEvent } from 'react'

type PressedKey = Pick<
  KeyboardEvent,
  'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'repeat' | 'target' | 'preventDefault' | 'stopPropagation'
>

const hasModifier = ({ altKey, ctrlKey, metaKey }: PressedKey) => altKey || ctrlKey || metaKey

/**
 * Whether a key closes a tab, or has to be ignored. A held key must not close one tab after the other, and the layout
 * would also close tabs for other combinations.
 */
export function readCloseKey(event: PressedKey): 'close' | 'swallow' | null {
  if (event.key !== 'Delete' && event.key !== 'Backspace') return null
  return event.repeat || event.shiftKey || hasModifier(event) ? 'swallow' : 'close'
}

const isContextMenuKey = (event: PressedKey) =>
  !hasModifier(event) && (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))

/** Opens the focused tab's menu with the keyboard; answers false for other keys. */
export function openTabContextMenuFromKeyboard(event: PressedKey): boolean {
  const tab = event.target
  if (!isContextMenuKey(event) || !(tab instanceof HTMLElement) || tab.role !== 'tab') return false
  const trigger = tab.querySelector('[data-slot="context-menu-trigger"]')
  if (!trigger) return false
  event.preventDefault()
  event.stopPropagation()
  const { left: clientX, bottom: clientY } = tab.getBoundingClientRect()
  trigger.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, button: 2, clientX, clientY }))
  return true
}
