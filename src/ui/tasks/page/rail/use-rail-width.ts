import { useCallback, useState } from 'react'
import { readStoredLayout, storeLayout } from '#ui/components/panes/stored-layout.ts'

const [minimumPx, maximumPx, defaultPx] = [200, 480, 256]
const widthKey = 'task-rail.width'
const collapsedKey = 'task-rail.collapsed'

export const clampRailWidth = (px: number): number => Math.round(Math.min(maximumPx, Math.max(minimumPx, px)))
export const railWidths = { minimumPx, maximumPx, defaultPx } as const

const readWidth = () => clampRailWidth(Number(readStoredLayout(widthKey)) || defaultPx)

export interface RailWidth {
  collapsed: boolean
  setCollapsed: (collapsed: boolean) => void
  width: number
  /** Shows a width without storing it, during a drag. */
  setWidth: (px: number) => void
  commitWidth: (px: number) => void
}

/** All tasks share one rail. */
export function useRailWidth(): RailWidth {
  const [collapsed, showCollapsed] = useState(() => readStoredLayout(collapsedKey) === 'true')
  const [width, showWidth] = useState(readWidth)
  const setWidth = useCallback((px: number) => showWidth(clampRailWidth(px)), [])
  return {
    collapsed,
    setCollapsed: useCallback((next: boolean) => {
      storeLayout(collapsedKey, next)
      showCollapsed(next)
    }, []),
    width,
    setWidth,
    commitWidth: useCallback(
      (px: number) => {
        setWidth(px)
        if (readWidth() !== clampRailWidth(px)) storeLayout(widthKey, clampRailWidth(px))
      },
      [setWidth],
    ),
  }
}
