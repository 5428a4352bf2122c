import { expect, test, vi } from 'vitest'
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import type { FileContents } from '#common/git/file-contents.ts'
import { buildFileDiff, buildPlaceholderDiff, diffNotesOf } from './file-diffs.ts'
import { createFullTexts } from './full-texts.ts'
import { readHunkLines } from './hunk-lines.ts'
import { foldSurround, makePatchText } from './patch-text.ts'

const change: ChangedFileDiff = {
  path: 'b.ts',
  status: 'modified',
  additions: 1,
  deletions: 1,
  hunks: [{ header: '@@ -10,3 +10,3 @@ fn()', body: ' ten\n-old\n+new\n twelve' }],
}

// `lines` holds what follows the first line of the head, and `tail` the two file names. A changed
// mode has its own two lines, and so that case expects no index line.
test.each([
  {
    name: 'a rename that keeps its mode',
    file: { oldPath: 'a.ts', status: 'renamed', mode: '100644', oldMode: '100644' },
    lines: ['similarity index 90%', 'rename from a.ts', 'rename to b.ts', 'index 0000000..0000000 100644'],
    tail: ['--- a/a.ts', '+++ b/b.ts'],
  },
  {
    name: 'a rename with another mode',
    file: { oldPath: 'a.ts', status: 'renamed', mode: '100755', oldMode: '100644' },
    lines: ['old mode 100644', 'new mode 100755', 'similarity index 90%', 'rename from a.ts', 'rename to b.ts'],
    tail: ['--- a/a.ts', '+++ b/b.ts'],
  },
  {
    name: 'an added file',
    file: { status: 'added' },
    lines: ['new file mode 100644'],
    tail: ['--- /dev/null', '+++ b/b.ts'],
  },
  { name: 'a copied file', file: { oldPath: 'a.ts', status: 'copied' }, lines: [], tail: [] },
] as const)('$name has the head that git gives it', ({ file, lines, tail }) => {
  // Without an old path, both names on the first line are the new one.
  const oldPath = 'oldPath' in file ? file.oldPath : 'b.ts'
  const text = makePatchText({ ...change, ...file, hunks: [] })
  expect(text).toBe([`diff --git a/${oldPath} b/b.ts`, ...lines, ...tail, ''].join('\n'))
})

// The hunks end at 12 and start at 15, and 13 and 14 close the gap, so one hunk is left.
test('lines next to the hunks become a part of them, with true counts', () => {
  const second = { header: '@@ -15,2 +15,3 @@', body: ' fifteen\n+more\n sixteen' }
  const folded = foldSurround({
    ...change,
    hunks: [...change.hunks, second],
    surround: {
      before: [
        { at: 0, lines: ['7', '8', '9'] },
        { at: 1, lines: ['13', '14'] },
      ],
      after: ['18'],
      afterUnterminated: true,
    },
  })
  // Old side: 3 lines before, 3 of the first hunk, 2 between, 2 of the second and 1 after make 11.
  // The new side has one more, the added line. The note about the missing line break counts on
  // neither.
  expect(folded.hunks.map(({ header }) => header)).toEqual(['@@ -7,11 +7,12 @@ fn()'])
  expect([...folded.foldedLines]).toEqual([7, 8, 9, 13, 14, 18])
  const complaint = vi.spyOn(console, 'error')
  // An empty `after` adds no line but still marks the end of the file, which the cache key and the
  // notes show below.
  const surround = { before: [{ at: 0, lines: ['7', '8', '9'] }], after: [] }
  const diff = buildFileDiff({ ...change, surround }, 'working')!
  // Watches that building the diff from the folded hunk logs no error.
  expect(complaint).not.toHaveBeenCalled()
  expect(diff).toMatchObject({ isPartial: true, hunks: [{ additionStart: 7, additionCount: 6 }] })
  expect(diff.cacheKey).toMatch(/^git-diff:working::b\.ts:.*:end$/)
  expect(diffNotesOf(diff)).toEqual({ foldedLines: new Set([7, 8, 9]), endsWithLastHunk: true })
})

// Names that would break a patch if written raw: one with a tab, one with outer blanks, one whose
// second line looks like a hunk header, and one with quotes and a backslash.
test.each(['tab\there', ' outer blanks ', 'line\n@@ -1 +1 @@\n+break', 'a b/c "quoted" \\ é'])(
  'a file keeps the name %j',
  (path) => {
    const diff = buildFileDiff({ ...change, path, oldPath: `old ${path}`, status: 'renamed' }, 'working')
    expect(diff).toMatchObject({ name: path, prevName: `old ${path}`, type: 'rename-changed' })
    // A second hunk here would mean that the line break in the name had split the head.
    expect(diff!.hunks).toHaveLength(1)
  },
)

test('the note of a missing last line break is no line', () => {
  const hunk = { header: '@@ -1 +1,2 @@', body: '-a\n\\ No newline at end of file\n+a\n+b' }
  // The note stands between the two sides, yet the first added line is still 1 and the next 2.
  expect(readHunkLines(hunk).map(({ oldLineNumber, newLineNumber }) => [oldLineNumber, newLineNumber])).toEqual([
    [1, null],
    [null, 1],
    [null, 2],
  ])
})

