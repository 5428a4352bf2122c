import { useCallback, useState } from 'react'
import { readStoredLayout, storeLayout } from './stored-layout.ts'

export interface WidthBounds {
  minimumPx: number
  maximumPx: number
  defaultPx: number
}

export interface StoredWidth {
  width: number
  clamp: (px: number) => number
  /** Shows a width without storing it, during a drag. */
  setWidth: (px: number) => void
  commitWidth: (px: number) => void
}

/** The width of a part of the page that the person sizes. `bounds` stay the same. */
export function useStoredWidth(key: string, bounds: WidthBounds): StoredWidth {
  const { defaultPx, maximumPx, minimumPx } = bounds
  const clamp = useCallback(
    (px: number) => Math.round(Math.min(maximumPx, Math.max(minimumPx, px))),
    [maximumPx, minimumPx],
  )
  const read = useCallback(() => clamp(Number(readStoredLayout(key)) || defaultPx), [clamp, key, defaultPx])
  const [width, showWidth] = useState(read)
  const setWidth = useCallback((px: number) => showWidth(clamp(px)), [clamp])
  return {
    width,
    clamp,
    setWidth,
    commitWidth: useCallback(
      (px: number) => {
        setWidth(px)
        if (read() !== clamp(px)) storeLayout(key, clamp(px))
      },
      [setWidth, read, clamp, key],
    ),
  }
}
