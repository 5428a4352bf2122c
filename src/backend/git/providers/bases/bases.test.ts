/*
 * Exercises base inference, merge targets, merged status and conflict prediction against real git
 * repositories. Each test opens a repository with its own library, builds a history with plain git
 * commands and compares what the library then answers. Tests that need a remote add a colleague's
 * clone, whose pushes are fetched back. Steps within a test build on one another, so the branch
 * that is checked out and the order of the calls matter.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTestLibrary } from '#backend/repos/library/testing/test-library.ts'
import { resolveBranchBase } from '#backend/repos/summaries/branch-base.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { cloneRepository, createRepository } from '#test/kit/repositories.ts'
import type { BaseOptions } from './types.ts'

async function open() {
  const repository = await createRepository()
  const t = createTestLibrary()
  // The library is disposed of before the repository that it reads.
  onTestFinished(() => [t, repository].forEach((each) => each[Symbol.dispose]()))
  const repo = t.library.forRepo(repository.path)
  // Packs an answer into one string, such as 'main +2 default' for ref, count and tier, or gives
  // the reason when there is no base.
  const baseOf = async (branch: string | undefined, options?: BaseOptions) => {
    const { base, reason } = await repo.branches.getAheadOfBase(branch, options)
    return base ? `${base.ref} +${base.ahead} ${base.tier}` : reason
  }
  /** Makes a branch with one commit for each file. */
  const branch = async (name: string, from: string | undefined, ...files: string[]) => {
    // The new branch stays checked out, so a following call without `from` stacks its branch on
    // this one.
    await repository.git('switch', '-qc', name, ...(from ? [from] : []))
    for (const file of files) await repository.commit({ [file]: file }, file)
  }
  return { ...t, repository, repo, baseOf, branch }
}

async function openWithColleague() {
  const opened = await open()
  const colleague = await cloneRepository(await opened.repository.addRemote())
  onTestFinished(() => colleague[Symbol.dispose]())
  const publish = async () => {
    // Forced, because some tests rewrite commits that were already pushed. The fetch then moves
    // `origin/main` and leaves the local `main` behind.
    await colleague.git('push', '-qf')
    await opened.repository.git('fetch', '-q')
  }
  return { ...opened, colleague, publish }
}

test('after the base was rewritten and force-pushed, only the commits of the branch count', async () => {
  const { repo, baseOf, branch, colleague, publish } = await openWithColleague()
  const [root, one, two, three] = [
    await colleague.git('rev-parse', 'HEAD'),
    await colleague.commit({ one: '1' }),
    await colleague.commit({ two: '2' }),
    await colleague.commit({ three: '3' }),
  ]
  await publish()
  await branch('topic', 'origin/main', 'mine', 'also mine')
  // The commit `below` gives the picked commits another parent, so they come out as copies with
  // new ids. Its content differs with each rewrite.
  const rewrite = async (...commits: string[]) => {
    await colleague.git('reset', '-q', '--hard', root)
    await colleague.commit({ below: commits.join() })
    await colleague.git('cherry-pick', ...commits)
    await publish()
    return (await repo.branches.getAheadOfBase('topic')).base
  }
  expect(await baseOf('topic')).toBe('origin/main +2 recorded')
  // All three commits have copies in the new base, so `three` stays the fork point and only the
  // two own commits lie above it.
  expect(await rewrite(one, two, three)).toMatchObject({ ref: 'origin/main', ahead: 2, forkPoint: three })
  // What the base dropped is the branch's own now, and so is what lies above it.
  expect(await rewrite(one, three)).toMatchObject({ ahead: 4, forkPoint: one })
})

