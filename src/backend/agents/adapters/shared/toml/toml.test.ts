/*
 * Runs the TOML scanner and the two text edits on small literal documents. Reads are checked by
 * decoding the raw values that the tables hold. Edits are compared as whole texts, so a lost
 * comment, blank line or line end fails too.
 */
import { expect, test } from 'vitest'
import { findTomlTable, parseTomlTables, removeTomlTables, setTomlKey } from './tables.ts'
import { tomlInlineTable, tomlString, tomlStrings } from './values.ts'

/**
 * The first `name` wins over the second. The keys under `[[list]]` belong to no table, and the `3`
 * in `args` is dropped because it is no string.
 */
const file = `name = "first" # a comment
name = "second"
notes = """
[not.a.table]
"""
[servers."my.server"] # [nor this]
args = [
  "a]", # it's a comment, with "quotes"
  'C:\\b', 3,
]
env = { A = "x,y", "B C" = '}', n = 1 }
[[list]]
args = ["of the list"]
`

test('tables and values are told from what only looks like them', () => {
  const tables = parseTomlTables(file)
  expect(tables.map(({ path }) => path)).toEqual([[], ['servers', 'my.server']])
  expect(tomlString(tables[0]!.entries.get('name'))).toBe('first')
  expect(tomlString(tables[0]!.entries.get('notes'))).toBe('[not.a.table]\n')
  const { entries } = findTomlTable(tables, ['servers', 'my.server'])!
  expect(tomlStrings(entries.get('args'))).toEqual(['a]', 'C:\\b'])
  expect(Object.fromEntries(tomlInlineTable(entries.get('env')))).toEqual({ A: '"x,y"', 'B C': "'}'", n: '1' })
})

// In the first case the span of `k` runs from 4 to 13, past the line break inside the brackets, so
// no `1]` is left behind.
test.each([
  ['an existing key is replaced', '[a]\nk = [\n1]\nz = 1\n', '[a]\nk = true\nz = 1\n'],
  ['a new key follows the last', '[a]\nz = 1\n\n# of b\n[b]\n', '[a]\nz = 1\nk = true\n\n# of b\n[b]\n'],
  ['the last line is ended before a key', '[a]\nz = 1', '[a]\nz = 1\nk = true\n'],
  ['the last line is ended before a table', 'z = 1', 'z = 1\n\n[a]\nk = true\n'],
  ['the line ends of Windows stay', 'z = 1\r\n', 'z = 1\r\n\r\n[a]\r\nk = true\r\n'],
])('%s', (_name, before, after) => {
  expect(setTomlKey(before, ['a'], 'k', 'true')).toBe(after)
})

// A key counts whether it is the wanted path, holds it (`a`) or lies under it (`a.b.z`).
test.each(['a = { z = 1 }\n', 'a.b.z = 1\n', '[a]\nb = { z = 1 }\n'])('no header is added beside %j', (text) => {
  expect(() => setTomlKey(text, ['a', 'b'], 'k', 'true')).toThrow('by hand')
})

test('a table goes with those under it, and the comment of the next one stays', () => {
  // Paths are compared name by name, so `ab` does not count as under `a`.
  expect(removeTomlTables('z = 1\n\n[a]\nk = 1\n\n[a.env]\nK = "v"\n\n# of ab\n[ab]\n', ['a'])).toBe(
    'z = 1\n\n# of ab\n[ab]\n',
  )
})
