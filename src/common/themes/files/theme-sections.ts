/*
 * Turns the colour sections of a theme, whose values are still unchecked, into style-variable
 * values for tokens and hexadecimal colours for terminals. What can't be used is left out and adds
 * a message to the caller's array, so one bad entry doesn't cost the others. Old token names are
 * resolved before their values are read, and the messages therefore use the new names.
 */
import { formatHexColor, formatOpacity, parseColorLiteral, toVariableValue } from '../colors/color-values.ts'
import type { TerminalSection } from '../colors/contrast-checks.ts'
import { findAlphaBase, isPaletteToken } from '../colors/palettes.ts'
import type { Rename, RenameTable } from './theme-family.ts'

export interface TerminalColors {
  background?: string
  foreground?: string
  cursor?: string
  selection?: string
  /** Black, red, green, yellow, blue, magenta, cyan and white, then the bright ones. */
  ansi?: string[]
}

/** Style-variable values by palette token. What was renamed or left out is added to `moves` and `messages`. */
export function readColorTokens(
  colors: Readonly<Record<string, unknown>>,
  renames: RenameTable,
  moves: Rename[],
  messages: string[],
): Record<string, string> {
  // Maps each new name to the one old name that may supply it. The first in the order of the
  // rename table wins.
  const sources = new Map<string, string>()
  for (const [from, to] of Object.entries(renames)) {
    if (Object.hasOwn(colors, from) && !sources.has(to)) sources.set(to, from)
  }

  const values: Record<string, string> = {}
  for (const [name, value] of Object.entries(colors)) {
    // The own-property check keeps a key such as `constructor` from matching what every object
    // inherits.
    const renamed = Object.hasOwn(renames, name) ? renames[name]! : undefined
    if (renamed !== undefined) {
      // An old name is passed over without a message when the theme also has the new one, or when
      // another old name was chosen.
      if (Object.hasOwn(colors, renamed) || sources.get(renamed) !== name) continue
      moves.push({ from: name, to: renamed })
    }
    const token = renamed ?? name
    if (!isPaletteToken(token)) {
      messages.push(`Unknown color token "${token}" was ignored`)
      continue
    }
    const base = findAlphaBase(token)
    // A bare number is an opacity and needs a base colour to apply to: 0.2 for `selected-bg`
    // becomes `var(--brand) / 0.2`.
    if (typeof value === 'number' && !base) {
      messages.push(`Color token "${token}" does not accept a number`)
      continue
    }
    const converted = typeof value === 'string' ? toVariableValue(value) : toTranslucent(base, value)
    if (converted === undefined) messages.push(`Color token "${token}" has an invalid value and was ignored`)
    else values[token] = converted
  }
  return values
}

/**
 * The caller has already turned away numbers without a base, so `base` is set whenever `opacity`
 * is a number. Arrays, records, null and negative numbers give undefined.
 */
const toTranslucent = (base: string | undefined, opacity: unknown) =>
  typeof opacity === 'number' && opacity >= 0 ? `var(--${base})${formatOpacity(opacity)}` : undefined

/** Terminals understand hexadecimal colours alone, so all come back as those. */
export function readTerminalColors(
  terminal: TerminalSection | undefined,
  messages: string[],
): TerminalColors | undefined {
  if (!terminal) return undefined
  const colors: TerminalColors = {}
  for (const field of ['background', 'foreground', 'cursor', 'selection'] as const) {
    if (terminal[field] === undefined) continue
    const color = toHex(terminal[field])
    if (color) colors[field] = color
    else messages.push(`terminal.${field} has an invalid color and was ignored`)
  }
  if (terminal.ansi !== undefined) {
    // Anything but an array becomes one unusable entry, so it fails the same check as a bad
    // colour.
    const ansi = Array.isArray(terminal.ansi) ? terminal.ansi.map(toHex) : [undefined]
    if (ansi.every((color) => color !== undefined)) colors.ansi = ansi
    else messages.push('terminal.ansi has an invalid color and was ignored')
  }
  return Object.keys(colors).length > 0 ? colors : undefined
}

function toHex(value: unknown): string | undefined {
  const color = typeof value === 'string' ? parseColorLiteral(value) : undefined
  return color && formatHexColor(color)
}