test('a branch is measured against what it came from, until it is rebased onto the default branch', async () => {
  const { repository, baseOf, branch } = await open()
  // The branches form a stack: two commits on `main`, one on `lower`, and one on `named`, which is
  // checked out when `from-head` is made without a start point.
  await branch('lower', 'main', 'a', 'b')
  await branch('named', 'lower', 'c')
  await branch('from-head', undefined, 'd')
  expect([await baseOf('lower'), await baseOf('named'), await baseOf('from-head')]).toEqual([
    'main +2 default',
    'lower +1 recorded',
    'named +1 recorded',
  ])
  // Git refuses to add a worktree for a branch that is checked out elsewhere, so `from-head` has
  // to be left first.
  await repository.git('switch', '-q', 'main')
  // A second library, asked through another worktree, has to find the same base as the first.
  using restarted = createTestLibrary()
  const worktree = restarted.library.forRepo(await repository.addWorktree('from-head'))
  expect((await worktree.branches.getAheadOfBase('from-head')).base).toMatchObject({ ref: 'named', ahead: 1 })
  await repository.git('merge', '-q', 'lower')
  await repository.commit({ e: '' })
  // `main` already holds the commits of `lower`, so the rebase replays just `c`. The recorded base
  // no longer fits and the default branch takes over with 1.
  await repository.git('rebase', '-q', 'main', 'named')
  expect(await baseOf('named')).toBe('main +1 default')
  // HEAD stays on the commit of `named`, so measuring without a branch name gives the same count.
  await repository.git('switch', '-q', '--detach')
  expect(await baseOf(undefined)).toBe('main +1 default')
  // An orphan branch has a name but no commit yet, so there is nothing to measure.
  await repository.git('switch', '-q', '--orphan', 'empty')
  expect(await baseOf('empty')).toBe('unborn')
})

test('a branch keeps its base when either of them is renamed, whoever renames it', async () => {
  const { repository, baseOf, branch } = await openWithColleague()
  await branch('develop', 'main', 'a', 'b', 'c')
  await branch('topic', undefined, 'mine')
  expect(await baseOf('topic')).toBe('develop +1 recorded')
  await repository.git('branch', '-m', 'topic', 'better')
  expect(await baseOf('better')).toBe('develop +1 recorded')
  // Renamed twice, so the old name has to be followed over two steps, from `develop` by way of
  // `next` to `later`.
  await repository.git('branch', '-m', 'develop', 'next')
  await repository.git('branch', '-m', 'next', 'later')
  expect(await baseOf('better')).toBe('later +1 recorded')
  // The copy has the log, but was never called so.
  await repository.git('branch', '-c', 'later', 'copy')
  expect(await baseOf('better')).toBe('later +1 recorded')
  // The forced rename replaces the existing `copy`, and now that name does belong to the base.
  await repository.git('branch', '-M', 'later', 'copy')
  expect(await baseOf('better')).toBe('copy +1 recorded')
  // Without the base, its three commits count as the branch's own: 3 and 1 make 4.
  await repository.git('branch', '-D', 'copy')
  expect(await baseOf('better')).toBe('origin/main +4 default')
})

test("a stale local default branch gives way to its remote's, and a fork's to upstream", async () => {
  const { repository, repo, baseOf, branch, colleague, publish } = await openWithColleague()
  // `main` and its upstream are on the same commit here, which makes the upstream the branch
  // itself.
  expect(await baseOf('main')).toBe('self')
  await branch('topic', 'main', 'mine')
  await colleague.commit({ theirs: '' })
  await publish()
  // Moves `topic` onto the fetched commit while the local `main` stays one behind. `main` then has
  // 0 commits of its own, yet its tip differs from the upstream's, so it is measured and not
  // called 'self'.
  await repository.git('rebase', '-q', 'origin/main')
  expect([await baseOf('topic'), await baseOf('main')]).toEqual(['origin/main +1 default', 'origin/main +0 upstream'])
  // A branch summary reports `main` as its own base unless the caller asks to measure it against
  // its upstream.
  expect(await resolveBranchBase(repo, 'main')).toEqual({ reason: 'self' })
  expect((await resolveBranchBase(repo, 'main', undefined, { measureSelfAgainstUpstream: true })).base?.ref).toBe(
    'origin/main',
  )

  await repository.git('remote', 'add', 'upstream', '/nowhere')
  // The remote is never fetched, so its ref is written by hand. It points to the current tip of
  // `topic`, and the next commit is the one that counts.
  await repository.git('update-ref', 'refs/remotes/upstream/main', 'HEAD')
  await repository.commit({ later: '' })
  expect(await baseOf('topic')).toBe('upstream/main +1 default')

  await branch('noted', 'main', 'noted')
  // A stored name goes the same way as a guessed one: the stale `main` is answered with
  // `origin/main`.
  await repo.branches.storeBaseBranchName('noted', 'main')
  expect(await baseOf('noted')).toBe('origin/main +1 recorded')
})

