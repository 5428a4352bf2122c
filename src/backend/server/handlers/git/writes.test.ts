/*
 * Tests what changes a repository: commits, merges, rebases, pulls, picks, patch series, their
 * aborts, staging and discarding, and at the end a few answers that only read. Each test builds a
 * real repository, brings it into a certain state with plain git, acts through the page's `git` or
 * the back end's `root.git`, and compares the files, the index, the stash and HEAD with what
 * should be left. The common rule is that an operation which is refused, fails or is aborted takes
 * back its own changes and no one else's. Helpers make a file impossible to write, a trash refuse
 * a file, or a hook act at a given moment.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import { createDiscardOperations } from '#backend/repos/service/discard.ts'
import { unattendedCaller } from '#backend/repos/signing/signing-guard.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createRepository, type TestRepository } from '#test/kit/repositories.ts'
import { skipWithout } from '#test/kit/system-programs.ts'
import { installHook, openGitPage, outcomeOf } from './testing/git-page.ts'

test('a rebase is taken through two conflicts, and a merge is continued without an editor', async () => {
  const { git, repository, path, record } = await openGitPage({ a: 'base\n', b: 'base\n' })
  // An editor that sleeps for ten minutes: if a continued operation opened one, the test would run
  // into its timeout.
  await repository.git('config', 'core.editor', 'sleep 600')
  await repository.addBranch('topic', { a: 'topic\n', b: 'topic\n' })
  await repository.addBranch('other', { a: 'other\n' })
  await repository.commit({ a: 'main\n' }, 'Change a')
  await repository.commit({ b: 'main\n' }, 'Change b')
  const changes = record('git-changed')
  // Resolves one file the way a person would, by writing and staging it, and lets the operation go
  // on.
  const resolve = async (file: string) => {
    writeFiles(path, { [file]: `resolved ${changes.length}\n` })
    await repository.git('add', file)
    return git.continueOperation(path)
  }

  expect(await git.rebase(path, 'topic')).toEqual({ conflicted: true, files: [{ path: 'a', kind: 'both-modified' }] })
  expect(changes).toContainEqual({ repoPath: path, scopes: ['all'], origin: 'core' })
  // `main` is being rebased, so its own commit is the incoming side, and it is the first of two.
  expect(await git.getOperationStatus(path)).toMatchObject({
    type: 'rebase',
    incoming: 'main',
    commit: { message: 'Change a' },
    steps: { current: 1, total: 2 },
  })
  // A file that doesn't exist counts as clean, just like one without marks.
  expect((await git.conflictMarkers(path, ['a', 'b', 'gone'])).map(({ state }) => state)).toEqual([
    'markers',
    'clean',
    'clean',
  ])
  // Unstaging everything must spare the entries of the conflict, or git would take the file for
  // resolved.
  await git.unstage(path)
  expect(await git.getConflictingFiles(path)).toHaveLength(1)
  // The first continuation runs into the conflict of the second commit, the next one ends the
  // rebase.
  expect(await resolve('a')).toMatchObject({ conflicted: true, files: [{ path: 'b' }] })
  expect([await resolve('b'), await git.getOperationStatus(path)]).toEqual([{ conflicted: false }, null])

  // Merges the same branch again after an abort, which works only if the abort left no state
  // behind.
  await git.merge(path, 'other')
  await git.abortOperation(path)
  expect(await git.merge(path, 'other')).toMatchObject({ conflicted: true })
  expect(await resolve('a')).toEqual({ conflicted: false })
  // The message is the one that git had prepared, as no editor was there to change it.
  expect(await git.getLastCommit(path)).toMatchObject({
    summary: "Merge branch 'other'",
    sha: await repository.git('rev-parse', 'HEAD'),
  })
})

// The hook takes a second, and the back end is told to end in the middle of it. The shutdown has
// to wait for the commit, or it would be cut off.
test('a commit whose hooks take their time is there when the back end has ended', async () => {
  const { git, root, repository, path } = await openGitPage()
  installHook(repository, 'pre-commit', 'touch began; sleep 1; echo checked')
  writeFiles(path, { 'a.txt': 'work' })
  await repository.git('add', 'a.txt')
  // The commit isn't awaited, so a rejection is caught here to keep it from failing the test run
  // as unhandled.
  git.commit(path, 'Finish me').catch(() => {})
  await vi.waitFor(() => expect(existsSync(join(path, 'began'))).toBe(true))
  await root.shutdown()
  expect(await repository.git('log', '-1', '--format=%s')).toBe('Finish me')
})

// While an operation waits, others may go on working in the same folder. `git merge --abort` and
// its like reset files, so their edits must be told apart from those of the operation.
test.each([
  { operation: 'rebase', start: ['rebase', 'topic'] },
  { operation: 'merge', start: ['merge', 'topic'] },
  { operation: 'merge of another history', start: ['merge', '--allow-unrelated-histories', 'unrelated'] },
  { operation: 'cherry-pick of a merge', start: ['cherry-pick', '--mainline=1', 'merged'] },
])('an aborted $operation takes only itself back', async ({ start }) => {
  const { git, repository, path } = await openGitPage({ a: 'base\n', beside: 'base\n', b: 'base\n', old: 'a\nb\nc\n' })
  await repository.addBranch('topic', { a: 'topic\n', b: 'topic\n', old: 'a\nb\nc\ntopic\n' })
  // A branch that ends in a merge commit, for the case that picks one.
  await repository.git('switch', '--quiet', '--create', 'merged')
  await repository.git('merge', '--no-ff', '--no-edit', 'topic')
  await repository.git('switch', '--quiet', '--orphan', 'unrelated')
  await repository.commit({ a: 'unrelated\n', c: 'unrelated\n' })
  await repository.git('switch', '--quiet', 'main')
  // The other side edits `old`, which is `renamed` here. The abort has to undo that edit under the
  // new name.
  await repository.git('mv', 'old', 'renamed')
  const head = await repository.commit({ a: 'main\n' })
  await expect(repository.git(...start)).rejects.toThrow('conflict')
  // `a` is part of the conflict and goes back to `main`. `beside` and `new` have nothing to do
  // with the operation and stay, one edited and one staged.
  writeFiles(path, { a: 'resolved\n', beside: 'an agent goes on\n', new: 'also here\n' })
  await repository.git('add', 'a', 'new')
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  expect(['a', 'b', 'beside', 'new', 'renamed'].map((name) => readFileSync(join(path, name), 'utf8'))).toEqual([
    'main\n',
    'base\n',
    'an agent goes on\n',
    'also here\n',
    'a\nb\nc\n',
  ])
  // Nothing overlapped, so nothing had to go to the stash.
  expect([await repository.git('rev-parse', 'HEAD'), await repository.git('stash', 'list')]).toEqual([head, ''])
})

// One side deletes the file, the other renames and edits it. Taking the incoming side deletes
// `renamed`, and the abort has to bring it back under that name.
test('a renamed file that was deleted to resolve a conflict is back after the abort', async () => {
  const { git, repository, path } = await openGitPage({ old: 'a\nb\nc\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.git('rm', '--quiet', 'old')
  await repository.commit({})
  await repository.git('switch', '--quiet', 'main')
  await repository.git('mv', 'old', 'renamed')
  await repository.commit({ renamed: 'a\nb\nc\nmain\n' })
  await git.merge(path, 'topic')
  await git.resolveConflicts(path, ['renamed'], 'incoming', { permanent: true })
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  expect(await repository.git('status', '--porcelain')).toBe('')
})

test.each(['rebase', 'merge'] as const)(
  'what was written on top of an aborted %s is still in the stash',
  async (operation) => {
    const { git, repository, path } = await openGitPage({ a: 'base\n', b: 'base\n' })
    await repository.addBranch('topic', { a: 'topic\n', b: 'topic\n' })
    await repository.commit({ a: 'main\n' })
    await git[operation](path, 'topic')
    // `b` has the text of the operation plus an addition. The abort must set it back to `base`, so
    // the addition has no place in the folder and goes to the stash.
    writeFiles(path, { b: 'topic, and more\n' })
    expect(await git.abortOperation(path)).toEqual({ stashed: true })
    expect(await repository.git('show', 'stash@{0}:b')).toBe('topic, and more')
    // Whoever commits next has no marks of a conflict in their files.
    expect(await repository.git('status', '--porcelain')).toBe('')
    // Exactly one entry: helpers that the abort may have stashed for itself are gone.
    expect(await repository.git('stash', 'list', '--format=%gd')).toBe('stash@{0}')
  },
)

// While the rebase is paused, HEAD stands on the new base. Counted from the old one, the commits
// of `main` would look like work of the branch.
test("commits of the new base are not shown as the branch's own while its rebase is paused", async () => {
  const { git, repository, path } = await openGitPage({ a: 'base\n' })
  await repository.addBranch('topic', { a: 'mine\n' })
  const theirs = await repository.commit({ a: 'theirs\n' }, 'Theirs')
  await repository.git('switch', '--quiet', 'topic')
  expect(await git.log(path)).toMatchObject([{ subject: 'Work on topic' }])
  await git.rebase(path, 'main')
  expect(await git.mergeBase(path)).toMatchObject({ sha: theirs, targetBranch: 'main' })
  // None of the branch's commits has been applied yet, so its list is empty.
  expect(await git.log(path)).toEqual([])
})

test('what was committed during an aborted rebase stays on a branch', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base\n' })
  await repository.addBranch('topic', { a: 'topic\n' })
  await repository.commit({ a: 'main\n' })
  // Commits the resolution with the message and the author of the original commit, which is what
  // makes it a repetition of that commit and not new work.
  const resolve = async () => {
    await git.rebase(path, 'topic')
    writeFiles(path, { a: 'resolved\n' })
    // As a rebase that goes on commits it.
    await repository.git('commit', '--quiet', '--all', '--reuse-message', 'REBASE_HEAD')
  }
  await resolve()
  // Only the repeated commit is lost, and the original is still on the branch, so no branch is
  // kept for it.
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  await resolve()
  writeFiles(path, { b: 'an agent goes on\n' })
  await repository.git('add', 'b')
  // The author date lies long before the rebase, so the commit can't be recognized as new by its
  // date.
  await repository.git('commit', '--quiet', '--date=2020-01-01T00:00:00Z', '-m', 'Go on')
  const { keptBranch } = await git.abortOperation(path)
  expect(await repository.git('show', `${keptBranch}:b`)).toBe('an agent goes on')
})

// Here the rebase stops without a conflict, so what differs from the original commit is somebody's
// work.
test('what was staged or amended where a rebase stopped for edits is there after its abort', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base\n' })
  await repository.commit({ a: 'mine\n' })
  const edit = async (from = 'HEAD~') => {
    // The editor for the list of steps is a `sed` that turns each `pick` into `edit`, so the
    // rebase stops after every commit.
    await repository.git('-c', 'sequence.editor=sed -i s/^pick/edit/', 'rebase', '--quiet', '--interactive', from)
    writeFiles(path, { a: 'mine, and more\n' })
    await repository.git('add', 'a')
  }
  await edit()
  // The text was staged on top of the same commit that the abort returns to, so it can simply stay
  // in the file.
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  expect(readFileSync(join(path, 'a'), 'utf8')).toBe('mine, and more\n')

  await repository.git('reset', '--quiet', '--hard')
  await edit()
  // An amended commit replaces the original and is on no branch. The abort would leave it
  // unreachable.
  await repository.git('commit', '--quiet', '--amend', '--no-edit')
  const { keptBranch } = await git.abortOperation(path)
  expect(await repository.git('show', `${keptBranch}:a`)).toBe('mine, and more')

  await repository.commit({ b: 'next\n' })
  // Both commits are stopped at. The first is amended, and the rebase goes on to the second, so
  // the amended one is no longer at HEAD when the abort comes. It still has to be found.
  await edit('HEAD~2')
  await repository.git('commit', '--quiet', '--amend', '--no-edit')
  await repository.git('rebase', '--continue')
  const later = await git.abortOperation(path)
  expect(await repository.git('show', `${later.keptBranch}:a`)).toBe('mine, and more')
})

// With `--3way` git leaves marks of a conflict. Without it, the patch fails as a whole and git
// stops with no conflicted file, so the state can't be told from the conflicts alone.
test.each([
  { name: 'a conflict', args: ['--3way'], conflicts: 1 },
  { name: 'a patch that does not apply', args: [], conflicts: 0 },
])('a series of patches that stopped at $name goes on, or is aborted without a loss', async ({ args, conflicts }) => {
  const { git, root, repository, path, folder } = await openGitPage({ a: 'base\n', b: 'base\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ b: 'topic\n' })
  await repository.commit({ a: 'topic\n' }, 'Change a')
  await repository.git('format-patch', '--quiet', '--output-directory', folder, 'main')
  await repository.git('switch', '--quiet', 'main')
  const head = await repository.commit({ a: 'main\n' })
  // The first patch applies, the second fails on the changed `a`. Git's error is expected and
  // swallowed, and the status below confirms the stop.
  const apply = () =>
    repository
      .git('am', '--quiet', ...args, join(folder, '0001-Change-files.patch'), join(folder, '0002-Change-a.patch'))
      .catch(() => {})

  await apply()
  const status = await git.status(path)
  expect([status.operation, status.conflicted.length]).toEqual(['am', conflicts])
  // Switching the branch now would leave the series to go on in the wrong place.
  await expect(root.git.branchSwitch(path, 'topic')).rejects.toThrow('A patch series is in progress')
  writeFiles(path, { c: 'an agent goes on\n' })
  await repository.git('add', 'c')
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  // The commit of the first patch is taken back, while `c`, which no patch touches, is still
  // staged.
  expect([await repository.git('rev-parse', 'HEAD'), await repository.git('status', '--porcelain')]).toEqual([
    head,
    'A  c',
  ])

  await repository.git('reset', '--quiet', '--hard')
  await apply()
  // The first patch has changed `b` too, so this edit lies on top of a change that the abort takes
  // back. It can't stay and goes to the stash.
  writeFiles(path, { b: 'an agent goes on\n' })
  await repository.git('add', 'b')
  expect(await git.abortOperation(path)).toEqual({ stashed: true })
  expect(await repository.git('stash', 'list', '--format=%gs')).toBe('Changes made during the patch series')

  await repository.git('reset', '--quiet', '--hard')
  await apply()
  // Settles the second patch by hand. In the case without a conflict, too, staging the result is
  // all that git needs to go on.
  writeFiles(path, { a: 'both\n' })
  await repository.git('add', 'a')
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  expect([(await git.status(path)).operation, (await git.log(path))[0]?.subject]).toEqual([undefined, 'Change a'])
})

// The abort prepares the saving of edits before git does its part. If git then refuses, these
// preparations have to be undone.
test('an abort that git refuses leaves no stash behind', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base\n', b: 'base\n' })
  await repository.addBranch('topic', { a: 'topic\n' })
  await repository.commit({ a: 'main\n' })
  await git.merge(path, 'topic')
  writeFiles(path, { b: 'an agent goes on\n' })
  await repository.git('add', 'b')
  // The hook gets the refs on its input and rejects the change of `ORIG_HEAD`, which git makes
  // when it aborts the merge.
  installHook(repository, 'reference-transaction', 'grep -q ORIG_HEAD && exit 1 || exit 0')
  expect(await outcomeOf(git.abortOperation(path))).toBe('COMMAND_FAILED')
  expect(await repository.git('stash', 'list')).toBe('')
})

// For a bare name git prefers the tag to the branch. The tag is on the old commit and the branch
// one commit further, so each result shows which of the two was taken.
test('a branch that shares its name with a tag is what is merged, and what a worktree or a branch begins from', async () => {
  const { git, repository, path, repoId, folder, root } = await openGitPage()
  await repository.git('tag', 'v2')
  await repository.addBranch('v2', { new: '' })
  const tip = await repository.git('rev-parse', 'refs/heads/v2')
  const { worktrees } = await git.createWorktree(path, repoId, {
    path: join(folder, 'fix'),
    branch: 'fix',
    baseBranch: 'v2',
  })
  expect(worktrees.find(({ branch }) => branch === 'fix')?.head).toBe(tip)
  await root.git.branchCreate(path, 'next', 'v2')
  expect(await repository.git('rev-parse', 'next')).toBe(tip)
  // HEAD can move straight to the branch. Had the tag been meant, the merge would have had nothing
  // to do.
  expect([await git.merge(path, 'v2'), await repository.git('rev-parse', 'HEAD')]).toEqual([{ conflicted: false }, tip])
})

test('ORIG_HEAD leads back to where the branch was before a merge or a pull that only moved it', async () => {
  const { git, root, repository, path } = await openGitPage()
  await repository.addBranch('topic', { a: 'topic\n' })
  // The upstream is a local branch, so the pull needs no remote.
  await repository.git('branch', '--set-upstream-to', 'topic')
  const before = await repository.git('rev-parse', 'HEAD')
  for (const move of [() => git.merge(path, 'topic'), () => root.git.pull(path, unattendedCaller)]) {
    // Sets a wrong value first. Otherwise an `ORIG_HEAD` left by an earlier step could pass for
    // the right one.
    await repository.git('update-ref', 'ORIG_HEAD', 'topic')
    await move()
    // `rev-parse` prints one line for each name: HEAD is at the topic, `ORIG_HEAD` at the commit
    // from before.
    expect(await repository.git('rev-parse', 'HEAD', 'ORIG_HEAD')).toBe(
      `${await repository.git('rev-parse', 'topic')}\n${before}`,
    )
    await repository.git('reset', '--quiet', '--hard', before)
  }
})

test.each(['merge', 'rebase'] as const)('a paused %s is forgotten by no switch or rebase', async (operation) => {
  const { git, root, repository, path } = await openGitPage({ a: 'base\n' })
  // With this setting git would put changes aside by itself instead of stopping at them, so the
  // staged resolution alone doesn't protect the paused operation.
  await repository.git('config', 'rebase.autoStash', 'true')
  await repository.addBranch('other', { b: 'other\n' })
  await repository.addBranch('topic', { a: 'topic\n' })
  await repository.commit({ a: 'main\n' })
  await git[operation](path, 'topic')
  writeFiles(path, { a: 'resolved\n' })
  await repository.git('add', 'a')
  // Making a branch without switching to it changes neither HEAD nor the files, so it is allowed
  // in the meantime.
  await root.git.branchCreate(path, 'new')
  for (const move of [() => root.git.branchSwitch(path, 'new'), () => git.rebase(path, 'other')])
    await expect(move()).rejects.toThrow(`A ${operation} is in progress`)
  expect(await git.getOperationStatus(path)).toMatchObject({ type: operation })
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  // Once the operation is finished, the same switch goes through.
  await root.git.branchSwitch(path, 'new')
})

test('a rebase that stops at a conflict which git resolved from memory is not reported as finished', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base\n', b: 'base\n' })
  // Git remembers how a conflict was resolved and, with `autoUpdate`, also stages the result when
  // the conflict comes again.
  for (const key of ['rerere.enabled', 'rerere.autoUpdate']) await repository.git('config', key, 'true')
  await repository.addBranch('topic', { a: 'topic\n', b: 'topic\n' })
  await repository.commit({ a: 'main\n' })
  const tip = await repository.commit({ b: 'main\n' })
  await git.rebase(path, 'topic')
  // The first round, resolved by hand, is what git learns from.
  for (const file of ['a', 'b']) {
    writeFiles(path, { [file]: 'resolved\n' })
    await repository.git('add', file)
    await git.continueOperation(path)
  }

  // The same rebase again. Git resolves both conflicts from memory but still stops at each, with
  // no unmerged file left.
  await repository.git('reset', '--hard', tip)
  await git.rebase(path, 'topic')
  // An empty list of files together with `conflicted: true` means that the rebase has stopped
  // again and waits to be continued.
  expect([await git.continueOperation(path), await git.continueOperation(path)]).toEqual([
    { conflicted: true, files: [] },
    { conflicted: false },
  ])
})

// A plain rebase drops merge commits, and with them whatever was changed in the merge itself.
// Repeating the merge instead would ask for its conflict a second time.
test('a rebase keeps what was changed in a merge commit, and asks for no conflict twice', async () => {
  // Puts two empty lines behind each text, so that changes to neighbouring texts are separate for
  // a merge and don't conflict with each other.
  const lines = (...texts: string[]) => texts.map((text) => `${text}\n\n\n`).join('')
  const { git, repository, path } = await openGitPage({ a: lines('base', 'base', 'base'), b: '' })
  // A setting of the person that joins nearby changes in a diff. The result must not depend on it.
  await repository.git('config', 'diff.interHunkContext', '9')
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.commit({ a: lines('topic', 'base', 'base') }, 'Topic')
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ a: lines('main', 'base', 'base') })
  await repository.git('switch', '--quiet', 'topic')
  await expect(repository.git('merge', 'main')).rejects.toThrow('CONFLICT')
  // Changes that belong to the merge commit alone: a new file, with a name that git would quote, a
  // deleted one and the second text. The first text is the resolved conflict.
  writeFiles(path, { 'é ü': 'by the merge' })
  await repository.git('rm', '--quiet', 'b')
  await repository.commit({ a: lines('both', 'by the merge', 'base') }, 'Merge main')
  await repository.commit({ a: lines('both', 'by the merge, and later', 'base') }, 'Later')
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ a: lines('main', 'base', 'main') })
  await repository.git('switch', '--quiet', 'topic')

  // The first text conflicts once, for the commit `Topic`. It is decided differently from the
  // earlier merge.
  expect(await git.rebase(path, 'main')).toMatchObject({ conflicted: true })
  writeFiles(path, { a: lines('decided anew', 'base', 'main') })
  await repository.git('add', 'a')
  // No second conflict, although the merge had set the same text to `both`: the new decision
  // stands.
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  // Each of the three texts comes from another source: the new decision, the merge with the commit
  // after it, and the target.
  expect(readFileSync(join(path, 'a'), 'utf8')).toBe(lines('decided anew', 'by the merge, and later', 'main'))
  // With `-z` git separates the fields by null characters and leaves the name with special letters
  // unquoted.
  expect(await repository.git('diff', '--name-status', '-z', 'main', 'HEAD')).toBe('M\0a\0D\0b\0A\0é ü\0')
  // The newest comes first. An ordinary commit stands in the place of the merge and carries the
  // merge's message below its own.
  expect(await repository.git('log', '--format=%B', 'main..')).toBe(
    'Later\n\nKeep what was changed in a merge commit\n\nMerge main\n\nTopic\n',
  )
})

// Git skips a commit in a rebase when its target already has the same patch. Here a revert has
// undone that patch since, so skipping the commit would lose the work.
test('a rebase keeps a commit that its target has merged and reverted since', async () => {
  const { git, repository, path } = await openGitPage()
  await repository.addBranch('topic', { work: '' })
  await repository.commit({ other: '' })
  await repository.git('cherry-pick', 'topic')
  await repository.git('revert', '--no-edit', 'HEAD')
  await repository.git('switch', '--quiet', 'topic')
  expect(await git.rebase(path, 'main')).toEqual({ conflicted: false })
  expect(await repository.git('diff', '--name-status', 'main', 'HEAD')).toBe('A\twork')
})

// Each refusal needs its own code and its own words, and the staged file has to survive all of
// them until the last commit takes it.
test('a commit that is refused says why, and loses nothing', async () => {
  const { git, repository, path } = await openGitPage()
  writeFiles(path, { a: 'work' })
  await repository.git('add', 'a')
  // The caller says which files and which HEAD the person saw. If either has changed since, the
  // commit would hold something else than what was agreed to.
  expect(await outcomeOf(git.commit(path, 'Work', { expected: { stagedPaths: ['b'] } }))).toBe('INDEX_CHANGED')
  expect(
    await outcomeOf(
      git.commit(path, 'Work', { amend: true, expected: { stagedPaths: ['a'], headSha: 'f'.repeat(40) } }),
    ),
  ).toBe('HEAD_CHANGED')

  // A fresh lock may belong to a git that is still running, so it isn't offered as one that was
  // left behind.
  const lock = join(path, '.git/index.lock')
  writeFileSync(lock, '')
  await expect(git.commit(path, 'Work')).rejects.not.toHaveProperty('data.leftLock')
  // Dated back to 1970, the lock is old enough to be called a leftover, and the error names the
  // file.
  utimesSync(lock, 0, 0)
  await expect(git.commit(path, 'Work')).rejects.toMatchObject({ code: 'INDEX_LOCKED', data: { leftLock: lock } })
  rmSync(lock)

  // The last line that isn't empty becomes the message, and the whole output comes along without
  // its empty end.
  installHook(repository, 'pre-commit', 'echo checking; echo "2 problems"; echo; exit 1')
  await expect(git.commit(path, 'Work')).rejects.toMatchObject({
    message: 'Git refused the commit: 2 problems',
    data: { output: 'checking\n2 problems', truncated: false },
  })
  // Words that git itself uses for a lock and for an empty commit, here printed by a hook. They
  // must not be read as git's own error.
  const others = [`fatal: Unable to create '/other/.git/index.lock': File exists.`, 'nothing to commit']
  for (const words of others) {
    installHook(repository, 'pre-commit', `echo run >> .git/runs; echo "${words}"; exit 1`)
    await expect(git.commit(path, 'Work')).rejects.toMatchObject({ message: `Git refused the commit: ${words}` })
  }
  // One run for each of the two commits. Had the first text been taken for a real lock, a retry
  // would have run the hook again.
  expect(readFileSync(join(path, '.git/runs'), 'utf8')).toBe('run\nrun\n')
  installHook(repository, 'pre-commit', 'exit 0')
  // The same path twice counts once, so the list matches the one staged file.
  await git.commit(path, 'Work', { expected: { stagedPaths: ['a', 'a'] } })
  expect(await repository.git('show', 'HEAD:a')).toBe('work')
})

// When an operation is continued, git's output is searched for conflicts as well. A hook that
// prints such words must still be reported as a hook.
test.each(['merge', 'cherry-pick'])('a hook that stops a %s says why in its own words', async (operation) => {
  const { git, repository, path } = await openGitPage({ a: 'old\n' })
  await repository.addBranch('topic', { a: 'topic\n' })
  await repository.commit({ a: 'main\n' })
  await expect(repository.git(operation, 'topic')).rejects.toThrow('conflict')
  writeFiles(path, { a: 'both\n' })
  await repository.git('add', 'a')
  for (const words of ['2 problems', 'nothing to commit', 'CONFLICT (content): none']) {
    installHook(repository, 'pre-commit', `echo "${words}"; exit 1`)
    await expect(git.continueOperation(path)).rejects.toMatchObject({
      code: 'COMMIT_HOOK_FAILED',
      message: `Git refused the commit: ${words}`,
    })
  }
  // After three refusals the resolved state is still there, so the operation can be finished.
  installHook(repository, 'pre-commit', 'exit 0')
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
})

// This hook runs after the commit exists. Cancelling ends the hook, but an answer that the commit
// was cancelled would be false, so the call succeeds.
test('a commit that is cancelled after it was made has been made', async () => {
  const { git, repository, path } = await openGitPage()
  writeFiles(path, { a: 'work' })
  await repository.git('add', 'a')
  // The mark is inside `.git`, where it is no change of the working tree. `exec` makes the sleep
  // take the place of the shell, so no child is left behind it.
  installHook(repository, 'post-commit', 'touch .git/made; exec sleep 600')
  const committed = git.commit(path, 'Work')
  await vi.waitUntil(() => existsSync(join(path, '.git/made')), { timeout: 30_000 })
  await git.cancelCommit(path)
  await committed
  expect(await repository.git('log', '-1', '--format=%s')).toBe('Work')
})

// The hook has to be interrupted and not killed, because it needs the chance to clean up. A second
// commit waits for its turn and must be cancelled without ever starting.
test('cancelling stops a sleeping hook, which puts back what it had put aside, and the commit that waits behind it', async () => {
  const { git, root, repository, path } = await openGitPage()
  writeFiles(path, { a: 'work' })
  await repository.git('add', 'a')
  // Moves a tracked file away and brings it back when interrupted. Killed outright, the hook would
  // leave the file missing.
  const aside = "trap 'mv .git/aside README.md; exit 1' INT; mv README.md .git/aside"
  // A grandchild of git that writes its process id and then becomes the sleep under the same id,
  // so that the test can follow it.
  installHook(repository, 'pre-commit', `${aside}\nsh -c 'echo $$ > .git/sleeper; exec sleep 600'`)
  const running = outcomeOf(git.commit(path, 'First'))
  // An empty file gives the number 0, which counts as not yet, so the wait goes on until the id
  // has been written.
  const sleeper = await vi.waitUntil(
    () => existsSync(join(path, '.git/sleeper')) && Number(readFileSync(join(path, '.git/sleeper'), 'utf8')),
    { timeout: 30_000 },
  )
  const waiting = outcomeOf(root.git.commit(path, 'Second', {}, unattendedCaller))

  await git.cancelCommit(path)
  expect([await running, await waiting]).toEqual(['CANCELLED', 'CANCELLED'])
  // The sleeping process has ended as well, although only its ancestors belong to git.
  await vi.waitFor(() => expect(isPidTaken(sleeper)).toBe(false))
  // `README.md` is back, the file is still staged, and no lock is in the way of the next commit.
  expect([await repository.git('status', '--porcelain'), existsSync(join(path, '.git/index.lock'))]).toEqual([
    'A  a',
    false,
  ])
})

test('a key with a passphrase signs after the page that asked has been prompted', async ({ skip }) => {
  skipWithout('gpg', skip)
  const { git, root, repository, path, connect, record, lines } = await openGitPage()
  // A folder of its own for the keys, so that neither the person's keys nor their running agent
  // are used.
  const home = temporaryFolder()
  vi.stubEnv('GNUPGHOME', home.path)
  const run = (program: string, ...args: string[]) =>
    execFileSync(program, args, { env: process.env, stdio: 'pipe' }).toString()
  // The agent of gpg keeps passphrases for a while. Ending it makes the next signature need one
  // again.
  const forgetPassphrases = () => run('gpgconf', '--kill', 'gpg-agent')
  onTestFinished(() => {
    forgetPassphrases()
    home.remove()
  })
  // Lowers the effort for turning a passphrase into a key, which would otherwise slow down each
  // use of it.
  writeFiles(home.path, { 'gpg-agent.conf': 's2k-count 65536\n' })
  run(
    'gpg',
    '--batch',
    '--pinentry-mode',
    'loopback',
    '--passphrase',
    'open sesame',
    '--quick-generate-key',
    'Ada <ada@example.com>',
    'ed25519',
    'sign',
  )
  forgetPassphrases()
  await repository.git('config', 'commit.gpgsign', 'true')
  await repository.git('config', 'user.signingkey', 'ada@example.com')

  const prompts = record('gpg-passphrase-requested')
  // What the prompts are answered with, in order: a cancellation, a mistake, and the right
  // passphrase.
  const answers = [null, 'wrong', 'open sesame']
  root.events.on('gpg-passphrase-requested', ({ sessionId }) =>
    git.provideGpgPassphrase(sessionId, answers.shift() ?? null),
  )
  // Amending needs no staged change, so the same call can be repeated for each case.
  const amend = (page = git) => outcomeOf(page.commit(path, 'Signed', { amend: true }))
  const amendUnattended = () => outcomeOf(root.git.commit(path, 'Signed again', { amend: true }, unattendedCaller))

  // Three callers that can't be asked: a paired device, a connection without an id, and one that
  // runs unattended. Each fails with its own code, and no prompt is shown to anybody.
  expect([
    await amend(connect('client', 'paired-phone').git),
    await amend(connect('owner').git),
    await amendUnattended(),
    prompts,
  ]).toEqual(['SERVE_MODE_SIGNING_DISABLED', 'SIGNING_CALLER_ID_MISSING', 'GPG_CANCELLED', []])
  // The first amend meets the cancellation. The second uses up the two other answers: after the
  // mistake it asks again instead of failing.
  expect([await amend(), await amend()]).toEqual(['GPG_CANCELLED', 'ok'])
  // Leaves out the cancelled prompt. The two others belong to one signature, so the attempts are
  // counted and the second prompt says what was wrong.
  expect(prompts.slice(1)).toMatchObject([
    { originatorId: 'test-page', repoPath: path, keyLabel: 'Ada <ada@example.com>', attempts: 1 },
    { attempts: 2, previousError: 'badPassphrase' },
  ])
  forgetPassphrases()
  // Gpg has forgotten the passphrase, yet the unattended commit is signed, and the number of
  // prompts is still 3. So the back end has remembered it from the successful attempt.
  expect([await amendUnattended(), prompts.length]).toEqual(['ok', 3])

  // Git then looks for the committer's key.
  await repository.git('config', '--unset', 'user.signingkey')
  await repository.git('config', 'user.name', 'Ada')
  expect(await amendUnattended()).toBe('ok')
  // `G` is git's sign for a good signature, which rules out a commit that was made without one.
  expect(run('git', '-C', path, 'log', '-1', '--format=%G? %s')).toBe('G Signed again\n')
  // The passphrase must not appear in what was written down along the way.
  expect(JSON.stringify(lines)).not.toContain('sesame')
})

// These can't be solved by a prompt, so the message has to tell the person what is missing.
test.each([
  ['an SSH key with a passphrase is named', 'ssh', 'locked.pub', /passphrase.*ssh-add/],
  ['an SSH key that is missing is named', 'ssh', 'gone.pub', /no SSH key/],
  ['a failed signature in a format without support says so', 'x509', 'ada', /not yet supported/],
])('%s', async (_name, format, key, message) => {
  const { git, repository, path, folder } = await openGitPage()
  // Makes the key and its public half `locked.pub`. The other file, `gone.pub`, is never made.
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', 'open sesame', '-f', join(folder, 'locked')])
  await repository.git('config', 'commit.gpgsign', 'true')
  await repository.git('config', 'gpg.format', format)
  // A program that doesn't exist, so that a signature in this format is certain to fail.
  await repository.git('config', 'gpg.x509.program', join(folder, 'gpgsm'))
  await repository.git('config', 'user.signingkey', join(folder, key))
  await expect(git.commit(path, 'Signed', { amend: true })).rejects.toThrow(message)
})

/**
 * Opens a repository with one file for each kind of change, so that a discard which takes too much
 * shows up somewhere.
 */
