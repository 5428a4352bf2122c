/** One escape sequence in a terminal's output. */
export interface EscapeSequence {
  /**
   * The sequence without its parameters: `[?h` sets modes, `[m` sets attributes, `]` is an operating system command,
   * and `7` saves the cursor. Empty for an escape character that begins no sequence.
   */
  name: string
  /** Parameters of a control sequence, or the text of a string sequence. */
  body: string
  /** The whole sequence as it was written. */
  text: string
  /** The position at which the output continues. */
  end: number
}

const control = /\x1b\[([<-?]?)([0-;]*)([ -/]*)([@-~])/y
const plain = /\x1b[ -/]*[0-OQ-WYZ\\`-~]/y
const unfinished = /\x1b(\[[0-?]*[ -/]*|[ -/]*)$/y
const stringStart = /\x1b([\]P_^X])/y
const stringEnd = /[\x07\x18\x1a\x1b\x9c]/g

/**
 * A string that is longer than this counts as text, because an open one must not hold back a terminal's output for
 * ever.
 */
const maxOpenUnits = 4 * 1024 * 1024

/**
 * Reads the sequence whose escape character stands at `start`; undefined when the text ends before the sequence does.
 */
export function sequenceAt(text: string, start: number): EscapeSequence | undefined {
  const controlMatch = matchAt(control, text, start)
  if (controlMatch) {
    const [all, prefix, body = '', intermediates, final] = controlMatch
    return { name: `[${prefix}${intermediates}${final}`, body, text: all, end: start + all.length }
  }
  const string = matchAt(stringStart, text, start)
  if (string) return stringAt(text, start, string[1]!)
  const plainMatch = matchAt(plain, text, start)?.[0]
  if (plainMatch) return { name: plainMatch.slice(1), body: '', text: plainMatch, end: start + plainMatch.length }
  return matchAt(unfinished, text, start) ? undefined : { name: '', body: '', text: '\x1b', end: start + 1 }
}

function stringAt(text: string, start: number, name: string): EscapeSequence | undefined {
  const upTo = (at: number, end: number, isWhole: boolean): EscapeSequence => ({
    name: isWhole ? name : '',
    body: text.slice(start + 2, at),
    text: text.slice(start, end),
    end,
  })
  for (stringEnd.lastIndex = start + 2; ;) {
    const at = stringEnd.exec(text)?.index
    if (at === undefined) break
    const terminator = text[at]
    // Only operating system commands end with a bell.
    if (terminator === '\x07' && name !== ']') continue
    if (terminator === '\x1b') {
      if (at + 1 === text.length) break
      // Another sequence cuts the string off.
      return upTo(at, text[at + 1] === '\\' ? at + 2 : at, true)
    }
    return upTo(at, at + 1, terminator !== '\x18' && terminator !== '\x1a')
  }
  return text.length - start > maxOpenUnits ? upTo(text.length, text.length, false) : undefined
}

function matchAt(pattern: RegExp, text: string, index: number): RegExpExecArray | null {
  pattern.lastIndex = index
  return pattern.exec(text)
}

/** The beginning of a sequence with which a text ends; empty for most texts. */
export function openSequenceOf(text: string): string {
  // Strings hold no escape character before their end, so the last one tells.
  const last = text.lastIndexOf('\x1b')
  return last === -1 || sequenceAt(text, last) ? '' : text.slice(last)
}

/**
 * Finds sequences in output that arrives in pieces. Most of them change colours, where only the outcome matters: those
 * come joined to one `[m`, after the others.
 */
export class SequenceReader {
  #open = ''

  /** The beginning of a sequence with which the output so far ends; empty between sequences. */
  get open(): string {
    return this.#open
  }

  read(data: string): EscapeSequence[] {
    const text = this.#open + data
    const sequences: EscapeSequence[] = []
    let graphics: string | undefined
    let index = text.indexOf('\x1b')
    while (index !== -1) {
      const sequence = sequenceAt(text, index)
      if (!sequence) break
      const { name, body, end } = sequence
      if (name !== '[m') {
        sequences.push(sequence)
        // A reset also takes back colours.
        if (name === 'c' || name === '[!p') graphics = '0'
      } else if (graphics === undefined || body === '' || body === '0') {
        graphics = body
      } else {
        graphics += `;${body}`
      }
      index = text.indexOf('\x1b', end)
    }
    this.#open = index === -1 ? '' : text.slice(index)
    if (graphics !== undefined) sequences.push({ name: '[m', body: graphics, text: `\x1b[${graphics}m`, end: 0 })
    return sequences
  }

  fork(): SequenceReader {
    const copy = new SequenceReader()
    copy.#open = this.#open
    return copy
  }
}

/** The numbers in a control sequence; an empty one counts as 0. */
export const parametersOf = (body: string): number[] => body.split(';').map((part) => parseInt(part, 10) || 0)
