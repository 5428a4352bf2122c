/*
 * Scans a small file from its end with tiny windows, so that reads cut through lines and
 * multi-byte characters.
 */
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { scanLinesBackwards } from './reverse-lines.ts'

test.each([
  { name: 'to the first line, across cut characters', max: 100, stopAt: '', expected: ['last', 'äöü€', 'first'] },
  { name: 'until told to stop', max: 100, stopAt: 'äöü€', expected: ['last', 'äöü€'] },
  { name: 'never with half a line', max: 10, stopAt: '', expected: ['last'] },
])('lines come backwards, $name', async ({ max, stopAt, expected }) => {
  // The text has 21 bytes. Reads reach back 3, 6, 12 and then all 21; the second begins on the
  // last byte of `€`. With `max` 10 the reach ends inside `äöü€`, which is therefore held back.
  using folder = temporaryFolder({ lines: 'first\n\näöü€\nlast' })
  await using file = await open(join(folder.path, 'lines'))
  const lines: string[] = []
  const take = (line: string) => lines.push(line) > 0 && line === stopAt
  await scanLinesBackwards(file, (await file.stat()).size, take, { first: 3, max, growth: 2 })
  expect(lines).toEqual(expected)
})
