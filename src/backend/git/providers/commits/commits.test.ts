/*
 * Exercises the commits sub-provider against real git repositories, and two of its parsers on raw
 * text or bytes. A test builds a small history, asks through `forRepo`, and compares the answers
 * with what that history must give. `kit.commands` records the git command lines, so tests on
 * caching empty it or count its entries to show whether git ran again. Resources are held with
 * `using`, which disposes of them when the test ends, also after a failed expectation.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { parseContributorSummary, readBatchObjectIdentities } from './contributor.ts'

const lines = (count: number, last = '') =>
  `${Array.from({ length: count }, (_, at) => `line ${at}\n`).join('')}${last}`

test('a log is read in pages, with files, across a rename', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ 'old.txt': lines(20) })
  const { commits } = kit.library.forRepo(repository.path)
  // By default git quotes and escapes paths outside ASCII in its output, so this name shows that
  // they come back readable.
  await repository.git('mv', 'old.txt', 'nëw.txt')
  const renamed = await repository.commit({}, 'Rename\n\nWith a body')
  await repository.commit({ 'nëw.txt': lines(20, 'more\n') }, 'Extend')

  const first = (await commits.getLog('HEAD', { limit: 2, includeFiles: true }))!
  // The history has three commits: the one from `createRepository`, the rename and the extension.
  // A page of two leaves one for the cursor.
  expect(first).toMatchObject({ count: 2, hasMore: true })
  expect([...first.commits.values()]).toMatchObject([
    {
      summary: 'Extend',
      stats: { files: 1, additions: 1, deletions: 0 },
      author: { name: 'Ada Lovelace', current: true },
    },
    { message: 'Rename\n\nWith a body', anyFiles: [{ status: 'R', path: 'nëw.txt', originalPath: 'old.txt' }] },
  ])
  expect(await commits.getLog('HEAD', { limit: 2, cursor: first.cursor })).toMatchObject({ count: 1, hasMore: false })
  // Following the rename finds the commit that created the file under its old name, next to the
  // two that touched the new one.
  expect((await commits.getLogForPathCore('nëw.txt', 'HEAD', { renames: true }))?.count).toBe(3)
  expect((await commits.getLogForPathCore('never.txt'))?.count).toBe(0)
  // Without following renames, the last commit to touch `old.txt` is the one that moved it away.
  expect(await commits.getLogShas('HEAD', { pathOrUri: 'old.txt', limit: 1 })).toEqual([renamed])
  expect(await commits.getLogShas('HEAD', { since: '2 weeks ago', excluding: { refs: ['HEAD~2'] } })).toHaveLength(2)
  // An unknown revision is an error for a log, but merely no answer for a single commit.
  await expect(commits.getLog('nowhere')).rejects.toThrow('bad revision')
  expect(await commits.getCommit('nowhere')).toBeUndefined()
})

test('what is known of two commits holds while refs move, until one of the commits is replaced', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { commits, refs } = kit.library.forRepo(repository.path)
  const root = await repository.commit({}, 'Root')
  await repository.commit({}, 'Between')
  const tip = await repository.commit({}, 'Tip')
  const count = () => commits.getLeftRightCommitCount(`${root}...${tip}`)
  // Counts the runs of `rev-list`, so a repeated answer can be told from a repeated question.
  const countRuns = () => kit.commands.filter((line) => line.startsWith('rev-list')).length

  expect(await count()).toEqual({ left: 0, right: 2 })
  await repository.git('branch', 'other')
  // The new branch changes the refs but neither commit, so the count of runs stays at 1.
  expect([await count(), countRuns()]).toEqual([{ left: 0, right: 2 }, 1])
  // The graft makes `root` the direct parent of `tip`. `Between` drops out, the right side falls
  // from 2 to 1, and git has to be asked a second time.
  await repository.git('replace', '--graft', tip, root)
  expect([await count(), countRuns()]).toEqual([{ left: 0, right: 1 }, 2])

  kit.commands.length = 0
  // Mixes good names with a missing ref, a line break, an empty name and one that looks like an
  // option. Each answer must keep its position, and a single command has to serve them all.
  const asked = ['HEAD', 'refs/heads/none', 'two\nlines', '', '-x', 'other']
  expect(await refs.resolveCommits(asked)).toEqual([tip, undefined, undefined, undefined, undefined, tip])
  expect(kit.commands).toHaveLength(1)
})

test('counts, ancestry and what contains a commit', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { commits } = kit.library.forRepo(repository.path)
  const root = await repository.git('rev-parse', 'HEAD')
  await repository.addRemote()
  await repository.git('remote', 'set-head', 'origin', 'main')
  await repository.addBranch('topic', { a: '' })
  // The name is full of characters with a meaning in regular expressions, so the author filter
  // below passes only if it takes them literally.
  await repository.git('commit', '--allow-empty', '-m', 'Odd', '--author=A+B (c) <a.b@c>')
  await repository.git('merge', '--no-edit', 'topic')
  const merge = await repository.git('rev-parse', 'HEAD')

  // `main` has the odd commit and the merge beyond `topic`, while the merge already contains all
  // of `topic`: 2 and 0. Limited to the odd author, only one is left.
  expect(await commits.getLeftRightCommitCount('main...topic')).toEqual({ left: 2, right: 0 })
  expect(
    await commits.getLeftRightCommitCount('main...topic', { authors: [{ name: 'A+B (c)', email: 'a.b@c' }] }),
  ).toEqual({ left: 1, right: 0 })
  expect(await commits.getCommitCount('main', { excluding: { refs: ['topic'] } })).toBe(2)
  expect([await commits.isAncestorOf('topic', 'main'), await commits.isAncestorOf('main', 'topic')]).toEqual([
    true,
    false,
  ])
  // `root` is on `origin/main`. The odd commit and the one on `topic` are unpublished too, but
  // were not asked about.
  expect(await commits.filterUnpublishedShas([root, merge])).toEqual(new Set([merge]))
  // The checked-out branch comes first and the remote one last. `origin/HEAD` exists since
  // `set-head`, yet must not show up.
  expect((await commits.getCommitReachability(root))?.refs.map(({ name }) => name)).toEqual([
    'main',
    'topic',
    'origin/main',
  ])
  expect(await commits.getInitialCommitSha()).toBe(root)
  expect(await commits.getCommit('HEAD')).toMatchObject({
    sha: merge,
    parents: { length: 2 },
    anyFiles: [{ path: 'a' }],
  })
  expect((await commits.getIncomingActivity({ limit: 5 }))?.records).toMatchObject([{ command: 'merge', sha: merge }])
  // Ada has the root, the commit on `topic` and the merge.
  expect(
    (await commits.getContributors()).map(({ name, contributionCount }) => `${contributionCount} ${name}`),
  ).toEqual(['3 Ada Lovelace', '1 A+B (c)'])
})

test('a repository without commits answers nothing, and a commit is made from a tree', async () => {
  using kit = createTestLibrary()
  using folder = temporaryFolder()
  // Initialized by hand, because `createRepository` would already have made a commit.
  execFileSync('git', ['init', '-q', folder.path])
  const { commits, revision } = kit.library.forRepo(folder.path)
  expect([await commits.getInitialCommitSha(), await commits.getCommitDates('HEAD')]).toEqual([undefined, undefined])

  // A whole number of seconds, since git stores no fraction and the date is compared exactly
  // below.
  const author = { name: 'Grace', email: 'g@h', date: new Date(1_000_000_000_000) }
  const sha = await commits.createCommitFromTree(await revision.getEmptyTreeSha(), {
    message: 'Root',
    author,
    committer: author,
  })
  expect(await commits.getCommitDates(sha)).toEqual({ authorDate: author.date, committerDate: author.date })
  const identities = new Map()
  // The first object asked for does not exist, so git answers with a line that says it is missing.
  // The reader has to step over that to reach the real commit.
  readBatchObjectIdentities(
    execFileSync('git', ['cat-file', '--batch'], { cwd: folder.path, input: `${'f'.repeat(40)}\n${sha}\n` }),
    new Set([sha]),
    identities,
  )
  expect(identities.get(sha)).toMatchObject({ name: 'Grace', email: 'g@h' })
})

test('a copied commit has the same patch id, which is computed once; a shallow boundary has none', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  const { commits } = kit.library.forRepo(repository.path)
  await repository.addBranch('topic', { a: 'text\n' })
  // Gives the picked commit a different parent. Otherwise it could match the original in every
  // field, down to the sha.
  await repository.commit({ b: '' })
  await repository.git('cherry-pick', 'topic')
  const ids = (await commits.getCommitPatchIds(['main', 'topic'], { verbatim: true }))!
  // Two different commits, one patch: both ids equal the one computed from the diff of `topic`
  // alone.
  expect([...ids.values()]).toEqual(Array(2).fill(await commits.getDiffPatchId('topic^', 'topic', { verbatim: true })))

  kit.commands.length = 0
  expect(await commits.getCommitPatchIds([...ids.keys()], { verbatim: true })).toEqual(ids)
  // An exclusion, a range within the list and a bare name outside a list are refused with no
  // answer instead of an error.
  for (const refused of [['^main'], ['a..b'], 'main']) expect(await commits.getCommitPatchIds(refused)).toBeUndefined()
  // Going over the limit gives no answer at all, not a partial one, and an empty list gives an
  // empty map. The empty command list shows that nothing since the reset started git.
  expect([
    await commits.getCommitPatchIds([...ids.keys()], { limit: 1 }),
    await commits.getCommitPatchIds([]),
    kit.commands,
  ]).toEqual([undefined, new Map(), []])

  await repository.git('clone', '-q', '--depth=1', `file://${repository.path}`, '../shallow')
  expect(await kit.provider.commits.getCommitPatchIds(`${repository.path}/../shallow`, ['HEAD'])).toEqual(new Map())
})

test('the lines of one contributor are added up', () => {
  // Ada's two lines add up to 5 + 2 = 7, and the matching email marks her as current. A line
  // without an email is kept under its name, while one without a count is dropped.
  const { contributors } = parseContributorSummary('  5\tAda <a@b>\n  2\tAda <a@b>\n  1\tNobody\nnoise', '/r', {
    email: 'a@b',
  })
  expect(
    contributors.map(({ coauthor, contributionCount, current }) => [coauthor, contributionCount, current]),
  ).toEqual([
    ['Ada <a@b>', 7, true],
    ['Nobody', 1, false],
  ])
})
