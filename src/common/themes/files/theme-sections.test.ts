/*
 * Feeds the readers of theme colours and the builder of token sets small hand-made themes, then
 * checks both the values and the reports. The readers append to arrays that the caller owns, so
 * the helper makes new ones for each call and returns them beside the values. The last test lays
 * themes over the real palettes and default syntax colours, so it follows changes to those.
 */
import { expect, test } from 'vitest'
import { defaultSyntaxColors } from '#contract/syntax-colours/default-syntax-colors.ts'
import { builtInPalettes } from '../colors/palettes.ts'
import type { Rename } from './theme-family.ts'
import { readColorTokens, readTerminalColors } from './theme-sections.ts'
import { buildThemeTokenSets } from './token-sets.ts'

const readColors = (colors: Record<string, unknown>, renames = {}) => {
  const moves: Rename[] = []
  const messages: string[] = []
  return { values: readColorTokens(colors, renames, moves, messages), moves, messages }
}

test('every form of a colour becomes the value of a style variable', () => {
  // In `#F008` each digit is doubled, and the alpha 88 is 136 / 255 = 0.5333. A hue of 400 goes
  // once round the circle to 40, and a chroma of .00004 rounds to 0.
  const { values, messages } = readColors({
    brand: '#ffffff',
    ai: '#F008',
    content: 'oklch(0.7 0.1 400)',
    'content-muted': 'oklch( .7 .00004 20 / 0.25 )',
    'status-info': 'color(display-p3 0 1 0)',
    field: '0.2  .01 264 / .5',
    'focus-ring': 'var(--ai)',
    'selected-bg': 0.2,
    'selected-border': 'var(--brand) / 0.4',
  })
  expect(messages).toEqual([])
  expect(values).toEqual({
    brand: '1 0 0',
    ai: '0.628 0.2577 29.2339 / 0.5333',
    content: '0.7 0.1 40',
    'content-muted': '0.7 0 20 / 0.25',
    'status-info': expect.stringMatching(/^0\.848\d* 0\.368\d* 145\.\d+$/),
    field: '0.2 0.01 264 / 0.5',
    'focus-ring': 'var(--ai)',
    'selected-bg': 'var(--brand) / 0.2',
    'selected-border': 'var(--brand) / 0.4',
  })
})

test('colours that cannot be used are left out with a word each', () => {
  // `edge` takes an opacity, but not one below zero; `brand` takes no number at all. `field`
  // survives the bad entries around it.
  const { values, messages } = readColors({
    bogus: '#fff',
    brand: 0.5,
    ai: 'red',
    ink: 'var(--url)',
    edge: -1,
    content: ['#fff'],
    field: '#123',
  })
  expect(Object.keys(values)).toEqual(['field'])
  expect(messages).toEqual([
    'Unknown color token "bogus" was ignored',
    'Color token "brand" does not accept a number',
    'Color token "ai" has an invalid value and was ignored',
    'Color token "ink" has an invalid value and was ignored',
    'Color token "edge" has an invalid value and was ignored',
    'Color token "content" has an invalid value and was ignored',
  ])
})

test('a renamed token takes the first old name that the theme has, and gives way to the new one', () => {
  const renames = { accent: 'brand', primary: 'brand', text: 'content' }
  // `primary` comes first in the theme, yet the order of the rename table decides, so `accent`
  // supplies `brand`. `text` yields to the `content` already there and records no move.
  const { values, moves } = readColors({ primary: '#000', accent: '#fff', text: '#000', content: '#fff' }, renames)
  expect(values).toEqual({ brand: '1 0 0', content: '1 0 0' })
  expect(moves).toEqual([{ from: 'accent', to: 'brand' }])
})

test('terminal colours are read one by one, the ANSI colours only as a whole', () => {
  const messages: string[] = []
  // One bad entry, at index 7, costs the theme all sixteen.
  const ansi = Array.from({ length: 16 }, (_, index) => (index === 7 ? 'white' : '#000'))
  expect(readTerminalColors({ background: '#ABC', cursor: 'blue', selection: '#11223380', ansi }, messages)).toEqual({
    background: '#aabbcc',
    selection: '#11223380',
  })
  expect(messages).toEqual([
    'terminal.cursor has an invalid color and was ignored',
    'terminal.ansi has an invalid color and was ignored',
  ])
  // Nothing usable is left, so the result is undefined and not an empty record.
  expect(readTerminalColors({ ansi: 3 }, [])).toBeUndefined()
})

test('token sets hold the palette with the theme over it, and the syntax layers in force', () => {
  const reports: string[] = []
  // `field` has no base for a bare opacity and `var(--x)` finds no colour: both are reported, and
  // `ai` keeps its palette value.
  const themes = [
    {
      id: 'a',
      name: 'A',
      extends: 'light' as const,
      colors: { brand: '#123456', edge: 0.3, field: 0.3, ai: 'var(--x)' },
    },
    { id: 'b', name: 'B', extends: 'midnight' as const, syntax: { base: 'known' } },
  ]
  const sets = buildThemeTokenSets(
    [{ themes }],
    builtInPalettes,
    defaultSyntaxColors,
    (message) => reports.push(message),
    (name) => (name === 'known' ? { keyword: '#fff' } : undefined),
  )
  expect(sets[0]).toMatchObject({
    theme: 'a',
    polarity: 'light',
    orvaneSyntax: defaultSyntaxColors.light,
    tokens: { '--brand': '#123456', '--edge': 'var(--ink) / 0.3', '--ai': builtInPalettes.light.ai },
  })
  expect(sets[1]).toMatchObject({
    polarity: 'dark',
    baseSyntax: { keyword: '#fff' },
    orvaneSyntax: { foreground: defaultSyntaxColors.dark.foreground },
  })
  // A base that was found leaves only the foreground of the default colours.
  expect(sets[1]!.orvaneSyntax).not.toHaveProperty('keyword')
  expect(reports).toEqual(['a: field does not take a bare alpha', 'a: ai has a value that is not a color'])
})
