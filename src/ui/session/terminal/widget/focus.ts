import type { Terminal } from '@xterm/xterm'

const maxTries = 10

export interface TerminalFocus {
  /** Focuses the widget as soon as it can take the focus, unless the person focuses something else meanwhile. */
  request(): void
  dispose(): void
}

const isNowhere = (element: Element | null) => element === null || element === document.body

/** Focuses a widget that has just been added to the page, which doesn't always take the focus at once. */
export function createTerminalFocus(terminal: Terminal): TerminalFocus {
  let frame = 0
  return {
    request() {
      cancelAnimationFrame(frame)
      const before = document.activeElement
      const attempt = (triesLeft: number, isLast = false) => {
        const { textarea } = terminal
        const focused = document.activeElement
        if (!textarea || triesLeft === 0) return
        if (focused !== textarea) {
          if (focused !== before && !isNowhere(focused)) return
          terminal.focus()
        } else if (isLast) return
        const isTaken = document.activeElement === textarea
        frame = requestAnimationFrame(() => attempt(triesLeft - 1, isTaken))
      }
      frame = requestAnimationFrame(() => attempt(maxTries))
    },
    dispose: () => cancelAnimationFrame(frame),
  }
}

/** Calls `noticed` when the person does something outside of the terminal. */
export function watchOutsideInteraction(root: HTMLElement, noticed: () => void): () => void {
  const notice = ({ target }: Event) => {
    if (target instanceof Node && target !== document.body && !root.contains(target)) noticed()
  }
  document.addEventListener('pointerdown', notice, true)
  document.addEventListener('keydown', notice, true)
  return () => {
    document.removeEventListener('pointerdown', notice, true)
    document.removeEventListener('keydown', notice, true)
  }
}
