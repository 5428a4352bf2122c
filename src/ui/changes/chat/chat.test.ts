/*
 * Tests helpers behind chat texts and documents: where a diff begins, which files exist, which
 * file an address names, which commands a transcript holds, and when pictures may show. The tests
 * call plain functions without a page; the path probe also gets a stubbed lookup and faked time.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { PathFacts } from '#contract/requests/directories.ts'
import { listDiffItems } from '#ui/work/files/diff-items.ts'
import { createImageBudget } from './image-budget.ts'
import { resolveLocalAddress } from './local-paths.ts'
import { createPathProbe } from '#ui/work/files/path-probe.ts'
import { commandsOfTranscript } from '#ui/work/files/transcript-commands.ts'

// Gives the real timers back even when the test that fakes them fails.
afterEach(() => void vi.useRealTimers())

const diff = (path: string) => ({ type: 'diff' as const, path, newText: '' })
const output = { type: 'content' as const, content: { type: 'text' as const, text: '' } }

test.each([
  {
    name: 'the place of the same index counts',
    content: [output, diff('a')],
    places: [
      { path: 'a', line: 3 },
      { path: 'a', line: 9 },
    ],
    lines: [9],
  },
  {
    name: 'the only place of the only change counts anywhere',
    content: [diff('a')],
    places: [
      { path: 'b', line: 1 },
      { path: 'a', line: 7 },
    ],
    lines: [7],
  },
  {
    name: 'two changes of one file share no place',
    content: [diff('a'), diff('a')],
    places: [{ path: 'b' }, { path: 'b' }, { path: 'a', line: 7 }],
    lines: [undefined, undefined],
  },
  {
    name: 'a line before the first is none',
    content: [diff('a'), diff('b')],
    places: [
      { path: 'a', line: 0 },
      { path: 'b', line: -1 },
    ],
    lines: [undefined, undefined],
  },
])('where a change begins: $name', ({ content, places, lines }) => {
  expect(listDiffItems(content, places).map(({ startLine }) => startLine)).toEqual(lines)
})

test('the files that a message names are looked up together, and what was missing is asked for again later', async () => {
  vi.useFakeTimers()
  const asked: number[] = []
  let fails = false
  const probe = createPathProbe(async (paths): Promise<PathFacts[]> => {
    asked.push(paths.length)
    if (fails) throw new Error('No connection')
    return paths.map((path) => {
      const exists = !path.endsWith('9')
      return { path, exists, resolvedPath: `/work/${path}`, ...(exists && { kind: 'file' }) }
    })
  })
  const names = Array.from({ length: 130 }, (_, index) => `${index}`)
  // These are 131 checks of 130 different paths. The second "0" shares the lookup of the first,
  // which leaves batches of 64, 64 and 2.
  const answers = await Promise.all([...names, '0'].map(probe.check))
  expect(asked).toEqual([64, 64, 2])
  expect([answers[0], answers[9], answers[130]]).toEqual([
    { state: 'file', path: '/work/0' },
    { state: 'none' },
    { state: 'file', path: '/work/0' },
  ])
  vi.advanceTimersByTime(15_000)
  // A file that was found is still remembered after 15 seconds, while the answer for a missing one
  // has lapsed.
  expect([probe.peek('0'), probe.peek('9')]).toEqual([{ state: 'file', path: '/work/0' }, undefined])

  fails = true
  // A failed lookup answers "none" instead of throwing, and it isn't remembered, so a later check
  // can ask again.
  expect(await probe.check('9')).toEqual({ state: 'none' })
  expect(probe.peek('9')).toBeUndefined()
})

test.each([
  ['/docs/a.md', 'img/one%20dot.png#x', '/docs/img/one dot.png'],
  ['/docs/a.md', '../../../b.png?raw', '/b.png'],
  ['/docs/a.md', 'file:///etc/b.png', '/etc/b.png'],
  ['C:\\docs\\a.md', './img/b.png', 'C:\\docs\\img\\b.png'],
  ['C:\\docs\\a.md', 'file:///D:/b.png', 'D:\\b.png'],
  ['/docs/a.md', 'https://example.com/b.png', undefined],
  ['/docs/a.md', 'javascript:alert(1)', undefined],
  ['/docs/a.md', '//example.com/b.png', undefined],
  ['/docs/a.md', '%E0%A4%A', undefined],
  ['/docs/a.md', '#part', undefined],
])('in %s, %s names the file %s', (document, address, path) => {
  // The way up stops at the root, queries and fragments are no part of the path, and a broken
  // percent sequence gives undefined instead of an error.
  expect(resolveLocalAddress(document, address)?.path).toBe(path)
})

test.each([
  { name: 'output is none', transcript: '$ npm run build\n> app@1.0.0 build\n> tsc\ndone', commands: 'npm run build' },
  { name: 'a comment is none', transcript: '# rm -rf dist\n$ make\n% make test', commands: 'make' },
  {
    name: 'root has a prompt, too',
    transcript: '# apt update\n# apt upgrade\nok',
    commands: 'apt update\napt upgrade',
  },
  { name: 'one goes on after a backslash', transcript: '$ ls \\\n>   -l \\\n  -a\nb', commands: 'ls \\\n-l \\\n  -a' },
])('the commands of a transcript: $name', ({ transcript, commands }) => {
  // A ">" line is output after a finished command but goes on with one after a backslash, where
  // its prompt and indent are dropped. Lines with "#" count only in the transcript that has no "$"
  // prompt.
  expect(commandsOfTranscript(transcript)).toBe(commands)
})

test('pictures wait until there is room, and each has its turn', () => {
  const shown: string[] = []
  const budget = createImageBudget(10)
  const [first, , huge] = [
    budget.reserve(6, () => shown.push('first')),
    budget.reserve(4, () => shown.push('second')),
    budget.reserve(100, () => shown.push('huge')),
    budget.reserve(1, () => shown.push('last')),
  ]
  expect(shown).toEqual(['first', 'second'])
  // Four of ten are now in use. The last picture would fit, but it stands behind the huge one and
  // mustn't overtake it.
  first()
  expect(shown).toEqual(['first', 'second'])
  // Giving up a reservation that still waits takes it out of the queue, so the last one moves up.
  huge()
  expect(shown).toEqual(['first', 'second', 'last'])
})
