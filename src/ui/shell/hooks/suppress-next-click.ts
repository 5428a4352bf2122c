/** For the end of a drag: the release also clicks what was dragged. */
export function suppressNextClick(): void {
  const listeners = new AbortController()
  window.addEventListener(
    'click',
    (event) => {
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true, once: true, signal: listeners.signal },
  )
  setTimeout(() => listeners.abort())
}

/** For a click that leads to another page: the second one of a double-click would press whatever stands there by then. */
export const suppressSecondClick = (): void =>
  window.addEventListener(
    'click',
    (event) => {
      if (event.detail <= 1) return
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true, once: true },
  )
