/*
 * Tests the way from the text of a theme file to its themes: reading lenient JSON with positions
 * for errors, checking a family and its themes, and renaming old slots. Most cases start from one
 * small valid theme and change a single thing, so the expected errors and notices come from that
 * change alone.
 */
import { expect, test } from 'vitest'
import { readThemeFile } from './theme-file.ts'
import { renameSyntaxSlots, validateThemeFamily } from './theme-family.ts'

/**
 * The least that a theme needs: each of the three keys is required.
 */
const dusk = { id: 'dusk', name: 'Dusk', extends: 'dark' }
/**
 * States the current version, so that no upgrade takes part unless a case overrides it.
 */
const familyOf = (...themes: object[]) => ({ schemaVersion: 2, name: 'Evening', themes })

test('a file with comments and trailing commas reads like one without, and says where it stops being JSON', () => {
  // Starts with a byte order mark, which `JSON.parse` would refuse, and has both kinds of comment
  // and two trailing commas.
  const commented = `\uFEFF// mine
  { "schemaVersion": 2, "name": "Evening", /* one */ "themes": [{ "id": "dusk", "name": "Dusk", "extends": "dark", }], }`
  const plain = readThemeFile('evening.json', JSON.stringify(familyOf(dusk)))
  // Compares the whole readings, so neither the comments nor the mark may leave a trace in the
  // parsed JSON or the notices.
  expect(readThemeFile('evening.json', commented)).toEqual(plain)
  expect(plain).toMatchObject({
    family: { name: 'Evening', themes: [dusk] },
    json: familyOf(dusk),
    errors: [],
    notices: [],
  })

  const broken = readThemeFile('broken.json', '{\n  "name": "Evening"\n  "themes": []\n}')
  expect(broken).toEqual({
    errors: [{ file: 'broken.json', message: 'Comma expected', line: 3, column: 3 }],
    notices: [],
  })
  expect(readThemeFile('empty.json', '').errors).toMatchObject([{ line: 1, column: 1 }])
  // Nesting this deep can exhaust the call stack of a recursive reader; it has to come back as an
  // ordinary error of the file.
  expect(readThemeFile('deep.json', '['.repeat(200_000)).errors).toMatchObject([{ message: 'Nested too deeply' }])
})

// Each row names only what it expects to find: errors or notices that it leaves out must be empty,
// and without `themes` there must be no family at all.
test.each([
  {
    name: 'a first-format file is upgraded before anything else is judged',
    value: { name: 'Old', themes: [{ ...dusk, syntax: { tokenColors: [], tokens: { keyword: '#fff' } } }], more: 1 },
    expected: { themes: ['dusk'], notices: [{ kind: 'dropped-syntax' }, { kind: 'unknown-key', key: 'more' }] },
  },
  {
    name: 'a newer file is read without a word on what it knows more',
    value: { ...familyOf({ ...dusk, glow: 3 }), schemaVersion: 3 },
    expected: { themes: ['dusk'], notices: [{ kind: 'newer-version' }] },
  },
  {
    name: 'unknown keys are named by their path',
    value: familyOf({ ...dusk, colours: {}, terminal: { bg: '#000' } }),
    expected: {
      themes: ['dusk'],
      notices: [
        { kind: 'unknown-key', key: 'themes.0.terminal.bg' },
        { kind: 'unknown-key', key: 'themes.0.colours' },
      ],
    },
  },
  {
    name: 'a highlight theme that nobody knows is named',
    value: familyOf(
      { ...dusk, syntax: { base: 'github-drak' } },
      { ...dusk, id: 'b', syntax: { base: 'github-dark' } },
    ),
    expected: { themes: ['dusk', 'b'], notices: [{ kind: 'unknown-base', base: 'github-drak' }] },
  },
  {
    name: 'a broken theme is left out alone, under the first 64 characters of its id',
    value: familyOf({ ...dusk, id: 'Ab'.repeat(40) }, { ...dusk, extends: 'blue' }, dusk),
    expected: {
      themes: ['dusk'],
      errors: [
        { themeId: 'Ab'.repeat(32), message: expect.stringMatching(/^themes\.0\.id: /) },
        { themeId: 'Ab'.repeat(32), message: expect.stringMatching(/^themes\.0\.id: Use lower-case/) },
        { themeId: 'dusk', message: expect.stringMatching(/^themes\.1\.extends: /) },
      ],
    },
  },
  {
    name: 'the second theme of an id is left out',
    value: familyOf(dusk, { ...dusk, name: 'Again' }),
    expected: { themes: ['dusk'], errors: [{ themeId: 'dusk', message: 'themes.1.id: Duplicate theme id "dusk"' }] },
  },
  {
    name: 'a version that never was cannot be upgraded',
    value: { ...familyOf(dusk), schemaVersion: 0 },
    expected: { errors: [{ message: 'Unable to upgrade this file to the current format' }] },
  },
])('$name', ({ value, expected }) => {
  const { family, errors, notices } = validateThemeFamily(value)
  // For a rejected file this is `undefined` on both sides. Otherwise the ids have to match in
  // their order too.
  expect(family?.themes.map((theme) => theme.id)).toEqual(expected.themes)
  expect(errors).toEqual(expected.errors ?? [])
  // The order counts: unknown keys inside a section come before those of the theme around it.
  expect(notices).toEqual(expected.notices ?? [])
})

test('a family that is none, and a version that is no number, give errors at their paths', () => {
  // An array has no version and passes as the first format, so the one error comes from the family
  // schema.
  expect(validateThemeFamily([]).errors).toHaveLength(1)
  // The misspelt key shows up twice: `themes` is missing, which is an error, and `thems` is
  // unknown, which is a notice.
  const { family, errors, notices } = validateThemeFamily({ name: 3, thems: [] })
  expect(family).toBeUndefined()
  expect(errors.map((error) => error.message.split(':')[0])).toEqual(['name', 'themes'])
  expect(notices).toEqual([{ kind: 'unknown-key', key: 'thems' }])
  expect(validateThemeFamily({ ...familyOf(dusk), schemaVersion: 'two' })).toMatchObject({
    errors: [{ message: expect.stringMatching(/^schemaVersion: /) }],
    notices: [],
  })
})

test('old slot names are read under their new ones, unless the file has both', () => {
  // Two old names share one new name, and the third has its new name in the file already.
  const renames = { func: 'function', meth: 'function', txt: 'string' }
  const tokens = { func: '#111', keyword: '#222', meth: '#333', txt: '#444', string: '#555' }
  const { theme, moves } = renameSyntaxSlots({ ...dusk, syntax: { tokens } }, renames)
  // `meth` comes after `func`, so its `#333` is the value that stays, while `txt` gives way to the
  // `#555` written under `string`.
  expect(theme).toEqual({ ...dusk, syntax: { tokens: { function: '#333', keyword: '#222', string: '#555' } } })
  // `txt` is not listed, since its value was dropped and not moved.
  expect(moves).toEqual([
    { from: 'syntax.tokens.func', to: 'syntax.tokens.function' },
    { from: 'syntax.tokens.meth', to: 'syntax.tokens.function' },
  ])
  const untouched = { syntax: { tokens: { keyword: '#222' } } }
  // The very same object comes back when no slot has an old name, not an equal copy.
  expect(renameSyntaxSlots(untouched, renames).theme).toBe(untouched)
})
