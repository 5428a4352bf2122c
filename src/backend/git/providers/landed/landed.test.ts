/*
 * Builds small git repositories in which a branch `topic` has reached `main` in some way, in part
 * or not at all, and checks which of its commits `findUnlanded` still names. A history is a list
 * of steps that run in turn, each starting and ending with topic checked out. Later tests hold
 * cases where equal text or a missing file proves nothing, rebase what `planReplay` picks out, and
 * mock an older git version.
 */
import { chmodSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'

type Step = (repository: TestRepository) => Promise<unknown>

const onMain =
  (...steps: Step[]): Step =>
  async (repository) => {
    await repository.git('switch', '-q', 'main')
    for (const step of steps) await step(repository)
    await repository.git('switch', '-q', 'topic')
  }
/**
 * `merge --squash` only stages the result, and the commit made from it has one parent, so nothing
 * in the graph ties main to topic afterwards.
 */
const squash =
  (rev = 'topic'): Step =>
  async (repository) => {
    await repository.git('merge', '--squash', rev)
    await repository.commit({}, 'Squashed')
  }
const run =
  (...args: string[]): Step =>
  (repository) =>
    repository.git(...args)
/**
 * Run on main, it overwrites each file that topic's three commits touch, so landed work can't be
 * found in main's latest tree but only in its history.
 */
const changeAgain: Step = (repository) => repository.commit({ a: 'later\n', b: 'later\n', c: 'later\n' })
/**
 * Gives main the very text of topic's `c`, but executable, so `Third` must not pass for landed.
 */
const changeMode: Step = (repository) => {
  writeFiles(repository.path, { c: 'c\n' })
  chmodSync(join(repository.path, 'c'), 0o755)
  return repository.commit({}, 'As a program')
}
/**
 * Two commits that cancel out. A squash carries no trace of `debug.log`, and still both have to
 * count as landed.
 */
const debug: Step = async (repository) => {
  await repository.commit({ 'debug.log': 'here\n' }, 'Look')
  rmSync(join(repository.path, 'debug.log'))
  await repository.commit({}, 'Looked')
}
/**
 * Runs after `revert('topic')`, so `topic~` is `Third`. The new message tells the second go from
 * the first in the expected list.
 */
const pickAgain: Step = async (repository) => {
  await repository.git('cherry-pick', 'topic~')
  await repository.git('commit', '-q', '--amend', '-m', 'Third, again')
}
/**
 * The revision is looked up when the step runs, and each revert on topic adds a commit. That is
 * why `topic`, `topic~2` and `topic~4` in a row take back `Third`, `Second` and `First`.
 */
const revert = (rev: string) => run('revert', '--no-edit', rev)
const all = ['Third', 'Second', 'First']

// Subjects are expected newest first. After `squash('topic~')` and `squash()`, `main~` is the
// first of the two and holds `First` and `Second`, so reverting it leaves those unlanded, while
// `Third` stays landed.
test.each([
  { name: 'nothing landed', steps: [], unlanded: all },
  { name: 'merged', steps: [onMain(run('merge', '-q', '--no-edit', 'topic'))], unlanded: [] },
  { name: 'squashed', steps: [onMain(squash())], unlanded: [] },
  { name: 'squashed, and those lines changed again', steps: [onMain(squash(), changeAgain)], unlanded: [] },
  { name: 'squashed without what was there for a while', steps: [debug, onMain(squash())], unlanded: [] },
  {
    name: 'rebased one by one, and changed again',
    steps: [onMain(run('cherry-pick', 'main..topic'), changeAgain)],
    unlanded: [],
  },
  { name: 'squashed before its last commit', steps: [onMain(squash('topic~'))], unlanded: ['Third'] },
  {
    name: 'squashed twice, with main merged in between',
    steps: [onMain(squash('topic~')), run('merge', '-q', '--no-edit', 'main'), onMain(squash())],
    unlanded: [],
  },
  {
    name: 'one commit picked',
    steps: [onMain(run('cherry-pick', 'topic'), changeAgain)],
    unlanded: ['Second', 'First'],
  },
  { name: 'the same text with another mode', steps: [onMain(changeMode)], unlanded: all },
  {
    name: 'squashed, and a part taken back for the next pull request',
    steps: [onMain(squash()), revert('topic')],
    unlanded: ['Revert "Third"'],
  },
  {
    name: 'squashed, and all of it taken back',
    steps: [onMain(squash()), revert('topic'), revert('topic~2'), revert('topic~4')],
    unlanded: all.toReversed().map((subject) => `Revert "${subject}"`),
  },
  {
    name: 'rebased one by one, with what takes one of them back',
    steps: [revert('topic'), onMain(run('cherry-pick', 'main..topic'))],
    unlanded: [],
  },
  {
    name: 'the same, and done again since',
    steps: [revert('topic'), onMain(run('cherry-pick', 'main..topic')), pickAgain],
    unlanded: ['Third, again'],
  },
  { name: 'squashed, and reverted there', steps: [onMain(squash(), revert('main'))], unlanded: all },
  {
    name: 'squashed as two pull requests, of which the first was reverted there',
    steps: [onMain(squash('topic~'), squash(), revert('main~'))],
    unlanded: ['Second', 'First'],
  },
  {
    name: 'one commit picked, the others squashed, and the first reverted there',
    steps: [onMain(run('cherry-pick', 'topic'), squash('topic'), revert('main~'))],
    unlanded: ['Third'],
  },
  {
    name: 'squashed, reverted there, and squashed again',
    steps: [onMain(squash(), revert('main'), changeAgain, revert('main'), squash())],
    unlanded: [],
  },
])('$name: unlanded are $unlanded', async ({ steps, unlanded }) => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: 'base\n' })
  await repository.git('switch', '-qc', 'topic')
  await repository.commit({ a: 'one\n' }, 'First')
  // Replaces the line of `First`, so a squash of the whole branch never contains `one`; `First`
  // has to count as landed even so.
  await repository.commit({ a: 'two\n', b: 'b\n' }, 'Second')
  await repository.commit({ c: 'c\n' }, 'Third')
  // Moves main on, so that merging topic makes a merge commit and doesn't just fast-forward.
  await onMain((main) => main.commit({ other: '' }))(repository)
  for (const step of steps) await step(repository)

  const find = async () => {
    const landing = await kit.library.forRepo(repository.path).landed.findUnlanded('topic', 'main')
    if (landing.is !== 'unlanded') return landing.is === 'landed' ? [] : landing
    return (await repository.git('log', '--no-walk=unsorted', '--format=%s', ...landing.commits)).split('\n')
  }
  expect(await find()).toEqual(unlanded)
  // Git could not merge without an index then.
  using old = createTestLibrary()
  vi.spyOn(old.git, 'version').mockResolvedValue('2.34.1')
  const landing = await old.library.forRepo(repository.path).landed.findUnlanded('topic', 'main')
  expect(landing).toMatchObject(unlanded.length > 0 ? { commits: { length: unlanded.length } } : { is: 'landed' })
  expect([kit.changes, old.changes]).toEqual([[], []])
})

