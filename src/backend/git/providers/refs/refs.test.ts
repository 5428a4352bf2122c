/*
 * Exercises the git library against real repositories made for each test, comparing its answers
 * with those of plain git run beside it. Each test calls `open`, which pairs a two-file repository
 * with a test library and hands back `repo`, the library's view of that folder. Changes made
 * through `repository.git` stand for work done outside the library, and those made through `repo`
 * for its own writes. Two logs serve as evidence: `commands` shows which git processes ran,
 * `announcements` which changes were reported. Steps within a test build on each other, so their
 * order matters.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { missingRevision, stagedRevision, uncommittedRevision } from '#common/git/revisions.ts'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { _GitCommit } from '#backend/git/records/commit.ts'
import { ensureFullDetailsCore, getPreviousSha } from '#backend/git/uncalled/commit-details.ts'

/**
 * Commits `a` and `src/b` as the starting point of each test. The members of the test library are
 * spread into the result, so that a test can take `commands` or `announcements` beside `repo`.
 */
async function open() {
  const repository = await createRepository({ a: 'one\n', 'src/b': 'two\n' })
  const t = createTestLibrary()
  // Registered before anything is handed out, so that cleanup also follows a failed test. The
  // library is disposed of before the repository that it reads.
  onTestFinished(() => [t, repository].forEach((each) => each[Symbol.dispose]()))
  return { ...t, repository, path: repository.path, repo: t.library.forRepo(repository.path) }
}

// Builds one ref of each awkward kind first: a branch whose upstream is gone, a remote `HEAD`, an
// annotated tag, and a branch checked out in a second worktree.
test("the lists equal plain git's in two worktrees, are read once, and follow changes made outside", async () => {
  const { library, repository, repo, path, commands } = await open()
  await repository.addBranch('x/gone', { c: '' })
  await repository.addRemote()
  await repository.git('remote', 'set-head', 'origin', 'main')
  // Deletes the branch at the remote while the local one keeps its upstream setting, which is what
  // `upstream: { missing: true }` below stands on.
  await repository.git('push', '-qd', 'origin', 'x/gone')
  await repository.git('tag', '-am', 'One', 'v1')
  // Made after the push, so `main` is one commit ahead of `origin/main`.
  const tip = await repository.commit({ d: '' })
  const linked = library.forRepo(await repository.addWorktree('topic'))

  const read = async () =>
    [
      await repo.branches.getBranches(),
      await linked.branches.getBranches(),
      await linked.worktrees.getWorktrees(),
    ] as const
  const [main, topic, worktrees] = await read()
  // Naming `refs/remotes/origin/main` in full leaves out `origin/HEAD`, which the library's list
  // must not contain either. The comparison covers order too, as both sides are joined into one
  // text.
  const expected = await repository.git(
    'for-each-ref',
    '--format=%(refname) %(objectname)',
    'refs/heads',
    'refs/remotes/origin/main',
  )
  // Both worktrees share their refs, so both lists must equal the same output. They differ in
  // which branch is current and in `repoPath`.
  for (const { values } of [main, topic])
    expect(values.map(({ refName, sha }) => `${refName} ${sha}`).join('\n')).toBe(expected)
  expect(main.values).toMatchObject([
    {
      name: 'main',
      current: true,
      worktree: { path, isDefault: true },
      upstream: { remote: 'origin', remoteBranch: 'main', state: { ahead: 1 } },
    },
    { name: 'topic', current: false, worktree: { path: linked.path, isDefault: false } },
    { name: 'x/gone', upstream: { missing: true } },
    { remote: true, nameWithoutRemote: 'main' },
  ])
  expect(topic.values.filter(({ current }) => current)).toMatchObject([{ name: 'topic', repoPath: linked.path }])
  expect(worktrees).toMatchObject([
    { path, isDefault: true, sha: tip },
    { path: linked.path, branch: { name: 'topic' } },
  ])
  // An annotated tag is an object of its own. `v1^{}` peels it to the commit, and that is the sha
  // a tip must carry.
  expect(await linked.refs.getRefTips({ include: ['tags'] })).toMatchObject([
    { name: 'v1', sha: await repository.git('rev-parse', 'v1^{}') },
  ])
  // `splice` empties the log in place, the three lists are read again, and the same array is then
  // looked at. Polling repeats this until a whole round runs no git process, which shows that the
  // lists are held by then.
  await expect.poll(async () => (commands.splice(0), await read(), commands)).toEqual([])

  // From here on the changes bypass the library, and each must show in the next read without any
  // refresh being asked for.
  await repository.git('-C', linked.path, 'switch', '-q', '--detach')
  // The slash in the remote's name makes `my/fork/feature` ambiguous: cut at the first slash it
  // would give the remote `my`. The host's capitals must not hinder the match with a provider.
  await repository.git('remote', 'add', 'my/fork', 'git@GitHub.com:me/app.git')
  // A detached worktree gets an entry of its own at the head of the list, with the commit's sha as
  // its ref.
  expect((await linked.branches.getBranches()).values[0]).toMatchObject({
    detached: true,
    current: true,
    sha: tip,
    ref: tip,
  })
  expect((await repo.worktrees.getWorktrees())[1]).toMatchObject({ type: 'detached', branchName: undefined })
  // Writes the remote branch directly, so nothing has to be fetched from the remote's address.
  await repository.git('update-ref', 'refs/remotes/my/fork/feature', tip)
  expect(await repo.branches.branchRemoteNames((await repo.branches.getBranch('my/fork/feature'))!)).toMatchObject({
    name: 'feature',
    remote: 'my/fork',
  })
  expect(await linked.remotes.getBestRemoteWithProvider()).toMatchObject({
    name: 'my/fork',
    provider: { id: 'github', owner: 'me', repoName: 'app' },
  })
  // Set through one worktree and read through the other, since the choice belongs to the
  // repository.
  await repo.remotes.setRemoteAsDefault('my/fork')
  expect((await linked.remotes.getDefaultRemote())?.name).toBe('my/fork')
})

