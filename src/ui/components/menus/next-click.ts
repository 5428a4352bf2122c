/** Keeps the click that ends the current press from reaching anything. Answers a function that lets it through. */
export function swallowNextClick(): () => void {
  const listeners = new AbortController()
  const end = () => listeners.abort()
  const options = { capture: true, signal: listeners.signal }
  document.addEventListener(
    'click',
    (event) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      end()
    },
    options,
  )
  // The click comes right after the release, if there is one.
  document.addEventListener('pointerup', () => setTimeout(end), options)
  return end
}
