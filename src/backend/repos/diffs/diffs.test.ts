/*
 * Checks the diff code mostly against git itself: real repositories supply the diffs, and git has
 * to accept the patches made from them. The other tests build small diffs by hand to reach the
 * size limits, the refusals and the order of files. `fileOf` numbers its lines, so an expected
 * line can be worked out from its position.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { maxFileDiffLength, mergeRereadFiles, parseDiffWithBudget } from './changed-files.ts'
import { parseDiffSearchReply } from './search-replies.ts'
import { trimDiffContext } from './trim-context.ts'
import { readUntrackedFileText, untrackedFileDiff } from './untracked-files.ts'

/** Every seventh line is one that git names in a hunk's header. */
const fileOf = (count: number, changed: number[] = []) =>
  Array.from(
    { length: count },
    (_, index) => `${index % 7 === 0 ? 'function' : ' line'} ${index + 1}${changed.includes(index + 1) ? '!' : ''}`,
  ).join('\n')

test('trimming gives what git gives with three lines of context, and it applies', async () => {
  let seed = 1
  // A generator with a fixed seed, so each run edits the same files in the same way. The first
  // call gives 48271 % 70 = 41, so `file 0` starts with 42 lines.
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  const names = Array.from({ length: 60 }, (_, index) => `file ${index}`)
  const before = Object.fromEntries(names.map((name) => [name, fileOf(random(70) + 1) + (random(3) ? '\n' : '')]))
  // Of 30 numbers, 0 drops the line, 1 gives it a carriage return and 2 adds a line after it; the
  // others find no entry and keep it. The empty piece after a final line break is edited too,
  // which also yields files that lose that break.
  const edit = (line: string) => [[], [`${line}\r`], [line, ' added']][random(30)] ?? [line]
  using repository = await createRepository(before)
  writeFiles(
    repository.path,
    Object.fromEntries(names.map((name) => [name, before[name]!.split('\n').flatMap(edit).join('\n')])),
  )

  const { contents } = trimDiffContext(`${await repository.git('diff', '-U7')}\n`)!
  expect(contents).toBe(`${await repository.git('diff', '-U3')}\n`)
  writeFiles(repository.path, { patch: contents })
  // The index still holds the files from before the edits, which is what the patch must fit; the
  // working tree has the edited ones.
  await repository.git('apply', '--check', '--cached', 'patch')
})

test('the lines of small gaps and of a near end come with the diff', async () => {
  using repository = await createRepository({ a: fileOf(19), b: `${fileOf(30)}\n`, c: `${fileOf(9)}\n` })
  writeFiles(repository.path, { a: fileOf(19, [6, 15]), b: `${fileOf(30, [12])}\n`, c: `${fileOf(9, [9])}\n` })
  expect(trimDiffContext(`${await repository.git('diff', '-U7')}\n`)?.surround).toEqual([
    {
      before: [
        { at: 0, lines: ['function 1', ' line 2'] },
        { at: 1, lines: [' line 10', ' line 11'] },
      ],
      after: [' line 19'],
      afterUnterminated: true,
    },
    { before: [] },
    { before: [], after: [], afterUnterminated: false },
  ])
})

test.each([
  ['lines are owed', '@@ -1,2 +1,2 @@\n-a\n+b\n'],
  ['a note has no line', '@@ -1 +1 @@\n\\ No newline at end of file\n-a\n+b\n'],
  ['it was read with less context', '@@ -20,2 +20,2 @@\n x\n-a\n+b\n'],
])('trimming gives up when %s', (_, hunks) => {
  expect(trimDiffContext(`diff --git a/a b/a\n--- a/a\n+++ b/a\n${hunks}`)).toBeUndefined()
})

const newFile = (path: string, length: number) => untrackedFileDiff(path, `${'x'.repeat(length)}\n`)!

test('files beyond the budget or too large keep their place as placeholders', () => {
  const diff = [newFile('huge', maxFileDiffLength), newFile('a', 520), newFile('b', 520), newFile('c', 520)].join('')
  // `huge` is over the limit for one file and uses up none of the budget. The budget is checked
  // before a section is added: `b` still passes with some 600 spent, and brings the sum above
  // 1000, so only `c` is left out. Placeholders keep the mode, which stands in the header, but
  // count no additions.
  expect(
    parseDiffWithBudget(diff, 1000).files.map(({ path, status, mode, additions, truncated }) => [
      path,
      status,
      mode,
      additions,
      truncated?.cause,
    ]),
  ).toEqual([
    ['huge', 'added', '100644', 0, 'file'],
    ['a', 'added', '100644', 1, undefined],
    ['b', 'added', '100644', 1, undefined],
    ['c', 'added', '100644', 0, 'diff'],
  ])
})

test('oversized files that were read again go back to their places', () => {
  const [first, small, last] = [newFile('first', 500), newFile('small', 1), newFile('last', 500)]
  const { contents, oversized } = trimDiffContext(first + small + last, { maxSectionBytes: 300 })!
  // Only `small` is below 300, so `first` is noted at place 0 and `last` at 1. They are handed
  // back in reverse, which shows that files are matched by path and not by order.
  const merged = mergeRereadFiles(
    parseDiffWithBudget(contents).files,
    oversized,
    parseDiffWithBudget(last + first).files,
  )
  expect(merged).toEqual(parseDiffWithBudget(first + small + last).files)
})

test.skipIf(process.platform === 'win32')(
  'untracked files become diffs that git takes, and links are not followed',
  async () => {
    // Windows allows neither the quotes nor the line break in the first name.
    using repository = await createRepository()
    const { path } = repository
    writeFiles(path, { 'a "b"\n': 'a', two: 'a\nb\n', zero: 'a\0', 'photo.png': 'text', large: 'x'.repeat(101) })
    symlinkSync('/etc', join(path, 'link'))
    let patch = ''
    for (const name of ['a "b"\n', 'two', 'link', 'link/hostname', 'zero', 'photo.png', 'large', 'missing']) {
      const file = await readUntrackedFileText(path, name, 100)
      if (file) patch += untrackedFileDiff(name, file.text, file.link)
    }
    // The other five leave nothing in the patch: a path that leads through a link, a zero byte, an
    // image by its name, 101 characters where 100 are allowed, and a file that isn't there.
    expect(parseDiffWithBudget(patch).files.map((file) => file.path)).toEqual(['a "b"\n', 'two', 'link'])
    writeFiles(path, { patch })
    await repository.git('apply', '--cached', 'patch')
    // No difference between index and working tree means that the patch carried over contents,
    // modes and the missing final line breaks exactly.
    expect(await repository.git('diff', '--name-only')).toBe('')
  },
)

test('one bad entry spoils a reply of the search worker', () => {
  // A count must be a whole number from 0 up. A bad one makes the whole reply undefined instead of
  // shortening its list.
  const found = (matches: number) => parseDiffSearchReply({ type: 'found', id: 1, files: [{ path: 'a', matches }] })
  expect([found(0)?.type, found(-1), found(1.5)]).toEqual(['found', undefined, undefined])
})