// With 9 rows topic adds a line that main already holds eight times; with 7 it removes one that
// main still holds eight times. Main never touched `rows`, so equal text is no proof of a landing.
test.each([9, 7])('of 8 rows that are all alike, %i are left on a branch: that has not landed', async (count) => {
  using kit = createTestLibrary()
  using repository = await createRepository({ rows: '0,0\n'.repeat(8), other: 'base\n' })
  await repository.addBranch('topic', { rows: '0,0\n'.repeat(count) })
  await repository.commit({ other: 'changed\n' })
  const { landed } = kit.library.forRepo(repository.path)
  expect(await landed.findUnlanded('topic', 'main')).toMatchObject({ is: 'unlanded', commits: { length: 1 } })
})

test('the same edit in another of several blocks that are alike has not landed', async () => {
  using kit = createTestLibrary()
  // Each block has three lines on either side of `retries`, as many as a diff shows around a
  // change by default. Topic edits the third block and main the first, so both patches read the
  // same but for their line numbers.
  const rows = (...retries: number[]) => retries.map((count) => `[job]\na\nb\nretries ${count}\nc\nd\ne\n`).join('')
  using repository = await createRepository({ jobs: rows(1, 1, 1) })
  await repository.addBranch('topic', { jobs: rows(1, 1, 5) })
  await repository.commit({ jobs: rows(5, 1, 1) })
  const { landed } = kit.library.forRepo(repository.path)
  expect(await landed.findUnlanded('topic', 'main')).toMatchObject({ is: 'unlanded', commits: { length: 1 } })
})

test('a file that was deleted has not landed where the target has only moved it', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository({ old: '1\n2\n3\n' })
  const { path } = repository
  await repository.git('switch', '-q', '-c', 'topic')
  rmSync(join(path, 'old'))
  const deletion = await repository.commit({})
  await repository.git('switch', '-q', 'main')
  // `old` is now missing on both sides, but its text lives on as `moved`, so topic's deletion has
  // still to be done.
  await repository.git('mv', 'old', 'moved')
  await repository.commit({})
  expect(await kit.provider.landed.findUnlanded(path, 'topic', 'main')).toEqual({ is: 'unlanded', commits: [deletion] })
})

