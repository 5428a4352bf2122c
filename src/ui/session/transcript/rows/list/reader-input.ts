import { distanceToEnd } from './scroll-view.ts'

const scrollKeys = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])
const keysTowardsStart = new Set(['ArrowUp', 'PageUp', 'Home'])

type Listeners = { [Name in keyof HTMLElementEventMap]?: (event: HTMLElementEventMap[Name]) => void }

/** Adds passive listeners for several events; the answered function removes them. */
function listen(element: HTMLElement, listeners: Listeners): () => void {
  const controller = new AbortController()
  const { signal } = controller
  for (const [name, listener] of Object.entries(listeners)) {
    element.addEventListener(name, listener as EventListener, { passive: true, signal })
  }
  return () => controller.abort()
}

/** Whether a key scrolls the transcript. A key in a text field or another control doesn't. */
function isScrollKey({ target, key, defaultPrevented }: KeyboardEvent): boolean {
  const isTyping =
    target instanceof Element &&
    target.closest('input, textarea, select, [contenteditable=""], [contenteditable="true"]')
  return scrollKeys.has(key) && !defaultPrevented && !isTyping
}

/**
 * Calls `interrupt` for everything that the person does in the transcript, to stop scrolling that they didn't ask for.
 * Focus and click events are included, because the keyboard can come from elsewhere, and assistive technology clicks
 * without a pointer.
 */
export const onUserInterrupt = (element: HTMLElement, interrupt: () => void): (() => void) =>
  listen(element, {
    wheel: interrupt,
    touchstart: interrupt,
    pointerdown: interrupt,
    keydown: interrupt,
    click: interrupt,
    focusin({ target }) {
      if (target !== element) interrupt()
    },
  })

export interface FollowIntent {
  /** Called when the person moves away from the end. */
  userIntent: () => void
  /** Called when a scroll has ended, or the person scrolls towards the end. */
  scrollEnded: (distance: number, towardsEnd: boolean) => void
  shouldFollow: () => boolean
}

/** Sections that a click opens. Menus open above the page, and move nothing. */
const closedSection = '[aria-expanded="false"]:not([aria-haspopup]), summary'

/** Whether an element is so far up that the transcript's end can't be visible together with it. */
function isAboveEnd(element: HTMLElement, target: EventTarget | null): boolean {
  if (!(target instanceof Element) || target === element) return false
  const { scrollHeight, scrollTop, clientHeight } = element
  const bottom = target.getBoundingClientRect().bottom - element.getBoundingClientRect().top + scrollTop
  return scrollHeight - bottom > clientHeight
}

/** Finds out from the person's input whether they want to follow the end of the transcript. */
export function watchFollowIntent(
  element: HTMLElement,
  { userIntent, scrollEnded, shouldFollow }: FollowIntent,
): () => void {
  /** The scroll position when the person last moved away from the end. The view may not have moved yet. */
  let intentTop: number | null = null
  /** The scroll position at the last press, if the view was following the end. */
  let pressedTop: number | null = null
  let restedAt = element.scrollTop
  const leave = () => {
    intentTop = element.scrollTop
    userIntent()
  }
  return listen(element, {
    wheel({ deltaY }) {
      if (deltaY < 0) leave()
      else if (deltaY > 0) scrollEnded(distanceToEnd(element), true)
    },
    touchstart: leave,
    pointerdown({ target }) {
      pressedTop = shouldFollow() ? element.scrollTop : null
      if (target === element) leave()
    },
    keydown(event) {
      const isTowardsStart = keysTowardsStart.has(event.key) || (event.key === ' ' && event.shiftKey)
      if (isTowardsStart && isScrollKey(event)) leave()
    },
    click({ target }) {
      const hasMoved = element.scrollTop !== pressedTop
      pressedTop = null
      // A section that the reader opens is read from its beginning, so the list stops following the end.
      if (target instanceof Element && target.closest(closedSection)) leave()
      // The press was no scroll, but kept the list from following while the agent wrote on. The list follows again.
      else if (!hasMoved && !shouldFollow()) {
        element.scrollTop = element.scrollHeight
        scrollEnded(distanceToEnd(element), false)
      }
    },
    // Moving the focus by keyboard scrolls the view too.
    focusin({ target }) {
      if (isAboveEnd(element, target)) leave()
    },
    scroll() {
      if (element.scrollTop !== intentTop) intentTop = null
    },
    scrollend() {
      const { scrollTop } = element
      const towardsEnd = scrollTop > restedAt
      restedAt = scrollTop
      if (scrollTop !== intentTop) scrollEnded(distanceToEnd(element), towardsEnd)
    },
  })
}
