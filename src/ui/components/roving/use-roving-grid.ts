import { useLayoutEffect, useRef, type KeyboardEvent, type RefObject } from 'react'
import { attachRovingGrid, type RovingGrid } from './roving-grid.ts'
import type { RovingGroup } from './roving-group.ts'
import type { RovingKeyOptions } from './roving-keys.ts'

export interface RovingGridOptions extends RovingKeyOptions {
  /** In the order in which Tab visits them. */
  zones: readonly string[]
  group?: RovingGroup | undefined
}

/**
 * A row of controls with one tab stop for each zone; left, right, Home and End move inside a zone.
 *
 *   <div ref={ref} aria-label="…" {...useRovingGrid(ref, { zones: ['main', 'actions'] })}>
 *     <a data-roving-item data-roving-key="identity" data-roving-default … />
 *     <span data-roving-zone="actions"><button data-roving-item … /></span>
 *   </div>
 */
export function useRovingGrid(container: RefObject<HTMLElement | null>, { zones, group, ...keys }: RovingGridOptions) {
  const grid = useRef<RovingGrid>(undefined)
  // By their names, so that a list written in place doesn't make the grid forget its focus with every drawing.
  const zoneNames = zones.join('\n')
  useLayoutEffect(() => {
    if (!container.current) return
    const attached = attachRovingGrid(container.current, zoneNames.split('\n'), group)
    grid.current = attached
    return () => attached.dispose()
  }, [container, zoneNames, group])

  return {
    'data-roving-grid': '',
    role: 'group',
    tabIndex: -1,
    onKeyDown: (event: KeyboardEvent) => grid.current?.onKeyDown(event, keys),
  }
}
