/*
 * Checks how a change to a file becomes hunks of lines, and how the differing words are cut out of
 * highlighted tokens. Most cases go through a printer that runs both steps and gives a compact
 * notation, so one list of strings covers line kinds, gaps and marks together. The remaining tests
 * look at line indexes, the time limit and marks across tokens.
 */
import { describe, expect, test } from 'vitest'
import { describeChange } from './file-change.ts'
import { markTokens } from './mark-tokens.ts'

const signs = { same: ' ', added: '+', removed: '-' }

/** A change as people write it, with brackets around what differs inside a line. */
function print(oldText: string | null, newText: string): string[] {
  // A hunk that follows left-out lines begins with "@" and their count.
  return describeChange({ type: 'diff', path: 'a.ts', oldText, newText }).hunks.flatMap(({ skipped, lines }) => [
    ...(skipped > 0 ? [`@ ${skipped}`] : []),
    ...lines.map(({ kind, text, changed }) => {
      const line = markTokens([{ text, slot: 'foreground' }], changed)
      // The line goes in as a single token, so each part holds exactly one. An empty line gives no
      // parts at all and prints as its bare sign.
      const marked = line.map(({ isMarked, tokens: [token] }) => (isMarked ? `[${token!.text}]` : token!.text))
      return signs[kind] + marked.join('')
    }),
  ])
}

/**
 * Both ends are included: 1 to 3 gives "1\n", "2\n" and "3\n".
 */
const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `${from + index}\n`)

describe('a change', () => {
  test.each([
    {
      name: 'marks the words that differ',
      before: 'let a = 1\n',
      after: 'let a = 2\n',
      lines: ['-let a = [1]', '+let a = [2]'],
    },
    {
      name: 'marks no words where all is new',
      before: 'let a = 1\n',
      after: 'return b\n',
      lines: ['-let a = 1', '+return b'],
    },
    { name: 'of a new file adds every line', before: null, after: 'a\n\nb', lines: ['+a', '+', '+b'] },
    { name: 'that empties a file removes every line', before: 'a\nb\n', after: '', lines: ['-a', '-b'] },
    {
      name: 'that adds lines after a passage keeps its last line',
      before: 'a\nb',
      after: 'a\nb\nc',
      lines: [' a', ' b', '+c'],
    },
    { name: 'of line ends alone is none', before: 'a\r\nb\r\n', after: 'a\nb\n', lines: [] },
    {
      name: 'leaves out what stays the same',
      before: numbers(1, 20).join(''),
      after: ['0\n', ...numbers(1, 19), 'x\n'].join(''),
      lines: ['+0', ' 1', ' 2', ' 3', '@ 13', ' 17', ' 18', ' 19', '-20', '+x'],
    },
  ])('$name', ({ before, after, lines }) => {
    expect(print(before, after)).toEqual(lines)
  })

  test('knows the place of each line in its text', () => {
    const [oldText, newText] = ['a\nb\nc\n', 'a\nc\nd\n']
    const { hunks, added, removed } = describeChange({ type: 'diff', path: 'a.ts', oldText, newText })
    // Unchanged lines count by the new text: "c" has index 1 there, though it is at 2 in the old
    // text. Only the removed "b" is looked up in the old one.
    for (const { kind, index, text } of hunks[0]!.lines) {
      expect((kind === 'removed' ? oldText : newText).split('\n')[index]).toBe(text)
    }
    expect([added, removed]).toEqual([1, 1])
  })

  test('that would take long to compare shows one text in place of the other', () => {
    const text = (seed: number) => Array.from({ length: 20_000 }, (_, index) => `${(index * seed) % 7919}`).join('\n')
    const { added, removed } = describeChange({ type: 'diff', path: 'a', oldText: text(31), newText: text(17) })
    // Both texts begin with the line "0", so a finished comparison would keep at least that one.
    // Full counts on both sides show that the comparison was given up.
    expect([added, removed]).toEqual([20_000, 20_000])
  })
})

test('marks run across tokens and begin inside them', () => {
  const line = ['const', ' ', 'name'].map((text) => ({ text, slot: 'foreground' }))
  // The tokens cover 0 to 5, 5 to 6 and 6 to 10, so the mark from 3 to 8 takes the end of the
  // first, the whole second and the start of the third.
  const parts = markTokens(line, [[3, 8]]).map(({ isMarked, tokens }) => [isMarked, tokens.map(({ text }) => text)])
  expect(parts).toEqual([
    [false, ['con']],
    [true, ['st', ' ', 'na']],
    [false, ['me']],
  ])
})
