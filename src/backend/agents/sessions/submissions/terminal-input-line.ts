/** What the user has typed into an agent's input line, as far as the keys tell. */
export interface TerminalInputLine {
  /** The line may hold something of the user's. */
  dirty: boolean
  inPaste: boolean
  /** `command`: it began with "/" or "!". `unknown`: a key was pressed whose effect cannot be told. */
  lineStart: 'empty' | 'text' | 'command' | 'unknown'
}

export const emptyInputLine: TerminalInputLine = { dirty: false, inPaste: false, lineStart: 'empty' }

type InputEvent = { kind: 'clear' | 'submit' | 'key' | 'mode' } | { kind: 'text'; character: string }

const escape = '\u001b'
const pasteStart = `${escape}[200~`
const pasteEnd = `${escape}[201~`
const mouseReportLength = 6

const key: InputEvent = { kind: 'key' }
const controls = new Map<string, InputEvent>([
  ['\r', { kind: 'submit' }],
  ['\u0003', { kind: 'clear' }],
  ['\u0015', { kind: 'clear' }],
])

/** Follows what is typed. `touched`: the user did something, rather than the terminal answering a program. */
export function trackTerminalInputLine(
  line: TerminalInputLine,
  data: string,
): { state: TerminalInputLine; touched: boolean } {
  let state = line
  let touched = false
  for (let at = 0; at < data.length;) {
    const marker = [pasteStart, pasteEnd].find((sequence) => data.startsWith(sequence, at))
    if (marker) {
      state = { ...state, inPaste: marker === pasteStart }
      at += marker.length
      continue
    }
    const [event, length] = state.inPaste ? textAt(data, at) : inputAt(data, at)
    at += length
    if (!event) continue
    touched = true
    state = applyEvent(state, event)
  }
  return { state, touched }
}

function applyEvent(line: TerminalInputLine, event: InputEvent): TerminalInputLine {
  const { dirty, lineStart } = line
  switch (event.kind) {
    case 'clear':
      return { ...line, dirty: false, lineStart: 'empty' }
    case 'submit':
      // A command may have opened a dialog that waits for more, so the line isn't free for certain.
      return { ...line, dirty: lineStart === 'empty' ? dirty : lineStart !== 'text', lineStart: 'empty' }
    case 'key':
      return { ...line, dirty: true, lineStart: 'unknown' }
    case 'mode':
      return line
    case 'text': {
      // Long pastes come character by character.
      if (dirty && lineStart !== 'empty') return line
      const begins = lineStart === 'empty' && event.character.trim() !== ''
      const start = '/!'.includes(event.character) ? 'command' : 'text'
      return { ...line, dirty: true, lineStart: begins ? start : lineStart }
    }
  }
}

type Input = [event: InputEvent | null, length: number]

function textAt(data: string, at: number): Input {
  return [{ kind: 'text', character: data[at]! }, 1]
}

function inputAt(data: string, at: number): Input {
  const character = data[at]!
  if (character === escape) return escapeAt(data, at)
  const control = controls.get(character)
  if (control) return [control, 1]
  return character >= ' ' && character !== '\u007f' ? textAt(data, at) : [key, 1]
}

function escapeAt(data: string, at: number): Input {
  switch (data[at + 1]) {
    case undefined:
    case escape:
      return [key, 1]
    case '[':
      return data[at + 2] === 'M' ? [null, mouseReportLength] : controlSequenceAt(data, at)
    case ']':
    case 'P': {
      // oxlint-disable-next-line no-control-regex -- the terminators are control characters
      const terminator = /\u0007|\u001b\\/g
      terminator.lastIndex = at + 2
      return terminator.test(data) ? [null, terminator.lastIndex - at] : [key, 2]
    }
    case 'O':
      return [key, 3]
    default:
      return [key, 2]
  }
}

// oxlint-disable-next-line no-control-regex -- the sequence begins with one
const controlSequence = /\u001b\[([0-?]*)[ -/]*([@-~])?/y

function controlSequenceAt(data: string, at: number): Input {
  controlSequence.lastIndex = at
  const [sequence, parameters = '', final = ''] = controlSequence.exec(data)!
  return [isReport(parameters, final) ? null : keyOf(parameters, final), sequence.length]
}

/**
 * Whether a sequence is one that a terminal sends by itself: answers to a program's questions, the mouse, and whether
 * its window has the focus.
 */
function isReport(parameters: string, final: string): boolean {
  if (/^[?<>=]/.test(parameters)) return true
  if (parameters === '') return final === 'I' || final === 'O'
  // Where the cursor is, and how large the window. F3 with a modifier looks like the former, and changes no line.
  return (final === 'R' && parameters.includes(';')) || final === 't' || final === 'n'
}

/**
 * Reads a key of a terminal that tells more keys apart. It is sent as "code;modifiers:event u", with modifiers counted
 * from 1.
 */
function keyOf(parameters: string, final: string): InputEvent | null {
  const [, code, modifiers = '1', event] = (final === 'u' && /^(\d+)[\d:]*(?:;(\d+)(?::(\d))?)?/.exec(parameters)) || []
  if (event === '3') return null
  // Shift+Tab changes an agent's mode, and nothing on its line.
  if (final === 'Z' || (code === '9' && modifiers === '2')) return { kind: 'mode' }
  const isControl = ((Number(modifiers) - 1) & 4) !== 0
  if (code === '13' && modifiers === '1') return { kind: 'submit' }
  return isControl && (code === '99' || code === '117') ? { kind: 'clear' } : key
}
