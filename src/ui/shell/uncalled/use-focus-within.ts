/*
 * Tracks whether focus is on an element or inside it, and passes the events on to the caller's own
 * handlers.
 */
import { useState, type FocusEventHandler } from 'react'

interface FocusHandlers {
  onFocus?: FocusEventHandler | undefined
  onBlur?: FocusEventHandler | undefined
}

/** Spread `onFocus` and `onBlur` on the element. */
export function useFocusWithin(enabled: boolean, handlers: FocusHandlers = {}) {
  const [focusWithin, setFocusWithin] = useState(false)
  // Set during render, so that a disabled element doesn't keep an old `true` until its next blur.
  if (focusWithin && !enabled) setFocusWithin(false)
  const onFocus: FocusEventHandler = (event) => {
    if (enabled) setFocusWithin(true)
    handlers.onFocus?.(event)
  }
  const onBlur: FocusEventHandler = (event) => {
    // Blur bubbles in React: when focus moves between two children, `relatedTarget` is still
    // inside and the state holds.
    if (!event.currentTarget.contains(event.relatedTarget)) setFocusWithin(false)
    handlers.onBlur?.(event)
  }
  return { focusWithin, onFocus, onBlur }
}
