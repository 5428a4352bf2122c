/*
 * Turns the built-in palettes, their boot colours and the default syntax colours into the text of
 * `palette.css`, one rule per theme. Midnight sits on `:root`, so it shows wherever no class is
 * set.
 */
import { defaultSyntaxVariables } from '#common/themes/syntax/syntax-table.ts'
import { bootColors, builtInPalettes, type BuiltInThemeId } from '#common/themes/colors/palettes.ts'

const selectors: Readonly<Record<BuiltInThemeId, string>> = { midnight: ':root', dark: '.dark', light: '.light' }

const formatRule = (id: BuiltInThemeId) => {
  // Boot colours come last and win over a token of the same name. Values like `.2 .01 264` are
  // printed as `0.2 0.01 264`.
  const variables = Object.entries({ ...builtInPalettes[id], ...bootColors[id] })
  return [
    `${selectors[id]} {`,
    `  color-scheme: ${id === 'light' ? 'light' : 'dark'};`,
    ...Object.entries(defaultSyntaxVariables[id === 'light' ? 'light' : 'dark']).map(
      ([name, color]) => `  ${name}: ${color};`,
    ),
    ...variables.map(([token, value]) => `  --${token}: ${value.replaceAll(/(?<!\d)\./g, '0.')};`),
    '}',
  ].join('\n')
}

/** Every class repeats the whole palette: a token that refers to another must find it in its own theme. */
export const formatPaletteCss = (): string =>
  `/* Made from palettes.ts by print-palette-css.ts. */\n${(['midnight', 'dark', 'light'] as const).map(formatRule).join('\n\n')}\n`