test.each([
  {
    name: 'what the target has taken back, also after a change beside it',
    steps: [
      (topic) => topic.commit({ a: '1\ntopic\n3\n4\n5\n' }),
      onMain(squash(), (main) => main.commit({ a: '1\ntopic\n3\nmain\n5\n' }), revert('main~')),
    ] satisfies Step[],
    expected: { a: '1\ntopic\n3\nmain\n5' },
  },
  {
    name: 'what the branch has done once more after it had landed and was taken back',
    steps: [
      (topic) => topic.commit({ b: 'topic\n' }),
      revert('topic'),
      onMain(run('cherry-pick', 'main..topic')),
      (topic) => topic.commit({ b: 'topic\n' }),
    ] satisfies Step[],
    expected: { b: 'topic' },
  },
])('an update replays $name', async ({ steps, expected }) => {
  using kit = createTestLibrary()
  using repository = await createRepository({ a: '1\n2\n3\n4\n5\n' })
  await repository.git('switch', '-qc', 'topic')
  await onMain((main) => main.commit({ other: '' }))(repository)
  for (const step of steps) await step(repository)
  const { landed } = kit.library.forRepo(repository.path)
  expect(await landed.findUnlanded('topic', 'main')).toMatchObject({ is: 'unlanded', commits: { length: 1 } })
  // With main as the upstream, git leaves out commits whose patch main also has. In both cases
  // that is the very commit to replay, which main has since taken back.
  const { upstream = 'main' } = await landed.planReplay('topic', 'main')
  await repository.git('rebase', '--quiet', '--onto', 'main', upstream)
  for (const [file, text] of Object.entries(expected)) expect(await repository.git('show', `HEAD:${file}`)).toBe(text)
})

test('what can’t be told is unknown, with the reason', async () => {
  using kit = createTestLibrary()
  using repository = await createRepository()
  await repository.addBranch('topic', { a: 'lost\n' })
  await repository.commit({ a: 'main\n' })
  const { landed } = kit.library.forRepo(repository.path)
  expect(await landed.findUnlanded('nothing', 'main')).toEqual({
    is: 'unknown',
    reason: "There is no commit or branch named 'nothing'.",
  })
  // This is the id of topic's root tree. Git keeps a loose object in a folder named after the
  // first two digits of its id, so removing that file makes the tree unreadable; the answer has to
  // be `unknown` and name the id.
  const blob = await repository.git('rev-parse', 'topic^{tree}')
  rmSync(join(repository.path, '.git/objects', blob.slice(0, 2), blob.slice(2)))
  expect(await landed.findUnlanded('topic', 'main')).toMatchObject({
    is: 'unknown',
    reason: expect.stringContaining(blob),
  })
})

test('an old git refuses to rebase what somebody has changed in a merge, but not what they have merged', async () => {
  using kit = createTestLibrary()
  vi.spyOn(kit.git, 'version').mockResolvedValue('2.34.1')
  using repository = await createRepository({ a: '1\n2\n3\n' })
  const merge = () => repository.git('merge', '-q', '--no-edit', 'main')
  await repository.git('switch', '-qc', 'topic')
  await repository.commit({ a: 'topic\n2\n3\n', b: '' })
  await onMain((main) => main.commit({ a: 'main\n2\n3\n', c: '' }))(repository)
  await expect(merge()).rejects.toThrow('CONFLICT')
  await repository.commit({ a: 'both\n2\n3\n' }, 'Merged')
  await onMain((main) => main.commit({ c: 'later\n' }))(repository)
  await merge()
  const { landed } = kit.library.forRepo(repository.path)
  await onMain((main) => main.commit({ d: '' }))(repository)
  // A solved conflict and a clean merge don't count as changes made in a merge.
  expect((await landed.planReplay('topic', 'main')).mergeChanges).toBeUndefined()
  expect(await landed.predictReplay('topic', 'main')).toMatchObject({ reason: 'unsupported' })

  await merge()
  // Amending keeps both parents, so this edit of `b` exists only in the merge commit. A plain
  // rebase leaves merges out and would drop it.
  writeFiles(repository.path, { b: 'by hand\n' })
  await repository.git('commit', '-qa', '--amend', '--no-edit')
  await onMain((main) => main.commit({ e: '' }))(repository)
  await expect(landed.planReplay('topic', 'main')).rejects.toThrow('a rebase with Git 2.34.1 would lose that')
})
