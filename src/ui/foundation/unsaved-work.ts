import { getHostBridge } from './host-bridge.ts'

let held = 0

/**
 * For work that would be lost with the page: until what this answers is called, the desktop asks before it closes the
 * window.
 */
export function holdUnsavedWork(): () => void {
  if (held++ === 0) getHostBridge()?.window?.setUnsavedWork?.(true)
  let isHeld = true
  return () => {
    if (!isHeld) return
    isHeld = false
    if (--held === 0) getHostBridge()?.window?.setUnsavedWork?.(false)
  }
}
