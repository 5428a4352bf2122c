import type { Terminal } from '@xterm/xterm'
import { guardWidgetDrawing } from './core.ts'

/** Drawing that takes less time than this doesn't slow the output down noticeably. */
const quickDrawMs = 50
/** After a slow draw, this many times its duration is left for reading output. */
const restFactor = 2

export interface DrawPacing {
  /** Call it when output waits to be read by the widget, and the answered function when it was read. */
  busy(): () => void
  /** Stops the drawing until the answered function is called. */
  hold(): () => void
}

/**
 * Leaves enough time for reading output. The widget wants to draw after every few kilobytes, which takes a third of a
 * second on some machines; there it draws less often while output waits.
 */
export function createDrawPacing(terminal: Terminal): DrawPacing {
  let holds = 0
  let waiting = 0
  let restsUntil = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let isGuarded = false

  const drawAll = () => {
    clearTimeout(timer)
    timer = undefined
    terminal.refresh(0, terminal.rows - 1)
  }

  function mayDraw(): boolean {
    if (holds > 0) return false
    const now = performance.now()
    if (waiting > 0 && now < restsUntil) {
      timer ??= setTimeout(drawAll, restsUntil - now)
      return false
    }
    // The browser draws after this call and is blocked meanwhile, so the next task tells how long that took.
    setTimeout(() => {
      const tookMs = performance.now() - now
      restsUntil = tookMs > quickDrawMs ? performance.now() + tookMs * restFactor : 0
    })
    return true
  }

  const count = (change: (by: number) => void, ended: () => void) => () => {
    // The widget has no renderer to guard before it has a place in the page.
    if (!isGuarded && terminal.element) {
      isGuarded = true
      guardWidgetDrawing(terminal, mayDraw)
    }
    change(1)
    return () => {
      change(-1)
      ended()
    }
  }
  return {
    busy: count(
      (by) => (waiting += by),
      () => {
        if (waiting === 0 && timer !== undefined) drawAll()
      },
    ),
    hold: count(
      (by) => (holds += by),
      () => {
        if (holds === 0) drawAll()
      },
    ),
  }
}