async function openChangedPage() {
  const page = await openGitPage({
    '.gitignore': '*.env\n',
    mixed: 'base',
    staged: 'base',
    deleted: 'base',
    old: 'a file to rename',
    'dir/edited': 'base',
  })
  const { repository, path } = page
  // The first round of texts goes to the index, the second one below to the folder. So `mixed`
  // differs in both, while `staged` and `added` are only in the index.
  writeFiles(path, { mixed: 'index', staged: 'index', added: 'index' })
  await repository.git('add', '.')
  await repository.git('mv', 'old', 'renamed')
  writeFiles(path, {
    mixed: 'work',
    'dir/edited': 'work',
    'dir/new': '',
    'dir/keep.env': '',
    'fresh/a': '',
    'fresh/b': '',
    '[m]ixed': '',
  })
  rmSync(join(path, 'deleted'))
  // Lists ignored files as well, or the loss of `dir/keep.env` would go unnoticed.
  const status = async () => (await repository.git('status', '--porcelain', '--ignored')).split('\n')
  return { ...page, status, before: await status() }
}

// `gone` and `new` are the lines of the status that disappear and appear. Discarding unstaged
// changes sets `mixed` back to its staged text and spares the untracked `fresh/a`. `dir` has
// nothing staged, so the third case leaves it alone. A folder stands for all changes below it
// except ignored files. `[m]ixed` is a name and not a pattern, or it would take `mixed` along. An
// empty list means nothing, not everything.
test.each([
  {
    kind: 'all',
    files: ['mixed', 'renamed', 'added', 'deleted'],
    gone: ['A  added', ' D deleted', 'MM mixed', 'R  old -> renamed'],
    new: [],
  },
  { kind: 'unstaged', files: ['mixed', 'staged', 'fresh/a'], gone: ['MM mixed'], new: ['M  mixed'] },
  { kind: 'staged', files: ['staged', 'dir'], gone: ['M  staged'], new: [] },
  { kind: 'all', files: ['dir/', '[m]ixed'], gone: [' M dir/edited', '?? [m]ixed', '?? dir/new'], new: [] },
  { kind: 'all', files: [], gone: [], new: [] },
] as const)('discarding $kind changes of $files touches nothing else', async ({ kind, files, ...expected }) => {
  const { git, path, status, before } = await openChangedPage()
  expect(await git.discard(path, files, { kind })).toEqual({ trashed: false })
  const after = await status()
  // Compares in both directions, so an unexpected change to any other file fails the test too.
  expect({
    gone: before.filter((line) => !after.includes(line)),
    new: after.filter((line) => !before.includes(line)),
  }).toEqual(expected)
})