// Counting ahead and behind walks history, so the test tells apart the counts that were worked out
// anew by git from those that were derived without it.
test('only branches that moved, or whose upstream was rewritten, are measured against it again', async () => {
  const { repository, repo, commands } = await open()
  // Each branch has one commit of its own and the local `main` as its upstream, which makes both 1
  // ahead and 0 behind.
  for (const name of ['one', 'two']) {
    await repository.addBranch(name, { [name]: '' })
    await repository.git('branch', '--set-upstream-to', 'main', name)
  }
  // Clears the log first, so `measured` covers this read alone. It takes the branch names out of
  // the command that asks for `upstream:track`, and is empty if no such command ran. `slice(1)`
  // leaves out `main`, the current branch.
  const read = async () => {
    commands.splice(0)
    const { values } = await repo.branches.getBranches()
    const measured = commands.find((command) => command.includes('upstream:track'))?.match(/refs\/heads\/\w+/g)
    return { counts: values.slice(1).map(({ upstream }) => upstream?.state), measured: measured ?? [] }
  }
  const [ahead, apart] = [
    { ahead: 1, behind: 0 },
    { ahead: 1, behind: 1 },
  ]
  const both = ['refs/heads/one', 'refs/heads/two']
  expect(await read()).toEqual({ counts: [ahead, ahead], measured: both })
  // Without an upstream there is nothing to count, so the new branch adds an `undefined` and the
  // others keep their counts.
  await repository.addBranch('unrelated', { b: '' })
  expect(await read()).toEqual({ counts: [ahead, ahead, undefined], measured: [] })
  // `unrelated~` is the tip of `main`, so `one` is level with its upstream and 0 and 0 need no
  // walk. `two` moves to a commit that `main` lacks and must be measured.
  await repository.git('branch', '-f', 'one', 'unrelated~')
  await repository.git('branch', '-f', 'two', 'unrelated')
  expect(await read()).toEqual({ counts: [{ ahead: 0, behind: 0 }, ahead, undefined], measured: ['refs/heads/two'] })
  // `main` only moves forward by one commit, so each branch falls one further behind: 0 becomes 1
  // for both, and `two` stays 1 ahead.
  await repository.commit({ c: '' })
  expect(await read()).toEqual({ counts: [{ ahead: 0, behind: 1 }, apart, undefined], measured: [] })
  // The merge brings `main` two commits, that of `two` and the merge itself, so `one` goes from 1
  // to 3 behind. `two` is now contained in `main`: 0 ahead, and 2 behind for the commit of `c` and
  // the merge.
  await repository.git('merge', '-q', 'two')
  const merged = { ahead: 0, behind: 2 }
  expect(await read()).toEqual({ counts: [{ ahead: 0, behind: 3 }, merged, undefined], measured: [] })
  // Dropping the merge and committing anew rewrites `main`: its former tip is no longer in its
  // history. Counts can't be carried forward from there, so both branches are measured. `main` now
  // has the commits of `c` and `d` beyond the fork, hence 2 behind for both.
  await repository.git('reset', '-q', '--hard', 'HEAD~')
  await repository.commit({ d: '' })
  expect(await read()).toEqual({
    counts: [{ ahead: 0, behind: 2 }, { ahead: 1, behind: 2 }, undefined],
    measured: both,
  })
})

