/*
 * Checks that the home folder becomes `~`, that secret values become `[redacted]`, and that long
 * output keeps only its end. Each text runs through all of these steps, so a row also shows which
 * of them leave it alone.
 */
import { expect, test } from 'vitest'
import { redactHomePaths } from './launch-output.ts'

test.each([
  ['/home/ann', 'in /home/ann/x and /home/anne, /home/ann-old', 'in ~/x and /home/anne, /home/ann-old'],
  ['/home/ann/', 'no room in /home/ann.\r\nat /HOME/ann', 'no room in ~.\nat /HOME/ann'],
  ['C:\\Users\\Ann', 'c:/users/ann/x "C:\\\\Users\\\\Ann\\\\y" C:\\Users\\Ann', '~/x "~\\\\y" ~'],
  ['/', 'at /usr/lib', 'at /usr/lib'],
  ['', 'at /usr/lib', 'at /usr/lib'],
])('with the home folder %s', (home, text, expected) => {
  expect(redactHomePaths(text, home)).toBe(expected)
})

/**
 * At 64 characters this is long enough to be taken for a token, but it has no capitals and so
 * stays. The function name below mixes cases and digits and stays for its `_ZN` start.
 */
const digest = 'ab12'.repeat(16)

test.each([
  ['GITHUB_TOKEN=abc123 HOME=/x', 'GITHUB_TOKEN=[redacted] HOME=/x'],
  ['{"apiKey": "a b", "name": "n"}', '{"apiKey": [redacted], "name": "n"}'],
  ['got eyJhbGciOi.eyJzdWIiOi.sig-1 back', 'got [redacted] back'],
  ['key Zm9vYmFyMTIzNDU2Nzg5MFF1eFF1dXhDb3JnZQ== used', 'key [redacted] used'],
  [
    `runtime ${digest} at _ZN4core3fmt5Write9write_fmt17hA1b2c3E`,
    `runtime ${digest} at _ZN4core3fmt5Write9write_fmt17hA1b2c3E`,
  ],
])('secrets go, what helps to find the fault stays: %s', (text, expected) => {
  expect(redactHomePaths(text, '/home/ann')).toBe(expected)
})

test('keeps the last twenty lines that say something, and drops whole lines until the rest is short enough', () => {
  const lines = Array.from({ length: 30 }, (_, i) => `line ${i}`)
  expect(redactHomePaths(lines.join('  \r\n\r\n'), '/home/ann')).toBe(lines.slice(10).join('\n'))
  // The three lines come to 6003 characters, over the limit of 4096, so the x line goes whole and
  // 3003 remain.
  expect(redactHomePaths(['x '.repeat(1500), 'y '.repeat(1500), 'end'].join('\n'), '/h/a')).toMatch(/^(y )+y\nend$/)
  // The last remaining line is never dropped, only cut from the front.
  expect(redactHomePaths(`${'x '.repeat(4000)}end`, '/h/a')).toHaveLength(4096)
})