test('named and stored targets come in their order, and one that is gone is passed over', async () => {
  const { repository, repo, baseOf, branch } = await openWithColleague()
  // The branches share one commit, so every answer below counts 1 and only the ref and tier tell
  // which source won.
  for (const name of ['user', 'detected', 'legacy']) await repository.git('branch', name)
  // There is no local `release`, so the name can resolve only to `origin/release`.
  await repository.git('push', '-q', 'origin', 'main:release')
  await branch('topic', 'main', 'mine')
  await repository.git('push', '-qu', 'origin', 'topic')
  await repository.git('config', 'branch.topic.vscode-merge-base', 'legacy')
  expect(await baseOf('topic')).toBe('legacy +1 recorded')
  // The base found under the other key is now stored under `qm-merge-base` as well.
  expect([
    await repo.config.getQmConfig('branch.topic.qm-merge-base'),
    await repo.branches.getBaseBranchName('topic'),
  ]).toEqual(['legacy', 'legacy'])

  const withPullRequest = (stack?: object) => ({
    getAssociatedPullRequest: async () => ({ refs: { base: { branch: 'release' } }, stack }),
  })
  // The base of a pull request in a stack holds for that one answer. The next call, without the
  // pull request, is back at 'legacy'.
  expect([await baseOf('topic', withPullRequest({})), await baseOf('topic')]).toEqual([
    'origin/release +1 pr',
    'legacy +1 recorded',
  ])
  // Without a stack the base is stored, so the second call still finds it, now as 'detected'.
  expect([await baseOf('topic', withPullRequest()), await baseOf('topic')]).toEqual([
    'origin/release +1 pr',
    'origin/release +1 detected',
  ])
  // Both targets are stored at once: the user's wins, and skipping it brings out the detected one.
  await repo.branches.storeMergeTargetBranchName('topic', 'detected')
  await repo.branches.storeUserMergeTargetBranchName('topic', 'user')
  expect([await baseOf('topic'), await baseOf('topic', { skipUserTarget: true })]).toEqual([
    'user +1 user',
    'detected +1 detected',
  ])
  // The branch is left out, and the answers are those of `topic`, which is checked out. Its own
  // remote branch and an option-like name can't serve as targets, so the stored user target stands
  // in for them.
  const asked = async (target: string) => (await resolveBranchBase(repo, null, undefined, { target })).base
  expect([await asked('main'), await asked('origin/topic'), await asked('--all')]).toMatchObject([
    { ref: 'main', override: 'applied' },
    { ref: 'user', override: 'unusable' },
    { ref: 'user', override: 'unusable' },
  ])
  await repository.git('branch', '-qD', 'user')
  expect(await baseOf('topic')).toBe('detected +1 detected')
})

