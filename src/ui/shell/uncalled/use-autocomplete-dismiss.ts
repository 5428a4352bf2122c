import { useEffect, useEffectEvent, type RefObject } from 'react'

/** Suggestions for a text field stand elsewhere in the document, but belong to it. */
export const autocompleteMenuSelector = '[data-slot="file-autocomplete-menu"], [data-slot="slash-command-menu"]'

/** Closes suggestions when the person turns elsewhere, or scrolls their field out of view. */
export function useAutocompleteDismiss(open: boolean, anchor: RefObject<Element | null>, onDismiss: () => void): void {
  const dismiss = useEffectEvent(onDismiss)
  useEffect(() => {
    const element = anchor.current
    if (!open || !element) return

    const listeners = new AbortController()
    const handle = ({ target }: Event) => {
      const isInside =
        target instanceof Element && (element.contains(target) || target.closest(autocompleteMenuSelector) !== null)
      if (!isInside) dismiss()
    }
    const options = { capture: true, signal: listeners.signal }
    document.addEventListener('pointerdown', handle, options)
    document.addEventListener('focusin', handle, options)
    const observer = new IntersectionObserver((entries) => {
      if (entries.at(-1)?.isIntersecting === false) dismiss()
    })
    observer.observe(element)
    return () => {
      listeners.abort()
      observer.disconnect()
    }
  }, [open, anchor])
}
