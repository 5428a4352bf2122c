import type { FollowIntent } from './reader-input.ts'
import { atEndPx, distanceToEnd } from './scroll-view.ts'

/**
 * A reader who scrolls down to within this distance of the end counts as being there, because the agent may have
 * written more meanwhile.
 */
const resumePx = 48

/**
 * Whether the view follows what the agent writes. Only the person changes that: by scrolling away from the end, and
 * back to it.
 */
export interface FollowController extends FollowIntent {
  /** Resets the controller as if the view was this far from the end. */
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

/** How far to scroll in one frame: a few lines glide in, and a longer way is jumped. */
const followStep = (distance: number, viewport: number) =>
  distance > viewport ? distance : Math.max(1, Math.ceil(distance * 0.35))

/** Keeps the end in view while the content grows. `onGrowth` subscribes to changes of the content's size. */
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