test('a merge target is kept until something that it depends on changes', async () => {
  const { repository, repo, branch } = await open()
  await branch('lower', 'main', 'a')
  await branch('topic', 'lower', 'b')
  const read = () => repo.branches.getMergeTarget('topic')
  const first = await read()
  await repository.git('branch', 'unrelated')
  // Compares identity: a new branch that the answer doesn't depend on must leave the very same
  // object in the cache.
  expect([first?.ref, (await read()) === first]).toEqual(['lower', true])
  // `topic` is checked out, so `lower` can be deleted. The kept target is then out of date and
  // must not be returned.
  await repository.git('branch', '-qD', 'lower')
  expect((await read())?.ref).toBe('main')
  await repo.branches.storeUserMergeTargetBranchName('topic', 'unrelated')
  expect((await read())?.ref).toBe('unrelated')
  // A branch stored as its own target gives no target, unless the caller asks to keep it.
  await repo.branches.storeUserMergeTargetBranchName('topic', 'topic')
  expect([await read(), (await repo.branches.getMergeTarget('topic', { keepSelfAtTip: true }))?.ref]).toEqual([
    undefined,
    'topic',
  ])
})

test('an answer is carried over a move of its base only where measuring again gives the same', async () => {
  const { repository, repo, git, branch, colleague, publish } = await openWithColleague()
  await branch('topic', 'main', 'a', 'b')
  // Makes the move between two reads and tells whether the old answer was kept. Either way, a kept
  // answer has to equal a fresh measurement.
  const afterMove = async (ref: string, move: () => Promise<unknown>) => {
    const previous = await repo.branches.getAheadOfBase('topic')
    await move()
    const kept = await repo.branches.getAheadOfBaseAfterMove('topic', previous, new Set([ref]))
    expect([undefined, await repo.branches.getAheadOfBase('topic')]).toContainEqual(kept)
    return kept !== undefined
  }
  // The moves run in this order, each on the state that the one before left. `topic` stays checked
  // out, as git refuses to fetch into or force a branch that is in use. First `origin/main` gains
  // a commit, then `main` catches up. The last two put `main` on commits of `topic` itself, where
  // the old count of 2 no longer holds.
  expect([
    await afterMove('refs/remotes/origin/main', () => colleague.commit({ c: '' }).then(publish)),
    await afterMove('refs/heads/main', () => repository.git('fetch', '-q', 'origin', 'main:main')),
    await afterMove('refs/heads/main', () => repository.git('branch', '-f', 'main', 'topic^')),
    await afterMove('refs/heads/main', () => repository.git('branch', '-f', 'main', 'topic')),
  ]).toEqual([await git.supports('git:for-each-ref:ahead-behind'), true, false, false])
})

test('a branch counts as merged by ancestry, by its patches, or by its whole change', async () => {
  const { repository, repo, branch } = await openWithColleague()
  for (const name of ['merged', 'picked', 'squashed', 'open']) await branch(name, 'main', `${name} 1`, `${name} 2`)
  await repository.git('switch', '-q', 'main')
  // `main` has not moved yet, so this is a fast-forward and the branch's own commits become part
  // of it. The later cherry-picks give `main` copies with equal patches, and the squash gives it
  // one commit with the whole change.
  await repository.git('merge', '-q', 'merged')
  await repository.git('cherry-pick', 'picked^', 'picked')
  await repository.git('merge', '-q', '--squash', 'squashed')
  await repository.git('commit', '-qm', 'Squashed')
  const status = async (name: string, target: string) =>
    repo.branches.getBranchMergedStatus(
      (await repo.branches.getBranch(name))!,
      (await repo.branches.getBranch(target))!,
    )
  expect(
    await Promise.all(
      ['merged', 'picked', 'squashed', 'open'].map(async (name) => (await status(name, 'main')).confidence),
    ),
  ).toEqual(['highest', 'high', 'medium', undefined])
  // `origin/main` never got the squashed commit, so the answer names the local branch that has it.
  expect(await status('squashed', 'origin/main')).toMatchObject({ merged: true, localBranchOnly: { name: 'main' } })
  // Only ancestry counts in this list: picked and squashed branches are missing, while `main`
  // contains itself.
  expect(await repo.branches.getMergedBranches('main')).toEqual(new Set(['refs/heads/main', 'refs/heads/merged']))
})

