import type { ContextBridge } from './context-bridge.tsx'

const movingKeys = new Set(['Tab', 'ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'F6'])

let isUsingKeyboard = false
let isMovingFocus = false

if (typeof document !== 'undefined') {
  const usePointer = () => {
    isUsingKeyboard = false
  }
  document.addEventListener('pointerdown', usePointer, true)
  document.addEventListener('pointermove', usePointer, true)
  document.addEventListener(
    'keydown',
    ({ key }) => {
      isUsingKeyboard = true
      if (!movingKeys.has(key)) return
      isMovingFocus = true
      setTimeout(() => (isMovingFocus = false))
    },
    true,
  )
}

/** Whether a key was the last thing that a person touched. */
export const isKeyboardInUse = () => isUsingKeyboard

/**
 * Whether a person moves the focus with a key right now. It also moves when a dialog opens or a menu closes; a tooltip
 * that shows then is only in the way.
 */
export const isFocusMovedByKey = () => isMovingFocus

interface KeyboardContext {
  isUsingKeyboardRef: { current: boolean }
}

const isKeyboardContext = (value: unknown): value is KeyboardContext =>
  typeof value === 'object' && value !== null && 'isUsingKeyboardRef' in value

/**
 * Tells a menu whose root has just come that a key called for it: it wasn't there to see the key, and would open
 * without a first item. Holds until the pointer is used.
 */
export function applyKeyboardModeToBridge(bridge: ContextBridge): void {
  const flags = bridge.flatMap(([, value]) => (isKeyboardContext(value) ? [value.isUsingKeyboardRef] : []))
  if (flags.length === 0) return
  for (const flag of flags) flag.current = true

  const listeners = new AbortController()
  const usePointer = () => {
    listeners.abort()
    for (const flag of flags) flag.current = false
  }
  document.addEventListener('pointerdown', usePointer, { capture: true, signal: listeners.signal })
  document.addEventListener('pointermove', usePointer, { capture: true, signal: listeners.signal })
}
