/*
 * Finds colours of a theme that are hard to see on the grounds they are drawn on, once for the
 * terminal and once for highlighted code. Both checks resolve a value against the theme's tokens,
 * blend it over its ground, measure the contrast and hand the result to `reportLow`. Nothing is
 * returned or thrown for a bad colour: it goes to the reporter, and the rest is still checked.
 */
import { findTokenColor, type ResolvedColor, type TokenMap } from './color-values.ts'
import { layOver, measureContrast, minMarkContrast, minTextContrast } from './contrast.ts'
import type { SrgbBytes } from './color-space.ts'

/** Two colours that are too close to each other to be told apart with ease. */
export interface ContrastFinding {
  themeId: string
  /** Names the pair: "terminal cursor on background". */
  label: string
  contrast: number
  minContrast: number
}

/**
 * Called during the check, in the order in which the colours are read.
 */
export interface ContrastReporter {
  lowContrast(finding: ContrastFinding): void
  invalidColor(problem: { themeId: string; label: string; value: string }): void
}

/**
 * Values are `unknown` because nobody has judged them yet; each is read on its own, and one that
 * is left out is no problem.
 */
export interface TerminalSection {
  background?: unknown
  foreground?: unknown
  cursor?: unknown
  selection?: unknown
  ansi?: unknown
}

/** A theme may draw these close to its own ground: white in a light one, black in a dark one. */
const skippedAnsi = { light: [7, 15], dark: [0] } as const

/**
 * Surfaces with other names may be passed in, but they are not measured.
 */
const codePlates = ['--surface-raised', '--surface-sunken', '--surface-canvas']

export function checkTerminalContrast(
  themeId: string,
  tokens: TokenMap,
  polarity: 'dark' | 'light',
  terminal: TerminalSection,
  reporter: ContrastReporter,
): void {
  // A missing value stays silent. Anything else that gives no colour is reported, and a value that
  // is no string is shown as JSON, so 12 appears as "12".
  const read = (value: unknown, label: string) => {
    if (value === undefined) return undefined
    const color = typeof value === 'string' ? findTokenColor(tokens, value) : undefined
    if (!color)
      reporter.invalidColor({ themeId, label, value: typeof value === 'string' ? value : JSON.stringify(value) })
    return color
  }
  // A colour that is `undefined` was absent or has already been reported by `read`, so it is
  // passed over here.
  const check = (color: ResolvedColor | undefined, ground: SrgbBytes, label: string, minContrast = minTextContrast) => {
    if (color) reportLow(reporter, themeId, label, measureContrast(layOver(color, ground), ground), minContrast)
  }

  const sunken = findTokenColor(tokens, 'var(--surface-sunken)')
  // A missing or invalid background falls back to the sunken surface, so the other colours are
  // still measured. With neither of them there is no ground, and the check ends.
  const background = read(terminal.background, 'terminal background') ?? sunken
  if (!background) return
  // A translucent background lets the sunken surface show through, so the blend of the two is what
  // text really stands on.
  const ground = sunken ? layOver(background, sunken.rgb) : background.rgb

  const foreground = read(terminal.foreground, 'terminal foreground on background')
  check(foreground, ground, 'terminal foreground on background')
  const cursorLabel = 'terminal cursor on background'
  check(read(terminal.cursor, cursorLabel), ground, cursorLabel, minMarkContrast)
  const selection = read(terminal.selection, 'terminal selection')
  // The selection is laid over the ground first; the same foreground may pass on the ground and
  // fail here.
  if (selection) check(foreground, layOver(selection, ground), 'terminal foreground on selection')

  const ansi: readonly unknown[] = Array.isArray(terminal.ansi) ? terminal.ansi : []
  for (const [index, value] of ansi.entries()) {
    // Skipped before it is read, so even an invalid value at such an index is not reported.
    if (skippedAnsi[polarity].some((skipped) => skipped === index)) continue
    const label = `terminal ansi ${index} on background`
    check(read(value, label), ground, label)
  }
}

export function checkSyntaxContrast(
  themeId: string,
  tokens: TokenMap,
  entries: readonly { color: string; usedFor: string }[],
  surfaces: readonly { name: string; color: ResolvedColor }[],
  editorSelection: ResolvedColor | undefined,
  reporter: ContrastReporter,
  label: string,
): void {
  const plates = surfaces.filter(({ name }) => codePlates.includes(name))
  for (const { color: text, usedFor } of entries) {
    const color = findTokenColor(tokens, text)
    if (!color) {
      reporter.invalidColor({ themeId, label, value: text })
      continue
    }
    const name = `${label} ${text}${label === 'base syntax' ? ` (${usedFor})` : ''}`
    const on = (ground: SrgbBytes) => measureContrast(layOver(color, ground), ground)
    // Only the worst plate is reported, which gives one finding for a colour and not one for each
    // plate. With no plates the minimum is Infinity, and nothing is reported.
    const lowest = Math.min(...plates.map((plate) => on(plate.color.rgb)))
    reportLow(reporter, themeId, `${name} on code plates`, lowest, minTextContrast)
    if (editorSelection) {
      reportLow(reporter, themeId, `${name} on the editor selection`, on(editorSelection.rgb), minTextContrast)
    }
  }
}

function reportLow(
  reporter: ContrastReporter,
  themeId: string,
  label: string,
  contrast: number,
  minContrast: number,
): void {
  // A contrast of exactly the minimum passes.
  if (contrast < minContrast) reporter.lowContrast({ themeId, label, contrast, minContrast })
}
