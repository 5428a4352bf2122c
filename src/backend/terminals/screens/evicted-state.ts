import { parametersOf, SequenceReader } from './escape-sequences.ts'
import type { EscapeSequence } from './escape-sequences.ts'
import { applyGraphicRendition } from './graphic-state.ts'

export const enterAlternateScreen = '\x1b[?1049h'

const alternateScreenModes = new Set([47, 1047, 1049])
const mouseModes = new Set([9, 1000, 1002, 1003])
/** Modes that a soft reset takes back. They concern keys, cursor and wrapping, but neither mouse nor screen. */
const softModes = new Set([1, 6, 7, 25, 45, 66, 1004, 2004])
/** Modes that decide where the next character is drawn. */
const drawingModes = new Set([6, 7, 45])
/**
 * Modes that aren't restored: wide columns, a cursor that is saved for a moment, and screens that are held back while
 * they are drawn.
 */
const passingModes = new Set([3, 1048, 2026])
/** How many modes are followed. Programs know some forty; one that sets more isn't setting up a terminal. */
const maxModes = 128
const maxKeyboardLevels = 16

/** Sequences of which only the last one counts, each with the name of what it sets. */
const settings = new Map([
  ['(0', 'characters 0'],
  ['(B', 'characters 0'],
  [')0', 'characters 1'],
  [')B', 'characters 1'],
  ['[ q', 'cursor shape'],
  ['=', 'keypad'],
  ['>', 'keypad'],
  ['[>m', 'modified keys'],
])

/**
 * Follows what output does to a terminal apart from its text: screens, modes, scroll region, colours, character sets,
 * keyboard and cursor. Whoever begins with later output gets the same terminal from a few sequences.
 */
export class EvictedStateTracker {
  #reader = new SequenceReader()
  #alternate = false
  #region = ''
  /** The modes in the order in which they were last changed, because mouse modes replace each other. */
  #modes = new Map<number, boolean>()
  #graphics = new Map<string, string>()
  #settings = new Map<string, string>()
  /** Forms in which programs have asked to get keys, the latest last. */
  #keyboard: string[] = []

  get alternate(): boolean {
    return this.#alternate
  }

  /** The beginning of a sequence with which the output ends; empty between sequences. */
  get openSequence(): string {
    return this.#reader.open
  }

  /** Whether a mode is set; undefined for one that no program has changed. */
  isSet(mode: number): boolean | undefined {
    return alternateScreenModes.has(mode) ? this.#alternate : this.#modes.get(mode)
  }

  /** Reads output, and answers the sequences that ended in it. */
  scan(data: string): EscapeSequence[] {
    const sequences = this.#reader.read(data)
    for (const sequence of sequences) this.#apply(sequence)
    return sequences
  }

  fork(): EvictedStateTracker {
    const copy = new EvictedStateTracker()
    copy.#reader = this.#reader.fork()
    copy.#alternate = this.#alternate
    copy.#region = this.#region
    copy.#modes = new Map(this.#modes)
    copy.#graphics = new Map(this.#graphics)
    copy.#settings = new Map(this.#settings)
    copy.#keyboard = [...this.#keyboard]
    return copy
  }

  /** The sequences that bring a fresh terminal to the followed state. */
  restoreSequence(): string {
    const graphics = [...this.#graphics.values()].join(';')
    // A region homes the cursor, and so does the mode that counts rows from its top.
    return [
      this.#alternate ? enterAlternateScreen : '',
      this.#region,
      this.drawingModes(),
      this.characterSets(),
      graphics && `\x1b[${graphics}m`,
      this.screenRestore(),
    ].join('')
  }

  /** The sequences to write after a text that draws a whole screen with its cursor and attributes. */
  screenRestore(): string {
    const modes = [...this.#modes].filter(([mode]) => !drawingModes.has(mode))
    const others = [...this.#settings].filter(([name]) => !name.startsWith('characters'))
    // Emptied first: whoever drew the screen may have set it already.
    const keyboard = this.#keyboard.length > 0 ? [`\x1b[<${maxKeyboardLevels}u`, ...this.#keyboard] : []
    return [...modes.map(modeText), ...others.map(([, text]) => text), ...keyboard].join('')
  }

  drawingModes(): string {
    return [...this.#modes]
      .filter(([mode]) => drawingModes.has(mode))
      .map(modeText)
      .join('')
  }

  characterSets(): string {
    return [...this.#settings]
      .filter(([name]) => name.startsWith('characters'))
      .map(([, text]) => text)
      .join('')
  }

  /** Whether a program reads keys or clicks on a screen of its own. Its output can't be shown from the middle then. */
  holdsInteractiveInput(): boolean {
    return this.#alternate || [...this.#modes].some(([mode, isOn]) => isOn && mouseModes.has(mode))
  }

  #apply({ name, body, text }: EscapeSequence): void {
    const setting = settings.get(name)
    if (setting) this.#settings.set(setting, text)
    else if (name === '[m') applyGraphicRendition(this.#graphics, body)
    else if (name === '[r') this.#region = text
    else if (name === '[?h' || name === '[?l')
      for (const mode of parametersOf(body)) this.#setMode(mode, name === '[?h')
    else if ((name === '[h' || name === '[l') && body === '4') this.#settings.set('insert', text)
    else if (name === '[>u') this.#keyboard = [...this.#keyboard, text].slice(-maxKeyboardLevels)
    else if (name === '[<u') this.#keyboard.splice(-(parametersOf(body)[0] || 1))
    else if (name === '[!p') this.#reset((mode) => !softModes.has(mode))
    else if (name === 'c') {
      this.#reset(() => false)
      this.#alternate = false
      this.#keyboard = []
    }
  }

  #setMode(mode: number, isOn: boolean): void {
    if (alternateScreenModes.has(mode)) {
      // Each screen has its own region, and the alternate one begins without.
      if (this.#alternate !== isOn) this.#region = ''
      this.#alternate = isOn
    } else if (!passingModes.has(mode)) {
      this.#modes.delete(mode)
      if (this.#modes.size < maxModes) this.#modes.set(mode, isOn)
    }
  }

  #reset(stays: (mode: number) => boolean): void {
    this.#region = ''
    this.#graphics.clear()
    this.#settings.clear()
    for (const mode of this.#modes.keys()) if (!stays(mode)) this.#modes.delete(mode)
  }
}

const modeText = ([mode, isOn]: [number, boolean]) => `\x1b[?${mode}${isOn ? 'h' : 'l'}`