/** Opens a trash that stores everything in a folder, but refuses the named file. */
function openBin(folder: string, refused: string) {
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  async function trash(targets: readonly string[]) {
    for (const [moved, target] of targets.entries()) {
      // Stops at the first refusal and answers how many went before it: if the target at index 2
      // is refused, `moved` is 2. The caller can tell from this which ones are still in place.
      if (basename(target) === refused) return { moved, failure: 'The bin is full' }
      renameSync(target, join(bin, basename(target)))
    }
    return { moved: targets.length }
  }
  return { bin, trash }
}

test('what is discarded goes to the trash, and what the trash refuses stays', async () => {
  const { root, git, path, folder, status } = await openChangedPage()
  const { bin, trash } = openBin(folder, 'staged')
  // The same operations as in the back end, but with the trash of the test in place of the real
  // one.
  const { discard } = createDiscardOperations({ ...root, trash })
  await expect(discard(path, ['mixed', '../x'])).rejects.toThrow('outside the working tree')
  // The trash refuses `staged`, so this file and the one after it remain, while the two before it
  // are done.
  await expect(discard(path, ['mixed', 'fresh/', 'staged', 'added'])).rejects.toMatchObject({
    code: 'TRASH_FAILED',
    data: { remaining: ['staged', 'added'] },
  })
  // The trash has the edited text, and the folder has the committed one again.
  expect([
    readdirSync(bin),
    readFileSync(join(bin, 'mixed'), 'utf8'),
    readFileSync(join(path, 'mixed'), 'utf8'),
  ]).toEqual([['fresh', 'mixed'], 'work', 'base'])

  // With these two unstaged, `staged` is the only entry left in the index. So `mixed` was
  // discarded there too, and the refused file kept its staged state.
  await git.unstage(path, ['renamed', 'added'])
  expect((await status()).filter((line) => /^\w/.test(line))).toEqual(['M  staged'])
})

