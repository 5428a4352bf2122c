/*
 * Proves the colour helpers on small hand-made inputs first, then holds the built-in palettes to
 * their contrast limits. Token strings are resolved to bytes with an opacity, translucent colours
 * are blended over a ground, and only then is contrast measured. The checks under test return
 * nothing and speak through a reporter, so `lowLabels` turns their calls into a list that can be
 * compared. The last test runs once for each built-in theme and reads its palette directly, so a
 * changed colour that becomes hard to read fails here.
 */
import { expect, test } from 'vitest'
import { displayP3ToSrgbBytes, oklchToSrgbBytes, srgbBytesToOklch } from './color-space.ts'
import { composeSyntaxTable } from '../syntax/syntax-table.ts'
import { findTokenColor, parseColorLiteral, resolveTokenColor, toTokenMap } from './color-values.ts'
import { layOver, measureContrast } from './contrast.ts'
import { checkSyntaxContrast, checkTerminalContrast } from './contrast-checks.ts'
import { builtInPalettes, type Palette } from './palettes.ts'

test('colours are resolved through their references, and their opacities multiply', () => {
  const tokens = { '--brand': '0.6 0.1 20 / 0.8', '--ai': 'var(--brand)', '--a': 'var(--b)', '--b': 'var(--a)' }
  expect(parseColorLiteral('#fff')).toEqual(parseColorLiteral('#ffffff'))
  // The last two digits are the opacity as a byte: hex 80 is 128, so the alpha is 128 / 255 and
  // not a round half.
  expect(parseColorLiteral('#ffffff80')).toEqual({ rgb: [255, 255, 255], alpha: 128 / 255 })
  expect(resolveTokenColor(tokens, '0.7 0.1 200 / 0.5').alpha).toBe(0.5)
  // `--ai` leads to `--brand`, whose own opacity is 0.8; times the 0.5 written here that gives
  // 0.4.
  expect(resolveTokenColor(tokens, 'var(--ai) / 0.5').alpha).toBe(0.4)
  expect(() => resolveTokenColor(tokens, 'var(--a)')).toThrow('token cycle at: var(--b)')
  // In turn a reference to a missing token, a colour name, too few channels, a hue that is no
  // number and a slash with no opacity after it. The whole value has to stand in the message.
  for (const value of ['var(--none)', 'red', '0.5', '0.5 0.1 x', '0.5 0.1 20 /', '']) {
    expect(() => resolveTokenColor(tokens, value)).toThrow(`unparseable token value: ${value}`)
  }
})

test('colours that the screen lacks lose chroma, not their hue', () => {
  // The way there and back goes through whole bytes, so the results are compared loosely: within
  // 0.005 for lightness and half a degree for hue.
  const [lightness, chroma, hue] = srgbBytesToOklch(...oklchToSrgbBytes(0.9, 0.4, 150))
  expect(lightness).toBeCloseTo(0.9, 2)
  expect(hue).toBeCloseTo(150, 0)
  expect(chroma).toBeLessThan(0.2)
  // Step by step from there, it would never come to an end.
  expect(oklchToSrgbBytes(0.9, 1e20, 150)).toEqual(oklchToSrgbBytes(0.9, 1, 150))
  expect(displayP3ToSrgbBytes(1, 1, 1)).toEqual([255, 255, 255])
  // Equal channels stay a grey with the same share of 255: 0.4 * 255 is 102.
  expect(displayP3ToSrgbBytes(0.4, 0.4, 0.4)).toEqual([102, 102, 102])
  // The purest red of Display P3 lies outside sRGB, so only bounds are tested and no exact bytes.
  const [red, green, blue] = displayP3ToSrgbBytes(1, 0, 0)
  expect([red! > 240, green! < 90, blue! < 90]).toEqual([true, true, true])
})

/**
 * Runs a check with a reporter that writes both kinds of call into one list, in the order they
 * come. A low contrast ends in "true" only if the reported contrast really is below the reported
 * minimum; an invalid colour ends in its value.
 */
const lowLabels = (check: (reporter: Parameters<typeof checkTerminalContrast>[4]) => void) => {
  const labels: string[] = []
  check({
    lowContrast: ({ label, contrast, minContrast }) => labels.push(`${label} ${contrast < minContrast}`),
    invalidColor: ({ label, value }) => labels.push(`${label}: ${value}`),
  })
  return labels
}

