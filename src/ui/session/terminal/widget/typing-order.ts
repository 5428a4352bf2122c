/**
 * How long typing waits for a paste. The browser may ask the person before it reads the clipboard, and the terminal
 * must not seem dead meanwhile.
 */
const longestWaitMs = 2000

export interface TypingOrder {
  /** Sends a text after everything that was typed or pasted before it. */
  type(text: string): void
  /**
   * Reserves the place of a paste whose text is still being read. Call the answered function to paste there, or without
   * an argument to give the place up.
   */
  reserve: () => (paste?: () => void) => void
  /** Sends the waiting text without the pastes that are still being read. */
  release(): void
}

/**
 * Keeps typed keys behind an earlier paste whose text is still being read. Otherwise Enter would run an incomplete
 * command.
 */
export function createTypingOrder(send: (text: string) => void): TypingOrder {
  interface Place {
    fill?: () => void
  }
  let waiting: Place[] = []

  function advance(): void {
    while (waiting[0]?.fill) {
      const [next, ...later] = waiting
      // `fill` hands its text to the widget as typing does. With `waiting` empty, that text isn't held back.
      waiting = []
      next!.fill!()
      waiting = later
    }
  }

  function giveUp(place: Place): void {
    place.fill ??= () => {}
    advance()
  }

  return {
    type(text) {
      if (waiting.length === 0) send(text)
      else waiting.push({ fill: () => send(text) })
    },
    reserve() {
      const place: Place = {}
      waiting.push(place)
      const timer = setTimeout(() => giveUp(place), longestWaitMs)
      return (paste = () => {}) => {
        clearTimeout(timer)
        if (!waiting.includes(place)) return paste()
        place.fill = paste
        advance()
      }
    },
    release: () => waiting.forEach(giveUp),
  }
}
