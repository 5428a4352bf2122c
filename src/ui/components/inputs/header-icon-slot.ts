import { useId, useLayoutEffect, useSyncExternalStore } from 'react'

/** The back buttons of hosted headers; the one that came last stands in the frame's slot. */
const stack: string[] = []
let slotElement: HTMLElement | null = null
const listeners = new Set<() => void>()

const notify = () => listeners.forEach((listener) => listener())
const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** For the `ref` of the element in which a frame shows the back button. */
export function offerHeaderIconSlot(element: HTMLElement | null): void {
  slotElement = element
  notify()
}

/** The element to draw the back button into, if it is this one's turn. */
export function useHeaderIconSlot(enabled = true): HTMLElement | null {
  const id = useId()
  useLayoutEffect(() => {
    if (!enabled) return
    stack.push(id)
    notify()
    return () => {
      stack.splice(stack.lastIndexOf(id), 1)
      notify()
    }
  }, [enabled, id])
  return useSyncExternalStore(subscribe, () => (enabled && stack.at(-1) === id ? slotElement : null))
}