// Files go to the trash before git writes the committed ones. A failure in between must not leave
// a gap where the moved files were.
test('a discard that fails halfway leaves no file missing', async () => {
  const { root, git, repository, path, folder } = await openGitPage({ 'dir/a': 'base', 'dir/b': 'base', c: 'base' })
  const edit = () => writeFiles(path, { 'dir/a': 'work', 'dir/b': 'work', c: 'work' })
  const { discard } = createDiscardOperations({ ...root, trash: openBin(folder, 'b').trash })
  edit()
  // `dir/a` was already moved when `dir/b` was refused. What remains is given in the words of the
  // request, so the whole folder is named.
  await expect(discard(path, ['dir/', 'c'])).rejects.toMatchObject({ data: { remaining: ['dir/', 'c'] } })
  // `dir/a` isn't listed, so its committed text was put back. If that step were missing, it would
  // show as deleted.
  expect(await repository.git('status', '--porcelain')).toBe(' M c\n M dir/b')

  edit()
  // Without a bin, the file that can't be deleted is a link to our own database.
  rmSync(join(path, 'dir/b'))
  linkSync(join(folder, 'data/app.db'), join(path, 'dir/b'))
  expect(await outcomeOf(git.discard(path, ['dir/']))).not.toBe('ok')
  expect(await repository.git('status', '--porcelain')).toBe(' M c\n M dir/b')

  await repository.git('add', 'c')
  // Git can't change the index now, so the discard has to stop before it takes the file away.
  writeFiles(path, { '.git/index.lock': '' })
  expect(await outcomeOf(git.discard(path, ['c']))).toBe('INDEX_LOCKED')
  expect(readFileSync(join(path, 'c'), 'utf8')).toBe('work')
})

// On such a disk both names lead to the same file. Deleting the new name after the old one was
// written would delete the file itself.
test('discarding a rename that changes only the case of a name brings the old one back', async ({ skip }) => {
  const { git, repository, path } = await openGitPage({ 'readme.md': 'base' })
  skip(!existsSync(join(path, 'README.md')), 'The disk tells case apart.')
  await repository.git('mv', 'readme.md', 'README.md')
  await git.discard(path, ['README.md'])
  // The folder is read as well, because git's status may overlook a wrong case in the name.
  expect([await repository.git('status', '--porcelain'), readdirSync(path)]).toEqual(['', ['.git', 'readme.md']])
})

