import type { TerminalColours } from '#common/terminal/colours.ts'
import { createEmulator } from '../screens/emulator.ts'
import type { EmulatorSize } from '../screens/emulator.ts'
import type { EscapeSequence } from '../screens/escape-sequences.ts'
import { EvictedStateTracker } from '../screens/evicted-state.ts'
import { programStatusAnswer, programStatusQuery } from './program-status/scan.ts'

export interface QueryResponderOptions {
  size: () => EmulatorSize
  /** Whether to tell programs that their status is read here. */
  answersProgramStatus?: boolean
  /**
   * The terminal's colours, for which programs ask to choose readable ones. Undefined while no page has reported them.
   */
  colours?: () => TerminalColours | undefined
}

const defaultColours = { foreground: '#d4d4d4', background: '#1e1e1e' }
/** How much output is kept for finding the cursor, in case a program asks for it before any view is there. */
const maxUnseenUnits = 262_144

/**
 * Answers programs' questions to their terminal. Some questions are always answered here, since several views would
 * give several answers; the others only while no view is attached.
 */
export class TerminalQueryResponder {
  readonly #options: QueryResponderOptions
  readonly #state = new EvictedStateTracker()
  /** All output so far, as long as no view was ever attached. */
  #unseen: string | undefined = ''

  constructor(options: QueryResponderOptions) {
    this.#options = options
  }

  get isAltScreen(): boolean {
    return this.#state.alternate
  }

  /** Reads output, and answers the text to write to the terminal's input; empty when nothing was asked. */
  scan(data: string, viewAttached: boolean): string {
    if (viewAttached || (this.#unseen?.length ?? 0) + data.length > maxUnseenUnits) this.#unseen = undefined
    else if (this.#unseen !== undefined) this.#unseen += data
    const sequences = this.#state.scan(data)
    return sequences.map((sequence) => this.#answer(sequence, viewAttached)).join('')
  }

  #answer({ name, body }: EscapeSequence, viewAttached: boolean): string {
    const colour = (code: string, name: keyof TerminalColours) => {
      const colours = this.#options.colours?.() ?? defaultColours
      return `\x1b]${code};${colourText(colours[name])}\x1b\\`
    }
    switch (name) {
      case '[c':
        return body === '' || body === '0' ? '\x1b[?1;2c' : ''
      case '[>c':
        return '\x1b[>0;276;0c'
      case '[?u':
        return '\x1b[?0u'
      case ']':
        if (body === '11;?') return colour('11', 'background')
        if (body === programStatusQuery) return this.#options.answersProgramStatus ? programStatusAnswer : ''
        return body === '10;?' && !viewAttached ? colour('10', 'foreground') : ''
    }
    if (viewAttached) return ''
    switch (name) {
      case '[n':
        if (body === '5') return '\x1b[0n'
        return body === '6' ? `\x1b[${this.#cursor()}R` : ''
      case '[?n':
        return body === '6' ? `\x1b[?${this.#cursor()}R` : ''
      case '[?$p':
        return `\x1b[?${body};${this.#modeState(Number(body))}$y`
      case 'P':
        return /^[$+]q/.test(body) ? `\x1bP0${body[0]}r\x1b\\` : ''
    }
    return ''
  }

  /** The state of a mode as programs are told it: 0 unknown, 1 set, 2 reset. */
  #modeState(mode: number): number {
    const isSet = this.#state.isSet(mode)
    return isSet === undefined ? 0 : isSet ? 1 : 2
  }

  /** The cursor's row and column, counted from 1. */
  #cursor(): string {
    if (this.#unseen === undefined) return '1;1'
    const size = this.#options.size()
    const { terminal, core } = createEmulator({ ...size, scrollback: 0 })
    try {
      core.writeSync(this.#unseen)
      const { cursorX, cursorY } = terminal.buffer.active
      return `${cursorY + 1};${Math.min(cursorX + 1, size.cols)}`
    } catch {
      // No output may bring down whoever follows it.
      return '1;1'
    } finally {
      terminal.dispose()
    }
  }
}

const colourText = (value: string) => `rgb:${[1, 3, 5].map((at) => value.slice(at, at + 2).repeat(2)).join('/')}`
