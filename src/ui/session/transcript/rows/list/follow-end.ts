import type { FollowIntent } from './reader-input.ts'
import { atEndPx, distanceToEnd } from './scroll-view.ts'

/** Whoever scrolls down is at the end when only this much is left: the agent may have written on meanwhile. */
const resumePx = 48

/** Whether the view follows what the agent writes. The person decides it: only the end takes it up again. */
export interface FollowController extends FollowIntent {
  /** Starts anew, as if the view were this far from the end. */
  resync(distance: number): void
}

export function createFollowController(onChange: () => void): FollowController {
  let isFollowing = true
  const set = (next: boolean) => {
    if (isFollowing === next) return
    isFollowing = next
    onChange()
  }
  return {
    userIntent: () => set(false),
    scrollEnded(distance, towardsEnd) {
      if (distance <= (towardsEnd ? resumePx : atEndPx)) set(true)
    },
    resync: (distance) => set(distance <= resumePx),
    shouldFollow: () => isFollowing,
  }
}

/** A few lines glide in, so that the eye can follow; a longer way is jumped. */
const followStep = (distance: number, viewport: number) =>
  distance > viewport ? distance : Math.max(1, Math.ceil(distance * 0.35))

/** Keeps the end in view while the content grows. `onGrowth` reports each change of its size. */
export function followEnd(
  element: HTMLElement,
  {
    controller,
    onGrowth,
    isInstant,
  }: { controller: FollowController; onGrowth: (listener: () => void) => () => void; isInstant: () => boolean },
): { advance: () => void; stop: () => void } {
  let frame: number | undefined
  const schedule = () => {
    frame ??= requestAnimationFrame(advance)
  }
  const advance = () => {
    frame = undefined
    if (!controller.shouldFollow()) return
    const before = element.scrollTop
    const distance = distanceToEnd(element)
    if (distance <= 0) return
    element.scrollTop = before + (isInstant() ? distance : followStep(distance, element.clientHeight))
    if (element.scrollTop !== before) schedule()
  }
  const unsubscribe = onGrowth(schedule)
  // A composer that grows takes room from below: the last words stay above it.
  const observer = new ResizeObserver(() => {
    if (controller.shouldFollow()) element.scrollTop = element.scrollHeight
  })
  observer.observe(element)
  return {
    advance: schedule,
    stop() {
      unsubscribe()
      observer.disconnect()
      if (frame !== undefined) cancelAnimationFrame(frame)
    },
  }
}
