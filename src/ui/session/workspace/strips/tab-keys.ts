import type { KeyboardEvent } from 'react'

type PressedKey = Pick<
  KeyboardEvent,
  'key' | 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'repeat' | 'target' | 'preventDefault' | 'stopPropagation'
>

const hasModifier = ({ altKey, ctrlKey, metaKey }: PressedKey) => altKey || ctrlKey || metaKey

/** A key that is held must not close one tab after the other, and the layout closes tabs whatever else is pressed. */
export function readCloseKey(event: PressedKey): 'close' | 'swallow' | null {
  if (event.key !== 'Delete' && event.key !== 'Backspace') return null
  return event.repeat || event.shiftKey || hasModifier(event) ? 'swallow' : 'close'
}

const isContextMenuKey = (event: PressedKey) =>
  !hasModifier(event) && (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))

/** True when the key opened the menu of the tab that has the focus. */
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