// In both states `HEAD` alone does not give a branch with a commit: a rebase detaches it, and an
// orphan branch has no ref yet.
test('the current branch is known in a rebase and before the first commit', async () => {
  const { repository, repo } = await open()
  // Both sides change the same line of `a`, so that the rebase stops at a conflict and stays in
  // progress while the branches are read.
  await repository.addBranch('other', { a: 'theirs\n' })
  await repository.commit({ a: 'ours\n' })
  await expect(repository.git('rebase', 'other')).rejects.toThrow('could not apply')
  expect(await repo.branches.getCurrentHead()).toMatchObject({ branch: 'main', rebasing: true })
  expect((await repo.branches.getBranches()).values).toMatchObject([
    { name: 'main', current: true, rebasing: true },
    { name: 'other' },
  ])
  // The rebase has to end first, since git refuses to switch branches during one.
  await repository.git('rebase', '--abort')
  // `HEAD` names `empty`, but no such ref exists before a commit. That must not pass for a
  // detached head, so the name is known and the sha is not.
  await repository.git('switch', '-q', '--orphan', 'empty')
  expect(await repo.branches.getBranch()).toMatchObject({ name: 'empty', sha: undefined, detached: false })
})

test('the default branch comes from local refs, else from the remote', async () => {
  const { repository, repo } = await open()
  expect(await repo.branches.getLocalDefaultBranchName()).toBe('main')
  const remote = await repository.addRemote()
  // Gives the remote a default that differs from the local `main`, so that the answers show which
  // source was used.
  await repository.git('push', '-q', 'origin', 'main:develop')
  await repository.git('-C', remote, 'symbolic-ref', 'HEAD', 'refs/heads/develop')
  // There is no `origin/HEAD` in the local refs yet. With `local` the answer is therefore
  // `undefined`, and without it the remote itself is asked.
  expect([
    await repo.branches.getDefaultBranchName('origin', { local: true }),
    await repo.branches.getDefaultBranchName(),
  ]).toEqual([undefined, 'origin/develop'])
  // Stores the remote's answer as a local ref, after which the local lookup finds `origin/develop`
  // and prefers it to `main`.
  await repo.branches.setRemoteHeadIfMissing('origin')
  expect(await repo.branches.getLocalDefaultBranchName()).toBe('origin/develop')
})

test('what is stored about a branch follows a rename and goes with it, also when another delete fails', async () => {
  const { repository, repo, commands, announcements } = await open()
  // `unmerged` has a commit that `main` lacks, so a plain delete of it is refused, while `old`
  // starts at `main` and can go.
  await repository.addBranch('unmerged', { c: '' })
  await repo.branches.createBranch('old', 'main')
  await repo.branches.storeUserMergeTargetBranchName('old', 'unmerged')
  await repo.branches.renameBranch('old', 'new')
  expect(await repo.branches.getStoredMergeTargetBranchName('new')).toBe('unmerged')
  // The error names both branches that were asked for, although `new` is deleted all the same. The
  // announcement and the lookups below hold only what really went.
  await expect(repo.branches.deleteLocalBranch(['new', 'unmerged'])).rejects.toMatchObject({
    details: { reason: 'notFullyMerged', action: 'delete', branch: 'new, unmerged' },
  })
  expect(announcements.at(-1)).toMatchObject({ changes: ['config', 'heads'], refs: ['refs/heads/new'] })
  expect([await repo.branches.getBranch('new'), await repo.branches.getStoredUserMergeTargetBranchName('new')]).toEqual(
    [undefined, undefined],
  )

  // Two accesses at the same time must lead to a single write, so exactly one command with the key
  // is in the log.
  await Promise.all([repo.branches.onCurrentBranchAccessed(), repo.branches.onCurrentBranchAccessed()])
  expect(commands.filter((line) => line.includes('qm-last-accessed'))).toHaveLength(1)
  expect((await repo.branches.getBranch())?.metadata?.lastAccessedAt).toMatch(/^\d{4}-/)
})

