import { formatOpacity } from '#common/themes/colors/color-values.ts'
import { builtInPalettes, type BuiltInThemeId, type Palette } from '#common/themes/colors/palettes.ts'
import type { ListedTheme } from '#common/themes/files/listed-theme.ts'
import { toSyntaxVariables, type SyntaxTable } from '#common/themes/syntax/syntax-table.ts'
import type { AppliedTheme } from './apply-theme.ts'
import type { BootThemeBlob } from './boot-blob.ts'

export const toBaseClass = (base: BuiltInThemeId) => (base === 'midnight' ? null : base)

export function composeTheme(
  theme: ListedTheme,
  syntax?: SyntaxTable,
): Required<Omit<AppliedTheme, 'syntax'>> & AppliedTheme {
  const vars = settleColors(theme.base, theme.vars)
  const palette = { ...builtInPalettes[theme.base], ...vars }
  // The loading picture may stand in a page that has no palette yet, so it gets the colours themselves.
  const resolve = (token: string) => {
    const color = followReferences(palette, palette[token]!)!
    return color.triple + formatOpacity(color.alpha)
  }
  return {
    baseClass: toBaseClass(theme.base),
    vars,
    ...(syntax && { syntax: toSyntaxVariables(syntax) }),
    boot: {
      bg: resolve('surface-canvas'),
      fg: resolve('content-strong'),
      accent: resolve('brand'),
      accentHead: resolve('brand-hover'),
    },
  }
}

export const toBootBlob = (theme: ListedTheme): BootThemeBlob => {
  const { baseClass, vars, boot } = composeTheme(theme)
  return { v: 1, id: theme.id, baseClass, vars, boot }
}

/**
 * A theme's own colours as a page can use them. Where a token is a translucent version of a colour that is translucent
 * itself, a style sheet would read two opacities and drop the colour, so such tokens get the resolved value, also those
 * that the theme leaves to its base. Tokens that lead back to themselves are left out.
 */
export function settleColors(base: BuiltInThemeId, vars: Palette): Record<string, string> {
  const palette: Palette = { ...builtInPalettes[base], ...vars }
  const settled: Record<string, string> = {}
  for (const [token, value] of Object.entries(palette)) {
    const resolved = followReferences(palette, value)
    if (!resolved) continue
    if (resolved.opacities > 1) settled[token] = resolved.triple + formatOpacity(resolved.alpha)
    else if (Object.hasOwn(vars, token)) settled[token] = value
  }
  return settled
}

/** The colour at the end of the references; `opacities` counts how many colours on the way had one of their own. */
function followReferences(
  palette: Palette,
  value: string,
  seen: readonly string[] = [],
): { triple: string; alpha: number; opacities: number } | undefined {
  const [color = '', opacity] = value.split(' / ')
  const token = /^var\(--(.+)\)$/.exec(color)?.[1]
  if (token !== undefined && (seen.includes(token) || !Object.hasOwn(palette, token))) return undefined
  const target =
    token === undefined
      ? { triple: color, alpha: 1, opacities: 0 }
      : followReferences(palette, palette[token]!, [...seen, token])
  if (!target || opacity === undefined) return target
  return { triple: target.triple, alpha: target.alpha * Number(opacity), opacities: target.opacities + 1 }
}
