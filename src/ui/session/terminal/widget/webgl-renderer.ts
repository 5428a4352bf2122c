import { WebglAddon } from '@xterm/addon-webgl'
import type { ITerminalAddon, Terminal } from '@xterm/xterm'

/**
 * The most contexts that terminals use. Browsers end the oldest context of a page that has more than 16, whatever it is
 * used for.
 */
const maxContexts = 12
/** The number of contexts in use on this page. */
let liveContexts = 0

export const countWebglContexts = (): number => liveContexts

/** The WebGL renderer of a widget. It frees its context at once, without waiting for the garbage collector. */
export class CountedWebglRenderer implements ITerminalAddon {
  readonly #addon = new WebglAddon()
  #context: WebGL2RenderingContext | null = null
  #isLost = false

  constructor() {
    this.#addon.onContextLoss(() => {
      this.#isLost = true
      // Without this renderer, the widget goes on with its own.
      this.dispose()
    })
  }

  get lost(): boolean {
    return this.#isLost
  }

  activate(terminal: Terminal): void {
    const canvases = () => [...(terminal.element?.querySelectorAll('canvas') ?? [])]
    const before = new Set(canvases())
    try {
      this.#addon.activate(terminal)
    } catch (err) {
      this.#addon.dispose()
      throw err
    }
    const contexts = canvases().flatMap((canvas) => (before.has(canvas) ? [] : [canvas.getContext('webgl2')]))
    this.#context = contexts.find((context) => context !== null) ?? null
    if (this.#context) liveContexts++
  }

  dispose(): void {
    const context = this.#context
    this.#context = null
    try {
      this.#addon.dispose()
    } finally {
      if (context) {
        liveContexts--
        context.getExtension('WEBGL_lose_context')?.loseContext()
      }
    }
  }
}

/** Null where the browser has no WebGL context left; the widget then draws with elements. */
export function createWebglRenderer(terminal: Terminal): CountedWebglRenderer | null {
  if (countWebglContexts() >= maxContexts) return null
  const renderer = new CountedWebglRenderer()
  try {
    terminal.loadAddon(renderer)
    return renderer
  } catch {
    return null
  }
}