// Bringing the file back would need its place, where somebody has put a folder with new content.
test('discarding the deletion of a file keeps the folder that took its place, unless that goes too', async () => {
  const { git, repository, path } = await openGitPage({ page: 'base' })
  rmSync(join(path, 'page'))
  writeFiles(path, { 'page/index': 'new' })
  await expect(git.discard(path, ['page'])).rejects.toThrow('something else is in its place')
  expect(readFileSync(join(path, 'page/index'), 'utf8')).toBe('new')
  // Now the content of the folder is to go as well, so the place becomes free.
  await git.discard(path, ['page', 'page/index'])
  expect(await repository.git('status', '--porcelain')).toBe('')
})

// Git's own commands skip paths outside of the sparse checkout, so such an edit needs special
// care.
test('an edited file outside of a sparse checkout gets its committed text back', async () => {
  const { git, repository, path } = await openGitPage({ 'in/a': 'base', 'out/b': 'base', 'out/c': 'base' })
  await repository.git('sparse-checkout', 'set', 'in')
  writeFiles(path, { 'out/b': 'work' })
  expect(await git.discard(path, ['out/b'])).toEqual({ trashed: false })
  expect(await repository.git('status', '--porcelain')).toBe('')
  // The edited file is restored, but its neighbour `out/c` isn't fetched into the folder along
  // with it.
  expect([readFileSync(join(path, 'out/b'), 'utf8'), existsSync(join(path, 'out/c'))]).toEqual(['base', false])
})

// The flag makes git report `settings` as unchanged. A merge that relies on this report would
// overwrite the edit.
test('a merge that is refused keeps the edits that git was told to overlook', async () => {
  const { git, repository, path } = await openGitPage({ settings: 'base', other: 'base' })
  await repository.addBranch('elsewhere', { other: 'theirs' })
  await repository.addBranch('topic', { settings: 'theirs' })
  await repository.commit({ own: '' })
  await repository.git('update-index', '--assume-unchanged', 'settings')
  writeFiles(path, { settings: 'mine' })
  await expect(git.merge(path, 'topic')).rejects.toThrow('would be overwritten')
  // A merge that doesn't touch the file isn't refused, so the hidden edit is no obstacle in
  // general.
  expect(await git.merge(path, 'elsewhere')).toEqual({ conflicted: false })
  await repository.addRemote()
  // Puts the commit that changes `settings` on the remote, so that the pull has to bring it.
  await repository.git('push', '--quiet', '--force', 'origin', 'topic:main')
  await repository.git('config', 'pull.rebase', 'false')
  await expect(git.pull(path)).rejects.toThrow('would be overwritten')
  expect(readFileSync(join(path, 'settings'), 'utf8')).toBe('mine')
})

// Three kinds of changes at once: a staged one, a folder in the place of a tracked file, and an
// edit that git doesn't report. A stash would miss or damage the last two.
test("a merge that is refused and a rebase lose nothing that git can't stash", async () => {
  const { git, repository, path } = await openGitPage({ a: 'base', page: 'base', settings: 'base' })
  await repository.addBranch('topic', { b: 'theirs' })
  await repository.commit({ own: '' })
  await repository.git('update-index', '--assume-unchanged', 'settings')
  rmSync(join(path, 'page'))
  writeFiles(path, { a: 'staged', 'page/index': 'new', settings: 'mine' })
  await repository.git('add', 'a')
  const readAll = () => ['a', 'page/index', 'settings'].map((name) => readFileSync(join(path, name), 'utf8'))

  // Git doesn't begin a true merge while something is staged, so the refusal is right. What
  // matters is that nothing was moved for the attempt.
  await expect(git.merge(path, 'topic')).rejects.toThrow('some local changes would be overwritten')
  expect(await git.rebase(path, 'topic')).toEqual({ conflicted: false })
  expect(readAll()).toEqual(['staged', 'new', 'mine'])
})

// Git regards ignored files as expendable and replaces them without asking. But a file of local
// settings has no other copy, so an operation that would write it has to be refused.
test('an ignored file is never overwritten, and only what would do so is refused', async () => {
  const { git, root, repository, path, repoId } = await openGitPage({ 'local/settings': 'shared', 'README.md': 'base' })
  const { git: operations } = root
  const tracked = await repository.git('rev-parse', 'HEAD')
  const remote = await repository.addRemote()
  await repository.git('config', 'pull.rebase', 'true')
  await repository.addBranch('elsewhere', { other: 'theirs' })
  await repository.addBranch('topic', { 'local/settings': 'theirs' })
  // From here on the file is ignored and no longer tracked on `main`, while the older commit and
  // the branches made above still have it.
  await repository.git('rm', '-r', '--quiet', '--cached', 'local')
  await repository.commit({ '.gitignore': 'local' })
  await repository.git('branch', 'before', tracked)
  const tip = await repository.git('rev-parse', 'HEAD')
  writeFiles(path, { 'local/settings': 'mine' })

  // Three ways to a commit that tracks the file: a switch, a reset and a merge.
  const moves: (() => Promise<unknown>)[] = [
    () => operations.branchSwitch(path, 'before'),
    () => operations.resetWorktreeKeepingLocalChanges(path, repoId, path, tracked),
    () => git.merge(path, 'topic'),
  ]
  for (const move of moves) await expect(move()).rejects.toThrow("'local/settings' would be overwritten")
  // Up to date, neither of them touches a file.
  await git.pull(path)
  expect(await git.rebase(path, 'before')).toEqual({ conflicted: false })
  // By its address, so that only the pull learns of it.
  await repository.git('push', '--quiet', remote, 'elsewhere:main')
  // None of the refused or empty moves has changed HEAD.
  expect(await repository.git('rev-parse', 'HEAD')).toBe(tip)
  // The commit that no longer tracks the file comes on top.
  await git.pull(path)
  expect(await git.merge(path, 'elsewhere')).toEqual({ conflicted: false })
  expect(readFileSync(join(path, 'local/settings'), 'utf8')).toBe('mine')
})

// Because of the attribute, git sees the committed file as changed even right after a checkout, so
// an attempt to put it aside can't make it clean. Git then refuses, with the other changes already
// put aside.
test.each(['rebase', 'merge'] as const)('a %s that git refuses for line ends gives all changes back', async (how) => {
  const { git, repository, path } = await openGitPage({
    windows: 'a\r\n',
    edited: 'base',
    hidden: 'base',
    deleted: '',
  })
  await repository.git('config', 'merge.autoStash', 'true')
  await repository.addBranch('topic', { windows: 'theirs\r\n' })
  const tip = await repository.commit({ own: 'mine' })
  writeFiles(path, { '.git/info/attributes': 'windows text' })
  const status = () => repository.git('status', '--porcelain')
  // Starts from the same mixture each time: an edit, a deletion, a new file, one that is staged
  // and edited again, and a hidden one. Answers the status before the attempt and the outcome.
  const runWithChanges = async () => {
    await repository.git('reset', '--quiet', '--hard', tip)
    rmSync(join(path, 'deleted'))
    writeFiles(path, { windows: 'a\r\nb\r\n', edited: 'staged', added: 'new' })
    await repository.git('add', 'edited', 'added')
    writeFiles(path, { edited: 'mine', hidden: 'mine' })
    await repository.git('update-index', '--assume-unchanged', 'hidden')
    return [await status(), await outcomeOf(git[how](path, 'topic'))]
  }

  // Git doesn't look into the file when a second ends right after its checkout.
  const [before] = await vi.waitUntil(async () => {
    const outcome = await runWithChanges()
    // An attempt that succeeds isn't the case in question, so it is repeated from a fresh state
    // until git refuses.
    return outcome[1] !== 'ok' && outcome
  }, 60_000)
  // The status tells staged and unstaged changes apart, so the index has to be back as well.
  expect(await status()).toBe(before)
  const files = ['windows', 'edited', 'hidden'].map((file) => readFileSync(join(path, file), 'utf8'))
  expect(files).toEqual(['a\r\nb\r\n', 'mine', 'mine'])
  expect([await git.getOperationStatus(path), await repository.git('stash', 'list')]).toEqual([null, ''])

  // As a rebase in a shell leaves it then.
  writeFiles(path, { '.git/rebase-merge/autostash': await repository.git('stash', 'create') })
  // There is no rebase left to take back, but the changes it had put aside exist only there. They
  // have to reach the stash.
  expect(await git.abortOperation(path)).toEqual({ stashed: true })
  expect([await git.getOperationStatus(path), await repository.git('show', 'stash@{0}:edited')]).toEqual([null, 'mine'])
})

/** Makes git unable to write this one file, as if the disk were full for it. Answers a function that ends this. */
async function fillDiskAt(repository: TestRepository, file: string): Promise<() => void> {
  // The filter that git runs when it writes the file fails as long as `full` exists. `required`
  // turns this into an error instead of a plain copy.
  const filter = { clean: 'cat', smudge: 'test ! -e full && cat', required: 'true' }
  for (const [key, value] of Object.entries(filter)) await repository.git('config', `filter.disk.${key}`, value)
  const { path } = repository
  // Both settings are in `.git/info`, so the marker and the attribute don't appear in the status.
  writeFiles(path, { full: '', '.git/info/exclude': 'full', '.git/info/attributes': `${file} filter=disk` })
  return () => rmSync(join(path, 'full'))
}

