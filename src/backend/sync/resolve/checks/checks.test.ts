/*
 * Pins the edge cases of the checks on resolved conflicts: leftover markers, lost additions,
 * doubled blocks, repeated context, earlier findings, lowered confidence and strict JSON. The
 * tests pass small literal texts or findings straight to the functions, with no repository or
 * model. Line numbers in the expectations start at 1 and are counted from those literals.
 */
import { expect, test } from 'vitest'
import type { FileResolution, Finding } from '../conflicts/conflict.ts'
import { capConfidenceForErrors } from '../fix/refine-file.ts'
import { repeatedContext } from '../resolve-text.ts'
import { findResidualMarkers } from './check-answer.ts'
import { jsonValidator } from './project-validator.ts'
import { findDuplicatedBlocks, findMissingAdditions, missingAdditionFeedback, parseAddedRuns } from './side-changes.ts'
import { subtractBaseline } from './subtract-baseline.ts'

test('markers that are left are named by their lines, and an underlined heading is none', () => {
  expect(findResidualMarkers('Title\n=======\n')).toEqual({ valid: true })
  const text = ['', '', '', '<<<<<<< a', '', '=======', '', '', '>>>>>>> b', '======='].join('\n')
  expect(findResidualMarkers(text)).toMatchObject({
    issues: [{ message: 'Residual conflict markers found at line(s) 4, 6, 9.' }],
  })
})

test('only lines that a side added, and that took no others away, are missed', () => {
  // The second hunk begins with a removal, so its three added lines replace something and make no
  // run.
  const diff = [
    '@@ -1 +1,4 @@',
    ' a',
    '+one',
    '+',
    '+two',
    '+three',
    '@@ -9,2 +12,2 @@',
    '-x',
    '+four',
    '+five',
    '+six',
  ].join('\n')
  expect(parseAddedRuns(diff)).toEqual([{ startLine: 2, lines: ['one', '', 'two', 'three'] }])
  expect(parseAddedRuns('@@ -0,0 +1 @@\n+new')).toEqual([])
  expect(findMissingAdditions(diff, 'ours', 'a')).toEqual([
    { side: 'ours', startLine: 2, endLine: 5, lines: ['one', '', 'two', 'three'] },
  ])
  // One line of the run, even indented differently, is enough for it not to count as missing.
  expect(findMissingAdditions(diff, 'ours', '  two')).toEqual([])

  // Seven inputs come out as four entries. The run of 80 lines is cut after 50, which leaves the
  // 30 that its last line mentions.
  const long = { side: 'ours' as const, startLine: 1, endLine: 80, lines: Array(80).fill('x') as string[] }
  const feedback = missingAdditionFeedback(['first'], Array(5).fill(long), ['more'])
  expect([feedback.length, feedback[1]?.endsWith('x\n… (30 more lines)')]).toEqual([4, true])
})

test('a block is doubled only where it stands more often than on either side', () => {
  const lines = 'a1\nb1\nc1\nd1'
  const [once, twice] = [`x1\n${lines}\ny1`, `x1\n${lines}\nz1\n${lines}\ny1`]
  expect(findDuplicatedBlocks(twice, { ours: once, theirs: once })).toEqual([
    { startLine: 7, endLine: 10, symbol: 'a1', firstStartLine: 2, firstEndLine: 5 },
  ])
  // Nothing is reported when a side has the block twice itself, nor when no side is given to
  // compare with.
  expect([findDuplicatedBlocks(twice, { ours: twice }), findDuplicatedBlocks(twice, {})]).toEqual([[], []])
})

test('an answer that repeats the lines around its conflict would write them twice', () => {
  const marker = { startLine: 0, endLine: 1, base: null, contextBefore: 'a()\nb()', contextAfter: 'c()\n}' }
  const repeats = (content: string, ours = 'x()') => repeatedContext(content, { ...marker, ours, theirs: 'y()' })
  // The first answer repeats the lines next to the conflict on both ends. In the second, `}` isn't
  // the line that directly follows the conflict, and in the third, ours itself begins with `b()`.
  expect([repeats('b()\nx()\nc()'), repeats('x()\n}'), repeats('b()\nx()', 'b()\nz()')]).toEqual(['b()\nc()', '', ''])
})

/**
 * A valid error that differs only by line, unless `more` overrides a field.
 */
const finding = (line: number, more: Partial<Finding> = {}): Finding => ({
  category: 'syntax-error',
  severity: 'error',
  tier: 'file',
  location: { file: 'a', line },
  message: 'm',
  ...more,
})

test('what a side had is set apart as often as the side had it', () => {
  const findings = [5, 1, 3].map((line) => finding(line))
  // All findings share the message that serves as key. One side had it twice and the other once;
  // the larger count applies, not the sum, so one of three is kept.
  const { kept } = subtractBaseline(findings, [findings.slice(1), [finding(9)]], ({ message }) => message)
  expect(kept.map(({ location }) => location.line)).toEqual([5])
})

test('errors that are left lower the confidence, and the first of them are named', () => {
  const resolution: FileResolution = {
    filePath: 'a',
    content: '',
    strategy: 'merged',
    confidence: 0.9,
    description: 'Both.',
    chunks: [],
  }
  const capped = capConfidenceForErrors(resolution, [
    finding(7),
    finding(2),
    finding(9),
    finding(4),
    finding(1, { severity: 'warning' }),
  ])
  expect(capped.confidence).toBeLessThan(0.5)
  expect(capped.description).toBe(
    'Unresolved: 4 error(s) remain after the fix pass (syntax-error at line 2, syntax-error at line 4, syntax-error at line 7, and 1 more); fix them by hand before committing. Both.',
  )
  // `toBe` asks for the same object, so with only warnings nothing is copied.
  expect(capConfidenceForErrors(resolution, [finding(1, { severity: 'warning' })])).toBe(resolution)
})

test('data files are read as strictly as their programs read them', async () => {
  // The comment and the trailing comma are errors in package.json but accepted in tsconfig.json;
  // a.js gives no finding here.
  const text = '{\n  "a": 1, // why\n}'
  const files = new Map(['package.json', 'tsconfig.json', 'a.js'].map((path) => [path, text]))
  const found = await jsonValidator.validate(files, undefined, { scope: 'set', role: 'result' })
  // A result that isn't a list becomes `false` and fails the comparison.
  expect(Array.isArray(found) && found.map(({ file, line }) => [file, line])).toEqual([['package.json', 2]])
})
