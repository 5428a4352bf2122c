import { useCallback, useState } from 'react'

/** `const [ref, width] = useElementWidth()`: the width of the content in whole pixels, once it is measured. */
export function useElementWidth(): [ref: (element: Element | null) => (() => void) | undefined, width?: number] {
  const [width, setWidth] = useState<number>()
  const ref = useCallback((element: Element | null) => {
    if (!element) return
    const observer = new ResizeObserver(([entry]) => entry && setWidth(Math.round(entry.contentRect.width)))
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return [ref, width]
}
