import { useCallback, useState } from 'react'

export type MeasuredFlag = [
  ref: (element: Element | null) => (() => void) | undefined,
  flag: boolean,
  isDecided: boolean,
]

/** Whether an element's content is narrower than a width. While the element is hidden, the last answer stays. */
export function useMeasuredFlag(narrowerThanPx: number): MeasuredFlag {
  const [flag, setFlag] = useState<boolean>()
  const ref = useCallback(
    (element: Element | null) => {
      if (!element) return
      const observer = new ResizeObserver(([entry]) => {
        if (entry && entry.contentRect.width > 0) setFlag(entry.contentRect.width < narrowerThanPx)
      })
      observer.observe(element)
      return () => observer.disconnect()
    },
    [narrowerThanPx],
  )
  return [ref, flag ?? false, flag !== undefined]
}
