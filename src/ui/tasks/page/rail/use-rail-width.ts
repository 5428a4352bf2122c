/*
 * Keeps the width of the rail and whether it is collapsed, both in the stored layout, so they
 * outlast the window.
 */
import { useCallback, useState } from 'react'
import { readStoredLayout, storeLayout } from '#ui/components/panes/stored-layout.ts'
import { useStoredWidth, type StoredWidth } from '#ui/components/panes/stored-width.ts'

export const railWidths = { minimumPx: 200, maximumPx: 480, defaultPx: 256 } as const
const collapsedKey = 'task-rail.collapsed'

export interface RailWidth extends StoredWidth {
  collapsed: boolean
  setCollapsed: (collapsed: boolean) => void
}

/** All tasks share one rail. */
export function useRailWidth(): RailWidth {
  // Only the stored text `true` counts, so the rail starts open where nothing has been stored.
  const [collapsed, showCollapsed] = useState(() => readStoredLayout(collapsedKey) === 'true')
  return {
    ...useStoredWidth('task-rail.width', railWidths),
    collapsed,
    setCollapsed: useCallback((next: boolean) => {
      // The stored value is read only at the start, so the state has to be set along with it.
      storeLayout(collapsedKey, next)
      showCollapsed(next)
    }, []),
  }
}
