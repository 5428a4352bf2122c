/*
 * Checks the readers of git's output mostly against what git itself prints in a repository made
 * for the test, and against written text where a form is hard to produce. The status, log and diff
 * tests share one set of changes and one list of expected results, so a change to either touches
 * them all. `using` disposes of a repository when its test ends, also after a failed expectation.
 */
import { chmodSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { describe, expect, test } from 'vitest'
import { uncommittedRevision } from '#common/git/revisions.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import { statusFileCode, statusFileToChanges } from '../records/status.ts'
import { addBlameEntry, createEmptyBlame, readBlameEntries, sliceBlame } from '../uncalled/blame.ts'
import { parseApplyFiles, parseDiffShortStat } from './diff-stats.ts'
import { parseDiffFiles, parseFileDiff } from './diff.ts'
import { logRecordToFileset } from './log-commits.ts'
import { parseRenameText } from './log-files.ts'
import {
  createLogParser,
  createLogParserWithChanges,
  createLogParserWithFileSummary,
  createLogParserWithPatch,
} from './log.ts'
import { createProgressiveBlame } from '../uncalled/progressive-blame.ts'
import { parseRefLog, reflogParser } from './reflog.ts'
import { parseSearchQuery } from './search-query.ts'
import { collapseIgnoredPaths, parseStatus } from './status.ts'

/**
 * Windows allows no quote, tab or `>` in a file name. Elsewhere the name also holds git's rename
 * separator, so a parser that cuts at the first ` => ` without heeding the quotes gets both paths
 * wrong.
 */
const oddName = process.platform === 'win32' ? 'näme b.txt' : 'nä"me\t => b.txt'
const lines = (name: string) => Array.from({ length: 20 }, (_, index) => `${name} ${index}\n`).join('')

/** Staged: two renames, an added, a deleted and a binary file. Afterwards one of the renamed files changes again. */
async function repositoryWithChanges(): Promise<TestRepository> {
  // Git finds renames by likeness of content. The two texts of 20 lines differ from each other, so
  // each moved file can pair only with its own origin, while `gone` shares nothing with the file
  // added later. The NUL makes git treat `c.bin` as binary.
  const repository = await createRepository({
    'old name.txt': lines('a'),
    'src/a.txt': lines('b'),
    gone: 'x\n',
    'a b/c.bin': '\0a',
  })
  const at = (path: string) => join(repository.path, path)
  // This must come before the renames: `renameSync` creates no folder, and `src/sub` exists only
  // once `new.txt` is written.
  writeFiles(repository.path, { 'src/sub/new.txt': 'new\n', 'a b/c.bin': '\0b' })
  renameSync(at('old name.txt'), at(oddName))
  renameSync(at('src/a.txt'), at('src/sub/a.txt'))
  rmSync(at('gone'))
  await repository.git('add', '-A')
  // Written after `git add`, so the index keeps the plain rename. The file then reads `RM` in a
  // status, and `ü n.txt` is untracked; neither write shows in a staged diff or in the commit made
  // from the index.
  writeFiles(repository.path, { 'src/sub/a.txt': 'again\n', 'ü n.txt': '' })
  return repository
}

/**
 * In git's order, by the new path. Tests rely on positions here: the binary file is first, the
 * oddly named rename third, and the file that changed again fourth.
 */
const stagedChanges = [
  ['a b/c.bin', 'M', undefined],
  ['gone', 'D', undefined],
  [oddName, 'R', 'old name.txt'],
  ['src/sub/a.txt', 'R', 'src/a.txt'],
  ['src/sub/new.txt', 'A', undefined],
]
const brief = (files: { path: string; status?: string; originalPath?: string }[] = []) =>
  files.map(({ path, status, originalPath }) => [path, status, originalPath])

describe('status', () => {
  test('all four forms of a real status read the same', async () => {
    using repository = await repositoryWithChanges()
    await repository.addRemote()
    // The parser is told the version but not whether `-z` was given, so it has to see that from
    // the output. The forms differ in quoting and in the order of a rename's two paths, yet must
    // give equal files.
    for (const [version, ...flags] of [[1], [1, '-z'], [2], [2, '-z']] as const) {
      const status = parseStatus(
        await repository.git('status', '-b', `--porcelain=v${version}`, ...flags),
        '/r',
        version,
      )!
      expect(brief(status.files)).toEqual([...stagedChanges, ['ü n.txt', '?', undefined]])
      expect(status.files.map(statusFileCode)).toEqual(['M ', 'D ', 'R ', 'RM', 'A ', '??'])
      expect(status).toMatchObject({ branch: 'main', upstream: { name: 'origin/main', missing: false } })
      // A file changed in both places becomes two changes, the unstaged one first. That one is
      // compared with the index, hence the revision ending in a colon, and the staged one with
      // HEAD.
      expect(statusFileToChanges(status.files[3]!)).toMatchObject([
        { staged: false, previousSha: `${uncommittedRevision}:` },
        { staged: true, previousSha: 'HEAD' },
      ])
    }
  })

  // The word `gone` counts only as the bracketed state, not as part of a branch name such as
  // `o/gone`. In version 2 an upstream without ahead and behind counts is missing. The conflict
  // takes the first and third of its three object ids, and the cut-off line `1 M. short` yields no
  // file, since the expected list must match in length.
  test.each([
    [1, '## main...origin/main [gone]', { upstream: { missing: true, state: { ahead: 0, behind: 0 } } }],
    [1, '## main...o/gone [ahead 2, behind 3]', { upstream: { missing: false, state: { ahead: 2, behind: 3 } } }],
    [1, '## No commits yet on trunk', { branch: 'trunk' }],
    [2, '# branch.head main\n# branch.upstream origin/main', { upstream: { missing: true } }],
    [
      2,
      'u UU S... 1 2 3 4 one two three sub\n1 M. short',
      { files: [{ conflicted: true, staged: false, submodule: { previousOid: 'one', oid: 'three' } }] },
    ],
  ])('version %i: %j', (version, output, expected) => {
    expect(parseStatus(output, '/r', version)).toMatchObject(expected)
  })

  test('ignored paths collapse to the highest folder without untracked files', () => {
    // Nothing untracked lies under `build/`, so one entry covers both files. Below, `build/new.c`
    // keeps `build/` from collapsing, so only `build/out/` does and `build/b.o` stands alone.
    expect(collapseIgnoredPaths(['!! build/out/a.o', '!! build/out/b.o', '!! x'])).toEqual(['build/', 'x'])
    expect(collapseIgnoredPaths(['!! build/out/a.o', '!! build/b.o', '?? build/new.c'])).toEqual([
      'build/out/',
      'build/b.o',
    ])
  })
})

describe('logs', () => {
  test('records are the same wherever the stream is cut', async () => {
    using repository = await createRepository()
    // The message holds the second character of both separators but not the NUL before it, so it
    // must not be cut.
    await repository.commit({ a: '' }, 'Two\n\nwith \x1e and \x1d in it')
    const parser = createLogParser({ sha: '%H', message: '%B' })
    const output = await repository.git('log', ...parser.arguments)
    const whole = [...parser.parse(output)]
    expect(whole.map(({ message }) => message)).toEqual(['Two\n\nwith \x1e and \x1d in it\n', 'First commit\n'])
    // Chunks of one character split each separator between its NUL and its second character, which
    // the scanner handles apart from a plain search. The `s` flag keeps line breaks in the chunks;
    // without it they would be lost.
    for (const size of [1, 2, 3, 7, 50]) {
      const chunks = output.match(new RegExp(`.{1,${size}}`, 'gs'))!
      expect([...parser.parse(chunks)]).toEqual(whole)
      expect((await Array.fromAsync(parser.parseAsyncBatched(Readable.from(chunks)))).flat()).toEqual(whole)
    }
  })

  test("a commit's files come with renames, quoted names and line counts", async () => {
    using repository = await repositoryWithChanges()
    await repository.git('commit', '-m', 'Move')
    // With no fields the format is only the record's prefix, so all the text of a record goes to
    // the reader of files.
    const [changes, summary, patch] = [
      createLogParserWithChanges({}),
      createLogParserWithFileSummary(),
      createLogParserWithPatch({}),
    ]
    const [changed] = changes.parse(await repository.git('log', '-n1', ...changes.arguments))
    const { files } = logRecordToFileset(changed!, '/r')
    expect(brief(files)).toEqual(stagedChanges)
    // A binary file has dashes for its counts, which read as 0, and a rename with unchanged
    // content has none to add.
    expect(files?.map(({ stats }) => `+${stats?.additions} -${stats?.deletions}`)).toEqual([
      '+0 -0',
      '+0 -1',
      '+0 -0',
      '+0 -0',
      '+1 -0',
    ])
    const [summarized] = summary.parse(await repository.git('log', '-n1', ...summary.arguments))
    // `--summary` prints no line for a file whose content alone changed, so the binary file, first
    // in the list, is absent.
    expect(brief(summarized?.files)).toEqual(stagedChanges.slice(1))
    // The commit that moved the file changed none of these lines, so the first record is the older
    // commit, under the old path. The file is new there, so its hunk has no previous lines and no
    // original range.
    const [ranged] = patch.parse(await repository.git('log', ...patch.arguments, '-L3,5:src/sub/a.txt'))
    expect(ranged?.files).toEqual([{ path: 'src/a.txt', status: 'M', range: { startLine: 3, endLine: 5 } }])
    expect(logRecordToFileset({ parents: 'a b', files: [] }, '/r')).toEqual({ files: undefined })
  })

  // An empty side of the braces must leave no leading slash: `{old => }/a.txt` joins to `/a.txt`,
  // then loses it. Braces inside plain names are not the notation, as they follow neither a slash
  // nor the start.
  test.each([
    ['src/{old => new}/a.txt', 'src/new/a.txt', 'src/old/a.txt'],
    ['{old => }/a.txt', 'a.txt', 'old/a.txt'],
    ['a{1}.txt => b{2}.txt', 'b{2}.txt', 'a{1}.txt'],
    ['"\\303\\244" => b', 'b', 'ä'],
  ])('the rename %s', (text, path, originalPath) => {
    expect(parseRenameText(text)).toEqual({ path, originalPath })
  })

  test('a reflog record knows where it moved from, and one action is one record', () => {
    const entry = (sha: string, ref: string, second: number, subject: string) =>
      `\0\x1e${[sha, `${ref}@{2026-01-01 10:00:0${second} +0000}`, subject, '\n'].join('\0\x1d')}`
    const log = [
      entry('c', 'HEAD', 3, 'pull origin: Fast-forward'),
      entry('c', 'refs/heads/main', 3, 'pull origin: Fast-forward'),
      entry('b', 'HEAD', 2, 'merge x'),
      entry('a', 'HEAD', 1, 'pull: y'),
    ].join('')
    // The branch's entry for `c` replaces HEAD's, as both have the same date. Each record is
    // finished by the next sha, so `a`, the oldest, is read but never returned: four entries, two
    // records. A limit of 1 stops at the first finished record.
    const read = (limit: number) => parseRefLog(reflogParser, log, '/r', ['pull', 'merge'], limit, 0)!
    expect(read(0).records.map((each) => [each.HEAD, each.previousSha, each.commandArgs, each.details])).toEqual([
      ['main', 'b', 'origin', 'Fast-forward'],
      ['HEAD', 'a', 'x', undefined],
    ])
    expect([read(0), read(1)]).toMatchObject([
      { hasMore: false, total: 4 },
      { hasMore: true, count: 1 },
    ])
  })
})

describe('diffs', () => {
  test('a real diff gives every file its status and names, and so does applying it', async () => {
    using repository = await repositoryWithChanges()
    // `--binary` puts the content of `c.bin` into the patch; without it `git apply` would refuse
    // the file.
    const diff = `${await repository.git('diff', '--cached', '--binary')}\n`
    const { files } = parseDiffFiles(diff)
    expect(brief(files)).toEqual(stagedChanges)
    expect([files[0]?.metadata.binary, files[2]?.metadata.renamedOrCopied]).toEqual([true, { similarity: 100 }])
    writeFiles(repository.path, { patch: diff })
    const applied = parseApplyFiles(await repository.git('apply', '--numstat', '--summary', '-z', 'patch'), '/r')
    expect(brief(applied)).toEqual(stagedChanges)
    expect(parseDiffShortStat(await repository.git('diff', '--cached', '--shortstat'))).toEqual({
      files: 5,
      additions: 1,
      deletions: 1,
    })
  })

  test.skipIf(process.platform === 'win32')('a changed mode and a changed type', async () => {
    // The folder named ` b` makes the `diff --git` line ambiguous, and a change of mode alone
    // prints no other line with the path. The link shows as a deletion and an addition of one
    // path.
    using repository = await createRepository({ 'a b/ b/run': 'x\n', link: 'y\n' })
    chmodSync(join(repository.path, 'a b/ b/run'), 0o755)
    rmSync(join(repository.path, 'link'))
    symlinkSync('target', join(repository.path, 'link'))
    expect(parseDiffFiles(await repository.git('diff')).files).toMatchObject([
      { path: 'a b/ b/run', status: 'T', metadata: { modeChanged: { oldMode: '100644', newMode: '100755' } } },
      { path: 'link', status: 'D' },
      { path: 'link', status: 'A' },
    ])
  })

  test('added lines take the rows of the removed ones before them', () => {
    // Rows count from 4. The removed `a` and `b` hold rows 5 and 6, where `c` and `d` join them as
    // changed; `e` has no partner and is added at 7. The backslash line takes no row.
    const [hunk] = parseFileDiff('@@ -4,3 +4,4 @@\n same\n-a\n-b\n\\ No newline at end of file\n+c\n+d\n+e\n')!.hunks
    expect(Array.from(hunk!.lines, ([row, { state }]) => `${row} ${state}`)).toEqual([
      '4 unchanged',
      '5 changed',
      '6 changed',
      '7 added',
    ])
  })
})

test('a blame is built from the stream, sliced, and shown while it grows', async () => {
  using repository = await createRepository({ 'ä.txt': 'one\ntwo\n' })
  writeFiles(repository.path, { 'ä.txt': 'one\ntwo\nthree\nfour\nfive\n' })
  const output = `${await repository.git('blame', '--incremental', 'ä.txt')}\n`
  const blame = createEmptyBlame('/r')
  // Chunks of nine characters break lines of the output apart. The name and the time 5000 are
  // given to the lines not yet committed.
  for await (const entry of readBlameEntries(Readable.from(output.match(/.{1,9}/gs)!)))
    addBlameEntry(entry, blame, { name: 'Me' }, 5000)
  expect(blame.commits.get(uncommittedRevision)).toMatchObject({
    author: { name: 'Me', date: new Date(5000) },
    file: { path: 'ä.txt' },
  })
  const slice = sliceBlame(blame, { startLine: 1, endLine: 3 })
  expect(Array.from(slice.authors.values(), ({ name, lineCount }) => [name, lineCount])).toEqual([
    ['Ada Lovelace', 2],
    ['Me', 1],
  ])
  expect(slice.commits.get(blame.lines[0]!.sha)?.summary).toBe('First commit …')

  const { progressive, writer } = createProgressiveBlame('/r')
  const heard: number[][] = []
  // The update comes before anyone listens, and the listener must still hear of it. Completing
  // adds an event with no new lines.
  writer.update(slice, [0, 1, 2])
  progressive.onDidProgress(({ newLineIndices }) => heard.push(newLineIndices))
  writer.complete(blame)
  expect([heard, await progressive.completed]).toEqual([[[0, 1, 2], []], blame])
})

test.each([
  ['fix @me', { 'message:': ['fix'], 'author:': ['@me'] }, undefined],
  [
    'abc1234 author: "Ada L" file:a.ts "open end',
    { 'commit:': ['abc1234'], 'author:': ['"Ada L"'], 'file:': ['a.ts'], 'message:': ['"open end'] },
    undefined,
  ],
  [
    'x -message:y author:',
    { 'message:': ['x'], '-message:': ['y'] },
    ["'author:' requires a value", "Cannot combine 'message:' and '-message:' in the same query"],
  ],
])('the search %s', (query, operations, errors) => {
  const parsed = parseSearchQuery({ query }, true)
  expect(Object.fromEntries(Array.from(parsed.operations, ([key, values]) => [key, [...values]]))).toEqual(operations)
  // The same mistakes go unreported unless validation is asked for.
  expect([parsed.errors, parseSearchQuery({ query }).errors]).toEqual([errors, undefined])
})
