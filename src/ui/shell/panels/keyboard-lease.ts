/** Whether the person moves through a list by keyboard, and the list may scroll to follow them. */
export interface KeyboardLease {
  held: () => boolean
  arm: () => void
  release: () => void
  /** Moves the focus on the list's behalf. */
  focus: (element: HTMLElement) => void
}

export function createKeyboardLease(): KeyboardLease {
  let isHeld = false
  const arm = () => void (isHeld = true)
  return {
    held: () => isHeld,
    arm,
    release: () => void (isHeld = false),
    focus(element) {
      const before = isHeld
      element.focus({ preventScroll: true })
      // A focus that the list moved says nothing of the keyboard.
      isHeld = before
    },
  }
}

export const navigationKeys: ReadonlySet<string> = new Set([
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'Tab',
])

/** On the element of a row that takes its focus. */
export const rowFocusAttribute = 'data-row-focus'
const rowFocusSelector = `[${rowFocusAttribute}]`

const isRowFocus = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.closest(rowFocusSelector) !== null

export function watchKeyboardLease(list: HTMLElement, lease: KeyboardLease): () => void {
  const listeners = new AbortController()
  const { signal } = listeners
  list.addEventListener('keydown', ({ key }) => navigationKeys.has(key) && lease.arm(), { signal })
  list.addEventListener(
    'focusin',
    ({ target, relatedTarget }) => {
      const isFromOutside = !(relatedTarget instanceof Node && list.contains(relatedTarget))
      if (isFromOutside && isRowFocus(target) && target.matches(':focus-visible')) lease.arm()
    },
    { signal },
  )
  list.addEventListener('pointerdown', ({ target }) => (isRowFocus(target) ? lease.arm() : lease.release()), { signal })
  for (const gesture of ['wheel', 'touchmove']) {
    list.addEventListener(gesture, () => lease.release(), { signal, passive: true })
  }
  return () => listeners.abort()
}
