import { createContext, use, useEffect, useId, useState, type RefCallback } from 'react'

export interface BrowserSlot {
  browserId: string
  anchorName: string
  x: number
  y: number
  width: number
  height: number
}

/** Whoever lays the embedded browsers over the page. */
export interface BrowserSlots {
  register(browserId: string, anchorName: string): void
  unregister(browserId: string, anchorName: string): void
  /** Null: the slot is gone. */
  report(browserId: string, slot: BrowserSlot | null): void
}

/** Null where there is no embedded browser. */
export const BrowserSlotsContext = createContext<BrowserSlots | null>(null)

/** Keeps an embedded browser over the element that gets the answered `ref`. */
export function useBrowserSlotAnchor(browserId: string, enabled: boolean): RefCallback<HTMLElement> {
  const slots = use(BrowserSlotsContext)
  const anchorName = `--browser-slot${useId().replace(/[^\w-]/g, '')}`
  const [element, setElement] = useState<HTMLElement | null>(null)
  useEffect(() => {
    if (!slots || !enabled || !element) return
    element.style.setProperty('anchor-name', anchorName)
    slots.register(browserId, anchorName)
    const report = () => {
      const { x, y, width, height } = element.getBoundingClientRect()
      slots.report(browserId, { browserId, anchorName, x, y, width, height })
    }
    const stop = watchLayout(element, report)
    return () => {
      stop()
      slots.unregister(browserId, anchorName)
      element.style.removeProperty('anchor-name')
      slots.report(browserId, null)
    }
  }, [slots, enabled, element, browserId, anchorName])
  return setElement
}

/** An element also moves when something else on the page grows or is scrolled. */
function watchLayout(element: HTMLElement, onChange: () => void): () => void {
  const listeners = new AbortController()
  const { signal } = listeners
  const sizes = new ResizeObserver(onChange)
  sizes.observe(element)
  const shifts = new PerformanceObserver(onChange)
  shifts.observe({ type: 'layout-shift' })
  addEventListener('resize', onChange, { signal })
  document.addEventListener('scroll', onChange, { signal, capture: true, passive: true })
  return () => {
    listeners.abort()
    sizes.disconnect()
    shifts.disconnect()
  }
}