// Git writes files one by one and doesn't take the first ones back when a later one fails. The
// folder would be left half on one commit and half on the other.
test.each(['merge', 'rebase', 'pull', 'switch'] as const)(
  'a %s whose files can’t all be written leaves them as they were, and can be tried again',
  async (how) => {
    const { git, root, repository, path } = await openGitPage({ a: 'base', gone: 'base', last: 'base', z: 'base' })
    await repository.git('config', 'merge.autoStash', 'true')
    // In the order of names, there are files before and after `late`, the one that fails, so both
    // halves of the work are covered.
    const theirs = { a: 'theirs', 'new/file': 'theirs', late: 'theirs', z: 'base, theirs' }
    await repository.git('switch', '--quiet', '--create', 'topic')
    await repository.git('rm', '--quiet', 'gone')
    const tip = await repository.commit(theirs)
    await repository.git('switch', '--quiet', 'main')
    // `topic` is ahead of `main` by one commit, and it is the upstream too, so all four ways lead
    // to the same tree.
    await repository.git('branch', '--set-upstream-to', 'topic')
    writeFiles(path, { last: 'staged', own: 'mine' })
    await repository.git('add', 'last', 'own')
    writeFiles(path, { last: 'mine' })
    const status = () => repository.git('status', '--porcelain')
    const before = await status()

    const removeFull = await fillDiskAt(repository, 'late')
    const run = () => {
      if (how === 'pull') return git.pull(path)
      return how === 'switch' ? root.git.branchSwitch(path, 'topic') : git[how](path, 'topic')
    }
    expect(await outcomeOf(run())).toBe('COMMAND_FAILED')
    // The same status as before and no operation in progress: the new files are gone, the deleted
    // one is back, and what was staged still is.
    expect([await status(), await git.getOperationStatus(path)]).toEqual([before, null])
    expect([readFileSync(join(path, 'last'), 'utf8'), await repository.git('stash', 'list')]).toEqual(['mine', ''])
    removeFull()
    await run()
    // HEAD ends at the tip of `topic` each time, since no way needs a commit of its own.
    expect(await repository.git('rev-parse', 'HEAD')).toBe(tip)
  },
)

test.each(['false', 'true'])(
  'a merge that can’t write all files leaves edits alone that were made before or meanwhile, with merge.autoStash=%s',
  async (autoStash) => {
    const { git, repository, path } = await openGitPage({ a: 'base', b: 'base', same: 'base' })
    await repository.addBranch('topic', { a: 'theirs', b: 'theirs', same: '1', late: 'theirs' })
    // Both sides make the same change to `same`, so the merge doesn't need to write it, and the
    // local edit of it is no reason to refuse.
    await repository.commit({ same: '1' })
    writeFiles(path, { same: 'mine' })
    await repository.git('config', 'merge.autoStash', autoStash)
    await fillDiskAt(repository, 'late')
    // The filter now also writes to two files before it fails. This stands for an agent that works
    // in the folder at just that moment.
    await repository.git('config', 'filter.disk.smudge', 'printf agent | tee a > early; false')
    expect(await outcomeOf(git.merge(path, 'topic'))).toBe('COMMAND_FAILED')
    // `b` was written by the merge and is taken back. `a` was as well, but has been changed since,
    // so it keeps the later text.
    expect((await repository.git('status', '--porcelain')).split('\n')).toEqual([' M a', ' M same', '?? early'])
    const contents = ['a', 'early', 'same'].map((file) => readFileSync(join(path, file), 'utf8'))
    expect([contents, await repository.git('stash', 'list')]).toEqual([['agent', 'agent', 'mine'], ''])
  },
)

// The pull rebases and succeeds, and only the return of the changes put aside meets a conflict. An
// answer of plain success would hide this.
test('a pull that went through tells of changes that were put aside and conflict with what it brought', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base' })
  await repository.addBranch('topic', { a: 'theirs' })
  await repository.git('branch', '--set-upstream-to', 'topic')
  await repository.commit({ own: '' })
  for (const key of ['pull.rebase', 'rebase.autoStash']) await repository.git('config', key, 'true')
  writeFiles(path, { a: 'mine' })
  expect(await outcomeOf(git.pull(path))).toBe('MERGE_CONFLICT')
  const { behind, conflicted, operation } = await git.status(path)
  // Not behind any more and without an operation in progress, so there is nothing to abort. The
  // conflict in `a` is all that is left to settle.
  expect([behind, conflicted.map((file) => file.path), operation]).toEqual([0, ['a'], undefined])
  // As they didn't apply, the changes stay in the stash with their original text.
  expect(await repository.git('show', 'stash@{0}:a')).toBe('mine')
})

// After a pull that failed, the service may clean up an operation that it has left. This merge was
// there before, so it isn't the pull's to abort.
test('a pull that git refuses during a merge leaves that merge to be finished', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base' })
  await repository.addBranch('topic', { a: 'theirs' })
  await repository.commit({ a: 'mine' })
  await repository.addBranch('upstream', { new: '' })
  await repository.git('branch', '--set-upstream-to', 'upstream')
  await repository.git('config', 'pull.rebase', 'true')
  expect(await git.merge(path, 'topic')).toMatchObject({ conflicted: true })
  await expect(git.pull(path)).rejects.toThrow('merge')
  expect(await git.getOperationStatus(path)).toMatchObject({ type: 'merge' })
})

// The conflict in `a` belongs to the first commit, the failure to the second, which brings `early`
// and `late`. So the continuation breaks in the middle.
test('a rebase that goes on and can’t write a file stays where it was', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base', b: 'base' })
  await repository.addBranch('topic', { a: 'theirs' })
  await repository.commit({ a: 'mine' })
  await repository.commit({ early: '', late: 'mine' })
  writeFiles(path, { b: 'edited' })
  expect(await git.rebase(path, 'topic')).toMatchObject({ conflicted: true })
  writeFiles(path, { a: 'both' })
  await repository.git('add', 'a')
  const removeFull = await fillDiskAt(repository, 'late')
  expect(await outcomeOf(git.continueOperation(path))).toBe('COMMAND_FAILED')
  // Back to the state before the attempt: `a` is staged as resolved and no `early` lies about. The
  // edit of `b` isn't listed, since the rebase still holds it.
  expect(await repository.git('status', '--porcelain')).toBe('M  a')
  removeFull()
  expect(await git.continueOperation(path)).toEqual({ conflicted: false })
  // The edit of `b` returns once the rebase has ended, and is the only unstaged change.
  expect(await repository.git('diff', '--name-only')).toBe('b')
  expect(await repository.git('diff', '--name-only', 'topic..')).toBe('a\nearly\nlate')
})

// With `submodule.recurse` git updates submodules after the merge. Their address leads nowhere, so
// the command fails when the files and HEAD have already moved.
test('a pull that fails only after it has merged takes nothing of that back', async () => {
  const { git, repository, path } = await openGitPage({
    a: 'base',
    '.gitmodules': '[submodule "s"]\npath = s\nurl = ./s',
  })
  await repository.addRemote()
  mkdirSync(join(path, 's'))
  // Enters a submodule in the index without cloning one. Any commit will do as its target, as it
  // is never reached.
  await repository.git('update-index', '--add', '--cacheinfo', `160000,${await repository.git('rev-parse', 'HEAD')},s`)
  const theirs = await repository.commit({ a: 'theirs' })
  await repository.git('push', '--quiet')
  await repository.git('reset', '--quiet', '--hard', 'HEAD~')
  const settings = { 'submodule.s.url': '/nowhere', 'submodule.recurse': 'true', 'merge.autoStash': 'true' }
  for (const setting of Object.entries(settings)) await repository.git('config', ...setting)
  writeFiles(path, { a: 'mine' })

  expect(await outcomeOf(git.pull(path))).not.toBe('ok')
  // HEAD has moved, so the failure came too late for the pull to be undone. Setting the files back
  // now would contradict HEAD.
  expect(await repository.git('rev-parse', 'HEAD')).toBe(theirs)
  // The local edit conflicted with the incoming text, so the file has both, and the stash has the
  // edit as it was.
  expect(readFileSync(join(path, 'a'), 'utf8')).toContain('theirs')
  expect(await repository.git('show', 'stash@{0}:a')).toBe('mine')
})

// One commit adds the file, the next removes it, and now it is ignored and has local content.
// Replaying the two one by one would overwrite the file and then delete it.
test.each(['commit', 'merge'])(
  'a rebase leaves a file alone that an earlier %s of the branch had by mistake',
  async (how) => {
    const { git, repository, path } = await openGitPage({ '.gitignore': '.env' })
    await repository.addBranch('topic', { other: 'theirs' })
    await repository.addBranch('side', {})
    // Leaves the merge open, so that the file gets into the merge commit itself and is in neither
    // of its parents.
    if (how === 'merge') await repository.git('merge', '--quiet', '--no-ff', '--no-commit', 'side')
    writeFiles(path, { '.env': 'old' })
    await repository.git('add', '--force', '.env')
    await repository.commit({})
    await repository.git('rm', '--quiet', '--cached', '.env')
    await repository.commit({})
    writeFiles(path, { '.env': 'mine' })

    expect(await git.rebase(path, 'topic')).toEqual({ conflicted: false })
    expect(readFileSync(join(path, '.env'), 'utf8')).toBe('mine')
  },
)

// The filter is given by a path relative to the top of the folder. If files were prepared
// elsewhere, the script wouldn't be found, and as the filter is required, the merge would fail.
test('a merge and its abort run filters where the person keeps them, and only for files that change', async () => {
  const { git, repository, path } = await openGitPage({ 'src/a': 'base', 'src/kept': 'base' })
  // The script notes the name of each file that it is run for. It and its notes are excluded, so
  // they don't count as changes.
  writeFiles(path, {
    '.git/info/attributes': '* filter=own',
    '.git/info/exclude': 'tools\nsmudged',
    'tools/smudge': 'echo "$1" >> smudged; cat',
  })
  await repository.addBranch('topic', { 'src/a': 'theirs' })
  await repository.addBranch('other', { 'src/a': 'other' })
  // A commit of its own, so that a true merge is needed and not just a move of the branch.
  await repository.commit({ 'src/own': 'mine' })
  await repository.git('config', 'filter.own.clean', 'cat')
  await repository.git('config', 'filter.own.smudge', 'sh tools/smudge %f')
  await repository.git('config', 'filter.own.required', 'true')

  expect(await git.merge(path, 'topic')).toEqual({ conflicted: false })
  // An unchanged file isn't written again. Filters can be slow, so running them for the whole tree
  // would be costly.
  expect(readFileSync(join(path, 'smudged'), 'utf8')).not.toContain('src/kept')
  expect(await git.merge(path, 'other')).toMatchObject({ conflicted: true })
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  // `theirs` is from the first merge, which was finished, so the abort takes back the second one
  // alone.
  expect([readFileSync(join(path, 'src/a'), 'utf8'), await repository.git('status', '--porcelain')]).toEqual([
    'theirs',
    '',
  ])
})

