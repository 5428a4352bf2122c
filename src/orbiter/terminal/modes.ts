import { unfinishedFrom } from './sequences.ts'

/** Control sequences with their parts, full resets, keypad modes and character sets. */
const sequences = /\x1b(?:\[([?>=<!]?)([\d;:]*)([ ]?)([@-~])|([()])(.)|([=>c]))/g
const alternateScreens = ['47', '1047', '1049']
/** Set unless a program resets them. */
const modesSetAtStart = ['7', '25']
const maxStyleLength = 256

/**
 * The lasting settings that a terminal's output made: modes, scroll region, character sets, colours, keyboard and cursor.
 * With them a terminal that gets only the later output understands it as one that saw it all.
 */
export class TerminalModes {
  /** What restores each setting that isn't as it is at the start, oldest first. */
  readonly #settings = new Map<string, string>()
  #rest = ''

  get isAlternate(): boolean {
    return this.#settings.has('screen')
  }

  /** What makes a terminal in its first colours write in the present ones. */
  get style(): string {
    return this.#settings.get('style') ?? ''
  }

  /** Counted from 0. */
  get scrollRegionTop(): number {
    return Math.max(1, Number(/\d+/.exec(this.#settings.get('r') ?? '')?.[0] ?? 1)) - 1
  }

  scan(output: Uint8Array): void {
    const text = this.#rest + Buffer.from(output.buffer, output.byteOffset, output.length).toString('latin1')
    const end = unfinishedFrom(text)
    this.#rest = text.slice(end)
    for (const [sequence, prefix, values = '', space, final, set, , single] of text.slice(0, end).matchAll(sequences)) {
      if (single === 'c') this.#settings.clear()
      else if (single) this.#keep('keypad', sequence)
      else if (set) this.#keep(`charset ${set}`, sequence)
      else if (prefix === '?' && (final === 'h' || final === 'l')) {
        for (const mode of values.split(';')) this.#setPrivateMode(mode, final)
      } else if (final) this.#takeSequence(`${prefix}${space}${final}`, values, sequence)
    }
  }

  /** Escape text for a terminal that was just opened. */
  restore(): string {
    return [...this.#settings.values()].join('')
  }

  /** The same for one whose screen is drawn already, in its colours. */
  restoreBehindScreen(): string {
    const settings = [...this.#settings].filter(([key]) => key !== 'screen' && key !== 'style')
    return settings.map(([, sequence]) => sequence).join('')
  }

  #takeSequence(kind: string, values: string, sequence: string): void {
    if (kind === 'm') this.#addStyle(values, sequence)
    else if (kind === 'h' || kind === 'l')
      for (const mode of values.split(';')) this.#set(mode, `\x1b[${mode}`, kind, false)
    else if (kind === 'r' || kind === ' q' || kind === '>m' || kind === '>u' || kind === '=u')
      this.#keep(kind.at(-1)!, sequence)
    else if (kind === '<u') this.#settings.delete('u')
    else if (kind === '!p') this.#settings.clear()
  }

  #setPrivateMode(mode: string, final: 'h' | 'l'): void {
    const key = alternateScreens.includes(mode) ? 'screen' : `?${mode}`
    this.#set(key, `\x1b[?${mode}`, final, modesSetAtStart.includes(mode))
  }

  #set(key: string, start: string, final: 'h' | 'l', isSetAtStart: boolean): void {
    if ((final === 'h') === isSetAtStart) this.#settings.delete(key)
    else this.#keep(key, `${start}${final}`)
  }

  /** Styles add up until they are reset. */
  #addStyle(values: string, sequence: string): void {
    const isReset = /^0*(;|$)/.test(values)
    const style = (isReset ? '' : (this.#settings.get('style') ?? '')) + sequence
    this.#settings.delete('style')
    if (!/^0*$/.test(values) && style.length <= maxStyleLength) this.#settings.set('style', style)
  }

  #keep(key: string, sequence: string): void {
    this.#settings.delete(key)
    this.#settings.set(key, sequence)
  }
}
