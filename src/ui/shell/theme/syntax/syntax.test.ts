/*
 * Follows syntax colours from the reading of styles to highlighted code. The first tests cover how
 * layers combine, how unreadable styles are dropped and how the highlighter's theme is built; then
 * come loading and writing out a named theme. The last ones run the real highlighter on small
 * samples, where a language has to be loaded before a highlighter is made for it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultSyntaxColors } from '#contract/syntax-colours/default-syntax-colors.ts'
import { createCodeHighlighter, loadLanguage, type CodeLine } from '#ui/components/code-blocks/highlight-code.ts'
import { highlightStyleDeclarations, loadBaseSyntax, onBaseSyntaxLoaded } from './highlight-themes.ts'
import { buildHighlighterTheme } from './highlighter-theme.ts'
import { syntaxSlotOwners } from '#common/themes/syntax/slot-owners.ts'
import { readSyntaxTokens } from '#common/themes/syntax/syntax-layer.ts'
import { buildSyntaxTable, composeSyntaxTable } from '#common/themes/syntax/syntax-table.ts'

test('code that a theme does not colour has the colours of the finest name that is known', () => {
  const dark = composeSyntaxTable({ polarity: 'dark' })
  expect(dark['property.json_key']).toEqual({ color: '#b4e7fc', italic: false, weight: 400 })
  expect(composeSyntaxTable({ polarity: 'light' })['property.json_key'].color).toBe('#005078')
  expect(dark.emphasis).toEqual({ color: '#c1c4c9', italic: true, weight: 400 })
  expect(dark['emphasis.strong']).toEqual({ color: '#70a6f5', italic: false, weight: 700 })

  // The theme's general 'keyword' beats the exact 'keyword.control' of the base, because its whole
  // layer goes first. 'string.escape' is in neither and takes the base's 'string', while 'type'
  // has nothing to fall back on in either and gets the general text colour.
  const syntax = readSyntaxTokens({ keyword: '#111111' })
  const baseSyntax = readSyntaxTokens({ 'keyword.control': '#222222', string: '#333333' })
  const mixed = composeSyntaxTable({ polarity: 'dark', syntax, baseSyntax })
  expect([mixed['keyword.control'].color, mixed['string.escape'].color, mixed.type.color]).toEqual([
    '#111111',
    '#333333',
    '#c1c4c9',
  ])
  // This layer alone has no foreground, so there is no last resort for slots that it leaves out.
  expect(() => buildSyntaxTable([syntax])).toThrow('A syntax table needs a foreground color')

  // The same order seen through ownership: the theme's own 'keyword' is named as the source for
  // 'keyword.control', and 'comment' falls through to the defaults.
  const owners = syntaxSlotOwners(defaultSyntaxColors.dark, { 'keyword.control': '#222' }, { keyword: '#111' })
  expect(owners.get('keyword.control')).toEqual({ owner: 'own', value: '#111' })
  expect(owners.get('comment')).toEqual({ owner: 'orvane', value: '#98a6b8' })
})

test('styles that cannot be read are left out, each on its own', () => {
  const problems: string[] = []
  // One case for each way to fail: a colour that is no hex value, an unknown slant, a weight out
  // of range, a value that is no style, and an unknown slot.
  const layer = readSyntaxTokens(
    {
      keyword: { color: 'red', font_weight: 600 },
      string: { color: '#123', font_style: 'oblique' },
      comment: { font_weight: 2000 },
      type: 7,
      wrong: '#123',
    },
    (slot, problem) => problems.push(`${slot} ${problem}`),
  )
  // The readable half of a style survives: 'keyword' keeps its weight and 'string' its colour.
  // 'comment' had nothing else, so it has no entry.
  expect(Object.fromEntries(layer)).toEqual({ keyword: { weight: 600 }, string: { color: '#123' } })
  // The number given for 'type' is dropped without a report.
  expect(problems).toEqual([
    'keyword invalid-color',
    'string invalid-font',
    'comment invalid-font',
    'wrong unknown-slot',
  ])
})

test('the highlighter gets names of variables, and only the slants and weights that stand out', () => {
  const theme = buildHighlighterTheme('page', composeSyntaxTable({ polarity: 'dark' }))
  // The prefix and the name together must give the full variable, with dots and underscores turned
  // into hyphens.
  expect(theme.cssVariables.prefix + theme.style.syntax['punctuation.list_marker']!.color).toBe(
    '--syntax-punctuation-list-marker',
  )
  // An exact match, so a regular weight must not show up here.
  expect(theme.style.syntax.comment).toEqual({ color: 'comment', font_style: 'italic' })
  expect(theme.style.syntax.title).toEqual({ color: 'title', font_weight: 700 })
  expect(theme.style).toMatchObject({ 'editor.background': 'background', players: [{ cursor: 'editor-cursor' }] })
})

test('a named highlight theme is loaded once, also when nobody knows it', async () => {
  let loads = 0
  const stop = onBaseSyntaxLoaded(() => loads++)
  // Both calls start before either has finished, so the second has to join the running load rather
  // than find a cached layer.
  const [layer, same] = await Promise.all([loadBaseSyntax('github-dark'), loadBaseSyntax('github-dark')])
  expect(layer!.get('comment')?.color?.toLowerCase()).toBe('#6a737d')
  expect(same).toBe(layer)
  // Every object inherits a 'toString', so this name shows that only real theme names are
  // accepted. The second call is answered from the cache.
  expect([await loadBaseSyntax('toString'), await loadBaseSyntax('toString')]).toEqual([undefined, undefined])
  // One load for each of the two names, although four calls were made.
  expect(loads).toBe(2)
  stop()
})

test('a highlight theme becomes declarations, with its foreground for what it leaves out', () => {
  // The spaces around the background must be trimmed, and the semicolon in the odd name would
  // break the declarations if it were let through.
  const style = {
    background: ' #000 ',
    foreground: '#fff',
    syntax: { comment: { color: '#888', font_style: 'italic' as const }, 'odd;name': { color: '#111' } },
    ansi: { black: '#010101', bright_black: '#020202' },
  }
  const text = highlightStyleDeclarations({ style }, { cssVariablePrefix: '--x-', fontStyle: true })
  // Anchored at the start to pin the order: background, foreground, then the slots that the style
  // itself names.
  expect(text).toMatch(/^--x-background: #000;--x-foreground: #fff;--x-comment: #888;--x-comment-font-style: italic;/)
  // The colour is inherited from 'comment', the slant is not.
  expect(text).toContain('--x-comment-doc: #888;--x-comment-doc-font-style: normal;')
  // No name in its chain has a colour, so the foreground is used.
  expect(text).toContain('--x-keyword-control: #fff;')
  expect(text).toMatch(/--x-terminal-ansi-black: #010101;--x-terminal-ansi-bright-black: #020202;$/)
  expect(text).not.toContain('odd')
  expect(highlightStyleDeclarations({})).toBe('')
})

/**
 * Maps each piece of text to its slot. Where a text occurs more than once the last one wins, so
 * the expectations below are about the last occurrence.
 */
