import { useEffect, useEffectEvent } from 'react'
import { getHostWindow, isDesktopPage } from '#ui/components/primitives/hotkeys/host-commands.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'

type Direction = 'back' | 'forward'

/** After such a pause, a wheel event begins another gesture. */
const gestureGapMs = 160
const swipeDistancePx = 140
const leastTimeBetweenMs = 500

/** A gesture is a swipe when it goes far sideways and nothing else took it. Each is reported once, however long it glides. */
export function createSwipeRecogniser() {
  let gesture = { at: -Infinity, x: 0, y: 0, isSpent: false }
  return (at: number, dx: number, dy: number, isClaimed: (direction: Direction) => boolean): Direction | undefined => {
    if (at - gesture.at > gestureGapMs) gesture = { at, x: 0, y: 0, isSpent: false }
    gesture = { ...gesture, at, x: gesture.x + dx, y: gesture.y + Math.abs(dy) }
    if (gesture.isSpent || dx === 0) return undefined
    // A list that was scrolled to its end does not hand the rest of the gesture on.
    gesture.isSpent = isClaimed(dx < 0 ? 'back' : 'forward')
    if (gesture.isSpent || Math.abs(gesture.x) < Math.max(swipeDistancePx, gesture.y * 2)) return undefined
    gesture.isSpent = true
    return gesture.x < 0 ? 'back' : 'forward'
  }
}

function isClaimed(event: WheelEvent, direction: Direction): boolean {
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return true
  return event.composedPath().some((target) => {
    if (!(target instanceof Element)) return false
    const { scrollLeft, scrollWidth, clientWidth } = target
    const room = direction === 'back' ? scrollLeft : scrollWidth - clientWidth - scrollLeft
    return room >= 1 && /auto|scroll/.test(getComputedStyle(target).overflowX)
  })
}

/** Answers how to stop listening. */
export function listenForSwipes(navigate: (direction: Direction) => void): () => void {
  const recognise = createSwipeRecogniser()
  let lastAt = -Infinity
  const swiped = (direction: Direction) => {
    if (performance.now() - lastAt < leastTimeBetweenMs) return
    lastAt = performance.now()
    navigate(direction)
  }
  const onWheel = (event: WheelEvent) => {
    if (event.deltaMode !== WheelEvent.DOM_DELTA_PIXEL) return
    const direction = recognise(event.timeStamp, event.deltaX, event.deltaY, (asked) => isClaimed(event, asked))
    if (direction) swiped(direction)
  }
  addEventListener('wheel', onWheel, { passive: true })
  const stopHost = getHostWindow().onSwipe?.(swiped)
  // On a Mac, the browser itself goes back and forward with the same swipe, which would then count twice.
  const roots = [document.documentElement, document.body]
  for (const { style } of roots) style.overscrollBehaviorX = 'none'
  return () => {
    for (const { style } of roots) style.overscrollBehaviorX = ''
    removeEventListener('wheel', onWheel)
    stopHost?.()
  }
}

/** Two fingers on a Mac's trackpad go back and forward. */
export function useSwipeNavigation(back: () => void, forward: () => void): void {
  const navigate = useEffectEvent((direction: Direction) => (direction === 'back' ? back() : forward()))
  useEffect(() => (isDesktopPage() && isMacPlatform() ? listenForSwipes((to) => navigate(to)) : undefined), [])
}