test('of a branch that was renamed outside, what was chosen under its new name since stays, beside all else', async () => {
  const { repository, repo } = await open()
  const { branches } = repo
  await branches.createBranch('old', 'main')
  await branches.storeBaseBranchName('old', 'develop')
  await branches.storeUserMergeTargetBranchName('old', 'develop')
  // Git moves its own settings for the branch but knows nothing of those kept in `.git/qm/config`,
  // so they remain under `old`.
  await repository.git('branch', '-m', 'old', 'new')
  // Chosen before the keys are moved, so both names now have a merge target: `release` under
  // `new`, `develop` under `old`.
  await branches.storeUserMergeTargetBranchName('new', 'release')
  await branches.moveBranchKeys('old', 'new')
  // Nothing is known under the old name by now.
  await branches.moveBranchKeys('old', 'new')
  // The later choice `release` wins over the moved `develop`, the base that only `old` had comes
  // along, and nothing is left under `old`.
  expect([
    await branches.getStoredUserMergeTargetBranchName('new'),
    await repo.config.getQmConfig('branch.new.qm-merge-base'),
    await repo.config.getQmConfig('branch.old.qm-merge-base'),
  ]).toEqual(['release', 'develop', undefined])
})

test('a new branch has nothing of one of its name that was deleted outside', async () => {
  const { repository, repo, path } = await open()
  const { branches, operations, worktrees } = repo
  const targetOf = (name: string) => branches.getStoredUserMergeTargetBranchName(name)
  /** Leaves what was stored about the branch behind. */
  async function deleteOutside(name: string) {
    // The branch has to exist while its target is stored. Deleting it with plain git then leaves
    // `other` behind for the next branch of that name.
    await repository.git('branch', '-f', name, 'main')
    await branches.storeUserMergeTargetBranchName(name, 'other')
    await repository.git('branch', '-D', name)
  }
  await repository.addBranch('other', { c: '' })
  for (const name of ['made', 'in-worktree', 'restored', 'checked-out', 'renamed']) await deleteOutside(name)

  // Each way of making a branch must drop the leftover. Only `restoresBranch` keeps it, because
  // there the branch is the earlier one come back; its `other` is the last answer below.
  await branches.createBranch('made', 'main')
  await worktrees.createWorktree(join(path, '../in-worktree'), { createBranch: 'in-worktree' })
  await worktrees.createWorktree(join(path, '../restored'), { createBranch: 'restored', restoresBranch: true })
  await operations.checkout('main', { createBranch: 'checked-out' })
  expect(await Promise.all(['made', 'in-worktree', 'checked-out', 'restored'].map(targetOf))).toEqual([
    undefined,
    undefined,
    undefined,
    'other',
  ])

  // The target name `renamed` still has its own leftover `other`. The rename must replace it with
  // `main`, which came with the branch.
  await branches.storeUserMergeTargetBranchName('made', 'main')
  await branches.renameBranch('made', 'renamed')
  expect(await targetOf('renamed')).toBe('main')
  // A file that has the section twice all the same is mended by the next choice.
  await repository.git('config', '-f', '.git/qm/config', '--rename-section', 'branch.restored', 'branch.renamed')
  // Both sections must be dealt with: had one been left, its value could show up again in one of
  // the two reads that follow.
  await branches.storeUserMergeTargetBranchName('renamed', 'checked-out')
  expect(await targetOf('renamed')).toBe('checked-out')
  await branches.storeUserMergeTargetBranchName('renamed', undefined)
  expect(await targetOf('renamed')).toBeUndefined()
})

