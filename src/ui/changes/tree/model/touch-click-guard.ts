/** A press this soon after a scroll is meant to stop it. */
const scrollPauseMs = 150
/** A click this long after the finger left is no part of that gesture. */
const clickDelayMs = 400

/** Keeps a finger that scrolls the list, or stops it, from pressing a row. Answers the function that takes it away. */
export function guardTouchClicks(scroller: HTMLElement): () => void {
  let scrolledAt = -Infinity
  let gesture: { isScroll: boolean; top: number; left: number; endedAt?: number } | undefined
  const controller = new AbortController()
  const { signal } = controller
  const on = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    handle: (event: HTMLElementEventMap[Name]) => void,
    capture = false,
  ) => scroller.addEventListener(name, handle, { signal, capture, passive: name !== 'click' })

  on('scroll', ({ target, timeStamp }) => {
    if (target === scroller) scrolledAt = timeStamp
  })
  on('pointerdown', ({ pointerType, timeStamp }) => {
    const { scrollTop: top, scrollLeft: left } = scroller
    gesture = pointerType === 'mouse' ? undefined : { isScroll: timeStamp - scrolledAt < scrollPauseMs, top, left }
  })
  on('pointerup', ({ timeStamp }) => {
    if (!gesture) return
    gesture.endedAt = timeStamp
    if (gesture.top !== scroller.scrollTop || gesture.left !== scroller.scrollLeft) gesture.isScroll = true
  })
  on('pointercancel', ({ timeStamp }) => {
    if (gesture) Object.assign(gesture, { endedAt: timeStamp, isScroll: true })
  })
  on(
    'click',
    (event) => {
      const last = gesture
      gesture = undefined
      if (!last?.isScroll || event.detail === 0) return
      if (last.endedAt !== undefined && event.timeStamp - last.endedAt > clickDelayMs) return
      event.preventDefault()
      event.stopPropagation()
    },
    true,
  )
  return () => controller.abort()
}