// Read as UTF-8, the byte becomes a replacement character, and the resulting name leads to no
// file. A check by that name would find nothing in the way, and a discard would find nothing to
// do.
test('a file whose name is not UTF-8 is not overwritten, and no discard of it looks done', async () => {
  const { git, repository, path } = await openGitPage({ 'README.md': 'base' })
  // In Latin-1 each character is one byte, so the name gets the single byte `e9`, which isn't
  // valid UTF-8. The brackets would act as a pattern if the name weren't taken literally.
  const file = Buffer.from(`${path}/caf\xe9 [1]`, 'latin1')
  await repository.git('switch', '--quiet', '--create', 'topic')
  writeFileSync(file, 'theirs')
  await repository.commit({})
  await repository.git('switch', '--quiet', 'main')
  await repository.commit({ '.gitignore': 'caf*' })
  // A neighbour with a similar name, which must be neither meant nor touched.
  writeFiles(path, { 'cafe [1]': '' })
  writeFileSync(file, 'mine')
  await expect(git.merge(path, 'topic')).rejects.toThrow("'caf\uFFFD [1]' would be overwritten")
  expect(readFileSync(file, 'utf8')).toBe('mine')

  // No longer ignored, the file now counts as untracked and could be discarded. An error says why
  // that isn't done.
  writeFiles(path, { '.gitignore': '' })
  await expect(git.discard(path, ['caf\uFFFD [1]'])).rejects.toThrow('its name is not UTF-8')
  rmSync(file)
  expect(await git.merge(path, 'topic')).toEqual({ conflicted: false })
})

// The page knows the file only under its damaged name, which can't be passed on to git. The right
// bytes have to be found again from what git lists.
test('a file whose name is not UTF-8 is staged and unstaged, and no other in its place', async () => {
  const { git, repository, path } = await openGitPage({ 'README.md': 'base' })
  const file = Buffer.from(`${path}/caf\xe9 [1]`, 'latin1')
  // One neighbour has a plain letter, the other the same letter in UTF-8. Neither may be staged in
  // place of the file.
  writeFiles(path, { 'cafe [1]': '', 'café [1]': '' })
  writeFileSync(file, '')
  const listStaged = () => repository.git('diff', '--cached', '--name-status')
  const name = 'caf\uFFFD [1]'
  await git.stage(path, [name])
  // Git prints the byte in octal: `351` is `e9`. So it is the file with the raw byte that was
  // staged.
  expect(await listStaged()).toBe('A\t"caf\\351 [1]"')
  await git.unstage(path, [name])
  expect(await listStaged()).toBe('')
  // Both names in one request, the damaged one and the whole one, lead to two different files.
  await git.stage(path, [name, 'café [1]'])
  await repository.git('commit', '--quiet', '-m', 'Names')
  writeFileSync(file, 'edited')
  await git.stage(path, [name])
  expect(await listStaged()).toBe('M\t"caf\\351 [1]"')
})

// The operation has removed `settings` and `folder`, and the abort brings them back. Whatever was
// written at these places in the meantime is in no commit and no stash.
test.each(['merge', 'rebase'] as const)(
  'an aborted %s overwrites no file that git has no copy of',
  async (operation) => {
    const { git, repository, path } = await openGitPage({ a: 'base\n', settings: 'shared\n', 'folder/b': 'base\n' })
    await repository.git('switch', '--quiet', '--create', 'topic')
    await repository.git('rm', '-r', '--quiet', 'settings', 'folder')
    await repository.commit({ a: 'topic\n', '.gitignore': 'settings\n' })
    await repository.git('switch', '--quiet', 'main')
    await repository.commit({ a: 'main\n' })
    await git[operation](path, 'topic')
    // One name is ignored by the topic's rules, so git would overwrite it silently. The other is
    // now a file where the abort needs a folder.
    for (const name of ['settings', 'folder']) {
      writeFiles(path, { [name]: 'written meanwhile\n' })
      await expect(git.abortOperation(path)).rejects.toThrow(`'${name}' would be overwritten`)
      expect(readFileSync(join(path, name), 'utf8')).toBe('written meanwhile\n')
      rmSync(join(path, name))
    }
    // The refused aborts have left the operation as it was, so it can be aborted once the places
    // are free.
    expect(await git.abortOperation(path)).toEqual({ stashed: false })
  },
)

test.each(['merge', 'rebase'] as const)(
  'an aborted %s spares the work in submodules, and edits that git was told to overlook',
  async (operation) => {
    const { git, repository, path } = await openGitPage({ a: 'base', settings: 'base' })
    await repository.addBranch('topic', { a: 'theirs' })
    await repository.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', path, 'library')
    await repository.commit({ a: 'ours' })
    await repository.git('config', 'submodule.recurse', 'true')
    // Two kinds of work that git's report leaves out or that a reset would go over: this hidden
    // edit, and the files of the submodule, which `submodule.recurse` would include.
    await repository.git('update-index', '--assume-unchanged', 'settings')
    const work = { 'library/settings': 'work', settings: 'mine' }
    writeFiles(path, work)
    expect(await git[operation](path, 'topic')).toMatchObject({ conflicted: true })
    await git.abortOperation(path)
    for (const [name, text] of Object.entries(work)) expect(readFileSync(join(path, name), 'utf8')).toBe(text)
    // The small `h` shows that the flag is still set. Without it the edit would suddenly appear as
    // a change.
    expect(await repository.git('ls-files', '-v', 'settings')).toBe('h settings')
  },
)

test('a rebase that can’t write all files at its abort keeps later edits', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base', b: 'base', late: 'base' })
  await repository.addBranch('topic', { b: 'theirs', late: 'theirs' })
  await repository.commit({ b: 'ours' })
  expect(await git.rebase(path, 'topic')).toMatchObject({ conflicted: true })
  writeFiles(path, { a: 'edited' })
  // The filter starts to fail once the rebase is paused, so it is the abort that can't write
  // `late` back.
  await fillDiskAt(repository, 'late')
  expect(await outcomeOf(git.abortOperation(path))).toBe('COMMAND_FAILED')
  // The edit of `a` is still in its file, and no stash was left from the attempt.
  expect([readFileSync(join(path, 'a'), 'utf8'), await repository.git('stash', 'list')]).toEqual(['edited', ''])
})

test('an aborted rebase in a sparse checkout spares edits that git was told to overlook', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base', settings: 'base', 'out/b': '' })
  await repository.addBranch('topic', { a: 'theirs' })
  await repository.git('clone', '--quiet', path, 'library')
  await repository.commit({ a: 'ours' })
  // Patterns instead of folders: everything is checked out but `out`. This adds a second reason
  // for git to leave files out of its report.
  await repository.git('sparse-checkout', 'set', '--no-cone', '/*', '!/out/')
  await repository.git('update-index', '--assume-unchanged', 'settings', 'library')
  const work = { settings: 'mine', 'library/settings': 'work' }
  writeFiles(path, work)
  expect(await git.rebase(path, 'topic')).toMatchObject({ conflicted: true })
  await git.abortOperation(path)
  for (const [name, text] of Object.entries(work)) expect(readFileSync(join(path, name), 'utf8')).toBe(text)
  // The abort must not fill in what the person has excluded from their checkout.
  expect(existsSync(join(path, 'out'))).toBe(false)
  expect(await repository.git('ls-files', '-v', 'settings')).toBe('h settings')
})

test('what was committed during a rebase stays on a branch when that is aborted, and hidden edits stay', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base', settings: 'base' })
  await repository.addBranch('topic', { a: 'theirs' })
  await repository.commit({ a: 'ours' })
  await repository.git('sparse-checkout', 'set', 'in')
  await repository.git('update-index', '--assume-unchanged', 'settings')
  writeFiles(path, { settings: 'mine' })
  await git.rebase(path, 'topic')
  writeFiles(path, { a: 'resolved' })
  // The commit has a message and an old date of its own, so it is new work and not a repetition of
  // the one being applied.
  await repository.git('commit', '--quiet', '--all', '--date=2020-01-01T00:00:00Z', '-m', 'Go on')
  await git.abortOperation(path)
  expect(readFileSync(join(path, 'settings'), 'utf8')).toBe('mine')
  // The answer isn't used here, so the branch is found by its prefix. The default is needed for
  // the type, as an array may be empty.
  const [branch = ''] = (await repository.git('branch', '--format=%(refname)', '--list', 'during-rebase-*')).split('\n')
  expect(await repository.git('show', `${branch}:a`)).toBe('resolved')
})

// The abort wants the file `tool` back, but a whole repository is in its place, with commits that
// exist nowhere else.
test('an aborted rebase deletes no repository that was cloned in the place of a file', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base', tool: 'base' })
  await repository.addBranch('topic', { a: 'theirs' })
  await repository.commit({ a: 'ours' })
  await git.rebase(path, 'topic')
  rmSync(join(path, 'tool'))
  await repository.git('clone', '--quiet', path, 'tool')
  await git.abortOperation(path)
  expect(existsSync(join(path, 'tool/.git'))).toBe(true)
})

// The first pick is already committed when the second conflicts, so the abort goes back over both.
// Git alone would reset the files of the first.
test('an aborted series of picks overwrites no file that git has no copy of, and keeps later edits', async () => {
  const { git, repository, path } = await openGitPage({ a: 'base\n', b: '1\n2\n3\n4\n', settings: 'shared\n' })
  await repository.git('switch', '--quiet', '--create', 'topic')
  await repository.git('rm', '--quiet', 'settings')
  await repository.commit({ b: 'picked\n2\n3\n4\n', '.gitignore': 'settings\n' })
  await repository.commit({ a: 'topic\n' })
  await repository.git('switch', '--quiet', 'main')
  const head = await repository.commit({ a: 'main\n' })
  await expect(repository.git('cherry-pick', 'topic~2..topic')).rejects.toThrow('conflict')
  // `b` has the first line from the pick and the last one from a later edit. The abort has to
  // separate the two.
  writeFiles(path, { settings: 'written meanwhile\n', b: 'picked\n2\n3\nlater\n' })
  await expect(git.abortOperation(path)).rejects.toThrow(`'settings' would be overwritten`)
  expect(readFileSync(join(path, 'settings'), 'utf8')).toBe('written meanwhile\n')
  rmSync(join(path, 'settings'))
  expect(await git.abortOperation(path)).toEqual({ stashed: false })
  expect([await repository.git('rev-parse', 'HEAD'), readFileSync(join(path, 'b'), 'utf8')]).toEqual([
    head,
    '1\n2\n3\nlater\n',
  ])
})

