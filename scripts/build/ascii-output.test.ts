/*
 * Runs small programs before and after escaping and compares their results, so an escape that
 * changes a text, a pattern or a name shows up.
 */
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import { escapeBeyondAscii } from './ascii-output.ts'

test.each([
  { where: 'texts', code: `'é—😀' + "’" + \`…\${1}\u2028\`` },
  { where: 'texts, behind backslashes', code: String.raw`'\—' + '\\—' + '\\\—'` },
  { where: 'patterns', code: `[/^[é—]$/.test('—'), /^[😀]$/u.test('😀'), /^.$/u.test('😀')].join()` },
  { where: 'names and comments', code: `/* ñ */ (() => { const año = 'n'; return { año }.año })() // –` },
])('a program in ASCII does the same with $where', ({ code }) => {
  const escaped = escapeBeyondAscii(code)
  // Code left unescaped would pass the comparison below.
  expect(escaped).toMatch(/^[\0-\x7f]+$/)
  expect(runInNewContext(escaped)).toEqual(runInNewContext(code))
})
