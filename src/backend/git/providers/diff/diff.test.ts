/*
 * Runs the diff operations against real temporary repositories, apart from the first table, which
 * checks the argument building alone. The cases centre on the edges: root commits, a repository
 * without commits, long path lists, and the step from the last commit to the working file. `using`
 * disposes of the library and the folders when a test ends, also when it fails.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { stagedRevision, uncommittedRevision } from '#common/git/revisions.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { pushComparisonArgs } from './comparisons.ts'
import { findCommitFileChange } from './file-diffs.ts'

// Columns: `to`, `from`, the notation, the arguments expected for git, and the start that is
// answered. The fifth row shows that an empty `to` drops the notation.
test.each([
  [uncommittedRevision, undefined, undefined, [], 'HEAD'],
  [stagedRevision, 'a', undefined, ['--staged', 'a'], 'a'],
  ['', undefined, undefined, ['HEAD'], 'HEAD'],
  ['b', undefined, undefined, ['b^', 'b'], 'b^'],
  ['', 'a', '..', ['a'], 'a'],
  ['b', 'a', '...', ['a...b'], 'a'],
] as const)('to %j from %j', (to, from, notation, expected, start) => {
  const args: string[] = []
  expect([pushComparisonArgs(to, from, args, notation), args]).toEqual([start, expected])
})

test('a root commit is compared with the empty tree', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'one\n' })
  const { diff } = kit.library.forRepo(repository.path)
  expect(await diff.getDiff('main')).toMatchObject({ to: 'main', contents: expect.stringContaining('+one') })
  // `main^` doesn't exist here, so this passes only through the retry with the empty tree.
  expect((await diff.diff('a', 'main^', 'main')).stdout).toContain('+one')
  expect(await diff.getDiffStatus('main^..main')).toMatchObject([{ path: 'a', status: 'A', stats: { additions: 1 } }])
})

test('so is a repository without commits', async () => {
  using kit = createTestLibrary()
  using folder = temporaryFolder({ a: 'one\n' })
  // The file is staged but not committed, so HEAD names a branch that has no commit.
  execFileSync('sh', ['-c', 'git init -q && git add a'], { cwd: folder.path })
  const { diff } = kit.library.forRepo(folder.path)
  // `to` is still HEAD, although the retry compared the working tree.
  expect(await diff.getDiff('HEAD')).toMatchObject({ to: 'HEAD', contents: expect.stringContaining('+one') })
  expect(await diff.getDiffStatus('HEAD')).toMatchObject([{ path: 'a' }])
})

test('changes of the working tree, for more paths than one command line holds', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'one\n', z: 'one\n' })
  const { diff } = kit.library.forRepo(repository.path)
  writeFiles(repository.path, { a: 'two\n', z: 'two\n', new: '' })
  // 'a' and 'z' stand at the two ends, so they land in different batches once the list is split.
  // Finding both, in this order, shows that the patches were joined.
  const paths = ['a', ...Array.from({ length: 3000 }, (_, at) => `no/such/file-${at}`), 'z']
  expect((await diff.getDiff(uncommittedRevision, undefined, { paths }))?.contents.match(/^\+\+\+ .*/gm)).toEqual([
    '+++ b/a',
    '+++ b/z',
  ])
  // 'a' and 'z' each replace one line, which gives 2 and 2; the untracked 'new' adds the third
  // file and no lines.
  expect(await diff.getChangedFilesCount('HEAD', undefined, { includeUntracked: true })).toEqual({
    files: 3,
    additions: 2,
    deletions: 2,
  })
  expect(await diff.getChangedFilesCount('main..nowhere')).toBeUndefined()
  expect(await diff.diffContents('a', 'HEAD', 'three\n')).toContain('+three')
  // Relies on the git configuration of the test run naming no diff tool.
  await expect(diff.openDiffTool('a')).rejects.toThrow('no Git diff tool is configured')
})

test("a file's history is stepped through up to the working file", async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'one\n', gone: 'x' })
  const { diff } = kit.library.forRepo(repository.path)
  await repository.git('rm', '-q', 'gone')
  const second = await repository.commit({ a: 'two\n' })
  // Reduces the pair to its revisions. The working file has none and shows as undefined; no pair
  // at all becomes an empty list.
  const revsAfter = async (skip: number) =>
    Object.values((await diff.getNextComparisonUris('a', 'HEAD~', skip)) ?? {}).map(({ rev }) => rev)
  // The steps are HEAD~, the second commit and the working file. Skipping two leaves no pair,
  // since nothing is staged.
  expect([await revsAfter(0), await revsAfter(1), await revsAfter(2)]).toEqual([
    ['HEAD~', second],
    [second, undefined],
    [],
  ])
  // `git rm` staged the deletion, so it went into the second commit.
  expect(await findCommitFileChange(kit.git, repository.path, 'gone', second)).toMatchObject({
    sha: second,
    file: { status: 'D' },
  })
})
