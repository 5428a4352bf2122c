import { getHostBridge } from './host-bridge.ts'

/** Counts who needs the page; `onChange` hears of the first and the last. */
function createHolds(onChange: (isHeld: boolean) => void = () => {}) {
  let held = 0
  return {
    isHeld: () => held > 0,
    hold: (): (() => void) => {
      if (held++ === 0) onChange(true)
      let isReleased = false
      return () => {
        if (isReleased) return
        isReleased = true
        if (--held === 0) onChange(false)
      }
    },
  }
}

const askBeforeLeaving = (event: Event) => event.preventDefault()

const unsaved = createHolds((isHeld) => {
  const host = getHostBridge()
  if (host) host.window?.setUnsavedWork?.(isHeld)
  else if (isHeld) globalThis.addEventListener?.('beforeunload', askBeforeLeaving)
  else globalThis.removeEventListener?.('beforeunload', askBeforeLeaving)
})
const underWay = createHolds()

/**
 * For work that would be lost with the page: until what this answers is called, the desktop or the browser asks before
 * it closes the page.
 */
export const holdUnsavedWork = unsaved.hold

/** Holds the page for a store's unsaved work. The store tells after each change whether it has any. */
export function createUnsavedHold(): (hasWork: boolean) => void {
  let release: (() => void) | undefined
  return (hasWork) => {
    if (hasWork) release ??= holdUnsavedWork()
    else {
      release?.()
      release = undefined
    }
  }
}

/** For what is stored, but would have to be done again by the person: only the page itself waits for it. */
export const holdWorkUnderWay = underWay.hold

/** A page that would load itself anew should wait. */
export const isPageNeeded = (): boolean => unsaved.isHeld() || underWay.isHeld()
