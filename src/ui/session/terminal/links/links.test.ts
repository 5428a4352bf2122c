/*
 * Tests the link helpers on plain strings and arrays, without a terminal: parsing file URLs,
 * finding addresses, joining broken paths, caching probes and mapping issue numbers. Offsets in
 * the expected values can be counted in the literals. In the path tests the order of the
 * candidates matters too, because `findFileLinks` takes the first one of a quoted path that
 * exists.
 */
import { expect, test } from 'vitest'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { parseFileLinkUrl } from './file-link-url.ts'
import { findTerminalLinks } from './find-terminal-links.ts'
import { buildIssueLinkMap } from './issue-links.ts'
import { detectTerminalPaths, expandWrappedPathCandidates, pathCandidatesFromFragments } from './path-candidates.ts'
import { createPathProbeCache } from './path-probes.ts'

// `%zz` can't be decoded, which leaves an empty path and so null. The last link has the host
// `file`, but `https` is not an editor's scheme.
test.each([
  ['vscode://file/C:/work/notes.txt:12:5', { path: 'C:/work/notes.txt', line: 12, column: 5 }],
  ['cursor://file/home/ada/a%20b.ts:12', { path: '/home/ada/a b.ts', line: 12 }],
  ['file://laptop/home/ada/a.ts', { path: '/home/ada/a.ts' }],
  ['vscode://extension/install', null],
  ['vscode://file', null],
  ['vscode://file/%zz', null],
  ['https://file/a.ts', null],
])('%s names %o', (link, target) => {
  expect(parseFileLinkUrl(link)).toEqual(target)
})

test('addresses end where they do in a sentence, and win over what else is found there', () => {
  const line = 'See (https://example.com/a_(b)), vscode://file/a.ts:3. Then orvane://task/1 or https:'
  // The first pattern hits `example` inside the web address; that span overlaps a found address
  // and has to be dropped.
  const own = (text: string) => [/example/, /orvane\S+/].map((pattern) => pattern.exec(text)!).map(spanOf)
  const spanOf = ({ 0: { length }, index }: RegExpExecArray) => ({ start: index, end: index + length })
  const textsOf = (...rest: [typeof own?, boolean?]) => findTerminalLinks(line, ...rest).map(({ text }) => text)
  const addresses = ['https://example.com/a_(b)', 'vscode://file/a.ts:3']
  expect(textsOf()).toEqual(addresses)
  // Without a `findMore` function the search returns early, so asking for partial addresses
  // changes nothing.
  expect(textsOf(undefined, true)).toEqual(addresses)
  expect(textsOf(own, true)).toEqual([...addresses, 'orvane://task/1', 'https:'])
})

test('a quoted path is followed over four rows, and the likeliest way to join them comes first', () => {
  const rows = (count: number) => [...Array.from({ length: count - 1 }, () => 'more'), '  end.ts" line 3']
  // The hint `true` puts the path with a space first. The closing quote stands at 2 + 6 = 8 in its
  // row, so the column after it is 9.
  expect(detectTerminalPaths('File "/home/ada/my', rows(1), true)).toEqual({
    candidates: ['/home/ada/my end.ts', '/home/ada/myend.ts'],
    start: 4,
    lineCount: 1,
    endOffset: 9,
  })
  expect(detectTerminalPaths('File "/home/ada/my', rows(4), false)?.candidates[0]).toBe(
    '/home/ada/mymoremoremoreend.ts',
  )
  // Here the closing quote is in the fifth following row, one more than is read.
  expect(detectTerminalPaths('File "/home/ada/my', rows(5), false)).toBeNull()
  expect(detectTerminalPaths('File "/home/ada/my', ['', ...rows(1)], false)).toBeNull()
  expect(detectTerminalPaths('say "hello', rows(1), false)).toBeNull()
  // `a bc` agrees with both hints, `abc` and `a b c` each differ in one and `ab c` in both; ties
  // keep the order in which the patterns are counted.
  expect(expandWrappedPathCandidates(['a', 'b', 'c'], [true, false])).toEqual(['a bc', 'abc', 'a b c', 'ab c'])
})

test('a path takes its line and column along, and loses what a diff puts before it', () => {
  const { candidates, fragments } = pathCandidatesFromFragments('a/src/ma', '  in.c:10:5')
  expect(candidates.map(({ path, line, column, lineCount }) => [path, line, column, lineCount])).toEqual([
    ['a/src/main.c', 10, 5, 1],
    ['src/main.c', 10, 5, 1],
    ['a/src/ma', undefined, undefined, 0],
    ['src/ma', undefined, undefined, 0],
  ])
  // The joined text covers 17 characters, 8 from the first piece and 9 from the second, which
  // begins after two spaces.
  expect([candidates[0]!.coveredLengths, fragments]).toEqual([[8, 9], [{ offset: 2, length: 9 }]])
})

test('files are asked for in lots, and for a while only once', async () => {
  const asked: number[] = []
  const probe = createPathProbeCache('test', async (paths) => {
    asked.push(paths.length)
    return paths.filter((path) => path !== 'p3').map((path) => ({ path, exists: true }))
  })
  const paths = Array.from({ length: 70 }, (_, index) => `p${index}`)
  expect((await probe(paths)).filter(({ exists }) => !exists)).toEqual([{ path: 'p3', exists: false }])
  expect((await probe(['p69', 'new', 'p1'])).map(({ path }) => path)).toEqual(['p69', 'new', 'p1'])
  // The 70 paths go out as 64 and 6. Of the three in the second call only `new` is asked for, yet
  // the answers keep the order of the request.
  expect(asked).toEqual([64, 6, 1])
})

test('a number that two items share means neither, and one that is linked twice still means it', () => {
  const link = (identifier: string, url: string, fields = {}) =>
    ({ kind: 'link', bindingState: 'live', linkKind: 'pr', identifier, url, scope: null, ...fields }) as LinkResource
  const links = buildIssueLinkMap(
    [
      link('12', 'https://git.example/a/pull/12'),
      link('12', 'https://git.example/b/pull/12'),
      link('13', 'https://git.example/a/pull/13'),
      link('13', 'https://git.example/a/pull/13'),
      link('14', 'https://git.example/a/pull/14', { scope: { repoId: 'other' } }),
      link('15', 'https://git.example/a/pull/15', { bindingState: 'archived' }),
      link('ABC-16', 'https://tracker.example/ABC-16', { linkKind: 'issue' }),
    ],
    'repo',
  )
  // 12 stands for two addresses, 14 belongs to another repository and 15 is not live. `ABC-16`
  // gives no number, because digits count only at the start or after `#`.
  expect([...links.keys()]).toEqual(['13'])
})
