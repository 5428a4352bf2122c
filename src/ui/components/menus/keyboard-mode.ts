import type { ContextBridge } from '../primitives/layers/context-bridge.tsx'

/** What the person used last: the keyboard, or a kind of pointer. */
let lastInput = 'mouse'

if (typeof document !== 'undefined') {
  document.addEventListener('keydown', () => (lastInput = 'keyboard'), true)
  document.addEventListener('pointerdown', ({ pointerType }) => (lastInput = pointerType), true)
  document.addEventListener('pointermove', ({ pointerType }) => (lastInput = pointerType), true)
}

export const isUsingTouch = (): boolean => lastInput === 'touch'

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
  if (lastInput !== 'keyboard') return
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