test('a ref is written only while it is what the caller saw', async () => {
  const { repository, repo, announcements } = await open()
  // The elements are evaluated in order, so `first` is the commit before the new one and `second`
  // the new tip.
  const [first, second] = [await repository.git('rev-parse', 'HEAD'), await repository.commit({ c: '' })]
  await repository.addWorktree('busy')
  await repo.refs.updateReference('refs/heads/x', first, { expected: 'absent' })
  // Emptied in place, since the library goes on writing to this same array.
  announcements.length = 0
  // Turns a refusal into its reason. A write that wrongly succeeds gives `undefined`, which fails
  // the comparison.
  const reasonOf = (write: Promise<void>) => write.catch((err: { details: { reason: string } }) => err.details.reason)
  // `x` exists at `first`, so neither `absent` nor `second` is what it holds, and `busy` is
  // checked out in a worktree. Refused writes must announce nothing; the array is compared after
  // all three are done.
  expect([
    await reasonOf(repo.refs.updateReference('refs/heads/x', second, { expected: 'absent' })),
    await reasonOf(repo.refs.deleteReference('refs/heads/x', { expected: second })),
    await reasonOf(repo.refs.deleteReference('refs/heads/busy')),
    announcements,
  ]).toEqual(['conflict', 'conflict', 'checkedOut', []])
  expect(await repo.refs.getReference('x')).toMatchObject({ refType: 'branch', sha: first })
  await repo.refs.deleteReference('refs/heads/x', { expected: first })
  expect(await repo.refs.validateReference('x')).toBeUndefined()
})

// A name with a leading dash would be read by git as a flag. Methods that act on it must reject
// before a process starts, whereas `validateReference` just answers that there is no such ref. The
// log proves that the name got into no command.
test('no name reaches git as an option', async () => {
  const { repo, commands } = await open()
  const name = '--upload-pack=x'
  const calls = [
    repo.branches.createBranch(name, 'main'),
    repo.branches.deleteRemoteBranch('main', name),
    repo.branches.getDefaultBranchName(name),
    repo.branches.getPotentialMergeConflicts('main', name),
    repo.refs.getReflogEntries(name),
    repo.revision.getRevisionContent('a', name),
    repo.worktrees.createWorktree('w', { commitish: name }),
  ]
  for (const call of await Promise.allSettled(calls)) expect(call.status).toBe('rejected')
  expect(await repo.refs.validateReference(name)).toBeUndefined()
  expect(commands.filter((line) => line.includes(name))).toEqual([])
})

test('worktrees are created, locked and pruned, and scratch worktrees are not listed', async () => {
  const { repository, repo, path, announcements } = await open()
  const at = join(path, '..', 'made')
  // Given only a path, the worktree gets a new branch named after the last folder, here `made`.
  expect(await repo.worktrees.createWorktreeWithResult(at)).toMatchObject({ branch: { name: 'made' } })
  expect(announcements[0]).toMatchObject({
    changes: ['worktrees', 'worktreeHead', 'heads'],
    refs: ['refs/heads/made'],
    movedWorktrees: ['made'],
  })
  await expect(repo.worktrees.createWorktree(`${at}2`, { commitish: 'made' })).rejects.toMatchObject({
    details: { reason: 'alreadyCheckedOut' },
  })
  // Made by git itself inside `.git`, so it is in git's own list. The lengths of the lists below
  // show that it is left out.
  await repository.git('worktree', 'add', '-q', '--detach', '.git/sync-tools-worktrees/scratch')
  // A reason with quotes, a line break and a letter beyond ASCII has to come back unchanged
  // through git's quoting.
  await repo.worktrees.lockWorktree(at, { reason: 'für "one"\ntask' })
  expect((await repo.worktrees.getWorktrees()).map(({ locked }) => locked)).toEqual([false, 'für "one"\ntask'])
  // Git does not prune a locked worktree, so the lock has to go before the deleted folder's entry
  // can be cleared.
  await repo.worktrees.unlockWorktree(at)
  rmSync(at, { recursive: true })
  await repo.worktrees.pruneWorktrees()
  expect(await repo.worktrees.getWorktrees()).toHaveLength(1)
})

