import { useEffect, useState } from 'react'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { createScrollMemory, restoreScroll } from '#ui/changes/code/view/scroll-memory.ts'

/**
 * Whoever comes back to a file finds it where they left it. `shown` names the files that are shown. `isRead`: there is
 * something to scroll.
 */
export function useScrollMemory(surface: SelectionSurface | undefined, shown: string, isRead: boolean) {
  const [memory] = useState(createScrollMemory)
  // A long list lets its first file go while the person is far below it, which is no new view when they come back up.
  const [begun, setBegun] = useState<{ surface: SelectionSurface | undefined; shown: string }>()
  const hasBegun = begun?.surface === surface && begun?.shown === shown
  if (isRead && !hasBegun) setBegun({ surface, shown })
  useEffect(() => {
    const scroller = surface?.scroller
    if (!scroller || !hasBegun) return
    let state = memory.restore(shown, surface.root)
    let frame = 0
    const step = () => {
      if (!memory.isRestoring()) return
      const viewport = {
        visible: scroller.clientHeight > 0,
        maxTop: scroller.scrollHeight - scroller.clientHeight,
        maxLeft: scroller.scrollWidth - scroller.clientWidth,
      }
      const next = restoreScroll(state, viewport, performance.now())
      state = next.state
      if (next.apply) scroller.scrollTo(next.apply)
      if (state.kind === 'pending') frame = requestAnimationFrame(step)
    }
    step()
    const save = () => memory.save(shown, { top: scroller.scrollTop, left: scroller.scrollLeft })
    scroller.addEventListener('scroll', save, { passive: true })
    return () => {
      scroller.removeEventListener('scroll', save)
      cancelAnimationFrame(frame)
    }
  }, [memory, surface, shown, hasBegun])
}
