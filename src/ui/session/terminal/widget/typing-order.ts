/** The browser may ask the person before it opens the clipboard, and a terminal must not seem dead meanwhile. */
const longestWaitMs = 2000

export interface TypingOrder {
  /** Sends the text, after whatever was typed or pasted before it. */
  type(text: string): void
  /** Keeps the place of a paste whose text has yet to be read. Call the answer to paste there, or to give the place up. */
  reserve: () => (paste?: () => void) => void
  /** Sends what waits, without the pastes that are still to come. */
  release(): void
}

/** Keeps keys behind a paste that was asked for before them. Otherwise Enter would run a command that lacks its end. */
export function createTypingOrder(send: (text: string) => void): TypingOrder {
  interface Place {
    fill?: () => void
  }
  let waiting: Place[] = []

  function advance(): void {
    while (waiting[0]?.fill) {
      const [next, ...later] = waiting
      // The widget hands over a pasted text as it does a typed one, and nothing may stop that.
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
