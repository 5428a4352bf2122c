/** What shows or hides parts of the page without changing its tree. */
const watchedAttributes = ['aria-hidden', 'data-state', 'hidden', 'inert', 'open']

const listeners = new Set<() => void>()
let stop: (() => void) | undefined

const tell = () => [...listeners].forEach((listener) => listener())

function start(): () => void {
  const layers = new MutationObserver(tell)
  const attributes = new MutationObserver(tell)
  layers.observe(document.body, { childList: true })
  attributes.observe(document.body, { attributes: true, subtree: true, attributeFilter: watchedAttributes })
  return () => {
    layers.disconnect()
    attributes.disconnect()
  }
}

/** Tells when a layer comes or goes, or something is shown or hidden. Nothing is watched while nobody listens. */
export function watchDomChanges(listener: () => void): () => void {
  listeners.add(listener)
  stop ??= start()
  return () => {
    if (!listeners.delete(listener) || listeners.size > 0) return
    stop?.()
    stop = undefined
  }
}
