import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** What shows or hides parts of the page without changing its tree. */
const watchedAttributes = ['aria-hidden', 'data-state', 'hidden', 'inert', 'open']

const listeners = new ListenerSet<void>()
let stop: (() => void) | undefined

const tell = () => listeners.call()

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
  const remove = listeners.add(listener)
  stop ??= start()
  return () => {
    remove()
    if (listeners.size > 0) return
    stop?.()
    stop = undefined
  }
}
