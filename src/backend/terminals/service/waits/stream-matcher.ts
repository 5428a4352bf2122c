import { sequenceAt } from '#backend/terminals/screens/escape-sequences.ts'

/** Finds a text in a terminal's output as a reader sees it: without colours, and also across a line's end. */
export class StreamMatcher {
  readonly #needle: string
  /** The end of the output so far, in which the text may begin. */
  #tail = ''
  #openSequence = ''

  constructor(needle: string) {
    this.#needle = plainText(needle)
  }

  /** Reads output. True once the text is complete. */
  read(data: string): boolean {
    const { text, open } = withoutSequences(this.#openSequence + data)
    this.#openSequence = open
    const seen = this.#tail + plainText(text)
    if (seen.includes(this.#needle)) return true
    this.#tail = this.#needle.length > 1 ? seen.slice(1 - this.#needle.length) : ''
    return false
  }

  restart(): void {
    this.#tail = ''
    this.#openSequence = ''
  }
}

const plainText = (text: string) => text.replaceAll('\r', '')

function withoutSequences(data: string): { text: string; open: string } {
  let text = ''
  let from = 0
  for (;;) {
    const escape = data.indexOf('\x1b', from)
    if (escape === -1) return { text: text + data.slice(from), open: '' }
    text += data.slice(from, escape)
    const sequence = sequenceAt(data, escape)
    if (!sequence) return { text, open: data.slice(escape) }
    from = sequence.end
  }
}
