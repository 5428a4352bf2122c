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
