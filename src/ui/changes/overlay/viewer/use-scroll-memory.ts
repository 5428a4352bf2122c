import { useEffect, useState } from 'react'
import type { SelectionSurface } from '#ui/changes/code/selection-surface.ts'
import { createScrollMemory, restoreScroll } from '#ui/changes/code/view/scroll-memory.ts'

/** Whoever comes back to a file finds it where they left it. `shown` names the files that are shown. */
export function useScrollMemory(surface: SelectionSurface | undefined, shown: string, isRead: boolean) {
  const [memory] = useState(createScrollMemory)
  useEffect(() => {
    const scroller = surface?.scroller
    if (!scroller || !isRead) return
    let state = memory.restore(shown, scroller)
    let frame = 0
    const step = () => {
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
  }, [memory, surface, shown, isRead])
}
