import { useLayoutEffect, type RefObject } from 'react'

/** Makes a layer that isn't a `Dialog` count as modal, while its two elements are there. */
export function useModalMarks(layerRef: RefObject<Element | null>, dialogRef: RefObject<Element | null>): void {
  // After every drawing: a reference doesn't tell when its element comes or goes.
  useLayoutEffect(() => {
    const layer = layerRef.current
    const dialog = dialogRef.current
    if (!layer || !dialog) return
    layer.setAttribute('data-slot', 'dialog-overlay')
    layer.setAttribute('data-state', 'open')
    dialog.setAttribute('aria-modal', 'true')
    return () => {
      layer.removeAttribute('data-slot')
      layer.removeAttribute('data-state')
      dialog.removeAttribute('aria-modal')
    }
  })
}