// Git stops before the second commit, since its file has unsaved changes. There is no conflict
// then, and continuing carelessly would skip that commit.
test.each(['cherry-pick', 'revert'])(
  'a series of commits to %s goes on with the one that local changes were in the way of, and without one that has become empty',
  async (verb) => {
    const { git, repository, path } = await openGitPage({ a: 'base\n', b: 'base\n', c: 'base\n', d: 'base\n' })
    if (verb === 'cherry-pick') await repository.git('switch', '--quiet', '--create', 'topic')
    for (const file of ['a', 'b', 'c', 'd']) await repository.commit({ [file]: 'topic\n' }, file)
    const commits = (await repository.git('log', '-4', '--reverse', '--format=%h')).split('\n')
    if (verb === 'cherry-pick') await repository.git('switch', '--quiet', 'main')
    await repository.commit({ c: 'main\n' })
    writeFiles(path, { b: 'unsaved\n' })
    const texts = () => ['a', 'b', 'c', 'd'].map((name) => readFileSync(join(path, name), 'utf8').trim())
    // A pick leads from `base` to `topic`, a revert the other way, so the same checks serve for
    // both.
    const [before, after] = verb === 'revert' ? ['topic', 'base'] : ['base', 'topic']

    await expect(repository.git(verb, ...commits)).rejects.toThrow('would be overwritten')
    // Twice, because the first refusal must not use up the commit. The second attempt still has to
    // try the same one.
    for (const _ of [1, 2]) await expect(git.continueOperation(path)).rejects.toThrow('would be overwritten')
    // The first commit is applied, the second waits, and the other two files are untouched.
    expect(texts()).toEqual([after, 'unsaved', 'main', before])
    await git.discard(path, ['b'])
    expect(await git.continueOperation(path)).toMatchObject({ conflicted: true, files: [{ path: 'c' }] })
    // Keeping the current text leaves nothing of the third commit. Git stops at an empty commit,
    // so it has to be skipped for the series to reach the fourth.
    await git.resolveConflicts(path, ['c'], 'current')
    expect(await git.continueOperation(path)).toEqual({ conflicted: false })
    expect(texts()).toEqual([after, after, 'main', after])
    expect(await git.getOperationStatus(path)).toBeNull()
  },
)

test('a submodule keeps its changes, and says so when they alone are to be discarded', async () => {
  const { git, repository, path } = await openGitPage()
  await repository.git('clone', '--quiet', path, 'library')
  // Records the clone in the index as a submodule, by its commit alone.
  await repository.commit({})
  writeFiles(path, { 'README.md': 'work', 'library/README.md': 'work' })
  // Beside another change the submodule is passed over without an error, and its work stays.
  expect(await git.discard(path, ['README.md', 'library'])).toEqual({ trashed: false })
  expect(await repository.git('status', '--porcelain')).toBe(' M library')
  // Alone in the request, it would look as if the discard had done something, so the call says why
  // it didn't.
  await expect(git.discard(path, ['library'])).rejects.toThrow('a repository of its own: library')

  // Nor does a clone that git doesn't know yet keep other changes from being discarded.
  await repository.git('clone', '--quiet', path, 'tools/clone')
  writeFiles(path, { 'README.md': 'work', 'tools/a': '', 'tools/b': '' })
  await git.discard(path, ['README.md', 'tools'])
  // `tools/a` and `tools/b` are gone and the clone in the same folder is left.
  expect(await repository.git('status', '--porcelain', '--untracked-files=all')).toBe(' M library\n?? tools/clone/')
  await expect(git.discard(path, ['tools/clone/'])).rejects.toThrow('a repository of its own: tools/clone')
})

// The outer repository records just a commit of the submodule. Offering untracked files in there
// as a change would lead to a commit with nothing in it.
test('what a submodule has of untracked files is no change that could be committed', async () => {
  const { git, repository, path } = await openGitPage()
  await repository.git('clone', '--quiet', path, 'library')
  await repository.commit({})
  writeFiles(path, { 'library/build.log': '' })
  // Git itself reports a change here, which is what the service has to filter out.
  expect(await repository.git('status', '--porcelain')).toBe(' M library')
  expect([(await git.status(path)).unstaged, (await git.diffWorkingSummary(path)).files]).toEqual([[], []])
  writeFiles(path, { 'library/README.md': 'work' })
  expect((await git.status(path)).unstaged).toEqual([{ path: 'library', status: 'modified' }])
})

test('an untrusted, a vanished, an empty and an unreadable repository each get their own answer', async () => {
  const { git, root, path, repoId, folder } = await openGitPage()
  using untrusted = await createRepository()
  const { id } = root.db.addRepo({ path: untrusted.path, name: 'untrusted' })
  // Git runs this command when it reads the status. So the file `owned` would show that git was
  // started in a repository that the person hasn't trusted.
  await untrusted.git('config', 'core.fsmonitor', 'touch owned')
  // Reads, writes, a fetch and a listing, to see that all of them are stopped by the same check
  // with the same code.
  const requests = (at: string) => [
    git.getOperationStatus(at),
    git.getLastCommit(at),
    git.trackedSummary(at),
    git.commit(at, 'x'),
    git.fetch(at),
    git.getDefaultBranch(at),
    git.discoverWorktrees(at, repoId),
  ]
  expect(new Set(await Promise.all(requests(untrusted.path).map(outcomeOf)))).toEqual(new Set(['REPO_UNTRUSTED']))
  // The error names the repository by its id, so that the page can offer to trust it.
  await expect(git.push(untrusted.path)).rejects.toMatchObject({ data: { locations: [{ kind: 'repo', id }] } })
  expect(existsSync(join(untrusted.path, 'owned'))).toBe(false)

  rmSync(path, { recursive: true })
  expect(new Set(await Promise.all(requests(path).map(outcomeOf)))).toEqual(new Set(['PATH_NOT_FOUND']))

  const empty = join(folder, 'empty')
  execFileSync('git', ['init', '-q', '-b', 'main', empty])
  root.db.addRepo({ path: empty, name: 'empty', trusted: true })
  // A repository without commits has no HEAD to resolve. These requests answer with nothing
  // instead of an error.
  expect([
    await git.getLastCommit(empty),
    await git.isHeadPushed(empty),
    (await git.trackedSummary(empty)).fileCount,
  ]).toEqual([null, false, 0])
  const addWorktree = (baseBranch?: string) =>
    git.createWorktree(empty, 'e', { path: join(folder, 'w'), branch: 'b', baseBranch })
  // Without a base and with one that doesn't exist yet, the reason is the same: no commit to begin
  // from.
  for (const base of [undefined, 'main']) expect(await outcomeOf(addWorktree(base))).toBe('REPO_HAS_NO_COMMITS')
  // Git refuses a format that it doesn't know. The failure looks like a missing HEAD, so it could
  // be mistaken for an empty repository unless git's own words are passed on.
  execFileSync('git', ['-C', empty, 'config', 'core.repositoryFormatVersion', '99'])
  const answers = [git.status(empty), git.diffWorkingSummary(empty), addWorktree(), addWorktree('main')]
  // A request that succeeded has no `reason`, so it would fail the comparison too.
  for (const answer of await Promise.allSettled(answers))
    expect(answer).toMatchObject({ reason: { message: expect.stringContaining('found 99') as string } })
})

test('the file tree and the file search follow the index', async () => {
  const { git, app, repository, path } = await openGitPage({
    'src/main.ts': '',
    'docs/guide.md': '',
    '.gitignore': 'main.log\n',
  })
  const { snapshot } = await git.readTrackedLevel(path, '')
  writeFiles(path, { 'src/added.ts': '', 'main.log': '', 'untracked/main.md': '' })
  await repository.git('add', 'src')
  // The index has changed since the snapshot, but not in this folder, so the page needn't load it
  // again.
  expect(await git.readTrackedLevel(path, 'docs', snapshot)).toMatchObject({ unchanged: true })
  // Lists what is tracked now, the newly staged file included.
  expect(await git.readTrackedLevel(path, 'src', snapshot)).toMatchObject({ files: ['added.ts', 'main.ts'] })
  // The search ignores case and spans the slash: `c/m` is found in `src/main.ts`.
  expect(await git.filterTrackedFiles(path, 'C/M')).toMatchObject({ paths: ['src/main.ts'], total: 1 })
  expect(await git.readTrackedPage(path, { offset: 1, limit: 1 })).toMatchObject({
    paths: ['src/added.ts'],
    total: 4,
    truncated: true,
  })
  // A rank is the place in the ordered list. `src/main.ts` has 2, right after `src/added.ts` at 1.
  // The untracked `src/b.ts` gets the place where it would be inserted, which is 2 as well.
  expect(await git.rankTrackedPaths(path, ['src/main.ts', 'src/b.ts'])).toMatchObject({
    ranks: [2, 2],
    tracked: [true, false],
  })
  // `main.log` is on disk but ignored, so it isn't tracked.
  expect((await git.lookupTrackedPaths(path, ['main.log', '.gitignore'])).tracked).toEqual([false, true])

  // A plain folder beside the repository. Its file is found by `main` because the word is inside
  // `domain`.
  using notes = temporaryFolder({ 'domain.txt': '' })
  const request = {
    openId: 'o',
    sources: [
      { id: 'w', kind: 'worktree' as const, root: path },
      { id: 'f', kind: 'folder' as const, root: notes.path },
    ],
  }
  const search = async (query: string) =>
    (await app.searchFiles({ ...request, query })).matches.map(({ sourceId, relPath }) => `${sourceId}:${relPath}`)
  expect(await app.warmFileSearch(request)).toEqual({ truncated: false })
  // Untracked files are found as well, but the ignored `main.log` isn't. Longer queries narrow the
  // result: `main.m` leaves one file.
  expect([await search('main'), await search('main.m'), await search('gui')]).toEqual([
    ['w:src/main.ts', 'w:untracked/main.md', 'f:domain.txt'],
    ['w:untracked/main.md'],
    ['w:docs/guide.md'],
  ])

  // Only git can read such an index.
  await repository.git('update-index', '--split-index')
  // Another `openId` starts a new search, so the list comes from the split index and not from what
  // was loaded before.
  expect((await app.searchFiles({ ...request, openId: 'later', query: 'main.' })).matches).toMatchObject([
    { relPath: 'src/main.ts' },
    { relPath: 'untracked/main.md' },
    { relPath: 'domain.txt' },
  ])
})
