/*
 * Reads the colours of themes and turns them either into bytes with an opacity or into the text of
 * a style variable. Literals go through one reader for both purposes; plain triples count as
 * OKLCH. References stay references when a variable's value is written, and are followed through
 * the token map when a colour is resolved, with the opacities multiplied on the way.
 */
import {
  displayP3ToOklch,
  displayP3ToSrgbBytes,
  oklchToSrgbBytes,
  srgbBytesToOklch,
  type SrgbBytes,
} from './color-space.ts'
import { isPaletteToken, type Palette } from './palettes.ts'

/** A colour as the screen shows it. */
export interface ResolvedColor {
  rgb: SrgbBytes
  /** 1 is opaque. */
  alpha: number
}

/** Values by the names of their style variables: `--surface-sunken`. */
export type TokenMap = Readonly<Record<string, string>>

interface ColorLiteral {
  space: 'srgb' | 'display-p3' | 'oklch'
  parts: [number, number, number]
  alpha: number
}

/**
 * Takes no sign, percent or exponent. Each use adds a capturing group, so in the patterns below
 * the groups 1 to 3 are the parts and 4 is the opacity; the reference pattern has the name in 1
 * and the opacity in 2.
 */
const number = String.raw`(\d+(?:\.\d+)?|\.\d+)`
const opacity = String.raw`(?:\s*/\s*${number})?`
const triple = String.raw`${number}\s+${number}\s+${number}`
const displayP3Pattern = new RegExp(String.raw`^color\(\s*display-p3\s+${triple}${opacity}\s*\)$`)
const oklchPattern = new RegExp(String.raw`^oklch\(\s*${triple}${opacity}\s*\)$`)
const plainPattern = new RegExp(`^${triple}${opacity}$`)
const referencePattern = new RegExp(String.raw`^var\(--([a-z0-9-]+)\)${opacity}$`)

const maxReferences = 8

function readLiteral(text: string): ColorLiteral | undefined {
  const trimmed = text.trim()
  const short = /^#([0-9a-f]{3,4})$/i.exec(trimmed)?.[1]
  // Doubles each digit of the short form: `#f80` is read as `ff8800`, and `#f808` as `ff880088`
  // with an alpha of 136 / 255.
  const hex = short ? short.replaceAll(/./g, '$&$&') : /^#([0-9a-f]{6}(?:[0-9a-f]{2})?)$/i.exec(trimmed)?.[1]
  if (hex) {
    const [red, green, blue, alpha = 255] = hex.match(/../g)!.map((pair) => Number.parseInt(pair, 16))
    return { space: 'srgb', parts: [red!, green!, blue!], alpha: alpha / 255 }
  }
  const displayP3 = displayP3Pattern.exec(trimmed)
  const found = displayP3 ?? oklchPattern.exec(trimmed) ?? undefined
  if (!found) return undefined
  // A missing opacity becomes NaN here, which the default doesn't replace, so `found[4]` is asked
  // below. The whole match turns into NaN as well and is skipped.
  const [, first, second, third, alpha = 1] = found.map(Number)
  return {
    space: displayP3 ? 'display-p3' : 'oklch',
    parts: [first!, second!, third!],
    alpha: found[4] === undefined ? 1 : displayP3 ? Math.min(1, alpha) : alpha,
  }
}

/** A hexadecimal colour, `oklch(…)` or `color(display-p3 …)`. */
export function parseColorLiteral(text: string): ResolvedColor | undefined {
  const literal = readLiteral(text)
  if (!literal) return undefined
  const { space, parts, alpha } = literal
  // The parts of a hexadecimal colour are bytes already; the other spaces still have to be fitted
  // to the screen.
  if (space === 'srgb') return { rgb: parts, alpha }
  return { rgb: space === 'oklch' ? oklchToSrgbBytes(...parts) : displayP3ToSrgbBytes(...parts), alpha }
}

