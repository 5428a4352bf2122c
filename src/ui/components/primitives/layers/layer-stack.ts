/** What pages ask of the layer on top. Whoever sends another request adds it here. */
export type LayerRequest = 'escape'

/** A handler returns it when the request isn't for its layer now. */
export const layerDeclined = Symbol('layer declined')

export type LayerHandler = (request: LayerRequest) => unknown

export type LayerAnswer = 'taken' | 'declined' | 'none'

/** The element of a layer; null while it isn't there. */
export type LayerScope = () => Element | null

export interface LayerOptions {
  /** Puts the layer below all that are there. */
  base?: boolean
  /** The value of `LayerHostContext` where the layer stands. */
  host?: unknown
}

interface LayerEntry {
  handler: LayerHandler
  scope: LayerScope | undefined
  host: unknown
}

/** The open layers of a page, so that a request reaches the right one. A declined request goes no further down. */
export class LayerStack {
  readonly #entries: LayerEntry[] = []

  get size(): number {
    return this.#entries.length
  }

  /** Answers a function that takes the layer away again. */
  push(handler: LayerHandler, scope?: LayerScope, { base = false, host = null }: LayerOptions = {}): () => void {
    const entry: LayerEntry = { handler, scope, host }
    if (base) this.#entries.unshift(entry)
    else this.#entries.push(entry)
    return () => {
      const index = this.#entries.lastIndexOf(entry)
      if (index >= 0) this.#entries.splice(index, 1)
    }
  }

  dispatch(request: LayerRequest): boolean {
    return ask(this.#entries.at(-1), request) === 'taken'
  }

  /** Asks the topmost layer inside `container`, or the one around `target` when that lies elsewhere in the page. */
  dispatchWithin(container: Element, request: LayerRequest, target?: Element): LayerAnswer {
    return ask(this.#findWithin(container, target), request)
  }

  hasLayerWithin(container: Element, target?: Element): boolean {
    return this.#findWithin(container, target) !== undefined
  }

  dispatchIn(host: unknown, request: LayerRequest): LayerAnswer {
    const entry = this.#entries.findLast((candidate) => candidate.host === host)
    return ask(entry, request)
  }

  #findWithin(container: Element, target?: Element): LayerEntry | undefined {
    const outsider = target && !container.contains(target) ? target : undefined
    return this.#entries.findLast(({ scope }) => {
      const element = scope?.()
      if (!element) return false
      return container.contains(element) || (outsider !== undefined && element.contains(outsider))
    })
  }
}

function ask(entry: LayerEntry | undefined, request: LayerRequest): LayerAnswer {
  if (!entry) return 'none'
  return entry.handler(request) === layerDeclined ? 'declined' : 'taken'
}

/** The layers of this page. */
export const pageLayers = new LayerStack()
