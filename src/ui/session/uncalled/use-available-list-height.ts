/*
 * Measures the container in a layout effect and keeps the result in state, so a first height is
 * there before the browser paints. A resize of the container or the window measures again.
 */
import { useLayoutEffect, useState } from 'react'

const [minimumListPx, minimumCompactListPx] = [240, 160]
const listSelector = '[data-slot="command-list"]'

/** The height that a panel with a list can have above the window's lower edge; undefined until it is measured. */
export function useAvailableListHeight(
  container: HTMLElement | null,
  bottomMarginPx: number,
  isCompact: boolean,
): number | undefined {
  const [height, setHeight] = useState<number>()
  useLayoutEffect(() => {
    if (!container) return undefined
    const measure = () => {
      const box = container.getBoundingClientRect()
      const listHeight = container.querySelector(listSelector)?.getBoundingClientRect().height ?? 0
      // Everything but the list, plus the least list height: a box of 300 with a list of 200 needs
      // 100 + 240 = 340, even where less room is left.
      const needed = box.height - listHeight + (isCompact ? minimumCompactListPx : minimumListPx)
      setHeight(Math.floor(Math.max(needed, innerHeight - box.top - bottomMarginPx)))
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(container)
    addEventListener('resize', measure)
    return () => {
      sizes.disconnect()
      removeEventListener('resize', measure)
    }
  }, [container, bottomMarginPx, isCompact])
  return height
}