/** `#rrggbb`, with the opacity behind it when there is one: what every reader of colours understands. */
export const formatHexColor = ({ rgb, alpha }: ResolvedColor): string =>
  `#${[...rgb, ...(alpha < 1 ? [Math.round(alpha * 255)] : [])].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`

/** A number without an exponent, which the pattern of a style variable's value refuses. */
const formatNumber = (value: number): string => String(Number(value.toFixed(4)))

export const formatOpacity = (alpha: number): string => (alpha < 1 ? ` / ${formatNumber(alpha)}` : '')

/**
 * `0.5 0.1 370` is written as `0.5 0.1 10`, since the hue goes round.
 */
const formatTriple = ([lightness, chroma, hue]: readonly number[]): string =>
  [Math.min(1, lightness!), Math.min(1, chroma!), hue! % 360].map(formatNumber).join(' ')

/** Any colour of a theme file as the value of a style variable. Nothing when it is no colour, or refers to none. */
export function toVariableValue(text: string): string | undefined {
  const literal = readLiteral(text)
  if (literal) {
    const { space, parts, alpha } = literal
    const toOklch = { srgb: srgbBytesToOklch, 'display-p3': displayP3ToOklch, oklch: (...same: number[]) => same }
    return formatTriple(toOklch[space](...parts)) + formatOpacity(alpha)
  }
  const reference = referencePattern.exec(text.trim())
  if (reference) {
    // The name is looked up without its leading dashes, as the palette has it.
    return isPaletteToken(reference[1]!)
      ? `var(--${reference[1]})${formatOpacity(Number(reference[2] ?? 1))}`
      : undefined
  }
  const plain = plainPattern.exec(text.trim())
  return plain ? formatTriple(plain.slice(1, 4).map(Number)) + formatOpacity(Number(plain[4] ?? 1)) : undefined
}

/**
 * `Number` would read a blank text as 0; NaN makes a value with nothing behind its slash fail
 * instead of turning transparent.
 */
const readNumber = (text: string) => (text.trim() ? Number(text) : Number.NaN)

export function resolveTokenColor(tokens: TokenMap, value: string, references = 0): ResolvedColor {
  // Eight references in a row still resolve. The ninth throws, whether the tokens form a circle or
  // just a long chain.
  if (references > maxReferences) throw new Error(`token cycle at: ${value}`)
  const trimmed = value.trim()
  const literal = parseColorLiteral(trimmed)
  if (literal) return literal

  const slash = trimmed.lastIndexOf('/')
  const alpha = slash === -1 ? 1 : readNumber(trimmed.slice(slash + 1))
  const color = slash === -1 ? trimmed : trimmed.slice(0, slash).trim()
  const name = /^var\((--[a-z0-9-]+)\)$/.exec(color)?.[1]
  // An unknown name falls through to the numbers below, where `var(…)` reads as NaN and throws.
  if (name && Object.hasOwn(tokens, name)) {
    const target = resolveTokenColor(tokens, tokens[name]!, references + 1)
    // Half of a half-opaque token is 0.5 * 0.5 = 0.25.
    return { rgb: target.rgb, alpha: alpha * target.alpha }
  }
  // Only the hue may be left out. A missing lightness or chroma stays NaN and is refused.
  const [lightness = Number.NaN, chroma = Number.NaN, hue = 0] = color.split(/\s+/).map(readNumber)
  if ([lightness, chroma, hue, alpha].some(Number.isNaN)) throw new Error(`unparseable token value: ${value}`)
  return { rgb: oklchToSrgbBytes(lightness, chroma, hue), alpha }
}

/**
 * For callers that can do without a colour: cycles and unreadable values both give undefined here.
 */
export function findTokenColor(tokens: TokenMap, value: string): ResolvedColor | undefined {
  try {
    return resolveTokenColor(tokens, value)
  } catch {
    return undefined
  }
}

/**
 * Adds the dashes that `resolveTokenColor` keeps in the names it looks up.
 */
export const toTokenMap = (palette: Palette): Record<string, string> =>
  Object.fromEntries(Object.entries(palette).map(([token, value]) => [`--${token}`, value]))
