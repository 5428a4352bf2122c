import { useEffect, useEffectEvent, type RefObject } from 'react'

/** A field that Escape empties before it does anything else. */
export const escapeClears = { 'data-escape-clears': '' }

const isFilledField = (target: EventTarget | null): boolean =>
  target instanceof HTMLInputElement && target.dataset.escapeClears !== undefined && target.value !== ''

/**
 * Takes Escape for a part of a dialog, before the dialog closes. What floats above the part has the focus itself, and
 * keeps the key.
 */
export function useEscapeWithin(element: RefObject<Element | null>, handler: (() => void) | null): void {
  const isActive = handler !== null
  const handle = useEffectEvent(() => handler?.())
  useEffect(() => {
    if (!isActive) return
    const onKeyDown = (event: KeyboardEvent) => {
      const { target } = event
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
      if (!(target instanceof Node) || !element.current?.contains(target)) return
      if (isFilledField(target) && target !== element.current) return
      event.preventDefault()
      event.stopPropagation()
      handle()
    }
    // Dialogs listen at the document, and would hear it first.
    window.addEventListener('keydown', onKeyDown, { capture: true })
    return () => window.removeEventListener('keydown', onKeyDown, { capture: true })
  }, [isActive, element])
}