test('files are read at a revision, in the index and in the working tree', async () => {
  const { repository, repo, path } = await open()
  const first = await repository.git('rev-parse', 'HEAD')
  // Quotes and line breaks are not allowed in file names on Windows. Elsewhere they test the
  // quoting, and the brackets test on both that a path is not taken for a pattern.
  const odd = process.platform === 'win32' ? '[a]' : '"[a]\nb'
  // A repository inside the repository is a folder on disk, yet git records it by the commit at
  // its `HEAD`. The identity is passed along for its one commit.
  await repository.git('init', '-q', 'nested')
  await repository.git(
    '-C',
    'nested',
    '-c',
    'user.name=x',
    '-c',
    'user.email=x@y',
    'commit',
    '-qm',
    'x',
    '--allow-empty',
  )
  writeFiles(path, { a: 'staged\n', [odd]: 'odd\n' })
  await repository.git('add', 'a')
  // Takes `src/b` out of the index and leaves the file on disk.
  await repository.git('rm', '-q', '--cached', 'src/b')
  const { revision } = repo

  const hash = (name: string) => repository.git('hash-object', '--', name)
  // The result follows the order of the question. `missing` does not exist and `src` is an
  // ordinary folder, so neither has an entry, while `nested` gives its commit.
  expect([...(await revision.getBlobIds([odd, 'nested', 'missing', 'src', 'a'], 'working-tree'))]).toEqual([
    [odd, await hash(odd)],
    ['nested', await repository.git('-C', 'nested', 'rev-parse', 'HEAD')],
    ['a', await hash('a')],
  ])
  // `src/b` is no longer in the index, yet its committed text is still the answer, also when asked
  // for by an absolute path. Read as a pattern, `[a]` would match the tracked file `a`, so `false`
  // shows that it is taken literally.
  expect([
    await revision.showContentCore('a', stagedRevision),
    await revision.showContentCore(join(path, 'src/b'), stagedRevision),
    await revision.showContentCore('missing', 'HEAD'),
    await revision.exists('[a]'),
    await revision.exists(odd, { untracked: 'only' }),
  ]).toEqual(['staged\n', 'two\n', undefined, false, true])
  await expect(revision.showContentCore('a', uncommittedRevision)).rejects.toThrow('is uncommitted')
  // The size is in bytes: `two` and its line end make 4.
  expect(await revision.getTreeEntryForRevision('src/b', 'HEAD')).toMatchObject({
    path: 'src/b',
    type: 'blob',
    size: 4,
  })
  // A shortened sha is completed, while a name stays as it was given.
  expect(await revision.resolveShas([first.slice(0, 8), 'main'])).toEqual(new Set(['main', first]))
  expect([
    (await revision.resolveRevision('main', 'src/b')).sha,
    (await revision.resolveRevision('nothing')).sha,
  ]).toEqual([first, missingRevision])
})

test('a commit loads its details on demand, and so does uncommitted work', async () => {
  const { repository, provider, path } = await open()
  const [first, sha] = [
    await repository.git('rev-parse', 'HEAD'),
    await repository.commit({ a: 'new\n', c: 'c\n' }, 'Subject'),
  ]
  // The bare commit knows neither parents nor files, so whatever appears later was loaded from
  // git.
  const person = { name: '', date: new Date() }
  const bare = (sha: string) =>
    new _GitCommit({ repoPath: path, sha, author: person, committer: person, summary: 'Subject', parents: [] })
  const commit = bare(sha)
  // The ellipsis marks a summary whose full message has not been loaded. The previous sha is found
  // even though `parents` is empty.
  expect([commit.summary, commit.hasFullDetails(), await getPreviousSha(provider, commit)]).toEqual([
    'Subject …',
    false,
    first,
  ])
  // Fills in the commit that it is given. The check goes through `with`, so a copy must keep the
  // details as well. The 2 additions are the changed line of `a` and the one line of the new `c`.
  await ensureFullDetailsCore(provider, commit)
  expect(commit.with({ lines: [] })).toMatchObject({
    summary: 'Subject',
    parents: [first],
    stats: { additions: 2, files: { added: 1, changed: 1 } },
  })

  // Only `c` is staged, with one line added. Emptying `a` stays in the working tree, so its one
  // deletion counts for uncommitted work but not for staged work.
  writeFiles(path, { a: '', c: 'c\nd\n' })
  await repository.git('add', 'c')
  for (const [revision, stats] of [
    [stagedRevision, { additions: 1, deletions: 0 }],
    [uncommittedRevision, { additions: 1, deletions: 1 }],
  ] as const) {
    const work = bare(revision)
    await ensureFullDetailsCore(provider, work, { include: { stats: true, uncommittedFiles: true } })
    expect(work).toMatchObject({ message: 'Uncommitted Changes', stats })
  }
})
