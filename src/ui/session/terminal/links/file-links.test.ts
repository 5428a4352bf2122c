/*
 * Runs path detection against a headless terminal, so that wrapping and cell widths come from
 * xterm itself. Each case prints a text, asks for the links of one row and compares path, place
 * and range as a single string. The probe answers from a fixed set of names instead of a file
 * system. The last test covers a web address that is cut at the right edge.
 */
import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { findFileLinks } from './file-links.ts'
import { findTerminalLinks } from './find-terminal-links.ts'
import { readLogicalLine } from './logical-line.ts'

async function show(text: string): Promise<Terminal> {
  const terminal = new headless.Terminal({ cols: 30, rows: 12, allowProposedApi: true })
  // The terminal parses written data asynchronously, so the buffer may still be empty before this
  // callback runs.
  await new Promise<void>((resolve) => terminal.write(text, resolve))
  return terminal as unknown as Terminal
}

const files = new Set(['src/main.c', 'src/long/way/to/file.ts', '/home/ada/my notes.txt', 'Makefile', 'wide/文.ts'])
const probe = async (paths: readonly string[]) => paths.map((path) => ({ path, exists: files.has(path), kind: 'file' }))

// With 30 columns, the wrapped name starts after 12 characters and is 25 long, so it ends in
// column 12 + 25 - 30 = 7 of row 2.
test.each([
  { what: 'a place in a file', text: 'at src/main.c:10:5, then', row: 1, link: 'src/main.c:10:5 from 4,1 to 18,1' },
  { what: 'the sides of a diff', text: '--- a/src/main.c', row: 1, link: 'src/main.c from 5,1 to 16,1' },
  {
    what: 'a name that the terminal wrapped',
    text: 'an error in src/long/way/to/file.ts:3',
    row: 2,
    link: 'src/long/way/to/file.ts:3 from 13,1 to 7,2',
  },
  {
    what: 'a name that the program broke',
    text: 'see src/long/way\r\n    /to/file.ts',
    row: 2,
    link: 'src/long/way/to/file.ts from 5,1 to 15,2',
  },
  {
    what: 'a quoted name over two rows',
    text: 'File "/home/ada/my\r\n  notes.txt", line 3',
    row: 1,
    link: '/home/ada/my notes.txt from 7,1 to 11,2',
  },
  { what: 'characters of two cells', text: '文 wide/文.ts', row: 1, link: 'wide/文.ts from 4,1 to 13,1' },
  { what: 'nothing in other words', text: 'e.g. nothing here', row: 1, link: undefined },
])('finds $what', async ({ text, row, link }) => {
  const found = await findFileLinks(await show(text), row, probe)
  const shown = found.map(({ file: { path, line, column }, range: { start, end } }) => {
    const place = [path, line, column].filter((part) => part !== undefined).join(':')
    return `${place} from ${start.x},${start.y} to ${end.x},${end.y}`
  })
  expect(shown).toEqual(link ? [link] : [])
})

test('an address that a program broke at the edge is one address', async () => {
  const terminal = await show('open https://example.com/sign-\r\nin?code=1234 to go on')
  expect(readLogicalLine(terminal, 0)?.text).toBe('open https://example.com/sign-')
  // The first row fills all 30 columns but has no wrap mark, so only `joinsFullRows` connects the
  // two.
  const line = readLogicalLine(terminal, 1, { joinsFullRows: true })!
  expect(findTerminalLinks(line.text).map(({ text }) => text)).toEqual(['https://example.com/sign-in?code=1234'])
})
