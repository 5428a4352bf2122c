import type { ContextBridge } from '../primitives/layers/context-bridge.tsx'

let isUsingKeyboard = false

if (typeof document !== 'undefined') {
  document.addEventListener('keydown', () => (isUsingKeyboard = true), true)
  document.addEventListener('pointerdown', () => (isUsingKeyboard = false), true)
  document.addEventListener('pointermove', () => (isUsingKeyboard = false), true)
}

interface KeyboardAware {
  isUsingKeyboardRef: { current: boolean }
}

const isKeyboardAware = (value: unknown): value is KeyboardAware =>
  typeof value === 'object' && value !== null && 'isUsingKeyboardRef' in value

/**
 * A menu's root learns from key presses whether to highlight the first item. One that a key press brought in has missed
 * exactly that one.
 */
export function applyKeyboardModeToBridge(bridge: ContextBridge): void {
  if (!isUsingKeyboard) return
  const roots = bridge.map(([, value]) => value).filter(isKeyboardAware)
  const listeners = new AbortController()
  const reset = () => {
    for (const root of roots) root.isUsingKeyboardRef.current = false
    listeners.abort()
  }
  for (const root of roots) root.isUsingKeyboardRef.current = true
  document.addEventListener('pointerdown', reset, { capture: true, signal: listeners.signal })
  document.addEventListener('pointermove', reset, { capture: true, signal: listeners.signal })
}
