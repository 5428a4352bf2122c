import type { CellAttributes, CoreLine } from './emulator.ts'

/** How the emulator packs a cell into three words: this is the first one. */
export const content = { codePoint: 0x1f_ffff, isCombined: 0x20_0000, widthShift: 22 } as const

const colour = {
  mode: 0x300_0000,
  default: 0,
  palette16: 0x100_0000,
  palette256: 0x200_0000,
  value: 0xff_ffff,
} as const

const foregroundFlags = {
  inverse: 0x400_0000,
  bold: 0x800_0000,
  underline: 0x1000_0000,
  blink: 0x2000_0000,
  invisible: 0x4000_0000,
  strikethrough: 0x8000_0000,
} as const

export const backgroundFlags = {
  italic: 0x400_0000,
  dim: 0x800_0000,
  /** Set when the cell has an underline style, an underline colour or a link, which are stored elsewhere. */
  hasExtended: 0x1000_0000,
  isProtected: 0x2000_0000,
  overline: 0x4000_0000,
} as const

/** Whether a look changes nothing about an empty cell. */
export const blankForeground = (word: number) =>
  (word & (foregroundFlags.inverse | foregroundFlags.underline | foregroundFlags.strikethrough)) === 0

/** Masks out attributes that nobody sees, for comparisons. */
const shownBackground = ~(backgroundFlags.hasExtended | backgroundFlags.isProtected)

export const underlineStyleOf = (extended: number) => (extended >>> 26) & 7
export const underlineColourOf = (extended: number) => extended & (colour.mode | colour.value)

/** How a cell looks: its words, and the extended attributes when it has some. */
export interface CellLook {
  foreground: number
  background: number
  underlineStyle: number
  underlineColour: number
}

/**
 * The escape sequence that gives the next characters this look. It begins with a reset, so it doesn't depend on the
 * look before.
 */
export function sgrForCellWords(
  foreground: number,
  background: number,
  underlineStyle: number,
  underlineColour: number,
): string {
  const has = (word: number, flag: number) => (word & flag) !== 0
  const parameters = [
    '0',
    has(foreground, foregroundFlags.bold) && '1',
    has(background, backgroundFlags.dim) && '2',
    has(background, backgroundFlags.italic) && '3',
    has(foreground, foregroundFlags.underline) && (underlineStyle > 1 ? `4:${underlineStyle}` : '4'),
    has(foreground, foregroundFlags.blink) && '5',
    has(foreground, foregroundFlags.inverse) && '7',
    has(foreground, foregroundFlags.invisible) && '8',
    has(foreground, foregroundFlags.strikethrough) && '9',
    has(background, backgroundFlags.overline) && '53',
    colourParameters(foreground, { low: 30, high: 90, other: 38 }),
    colourParameters(background, { low: 40, high: 100, other: 48 }),
    has(background, backgroundFlags.hasExtended) && underlineColourParameters(underlineColour),
  ]
  return `\x1b[${parameters.filter(Boolean).join(';')}m`
}

function colourParameters(word: number, bases: { low: number; high: number; other: number }): string {
  const mode = word & colour.mode
  if (mode === colour.default) return ''
  const index = word & 0xff
  if (mode === colour.palette16) return String(index < 8 ? bases.low + index : bases.high + index - 8)
  if (mode === colour.palette256) return `${bases.other};5;${index}`
  return [bases.other, 2, ...shares(word)].join(';')
}

function underlineColourParameters(word: number): string {
  const mode = word & colour.mode
  if (mode === colour.default) return ''
  return mode === colour.mode ? `58:2::${shares(word).join(':')}` : `58:5:${word & 0xff}`
}

const shares = (word: number) => [(word >>> 16) & 0xff, (word >>> 8) & 0xff, word & 0xff]

export const hasBackground = (word: number) => (word & shownBackground) !== 0

export const isDefaultLook = ({ foreground, background }: CellLook) => foreground === 0 && !hasBackground(background)

/** Whether two cells look alike, so that their characters can be written together. */
export function sameCellAttributes(one: CellLook, other: CellLook): boolean {
  if (one.foreground !== other.foreground) return false
  if ((one.background & shownBackground) !== (other.background & shownBackground)) return false
  if ((one.foreground & foregroundFlags.underline) === 0) return true
  return one.underlineStyle === other.underlineStyle && one.underlineColour === other.underlineColour
}

export function lookOf(line: CoreLine, column: number): CellLook {
  const [fg, bg] = [line._data[3 * column + 1]!, line._data[3 * column + 2]!]
  return lookOfAttributes({ fg, bg, extended: line._extendedAttrs[column] })
}

function lookOfAttributes({ fg, bg, extended }: Omit<CellAttributes, 'extended'> & Partial<CellAttributes>): CellLook {
  const words = bg & backgroundFlags.hasExtended ? (extended?._ext ?? 0) : 0
  return {
    foreground: fg,
    background: bg,
    underlineStyle: underlineStyleOf(words),
    underlineColour: underlineColourOf(words),
  }
}

export const sgrOfLook = (look: CellLook) =>
  sgrForCellWords(look.foreground, look.background, look.underlineStyle, look.underlineColour)

export const sgrOfAttributes = (attributes: CellAttributes) => sgrOfLook(lookOfAttributes(attributes))

/**
 * The id of the cell's link, or 0 for none. The flag must be checked, because an overwritten cell keeps its former
 * extended attributes.
 */
export const linkIdAt = (line: CoreLine, column: number) =>
  line._data[3 * column + 2]! & backgroundFlags.hasExtended ? (line._extendedAttrs[column]?._urlId ?? 0) : 0

export const widthAt = (line: CoreLine, column: number) => line._data[3 * column]! >>> content.widthShift

/** The characters to print for a cell. */
export function charactersAt(line: CoreLine, column: number): string {
  const word = line._data[3 * column]!
  if (word & content.isCombined) return line._combined[column] || ' '
  return word & content.codePoint ? String.fromCodePoint(word & content.codePoint) : ' '
}