test('terminal colours are measured on their own ground, but for those that may vanish in it', () => {
  const light = toTokenMap(builtInPalettes.light)
  // Near white for all sixteen entries, so each one is low on a light ground. Only 7 and 15 are
  // missing from the expected list, because a light theme may let those two vanish.
  const pale = Array.from({ length: 16 }, () => '#f0f0f0')
  expect(
    lowLabels((reporter) => checkTerminalContrast('t', light, 'light', { ansi: pale, cursor: 'nope' }, reporter)),
  ).toEqual([
    'terminal cursor on background: nope',
    ...[0, 1, 2, 3, 4, 5, 6, 8, 9, 10, 11, 12, 13, 14].map((index) => `terminal ansi ${index} on background true`),
  ])
  // White on black passes, but the selection is white at 224 / 255 and turns the black ground into
  // a light grey, on which white reaches only about 1.3. The black at index 0 is skipped in a dark
  // theme.
  const section = { background: '#000', foreground: '#fff', selection: '#ffffffe0', ansi: ['#000'] }
  expect(lowLabels((reporter) => checkTerminalContrast('t', light, 'dark', section, reporter))).toEqual([
    'terminal foreground on selection true',
  ])
})

test('code colours are measured on all grounds that code has', () => {
  // Only the raised surface counts as a code plate. Black code on the black overlay would have a
  // contrast of 1, yet no such finding is expected.
  const surfaces = [
    { name: '--surface-raised', color: parseColorLiteral('#fff')! },
    { name: '--surface-overlay', color: parseColorLiteral('#000')! },
  ]
  const entries = [
    { color: '#000', usedFor: 'keyword' },
    { color: '#ccc', usedFor: 'string' },
    { color: 'no', usedFor: 'type' },
  ]
  // Dark enough to swap the outcome: `#000` passes on the white plate and fails here, while `#ccc`
  // reaches only about 1.6 on white and passes here.
  const selection = parseColorLiteral('#222')
  expect(
    lowLabels((reporter) => checkSyntaxContrast('t', {}, entries, surfaces, selection, reporter, 'base syntax')),
  ).toEqual([
    'base syntax #000 (keyword) on the editor selection true',
    'base syntax #ccc (string) on code plates true',
    'base syntax: no',
  ])
})

const surfaces = ['surface-canvas', 'surface-raised', 'surface-sunken', 'surface-overlay', 'field']

test.each(Object.entries(builtInPalettes))('everything written in the theme %s can be read', (id, palette) => {
  const color = (token: string) => findTokenColor(toTokenMap(palette), `var(--${token})`)!
  const grounds = surfaces.map((surface) => color(surface).rgb)
  // Hover and selection fills are translucent, so they are blended with each surface first;
  // contrast can only be measured against an opaque ground.
  const hovered = grounds.map((ground) => layOver(color('fill-strong'), ground))
  const selected = grounds.map((ground) => layOver(color('selected-bg'), ground))
  // A token is low as soon as one ground fails it. The result holds token names, so a failed
  // expectation tells which colours to change.
  const findLow = (tokens: readonly string[], on: readonly (typeof grounds)[number][], minimum: number) =>
    tokens.filter((token) => on.some((ground) => measureContrast(layOver(color(token), ground), ground) < minimum))
  // Tokens are picked from the palette by pattern, so a new one with a matching name is measured
  // without a change here.
  const tokensOf = (pattern: RegExp) => Object.keys(palette satisfies Palette).filter((token) => pattern.test(token))

  expect(
    findLow(
      tokensOf(/^(content-subtle|brand|brand-hover|ai|status-.*|group-text-.*|provider-.*|diff-.*)$/),
      grounds,
      4.5,
    ),
  ).toEqual([])
  // Main text also has to stay readable on hovered and selected rows, a stricter demand than the
  // one on the coloured words above.
  expect(findLow(['content-strong', 'content', 'content-muted'], [...grounds, ...hovered, ...selected], 4.5)).toEqual(
    [],
  )
  // These are marks and not words, so 3 is enough. The lookahead leaves out `group-ink-` and
  // `group-text-`, which are measured as text.
  expect(
    findLow(['edge-strong', 'control-track', 'focus-ring', ...tokensOf(/^(lane-|group-(?!ink|text))/)], grounds, 3),
  ).toEqual([])
  expect(
    findLow(
      ['content-on-brand'],
      tokensOf(/^brand-fill/).map((token) => color(token).rgb),
      4.5,
    ),
  ).toEqual([])
  expect(
    findLow(
      ['content-on-accent'],
      tokensOf(/^(ai$|status-)/).map((token) => color(token).rgb),
      4.5,
    ),
  ).toEqual([])
  // Each ink is measured on its own fill alone: `group-ink-blue` becomes `group-blue`.
  for (const ink of tokensOf(/^group-ink-/))
    expect(findLow([ink], [color(ink.replace('-ink', '')).rgb], 4.5)).toEqual([])

  const table = composeSyntaxTable({ polarity: id === 'light' ? 'light' : 'dark' })
  const entries = Object.entries(table).map(([slot, { color: code }]) => ({ color: code, usedFor: slot }))
  // All five surfaces are handed over, but the check keeps only those that code stands on.
  const plates = surfaces.map((name) => ({ name: `--${name}`, color: color(name) }))
  expect(lowLabels((reporter) => checkSyntaxContrast(id, {}, entries, plates, undefined, reporter, 'code'))).toEqual([])
})