test('conflicts of a merge are predicted, and predicted anew after a commit by plain git', async () => {
  const { repository, repo } = await open()
  // The space in the path shows that paths come back whole.
  await repository.addBranch('topic', { 'a b': 'theirs' })
  const predict = (target: string) => repo.branches.getPotentialMergeConflicts('main', target)
  expect(await predict('topic')).toMatchObject({ status: 'clean' })
  // Both sides now add the same path with different content. The clean answer from before must not
  // be served again.
  await repository.commit({ 'a b': 'ours' })
  expect(await predict('topic')).toMatchObject({ status: 'conflicts', conflict: { files: [{ path: 'a b' }] } })
  // Made without a parent, so this commit shares a tree with HEAD but no history.
  const unrelated = await repository.git('commit-tree', '-m', 'Other root', 'HEAD^{tree}')
  expect([await predict('nothing'), await predict(unrelated)]).toMatchObject([
    { reason: 'refNotFound' },
    { reason: 'noMergeBase' },
  ])
})

test('conflicts of applying commits and uncommitted changes are predicted where git can', async () => {
  const { repository, repo, git, branch } = await open()
  const root = await repository.git('rev-parse', 'HEAD')
  await repository.addBranch('target', { b: 'other', c: 'other', 'README.md': 'other' })
  await branch('topic', 'main', 'a', 'b', 'c')
  // Oldest first, the order in which the commits are applied.
  const shas = (await repository.git('rev-list', '--reverse', 'main..topic')).split('\n')
  const { branches } = repo
  // The parents are read before git's support is checked, so this reason comes with every git.
  expect(await branches.getPotentialApplyConflicts('target', [root])).toMatchObject({ reason: 'noParent' })
  const all = await branches.getPotentialApplyConflicts('target', shas)
  const isSupported = await git.supports('git:merge-tree:trees')
  // Both sides are `false` when git supports it, and 'unsupported' when it doesn't.
  expect(all.status === 'error' && all.reason).toBe(!isSupported && 'unsupported')
  if (!isSupported) return

  // `a` applies cleanly, while `b` and `c` each meet a file of the same name on the target.
  // Stopping early reports only `b`.
  expect(all).toMatchObject({ conflict: { shas: shas.slice(1), files: [{ path: 'b' }, { path: 'c' }] } })
  expect(await branches.getPotentialApplyConflicts('target', shas, { stopOnFirstConflict: true })).toMatchObject({
    conflict: { shas: [shas[1]] },
    stoppedOnFirstConflict: true,
  })
  // Nothing is changed yet, so there is nothing to reapply.
  expect(await branches.getPotentialStashReapplyConflicts('target')).toEqual({ status: 'clean' })
  writeFiles(repository.path, { 'README.md': 'mine' })
  expect(await branches.getPotentialStashReapplyConflicts('target')).toMatchObject({
    conflict: { files: [{ path: 'README.md' }] },
  })
})

test('a merge base that git fails to tell is not taken for none', async () => {
  const { library, repo, repository, branch } = await open()
  await branch('topic', 'main', 'mine')
  // `main` has to move on too. Otherwise its tip would be the fork point and no merge base would
  // be needed.
  await repository.git('switch', '-q', 'main')
  await repository.commit({ theirs: '' })
  const { git } = library.provider
  // Bound before the spy is installed, so that the replacement reaches the real method and doesn't
  // call itself.
  const run = git.run.bind(git) as (...args: unknown[]) => never
  // Adds an option that `git merge-base` doesn't know, which makes just that command fail. The
  // failure has to reach the caller and not pass for unrelated histories.
  vi.spyOn(git, 'run').mockImplementation((options, ...args) =>
    run(options, ...args.flatMap((arg) => (arg === 'merge-base' ? [arg, '--lost'] : [arg]))),
  )
  await expect(repo.branches.getAheadOfBase('topic')).rejects.toThrow(/unknown option `lost/)
})