const slotsOf = (lines: readonly CodeLine[]) =>
  Object.fromEntries(lines.flat().map(({ text, slot }) => [text.trim(), slot]))

test.each([
  {
    language: 'tsx',
    code: `import { a } from 'b' // why\nconst Part = (props: Props) => <Box size={3}>{\`x\${this.y}\\n\`}</Box>\nif (!n) return new Map()`,
    expected: {
      import: 'keyword.import',
      "'b'": 'string',
      '// why': 'comment',
      const: 'keyword',
      Props: 'type',
      Box: 'tag.component.jsx',
      size: 'attribute',
      '3': 'number',
      '\\n': 'string.escape',
      this: 'variable.special',
      return: 'keyword.control',
      new: 'keyword.operator',
    },
  },
  {
    language: 'json',
    code: '{ "a": [1, true, "b"] }',
    expected: { '"a"': 'property.json_key', true: 'constant.builtin', '"b"': 'string' },
  },
  {
    language: 'py',
    code: 'def run(x):\n  return x is not None',
    expected: { def: 'keyword', run: 'function', None: 'constant.builtin' },
  },
  { language: 'diff', code: '-old\n+new', expected: { '-old': 'diff.minus', '+new': 'diff.plus' } },
  { language: 'css', code: '.a { color: red }', expected: { a: 'selector', color: 'property' } },
  {
    language: 'markdown',
    code: '# Title\n- *a* **b** `c`',
    expected: { Title: 'title', b: 'emphasis.strong', c: 'text.literal' },
  },
])('the parts of $language are told apart', async ({ language, code, expected }) => {
  expect(await loadLanguage(language)).toBe(true)
  // Only the listed parts are compared; the samples contain others that are not checked.
  expect(slotsOf(createCodeHighlighter(language)!.highlight(code))).toMatchObject(expected)
})

test('code that grows ends up as if it had come at once', async () => {
  await loadLanguage('ts')
  // Has a template text and a comment that run over line ends, so the state at the end of one line
  // matters to the next.
  const code = 'const a = `one\r\n two ${b}\n`\n/* still\n open */ export const c = 1\n\nfunction d() {}\n'
  const growing = createCodeHighlighter('ts')!
  // Steps of three characters cut through words and marks. The slice of length 15 even ends
  // between the carriage return and the line feed.
  for (let length = 0; length < code.length; length += 3) growing.highlight(code.slice(0, length))
  expect(growing.highlight(code)).toEqual(createCodeHighlighter('ts')!.highlight(code))
  // This text does not continue the earlier one, so the used highlighter must not let anything
  // from before show through.
  expect(growing.highlight('let x')).toEqual(createCodeHighlighter('ts')!.highlight('let x'))
  expect(await loadLanguage('klingon')).toBe(false)
  expect(createCodeHighlighter('klingon')).toBeUndefined()
})

test('a line that takes long has its colours all the same', async () => {
  await loadLanguage('ts')
  const code = 'const a = 1 // why'
  // Has to be computed before the clock is replaced, as the result at normal speed is what the
  // slow run is compared with.
  const expected = createCodeHighlighter('ts')!.highlight(code)
  let now = Date.now()
  // Each reading of the clock is ten seconds after the last, so any time limit measured with it
  // seems to have passed at once.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => (now += 10_000))
  // Registered as a hook so that the real clock comes back even if the expectation fails.
  onTestFinished(() => clock.mockRestore())
  expect(createCodeHighlighter('ts')!.highlight(code)).toEqual(expected)
})
