/*
 * Finds a terminal's colours in two ways: by probing what the browser computes on the page, or by
 * looking tokens up in a theme's variables when no probed palette is given. The defaults and the
 * theme's own section come out under the same widget names with unset fields left out, so the
 * section can be spread over the defaults.
 */
import { probeColour } from '#ui/components/primitives/probe-colour.ts'
import { findTokenColor, formatHexColor, toTokenMap } from '#common/themes/colors/color-values.ts'
import type { Palette } from '#common/themes/colors/palettes.ts'
import type { TerminalColors } from '#common/themes/files/theme-sections.ts'

/** The colours that a terminal cannot read from style variables, as the screen shows them. */
export type ProbedPalette = Record<keyof typeof probedTokens, string>

/**
 * The keys name the fields of `ProbedPalette` and the values name style variables. An entry added
 * here extends both the type and the probing.
 */
const probedTokens = {
  surfaceSunken: 'surface-sunken',
  content: 'content',
  brand: 'brand',
  selectedBg: 'selected-bg',
} as const

/**
 * The order matters, because a theme's `ansi` list is matched by position: index 0 is `black` and
 * index 8 is `brightBlack`.
 */
const ansiFields = [
  'black',
  'red',
  'green',
  'yellow',
  'blue',
  'magenta',
  'cyan',
  'white',
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const

/** In the names of the terminal widget. */
export type TerminalWidgetColors = Partial<
  Record<'background' | 'foreground' | 'cursor' | 'selectionBackground' | (typeof ansiFields)[number], string>
>

/** Nothing when any of the colours cannot be read. */
export function probeThemePalette(document: Document): ProbedPalette | undefined {
  const probe = document.createElement('span')
  probe.hidden = true
  // Else a system with the say over colours would give the same for each.
  probe.style.setProperty('forced-color-adjust', 'none')
  // Outside the document the element would inherit no variables, and its computed colour would not
  // be the theme's.
  document.body.append(probe)
  try {
    const read = (token: string, over?: string) => {
      probe.style.color = `oklch(var(--${token}))`
      return probeColour(getComputedStyle(probe).color, { document, over })
    }
    // The surface is read first because the reads below pass it as `over`.
    const sunken = read(probedTokens.surfaceSunken)
    if (!sunken) return undefined
    const palette = Object.entries(probedTokens).map(([key, token]) => [key, read(token, sunken)])
    return palette.every(([, color]) => color) ? (Object.fromEntries(palette) as ProbedPalette) : undefined
  } finally {
    // Runs on the early return and on errors too, so no probe stays behind in the page.
    probe.remove()
  }
}

/** Under the colours of the theme's own `terminal` section. */
export function defaultTerminalColors(palette: ProbedPalette | undefined, vars: Palette): TerminalWidgetColors {
  const tokens = toTokenMap(vars)
  const read = (key: keyof ProbedPalette) => {
    if (palette) return palette[key]
    const color = findTokenColor(tokens, `var(--${probedTokens[key]})`)
    return color && formatHexColor(color)
  }
  return withoutMissing({
    background: read('surfaceSunken'),
    foreground: read('content'),
    cursor: read('brand'),
    selectionBackground: read('selectedBg'),
  })
}

export function themeTerminalColors(terminal: TerminalColors = {}): TerminalWidgetColors {
  const { background, foreground, cursor, selection: selectionBackground, ansi } = terminal
  // A list of any other length is ignored as a whole: with 15 entries none of the ANSI colours is
  // set, while the background and the other named fields still count.
  const named = ansi?.length === ansiFields.length ? ansiFields.map((field, index) => [field, ansi[index]]) : []
  return withoutMissing({ background, foreground, cursor, selectionBackground, ...Object.fromEntries(named) })
}

/**
 * A key left in with an undefined value would overwrite a default when one result is spread over
 * another.
 */
const withoutMissing = (colors: Record<string, string | undefined>): TerminalWidgetColors =>
  Object.fromEntries(Object.entries(colors).filter(([, color]) => color !== undefined))