test.each([
  { status: 'modified', additions: 5, deletions: 2, specs: '@@ -1,8 +1,11 @@\n', rows: [11, 13] },
  { status: 'deleted', additions: 0, deletions: 4, specs: '@@ -1,4 +0,0 @@\n', rows: [4, 4] },
] as const)('an unread $status file has its height at once', ({ status, additions, deletions, specs, rows }) => {
  // There are no hunks to draw, only the counts. For the modified file the specs leave 6 unchanged
  // lines: 6 + 2 old and 6 + 5 new. Side by side that takes 6 + 5 = 11 rows, in one column 6 + 2 +
  // 5 = 13.
  const diff = buildPlaceholderDiff({ path: 'a', status, additions, deletions, hunks: [] }, 'working')
  expect(diff.hunks[0]!.hunkSpecs).toBe(specs)
  expect([diff.splitLineCount, diff.unifiedLineCount]).toEqual(rows)
})

const lines = (eleven: string, lineEnd = '\n') =>
  [...Array.from({ length: 9 }, (_, at) => `${at + 1}`), 'ten', eleven, 'twelve', ''].join(lineEnd)

test('whole texts are read once, kept, and refused when they are others than the hunks tell of', async () => {
  let answer: FileContents | undefined = {
    path: 'b.ts',
    oldContent: { kind: 'text', text: lines('old') },
    newContent: { kind: 'text', text: lines('other') },
  }
  const readContents = vi.fn<() => Promise<FileContents | undefined>>(async () => answer)
  const onStaleDiff = vi.fn<(path: string) => void>()
  const texts = createFullTexts({
    findFile: () => change,
    readContents,
    readWholeDiff: async () => change,
    onStaleDiff,
    onNewText: () => {},
  })
  const diff = buildFileDiff(change, 'working')!
  await expect(texts.load(diff)).rejects.toThrow('b.ts changed after its diff was read')
  // The second load fails the same way, but the stale diff is reported only once.
  await expect(texts.load(diff)).rejects.toThrow('b.ts changed after its diff was read')
  expect(onStaleDiff).toHaveBeenCalledExactlyOnceWith('b.ts')

  // Now the text agrees with the hunk, and the same diff loads: the earlier refusal did not stick.
  // The calls are cleared so that only the reads from here on count.
  answer = { ...answer, newContent: { kind: 'text', text: lines('new') } }
  readContents.mockClear()
  // Two loads at the same time must share one read.
  await Promise.all([texts.load(diff), texts.load(diff)])
  expect(readContents).toHaveBeenCalledOnce()
  // The diff that was passed in stays partial; the whole one is a separate result.
  expect(diff.isPartial).toBe(true)
  expect(texts.wholeDiff(diff)).toMatchObject({ isPartial: false, additionLines: { length: 12 } })

  const another = buildFileDiff(change, 'other')!
  answer = { ...answer, newContent: { kind: 'tooLarge', byteLength: 1e9 } }
  await expect(texts.load(another)).rejects.toThrow('b.ts is too large to load in full')
  // Unlike a stale text, a text that is too large stays refused: the reason is the same although
  // the reader now answers nothing.
  answer = undefined
  await expect(texts.load(another)).rejects.toThrow('b.ts is too large to load in full')
  await expect(texts.load(buildPlaceholderDiff({ ...change }, 'x'))).rejects.toThrow('b.ts is not read yet')
})

test('a file can be edited that git compares without the carriage returns which it has on the disk', async () => {
  const texts = createFullTexts({
    findFile: () => change,
    readContents: async () => ({
      path: 'b.ts',
      oldContent: { kind: 'text', text: lines('old') },
      newContent: { kind: 'text', text: lines('new', '\r\n') },
    }),
    // The contents must do here, as there is no whole diff to fall back on.
    readWholeDiff: async () => undefined,
    onStaleDiff: expect.unreachable,
    onNewText: () => {},
  })
  const fileDiff = buildFileDiff(change, 'working')!
  expect(await texts.ensureStored({ id: 'b.ts', type: 'diff', fileDiff })).toBe(true)
  // The stored text has plain line feeds, though the new side was read with carriage returns.
  expect(texts.textsOf(fileDiff)?.newText).toBe(lines('new'))
})

test('a file that git compares as another text is shown whole as that text, which nobody can edit', async () => {
  // The hunk covers all 13 lines, so whole texts can be taken from the diff itself.
  const whole = {
    ...change,
    hunks: [
      { header: '@@ -1,13 +1,13 @@', body: ' 1\n 2\n 3\n 4\n 5\n 6\n 7\n 8\n 9\n ten\n-old\n+new\n twelve\n 13' },
    ],
  }
  const texts = createFullTexts({
    findFile: () => change,
    readContents: async () => ({
      path: 'b.ts',
      oldContent: { kind: 'binary', byteLength: 5 },
      newContent: { kind: 'binary', byteLength: 6 },
    }),
    readWholeDiff: async () => whole,
    onStaleDiff: expect.unreachable,
    onNewText: () => {},
  })
  const fileDiff = buildFileDiff(change, 'working')!
  const item = { id: 'b.ts', type: 'diff', fileDiff } as const
  // Showing works and storing for an edit doesn't, because the contents are binary and only the
  // diff gives text.
  expect([await texts.ensure(item), await texts.ensureStored(item)]).toEqual([true, false])
  expect(texts.wholeDiff(fileDiff)).toMatchObject({ isPartial: false, additionLines: { length: 13 } })
})
