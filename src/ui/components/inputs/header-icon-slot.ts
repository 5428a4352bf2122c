import { useId, useLayoutEffect, useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** The back buttons of hosted headers; the one that came last stands in the frame's slot. */
const stack: string[] = []
let slotElement: HTMLElement | null = null
const changed = new ListenerSet<void>()

/** For the `ref` of the element in which a frame shows the back button. @uncalled */
export function offerHeaderIconSlot(element: HTMLElement | null): void {
  slotElement = element
  changed.call()
}

/** The element to draw the back button into, if it is this one's turn. */
export function useHeaderIconSlot(enabled = true): HTMLElement | null {
  const id = useId()
  useLayoutEffect(() => {
    if (!enabled) return
    stack.push(id)
    changed.call()
    return () => {
      stack.splice(stack.lastIndexOf(id), 1)
      changed.call()
    }
  }, [enabled, id])
  return useSyncExternalStore(changed.add, () => (enabled && stack.at(-1) === id ? slotElement : null))
}
