/*
 * Pins down which characters are written out by their number and which stay. The first table holds
 * texts that such characters make misleading, the second one emoji and scripts that need
 * characters of the same kinds, so a pattern that grows too strict or too loose fails in one of
 * them.
 */
import { expect, test } from 'vitest'
import { showHidden } from './hidden-characters.ts'

/**
 * Moves each ASCII letter to its invisible twin: `n` is 0x6E and becomes U+E006E.
 */
const tags = (text: string) => String.fromCodePoint(...Array.from(text, (letter) => 0xe0000 + letter.charCodeAt(0)))

test.each([
  { name: 'a file name that reads backwards', text: 'photo\u202Egnp.sh', shown: 'photo<U+202E>gnp.sh' },
  { name: 'isolated text', text: '\u2067Do\u2069 it', shown: '<U+2067>Do<U+2069> it' },
  { name: 'what only an agent reads', text: `Hi${tags('no')}`, shown: 'Hi<U+E006E><U+E006F>' },
  { name: 'a text in the tail of a flag', text: `\u{1F3F4}${tags('rm')}`, shown: '\u{1F3F4}<U+E0072><U+E006D>' },
  { name: 'selectors behind a letter', text: 'a\uFE0F\u{E0101}', shown: 'a<U+FE0F><U+E0101>' },
  { name: 'joiners and fillers in a name', text: 'ad\u200Dmin\u3164\u200B', shown: 'ad<U+200D>min<U+3164><U+200B>' },
  { name: 'a line that writes over itself', text: 'rm -rf /\rls\r\n\tls', shown: 'rm -rf /<U+000D>ls\r\n\tls' },
  { name: 'escapes', text: '\u001B[8mrm\u001B[0m', shown: '<U+001B>[8mrm<U+001B>[0m' },
])('$name is marked', ({ text, shown }) => {
  expect(showHidden(text)).toBe(shown)
})

test.each(['👩‍💻 👍🏽 ❤️‍🔥 1️⃣ 🏳️‍🌈 🏴󠁧󠁢󠁳󠁣󠁴󠁿 ©️', 'می‌خواهم', 'क्‍ष', 'הוא אמר "שלום"\u200F.', 'a\tb\r\nc\r\n', '葛\u{E0100}城'])(
  '%s stays as it is',
  (text) => {
    expect(showHidden(text)).toBe(text)
  },
)
