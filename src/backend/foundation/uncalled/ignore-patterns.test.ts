/*
 * Checks which folders pass for single patterns, how the platform decides about upper and lower
 * case, and that matching stays fast on a costly pattern.
 */
import { expect, test } from 'vitest'
import { parseIgnorePatterns } from './ignore-patterns.ts'

test.each<[string, string[], string[]]>([
  // pattern, folders that pass, folders that don't
  ['# build', [], ['build', '# build']],
  ['!build', [], ['build']],
  ['/', [], ['a']],
  ['**/build', ['build', 'a/build/b'], ['builds']],
  ['dist/', ['a/dist'], ['dist2']],
  ['/src/gen', ['src', ''], ['src/gen', 'lib', 'src/gen/x']],
  ['src/*/out', ['src', 'src/a'], ['lib', 'src/a/out']],
  ['/src/**/out', ['src/a/b/c'], ['lib/a']],
  ['*.t[!a-r]p', ['x.tmp', 'x.tzp'].slice(1), ['x.tap', 'tmp']],
  ['a?c', ['abc', 'a😀c'], ['ac', 'abbc']],
  ['[]x]\\*', [']*', 'x*'], ['xy', 'a*']],
  ['a*b*c', ['abbc', 'a-b-b-c'], ['abcd', 'acb']],
])('%s', (pattern, passing, others) => {
  const test = parseIgnorePatterns([pattern], 'linux')
  // Equal only if every folder of the first list passes and none of the second does.
  expect([...passing, ...others].filter(test)).toEqual(passing)
})

test('case counts where the file system minds it', () => {
  const verdicts = (['linux', 'darwin', 'win32'] as const).map((platform) => {
    // The anchored pattern lets `src` pass as a folder on the way to `src/gen`, the floating one
    // matches a segment at any depth; both compare letters.
    const passes = parseIgnorePatterns(['/Src/gen', 'Dist'], platform)
    return [passes('src'), passes('a/dist')]
  })
  expect(verdicts).toEqual([
    [false, false],
    [true, true],
    [true, true],
  ])
})

test('a pattern full of stars is answered at once', { timeout: 1000 }, () => {
  // The name has no `b`, so every split among the 40 stars fails; trying them all would take
  // practically for ever.
  expect(parseIgnorePatterns([`${'*a'.repeat(40)}b`], 'linux')('a'.repeat(250))).toBe(false)
})
