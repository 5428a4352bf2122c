/*
 * Computes for each theme the colours in force: its palette with its own colours on top, and the
 * syntax layers beneath its own. Palettes, default colours and the lookup of base themes are
 * passed in, and problems go to `report` while the building goes on. The sets come in the order of
 * the families and of the themes within them.
 */
import { findTokenColor, toTokenMap, type TokenMap } from '../colors/color-values.ts'
import { findAlphaBase, type BuiltInThemeId, type Palette } from '../colors/palettes.ts'
import type { SyntaxColors } from '../syntax/slot-owners.ts'
import { polarityOf, type Polarity } from './listed-theme.ts'
import type { ThemeDefinition, ThemeFamily } from './theme-family.ts'

/** All colours that are in force under a theme, for checks of what can be read on what. */
export interface ThemeTokenSet {
  theme: string
  /** Values as the theme file writes them, by style variable. */
  tokens: TokenMap
  polarity: Polarity
  terminal?: ThemeDefinition['terminal']
  syntax?: ThemeDefinition['syntax']
  /**
   * Holds only the foreground when `baseSyntax` is present, since the base then replaces the other
   * default colours.
   */
  orvaneSyntax: SyntaxColors
  baseSyntax?: SyntaxColors
}

export function buildThemeTokenSets(
  families: readonly Pick<ThemeFamily, 'themes'>[],
  palettes: Readonly<Record<BuiltInThemeId, Palette>>,
  productColors: Readonly<Record<Polarity, SyntaxColors>>,
  report: (message: string) => void,
  resolveBase: (name: string) => SyntaxColors | undefined,
): ThemeTokenSet[] {
  return families
    .flatMap((family) => family.themes)
    .map((theme) => {
      const polarity = polarityOf(theme.extends)
      const orvaneSyntax = productColors[polarity]
      // A name that can't be resolved gives undefined, just as no name does, and the theme then
      // keeps the full default colours.
      const baseSyntax = theme.syntax?.base === undefined ? undefined : resolveBase(theme.syntax.base)
      return {
        theme: theme.id,
        tokens: layColors(theme, palettes[theme.extends], report),
        polarity,
        ...(theme.terminal && { terminal: theme.terminal }),
        ...(theme.syntax && { syntax: theme.syntax }),
        ...(baseSyntax ? { orvaneSyntax: { foreground: orvaneSyntax.foreground }, baseSyntax } : { orvaneSyntax }),
      }
    })
}

function layColors(
  { id, colors = {} }: ThemeDefinition,
  palette: Palette,
  report: (message: string) => void,
): TokenMap {
  // Starting from the palette means that a colour refused below keeps its palette value.
  const tokens = toTokenMap(palette)
  for (const [token, value] of Object.entries(colors)) {
    const base = findAlphaBase(token)
    if (typeof value === 'number' && !base) report(`${id}: ${token} does not take a bare alpha`)
    else if (typeof value === 'number') tokens[`--${token}`] = `var(--${base}) / ${value}`
    else if (typeof value === 'string' && findTokenColor(tokens, value)) tokens[`--${token}`] = value
    else report(`${id}: ${token} has a value that is not a color`)
  }
  return tokens
}
