/*
 * Breaks repositories in different ways and checks that requests fail with git's reason, or mark
 * what is unknown, instead of answering as if there were nothing. `openTopic` prepares the
 * branches and a table of requests that depend on refs, and `readAll` sends such a table and turns
 * each outcome into text. `all` then builds the same expectation for each name, so one comparison
 * covers the whole table.
 */
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withEnvironment } from '#test/kit/environment.ts'
import { openGitPage } from './testing/git-page.ts'

/** Opens the branch `topic`, which is checked out with a commit of its own; `other` has one, too. */
async function openTopic() {
  const page = await openGitPage({ a: '1\n' })
  const { repository, path, repoId, git, connect } = page
  await repository.addRemote()
  await repository.addBranch('other', { other: '1\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  const tip = await repository.commit({ a: '2\n' })
  const { sync } = connect('owner')
  // Functions rather than promises, so that a test can do its damage first and send the same
  // requests again later.
  const ofRefs: Record<string, () => Promise<unknown>> = {
    status: () => git.status(path),
    worktreeSignals: () => git.worktreeSignals(path),
    log: () => git.log(path),
    branchList: () => git.branchList(path),
    getDefaultBranch: () => git.getDefaultBranch(path),
    getLastCommit: () => git.getLastCommit(path),
    isHeadPushed: () => git.isHeadPushed(path),
    getPublishTarget: () => git.getPublishTarget(path),
    mergeBase: () => git.mergeBase(path),
    listBranchInventory: () => git.listBranchInventory(repoId),
    checkBranchLanded: () => git.checkBranchLanded(repoId, 'other'),
    detect: () => sync.detect(path),
    landed: () => sync.landed(path),
    landedOnTarget: () => sync.landedOnTarget(path),
    conflictPreview: () => sync.conflictPreview(path),
    baseCandidates: () => sync.baseCandidates(path),
  }
  /** Sends requests, and answers the outcome of each by its name. */
  const readAll = async (reads: typeof ofRefs) =>
    Object.fromEntries(
      await Promise.all(
        Object.entries(reads).map(async ([name, read]) => [
          name,
          await read().then(JSON.stringify, (err: Error) => `failed: ${err.message}`),
        ]),
      ),
    ) as Record<string, string>
  return { ...page, tip, ofRefs, readAll }
}

/** The same expected outcome for each of the requests. */
const all = (answers: Record<string, string>, expected: unknown) =>
  Object.fromEntries(Object.keys(answers).map((name) => [name, expected]))

test('what git refuses to read is told as that, and never as nothing', async () => {
  // As in a folder that belongs to somebody else.
  using _foreign = withEnvironment({ GIT_TEST_ASSUME_DIFFERENT_OWNER: '1', GIT_CONFIG_GLOBAL: '/dev/null' })
  const { git, path, repoId, ofRefs, readAll } = await openTopic()
  const answers = await readAll({
    ...ofRefs,
    // These two join in here because a foreign folder is refused to them as well. The test with
    // damaged refs asks only for `ofRefs`.
    listRemotes: () => git.listRemotes(path),
    discoverWorktrees: () => git.discoverWorktrees(path, repoId),
  })
  expect(answers).toEqual(all(answers, expect.stringContaining('belongs to another user')))
})

test('a damaged list of refs fails what is read from it, until it is mended', async () => {
  const { path, ofRefs, readAll } = await openTopic()
  const packed = join(path, '.git/packed-refs')
  // Git gives up on the whole list at a line it can't parse, even though the branches asked for
  // may lie in files of their own.
  writeFileSync(packed, 'damaged\n')
  const damaged = await readAll(ofRefs)
  expect(damaged).toEqual(all(damaged, expect.stringContaining('unexpected line')))
  rmSync(packed)
  // The same requests to the same server, so a failure that was remembered would show up here.
  const mended = await readAll(ofRefs)
  expect(mended).toEqual(all(mended, expect.not.stringContaining('failed')))
})

test('a commit that is lost from the history makes none of the others a first one', async () => {
  const { repository, git, path, repoId, connect, readAll, tip } = await openTopic()
  const last = await repository.commit({ b: '1\n' })
  // A loose object lies in a folder named by the first two digits of its id. This removes the
  // parent of `last`: HEAD can still be read, but the history breaks off behind it, and `last`
  // must not pass for a first commit.
  rmSync(join(path, '.git/objects', tip.slice(0, 2), tip.slice(2)))
  const { sync } = connect('owner')
  const answers = await readAll({
    log: () => git.log(path),
    getLastCommit: () => git.getLastCommit(path),
    diffCommitSummary: () => git.diffCommitSummary(path, last),
    detect: () => sync.detect(path),
    landedOnTarget: () => sync.landedOnTarget(path),
  })
  expect(answers).toEqual(all(answers, expect.stringMatching(/^failed: .*(?:Could not read|is missing here)/)))
  const { unpushed } = await git.inspectWorktreeDeletion(path, repoId, path)
  // Null says that the commits can't be counted. Zero would claim that deleting the worktree loses
  // none.
  expect(unpushed).toEqual({ kind: 'no-upstream', localCommits: null })

  // Now the commit at HEAD is gone itself, so even requests about that one commit have to fail.
  rmSync(join(path, '.git/objects', last.slice(0, 2), last.slice(2)))
  const ofLast = await readAll({
    getLastCommit: () => git.getLastCommit(path),
    isHeadPushed: () => git.isHeadPushed(path),
  })
  expect(ofLast).toEqual(all(ofLast, expect.stringContaining('bad object HEAD')))
})

test('conflicts that can’t be read are not told as none', async () => {
  const { repository, path, connect } = await openTopic()
  await repository.git('switch', '--quiet', 'main')
  // `a` is now `3` on main and `2` on topic, both from `1`, which makes a conflict.
  await repository.commit({ a: '3\n' })
  await repository.git('switch', '--quiet', 'topic')
  const { sync } = connect('owner')
  const objects = join(path, '.git/objects')
  const listObjects = () => new Set(readdirSync(objects, { recursive: true, encoding: 'utf8' }))
  // Taken before the first preview, so the difference afterwards is what the preview itself wrote.
  const before = listObjects()
  expect(await sync.conflictPreview(path, 'main')).toMatchObject([{ file: 'a' }])
  for (const name of listObjects().difference(before)) {
    // Passes over folders and other files: a loose object has 38 characters after its folder of
    // two.
    if (!/\/\w{38}$/.test(name)) continue
    // Git writes its objects read-only, so the file is removed and made anew rather than
    // overwritten.
    rmSync(join(objects, name))
    writeFileSync(join(objects, name), 'damaged')
  }
  await expect(sync.conflictPreview(path, 'main')).rejects.toThrow(/corrupt|unable to/)
})

test('a branch whose commit is lost hides no other branch', async () => {
  const { git, path, tip } = await openTopic()
  // Reduces each branch to its name and whether it has a date, which the lost one can't have.
  const list = async () => (await git.branchList(path)).map(({ name, committedAt }) => [name, committedAt !== ''])
  const before = await list()
  // A branch that points to an id without any commit behind it.
  writeFileSync(join(path, '.git/refs/heads/lost'), `${'1'.repeat(40)}\n`)
  expect(await list()).toEqual(expect.arrayContaining([...before, ['lost', false]]))
  expect(await git.log(path)).toMatchObject([{ hash: tip, refTypes: [{ name: 'topic', type: 'branch' }] }])
})
