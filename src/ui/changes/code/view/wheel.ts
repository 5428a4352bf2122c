import { listen } from '#ui/foundation/helpers/dom-elements.ts'

const gestureMs = 150
const gapFactor = 3
const smallestSettleMs = 34

export interface WheelHost {
  list: HTMLElement
  /** In the whole list, of which the scroller may show only a stretch. */
  offset: () => number
  maxOffset: () => number
  onSettled: (target: number, direction: 'up' | 'down') => void
}

/** Tells where a turn of the wheel is leading, so that the lines there can be read early. Answers what ends it. */
export function followWheel({ list, offset, maxOffset, onSettled }: WheelHost): () => void {
  let [start, target] = [0, 0]
  let times: number[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function settleAfter(delay: number) {
    const due = performance.now() + delay
    timer = setTimeout(() => {
      // The page was busy, and more events may wait.
      if (performance.now() - due > smallestSettleMs) settleAfter(smallestSettleMs)
      else if (target !== start) onSettled(target, target > start ? 'down' : 'up')
    }, delay)
  }

  const stop = listen(
    window,
    'wheel',
    (event) => {
      const { defaultPrevented, ctrlKey, shiftKey, deltaMode, deltaX, deltaY, timeStamp } = event
      if (defaultPrevented || ctrlKey || shiftKey || deltaMode !== WheelEvent.DOM_DELTA_PIXEL) return
      if (deltaY === 0 || deltaX !== 0 || !event.composedPath().includes(list)) return
      if (timeStamp - (times.at(-1) ?? -Infinity) >= gestureMs) {
        start = target = offset()
        times = []
      }
      times = [...times.filter((time) => timeStamp - time < gestureMs), timeStamp]
      target = Math.max(0, Math.min(target + deltaY, maxOffset()))
      clearTimeout(timer)
      if (times.length < 2) return
      const largestGap = Math.max(...times.slice(1).map((time, index) => time - times[index]!))
      settleAfter(Math.max(smallestSettleMs, Math.min(gestureMs, largestGap * gapFactor)))
    },
    { passive: true },
  )
  return () => {
    stop()
    clearTimeout(timer)
  }
}

/** Beside the code, a sideways turn moves the lines that are in use. Answers what ends it. */
export function followSidewaysWheel(list: HTMLElement, activeBlock: () => HTMLElement | undefined): () => void {
  return listen(
    list,
    'wheel',
    (event) => {
      const path = event.composedPath()
      const own = path.find(
        (target): target is HTMLElement => target instanceof HTMLElement && 'code' in target.dataset,
      )
      if (event.deltaX === 0 || (own && !event.defaultPrevented)) return
      const { right } = list.getBoundingClientRect()
      const isOnBar = event.clientX > right - (list.offsetWidth - list.clientWidth)
      const block = own ?? (isOnBar ? undefined : activeBlock())
      if (block && block.scrollWidth > block.clientWidth) block.scrollLeft += event.deltaX
    },
    { passive: true },
  )
}
