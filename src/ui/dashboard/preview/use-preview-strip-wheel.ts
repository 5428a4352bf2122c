import { useEffect, type RefObject } from 'react'

interface WheelMove {
  x: number
  y: number
  atMs: number
  overTerminal: boolean
  /** What lies below the pointer goes sideways itself, and isn't at its end. */
  scrollsInside: boolean
}

/** One movement of the fingers is many events. */
const gestureGapMs = 150
const lineHeightPx = 16

/** Decides for a whole gesture at its first event: what slides below the pointer meanwhile doesn't take it over. */
export function createWheelClassifier(): (move: WheelMove) => boolean {
  let last = { atMs: -Infinity, isStrips: false }
  return ({ x, y, atMs, overTerminal, scrollsInside }) => {
    const goesOn = atMs - last.atMs < gestureGapMs
    const isSideways = Math.abs(x) > Math.abs(y)
    // A terminal takes every turn of the wheel for its own lines.
    const isStrips = isSideways && (goesOn ? last.isStrips : overTerminal || !scrollsInside)
    last = { atMs, isStrips: goesOn && !isSideways ? last.isStrips : isStrips }
    return isStrips
  }
}

const pixelsOf = ({ deltaMode }: WheelEvent, delta: number, viewPx: number) =>
  delta * (deltaMode === 1 ? lineHeightPx : deltaMode === 2 ? viewPx : 1)

function scrollsSideways(from: EventTarget | null, strip: HTMLElement, direction: number): boolean {
  for (
    let element = from instanceof Element ? from : null;
    element && element !== strip;
    element = element.parentElement
  ) {
    const room = element.scrollWidth - element.clientWidth
    if (room <= 0 || !['auto', 'scroll'].includes(getComputedStyle(element).overflowX)) continue
    if (direction < 0 ? element.scrollLeft > 0 : element.scrollLeft < room - 1) return true
  }
  return false
}

/** A sideways movement over a column moves the strip, also where the column would swallow it. */
export function usePreviewStripWheel(strip: RefObject<HTMLElement | null>, enabled: boolean): void {
  useEffect(() => {
    const element = strip.current
    if (!element || !enabled) return
    const isStrips = createWheelClassifier()
    function onWheel(event: WheelEvent) {
      // The browser turns the wheel sideways itself, except on a Mac.
      const [x, y] = event.shiftKey && event.deltaX === 0 ? [event.deltaY, 0] : [event.deltaX, event.deltaY]
      const { target, timeStamp: atMs } = event
      const overTerminal = target instanceof Element && target.closest('.xterm') !== null
      if (!isStrips({ x, y, atMs, overTerminal, scrollsInside: scrollsSideways(target, element!, x) })) return
      event.preventDefault()
      event.stopPropagation()
      element!.scrollLeft += pixelsOf(event, x, element!.clientWidth)
    }
    element.addEventListener('wheel', onWheel, { capture: true, passive: false })
    return () => element.removeEventListener('wheel', onWheel, { capture: true })
  }, [strip, enabled])
}
