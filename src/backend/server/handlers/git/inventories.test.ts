/*
 * Runs the git handlers against real repositories on disk and checks what they report, what they
 * delete and what they refuse. A test builds a history with plain git commands, often with a
 * second clone that changes the remote unnoticed by the first, then calls a handler and compares
 * its answer or outcome code. State lives in the repository, its remote and the page's database,
 * so the order of the git commands is what gives an expectation its meaning. Where timing matters,
 * a shell command stands in for the remote's upload-pack, and fake timers move the clock.
 */
import { existsSync, readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { taskLockReason } from '#common/git/worktree-lock-reason.ts'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import { cloneRepository, createRepository } from '#test/kit/repositories.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { openGitPage, outcomeOf } from './testing/git-page.ts'

async function openWithRemote() {
  const page = await openGitPage()
  const { repository, git, path, repoId, folder } = page
  const remote = await repository.addRemote()
  // Records main as the remote's default branch in origin/HEAD, which makes origin/main the base
  // in the tests below. Git refuses this while origin/main is unknown here, so it has to follow
  // addRemote.
  await repository.git('remote', 'set-head', 'origin', 'main')

  // Creates the worktree through the handler instead of plain git, because its answer carries the
  // id that the other handlers take. Each element of commits becomes one commit: { a: '1' }, { b:
  // '2' } leaves the branch two ahead of main.
  async function addWorktree(branch: string, ...commits: Files[]) {
    const at = join(folder, 'worktrees', branch)
    const { worktrees } = await git.createWorktree(path, repoId, { path: at, branch, baseBranch: 'main' })
    const run = (...args: string[]) => repository.git('-C', at, ...args)
    async function commit(files: Files) {
      writeFiles(at, files)
      await run('add', '-A')
      await run('commit', '-m', `Work on ${branch}`)
    }
    for (const files of commits) await commit(files)
    const { id } = worktrees.find((worktree) => worktree.branch === branch)!
    return { at, id, run, commit, target: { repoId, worktreePath: at } }
  }

  // Lands the branch as one new commit on main and pushes that. With --squash git only stages the
  // changes, hence the separate commit; the branch's own commits do not become ancestors of main,
  // so ancestry alone cannot show that they have landed.
  async function squashMerge(branch: string) {
    await repository.git('merge', '--squash', branch)
    await repository.commit({}, `Squashed ${branch}`)
    await repository.git('push', 'origin', 'main')
  }
  return { ...page, remote, addWorktree, squashMerge }
}

test('the guard follows a branch from local work to landed, and counts the unreadable as at risk', async () => {
  const { git, path, repoId, root, addWorktree, squashMerge } = await openWithRemote()
  const { at, id, run, commit } = await addWorktree('topic', { a: '1' }, { b: '2' })
  const [own, other] = ['Own', 'Other'].map((name) => root.db.createTask({ name, prompt: '' }))
  // Both tasks are bound to the same worktree. The inspection below is made on behalf of the
  // first, so otherTasks names just the second, which also holds the lock.
  for (const task of [own!, other!]) root.db.addTaskWorktree(task.id, repoId, id, 'topic', {})
  await run('worktree', 'lock', '--reason', taskLockReason(other!.id), at)
  // With this setting a plain git status leaves untracked files out, so the count of 2 below
  // proves that the guard does not depend on the user's configuration.
  await run('config', 'status.showUntrackedFiles', 'no')
  // Both files lie in one new folder, which git status would by default sum up as the single entry
  // new/; the guard has to count 2, not 1.
  writeFiles(at, { 'new/one': '', 'new/two': '' })
  const inspect = () => git.inspectWorktreeDeletion(path, repoId, at, own!.id)
  const otherTask = { taskId: other!.id, taskName: 'Other' }
  expect(await inspect()).toMatchObject({
    branch: 'topic',
    uncommittedFiles: 2,
    unpushed: { kind: 'no-upstream', localCommits: 2 },
    otherTasks: [otherTask],
    lock: { kind: 'task', task: otherTask },
  })

  // Main now has the content of both commits in a single one, so localCommits falls from 2 to 0
  // although the branch itself was never pushed.
  await squashMerge('topic')
  expect((await inspect()).unpushed).toEqual({ kind: 'no-upstream', localCommits: 0, landedOn: expect.any(String) })
  await run('push', '-u', 'origin', 'topic')
  // The push gave the branch an upstream, and the guard now measures against that: one commit made
  // since then gives aheadBy 1.
  await commit({ c: '3' })
  expect((await inspect()).unpushed).toEqual({ kind: 'counts', aheadBy: 1 })
  await run('switch', '--detach')
  // The detached HEAD is two commits past the pushed state, c and d. The branch topic still holds
  // c, so just d would go with the worktree, which gives 1.
  await commit({ d: '4' })
  expect((await inspect()).unpushed).toEqual({ kind: 'detached', localCommits: 1 })
  // As while its drive is unplugged.
  renameSync(dirname(at), `${dirname(at)}-unplugged`)
  expect((await inspect()).unpushed).toEqual({ kind: 'unavailable' })
  renameSync(`${dirname(at)}-unplugged`, dirname(at))
  // The folder is back, but git cannot read its index. Unlike the missing folder above, this case
  // carries a reason with git's own message.
  writeFileSync(join(path, '.git/worktrees/topic/index'), 'damaged')
  expect((await inspect()).unpushed).toEqual({ kind: 'unavailable', reason: expect.stringContaining('index file') })
})

test('changes that a colleague has rebased, or squashed, are safe with the remote, but not those that were left out', async () => {
  const { git, path, repoId, repository, remote, addWorktree } = await openWithRemote()
  const { at, run } = await addWorktree('topic', { a: '1' }, { b: '2' })
  await run('push', '--set-upstream', 'origin', 'topic')
  using colleague = await cloneRepository(remote)
  await colleague.commit({ c: '3' })
  // The forced push changes the remote from the colleague's clone. The fetch that follows is
  // needed to move the tracking refs here, and --prune drops the ref of a branch that was deleted
  // there.
  const inspectAfter = async (...pushed: string[]) => {
    await colleague.git('push', '--force', 'origin', ...pushed)
    await repository.git('fetch', '--prune')
    return (await git.inspectWorktreeDeletion(path, repoId, at)).unpushed
  }
  // Picks a, the first of the two commits, on top of c. While b is missing from the remote, the
  // answer stays at the plain distance of 2 and is not lowered to 1 for the commit that has a
  // counterpart.
  await colleague.git('cherry-pick', 'origin/topic~')
  expect(await inspectAfter('HEAD:topic')).toEqual({ kind: 'counts', aheadBy: 2 })
  // The hash is that of b in the worktree; the colleague has the object because the clone was made
  // after topic was pushed. With both changes on the remote aheadBy is 0, though neither commit
  // has its old hash there.
  await colleague.git('cherry-pick', await run('rev-parse', 'HEAD'))
  expect(await inspectAfter('HEAD:topic')).toEqual({ kind: 'counts', aheadBy: 0 })
  // Undoes the two picks but keeps their changes staged, so the next commit holds a and b in one.
  // That one goes to main and the remote's topic is deleted, which leaves origin/main as the place
  // where the work can be found.
  await colleague.git('reset', '--soft', 'HEAD~2')
  await colleague.commit({}, 'Squashed')
  expect(await inspectAfter('HEAD:main', ':topic')).toMatchObject({ kind: 'no-upstream', localCommits: 0 })
})

test('a reclaim keeps what is dirty, locked or unpushed; force takes the named ones and passes no lock', async () => {
  const { git, path, repoId, root, repository, addWorktree } = await openWithRemote()
  const clean = await addWorktree('clean')
  const dirty = await addWorktree('dirty')
  const locked = await addWorktree('locked')
  const unpushed = await addWorktree('unpushed', { a: '1' })
  const twin = await addWorktree('twin')
  // Twin and unpushed now point at the same commit, so either may go while the other still holds
  // the work. The order of the targets decides: twin comes first and is removed with its branch,
  // after which unpushed is the last holder and stays with a branchLoss of 1.
  await twin.run('reset', '--hard', 'unpushed')
  writeFiles(dirty.at, { unsaved: 'work' })
  // This reason does not come from taskLockReason, so the answer passes it on word for word and
  // sets orvaneTask to false.
  await repository.git('worktree', 'lock', '--reason', 'On a stick', locked.at)
  const task = root.db.createTask({ name: 'Task', prompt: '' })
  root.db.addTaskWorktree(task.id, repoId, clean.id, 'clean', {})

  // The repository's own folder is among the targets on purpose: it has to come back as skipped
  // and must not make the whole call fail.
  const targets = [{ repoId, worktreePath: path }, ...[clean, dirty, locked, twin, unpushed].map((one) => one.target)]
  expect(await git.reclaimWorktrees(targets, { deleteBranches: true })).toMatchObject({
    removed: [clean, twin].map(({ id }) => ({ worktreeId: id, branchDeleted: true })),
    skipped: [
      { kind: 'main-worktree' },
      { kind: 'at-risk', loss: [{ kind: 'uncommitted', count: 1 }], liveSessions: 0 },
      { kind: 'locked', reason: 'On a stick', orvaneTask: false },
      { kind: 'at-risk', loss: [{ kind: 'branchLoss', count: 1 }] },
    ],
  })
  // Force gets past the unsaved file but not past the lock. Without deleteBranches the branch
  // stays, hence branchDeleted: false.
  const forced = await git.reclaimWorktrees([dirty.target, locked.target], { force: true })
  expect(forced).toMatchObject({ removed: [{ branchDeleted: false }], skipped: [{ kind: 'locked' }] })
  expect([clean, dirty, locked, unpushed].map(({ at }) => existsSync(at))).toEqual([false, false, true, true])

  // Reclaiming removes the folder and the branch but keeps the database row, marked by
  // reclaimedAt, and its tie to the task. The same id therefore still serves to recreate the
  // worktree.
  expect(root.db.boundTaskIds(clean.id)).toEqual([task.id])
  expect(root.db.listWorktrees(repoId).find(({ id }) => id === clean.id)?.reclaimedAt).toEqual(expect.any(String))
  await git.recreateWorktree(path, repoId, clean.id, { restore: true })
  expect(existsSync(join(clean.at, 'README.md'))).toBe(true)
})

test('a worktree goes together with those that lie in it', async () => {
  const { git, repoId, repository, addWorktree } = await openWithRemote()
  const outer = await addWorktree('outer')
  const inner = join(outer.at, '.worktrees/inner')
  await repository.git('-C', outer.at, 'worktree', 'add', '--quiet', '-b', 'inner', inner)
  // Without this entry the folder .worktrees/ would be untracked in the outer worktree, which
  // would then count as having uncommitted work. The exclude file lies in the git directory that
  // the worktrees share, so it applies to the outer one too.
  writeFiles(join(repository.path, '.git/info'), { exclude: '.worktrees/\n' })
  // The outer worktree is named first although the inner folder lies in it; both must still be
  // reported as removed, in the order of the targets.
  const { removed, skipped } = await git.reclaimWorktrees([outer.target, { repoId, worktreePath: inner }])
  expect([removed.map(({ worktreePath }) => worktreePath), skipped]).toEqual([[outer.at, inner], []])
  expect(existsSync(outer.at)).toBe(false)
})

test("a live session keeps its worktree until the reclaim is forced, and an open task's lock even then", async () => {
  const { git, repoId, root, repository, addWorktree } = await openWithRemote()
  const [busy, held, stale] = [await addWorktree('busy'), await addWorktree('held'), await addWorktree('stale')]
  // Both worktrees get a lock in the name of a task, and then the task of stale is archived. A
  // lock whose task is archived gives way even without force, while that of an open task holds in
  // spite of it.
  for (const { at } of [held, stale]) {
    const task = root.db.createTask({ name: 'Task', prompt: '' })
    await repository.git('worktree', 'lock', '--reason', taskLockReason(task.id), at)
    if (at === stale.at) root.db.archiveTask(task.id)
  }
  using agent = scriptedAgent()
  const { command, args } = agent
  // The session needs an agent that the application knows, so the scripted one is stored as a
  // custom agent. Its id 'a' is what the adapter id 'custom:a' below refers to.
  root.db.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', command, args, env: {}, kind: 'acp' }]))
  await root.agent.startSession({ adapterId: 'custom:a', repoId, worktreeId: busy.id, worktreePath: busy.at })

  // Busy has no work to lose, so loss is null; the one live session is enough to keep it. The
  // forced call further down removes it all the same.
  expect(await git.reclaimWorktrees([busy.target, stale.target])).toMatchObject({
    removed: [{ worktreeId: stale.id }],
    skipped: [{ kind: 'at-risk', loss: null, liveSessions: 1 }],
  })
  expect(await git.reclaimWorktrees([busy.target, held.target], { force: true })).toMatchObject({
    removed: [{ worktreeId: busy.id }],
    skipped: [{ kind: 'locked', reason: 'Task', orvaneTask: true }],
  })
})

test('the inventory lists at once, inspects on request, and names the repositories that it cannot read', async () => {
  const { git, root, folder, repository, record, addWorktree } = await openWithRemote()
  const clashing = await addWorktree('clashing', { 'README.md': 'theirs' })
  const merged = await addWorktree('merged', { a: '1' })
  // The folder is deleted behind git's back, so its registration remains. The three entries
  // expected below leave this worktree out.
  rmSync((await addWorktree('vanished')).at, { recursive: true })
  // Main has not moved since the branch was made, so this is a fast-forward by one commit. With
  // the next commit main is two past the point where clashing began, which is the behind: 2
  // expected of the inspection.
  await repository.git('merge', 'merged')
  await repository.commit({ 'README.md': 'ours' })
  // A plain push sets no upstream.
  await repository.git('push', 'origin', 'main', 'merged')
  const untrusted = root.db.addRepo({ path: folder, name: 'untrusted', trusted: false })
  using broken = await createRepository()
  // The section header is not closed, so git fails on its configuration in this repository. The
  // error has to appear beside the repository's id while the readable one is still listed.
  writeFiles(broken.path, { '.git/config': '[core' })
  const refused = root.db.addRepo({ path: broken.path, name: 'refused by git', trusted: true })
  const inspected = record('worktree-inventory-inspected')

  const { entries, unreadableRepos } = await git.listWorktreeInventory()
  expect(unreadableRepos).toMatchObject([
    { repoId: untrusted.id, code: 'REPO_UNTRUSTED' },
    { repoId: refused.id, error: expect.stringContaining('bad config line') },
  ])
  // Listing alone does not work out what is unpushed: the guard of clashing reads 'unavailable'
  // until it is inspected. For merged, the same-named branch on the remote is offered as namesake
  // and not taken for an upstream.
  expect(entries).toMatchObject([
    { branch: 'main', upstream: { kind: 'counts', toPush: 0, toPull: 0 }, guard: { isMainWorktree: true } },
    {
      branch: 'clashing',
      upstream: { kind: 'none' },
      activity: 'unclaimed',
      idleDays: 0,
      guard: { unpushed: { kind: 'unavailable' } },
    },
    {
      branch: 'merged',
      upstream: { kind: 'none', namesake: 'origin/merged' },
      activity: 'finished',
      evidence: [{ kind: 'branchMerged', base: 'origin/main' }],
    },
  ])

  // An id that belongs to no worktree does not make the call fail, and the recorded events show a
  // single inspection, that of clashing. A later listing then carries the result.
  const [found] = await git.inspectWorktreeInventory([clashing.id, 'unknown'])
  expect(found).toMatchObject({
    baseCheck: { behind: 2, conflicts: true, files: ['README.md'] },
    guard: { unpushed: { kind: 'no-upstream', localCommits: 1 } },
  })
  expect(inspected).toEqual([found])
  expect((await git.listWorktreeInventory()).entries[1]).toMatchObject(found!)
  await git.inspectWorktreeInventory([merged.id])
  // An inspection holds for the state in which it was made. The new commit moves the branch, so
  // the next listing shows merged as not inspected.
  await merged.commit({ b: '2' })
  expect((await git.listWorktreeInventory()).entries[2]!.inspectedAt).toBeNull()
  // Clashing has not changed since its inspection, yet a forced refresh drops that result as well.
  expect((await git.listWorktreeInventory({ forceRefresh: true })).entries[1]!.inspectedAt).toBeNull()
})

test('commits that the base has in a squashed one are no conflict', async () => {
  const { git, addWorktree, squashMerge } = await openWithRemote()
  const { id, commit } = await addWorktree('topic', { a: '1' })
  await squashMerge('topic')
  // Both sides have added the file a since they parted: it holds 2 here and 1 on main. A plain
  // three-way merge from the old common commit would report a conflict; none is expected, because
  // the squashed commit already contains the branch's first one.
  await commit({ a: '2' })
  const [inspected] = await git.inspectWorktreeInventory([id])
  expect(inspected!.baseCheck).toEqual({ target: 'origin/main', behind: 1, conflicts: false, files: [] })
})

test('every branch is listed against the base', async () => {
  const { git, repoId, repository, addWorktree } = await openWithRemote()
  // This branch stays at the first commit while main moves on by one, so it ends with ahead 0 and
  // behind 1 and counts as merged.
  await repository.git('branch', 'merged')
  const topic = await addWorktree('topic', { 'README.md': 'theirs' })
  // Pushing between the two commits sets the local branch and its remote counterpart apart:
  // origin/topic is 1 ahead of the base, topic is 2 ahead and has 1 to push.
  await topic.run('push', '-u', 'origin', 'topic')
  await topic.commit({ a: '1' })
  await repository.commit({ 'README.md': 'ours' })
  // Made after the last commit, this branch equals the base. It is expected as merged: false,
  // unlike the branch that lies behind main.
  await repository.git('branch', 'at-base')
  await repository.git('push', '-u', 'origin', 'main', 'at-base')
  // Deleting by push also removes the tracking ref origin/at-base, while the upstream setting made
  // by -u stays. That combination is what upstreamGone reports, with toPush as null because
  // nothing is left to compare with.
  await repository.git('push', '-d', 'origin', 'at-base')

  const { base, branches } = await git.listBranchInventory(repoId)
  expect(base).toBe('origin/main')
  // Sorting by name keeps the comparison independent of the order in which the branches are
  // returned.
  expect(branches.toSorted((a, b) => a.name.localeCompare(b.name))).toMatchObject([
    { name: 'at-base', merged: false, upstreamGone: true, toPush: null },
    { name: 'main', isBase: true, merged: false },
    { name: 'merged', merged: true, ahead: 0, behind: 1 },
    { name: 'origin/main', isBase: true, kind: 'remote', remote: 'origin' },
    { name: 'origin/topic', ahead: 1, behind: 1, worktreeId: null },
    { name: 'topic', ahead: 2, behind: 1, toPush: 1, toPull: 0, worktreeId: topic.id, worktreePath: topic.at },
  ])
  for (const branch of ['topic', 'origin/topic'])
    expect(await git.checkBranchConflicts(repoId, branch)).toEqual({ branch, base, files: ['README.md'], count: 1 })
})

test('branches of a shallow clone are counted anew once it has the whole history', async () => {
  const { git, root, folder, repository } = await openGitPage()
  await repository.addBranch('topic', { a: '1' })
  for (const b of ['1', '2']) await repository.commit({ b })
  const path = join(folder, 'shallow')
  // Git ignores --depth when it clones from a plain local path, so the source is given as a file
  // URL. By itself --depth would fetch just the default branch; --no-single-branch brings topic
  // along.
  await repository.git('clone', '-q', '--depth=1', '--no-single-branch', pathToFileURL(repository.path).href, path)
  const { id } = root.db.addRepo({ path, name: 'shallow', trusted: true })
  const findTopic = async () => (await git.listBranchInventory(id)).branches.find(({ name }) => name === 'origin/topic')
  // At depth 1 each branch consists of its tip and no common ancestor is known, so both sides
  // count 1. The whole history shows two commits on main since topic began, hence behind: 2
  // afterwards. Neither tip moves in between, so counts remembered by tip alone would be out of
  // date.
  expect(await findTopic()).toMatchObject({ ahead: 1, behind: 1 })
  await repository.git('-C', path, 'fetch', '-q', '--unshallow')
  expect(await findTopic()).toMatchObject({ ahead: 1, behind: 2 })
})

test('a squash-merged branch counts as landed and is deleted; the others are refused', async () => {
  const { git, repoId, repository, addWorktree, squashMerge } = await openWithRemote()
  const squashed = await addWorktree('squashed', { a: '1' }, { b: '2' })
  await repository.addBranch('open', { c: '3' })
  await squashMerge('squashed')
  const remove = (...args: [string, Parameters<typeof git.deleteLocalBranch>[2]?]) =>
    outcomeOf(git.deleteLocalBranch(repoId, ...args))

  await expect(git.deleteLocalBranch(repoId, 'squashed')).rejects.toMatchObject({
    code: 'checked-out',
    data: { worktreePath: squashed.at },
  })
  // Detaching the worktree releases the branch, and the refusal as 'checked-out' no longer applies
  // to the calls below.
  await squashed.run('switch', '--detach')
  expect(await git.checkBranchLanded(repoId, 'squashed')).toMatchObject({ landed: true })
  // The calls run one after another, and the last is the one that deletes. Force gets past a
  // missing merge, but not past the protection of the base, requireLanded, or an expected commit
  // that differs from the branch's tip. The name '--all' is turned down as invalid, since git
  // would read it as an option.
  expect([
    await remove('main', { force: true }),
    await remove('--all'),
    await remove('open'),
    await remove('open', { force: true, requireLanded: true }),
    await remove('open', { force: true, expected: await repository.git('rev-parse', 'main') }),
    await remove('squashed', { force: true, requireLanded: true }),
  ]).toEqual(['base-branch', 'invalid_request', 'BRANCH_NOT_MERGED', 'not-landed', 'moved', 'ok'])
  expect(await repository.git('branch', '--format=%(refname:short)')).toBe('main\nopen')
})

test.each([{}, { force: true, unlessLost: true }])(
  'a branch is not taken for pushed once its remote has let go of it: %j',
  async (options) => {
    const { git, repoId, repository, remote } = await openWithRemote()
    // With this setting a fetch also drops the tracking refs of branches that the remote no longer
    // has, so the handler cannot rely on them to outlast its own question to the remote.
    await repository.git('config', 'fetch.prune', 'true')
    const branches = ['kept', 'squashed', 'gone', 'rewritten']
    for (const branch of branches) {
      await repository.addBranch(branch, { [branch]: 'work' })
      await repository.git('push', '--set-upstream', 'origin', branch)
    }
    using colleague = await cloneRepository(remote)
    await colleague.git('merge', '--squash', 'origin/squashed')
    await colleague.commit({}, 'Squashed')
    // One push creates all the cases. The work of squashed lands in main before its branch goes,
    // gone is simply deleted, and rewritten is forced back to the commit before the squash,
    // without its work. Nothing is fetched here, so the local tracking refs still claim that all
    // four are pushed.
    await colleague.git('push', '--force', 'origin', 'HEAD:main', 'HEAD~:rewritten', ':squashed', ':gone')
    const outcomes = []
    for (const branch of branches) outcomes.push(await outcomeOf(git.deleteLocalBranch(repoId, branch, options)))
    expect(outcomes).toEqual(['ok', 'ok', 'BRANCH_NOT_MERGED', 'BRANCH_NOT_MERGED'])
  },
)

test('of branches that each hold the only other copy of their work, the last one stays', async () => {
  const { git, repoId, repository } = await openWithRemote()
  await repository.addBranch('one', { a: 'work' })
  const expected = await repository.git('rev-parse', 'one')
  for (const branch of ['two', 'three']) await repository.git('branch', branch, 'one')
  const remove = (branch: string, options: object) =>
    outcomeOf(git.deleteLocalBranch(repoId, branch, { force: true, expected, ...options }))
  const options = { unlessLost: true }
  // The deletions start together, but each has to take the earlier ones into account. Were they
  // checked side by side, each of the three would find another branch with the same commit, and
  // the last copy would be lost.
  const outcomes = await Promise.all(['one', 'two', 'three'].map((branch) => remove(branch, options)))
  expect(outcomes).toEqual(['ok', 'ok', 'BRANCH_NOT_MERGED'])
  // Without unlessLost, force deletes the branch although no other one holds its commit.
  expect(await remove('three', {})).toBe('ok')
})

test.each(['pruned', 'without an upstream'])(
  'a branch whose remote has let go of it stays where it is %s',
  async (state) => {
    const { git, repoId, repository, remote } = await openWithRemote()
    await repository.addBranch('topic', { a: 'work' })
    const expected = await repository.git('rev-parse', 'topic')
    // In the second case the push sets no upstream, so there is no setting that leads from the
    // branch to its counterpart on the remote.
    await repository.git('push', ...(state === 'pruned' ? ['--set-upstream'] : []), 'origin', 'topic')
    using colleague = await cloneRepository(remote)
    await colleague.git('push', 'origin', ':topic')
    // After this fetch origin/topic is gone. In the other case it is still there and makes the
    // commit look published, although the remote has dropped it.
    if (state === 'pruned') await repository.git('fetch', '--prune')
    const options = { force: true, unlessLost: true, expected }
    expect(await outcomeOf(git.deleteLocalBranch(repoId, 'topic', options))).toBe('BRANCH_NOT_MERGED')
  },
)

test('a branch stays while nobody can tell whether its remote still has its commits', async () => {
  const { git, repoId, repository, remote, folder } = await openWithRemote()
  await repository.addBranch('topic', { a: 'work' })
  await repository.git('push', '--set-upstream', 'origin', 'topic')
  using colleague = await cloneRepository(remote)
  await colleague.git('push', '--force', 'origin', 'HEAD:topic')
  await colleague.commit({ b: 'other work' })
  // The remote's topic now ends at a commit that this repository has never received. Its hash
  // alone does not tell whether it contains the local work; for that the commits have to be
  // fetched.
  await colleague.git('push', '--force', 'origin', 'HEAD:topic')
  // It lists its branches, and then fails to send any.
  const once = `[ ! -e '${folder}/asked' ] && touch '${folder}/asked' && git-upload-pack`
  // Git runs this command through a shell and appends the path of the remote, so git-upload-pack
  // has to stand last. The first call creates the file and is served; a second one finds the file
  // and ends with an error.
  await repository.git('config', 'remote.origin.uploadpack', once)
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'topic'))).toBe('work-unknown')
  // Here not even the list of branches can be had. The outcome is the same, as both cases leave
  // the question open, and just force decides it.
  await repository.git('remote', 'set-url', 'origin', '/nowhere')
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'topic'))).toBe('work-unknown')
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'topic', { force: true }))).toBe('ok')
})

test('branches that are deleted together ask their remote once, and its answer counts however late it comes', async () => {
  const { git, repoId, repository, remote, folder } = await openWithRemote()
  for (const branch of ['one', 'two', 'gone', 'three']) {
    await repository.addBranch(branch, { [branch]: 'work' })
    await repository.git('push', '--set-upstream', 'origin', branch)
  }
  using colleague = await cloneRepository(remote)
  await colleague.git('push', 'origin', ':gone')
  const [asked, mayEnd] = [join(folder, 'asked'), join(folder, 'end')]
  const silence = `echo >> '${asked}'; while [ ! -e '${mayEnd}' ]; do sleep 0.05; done; git-upload-pack`
  // Each call adds a line to one file, which counts the questions, and then blocks until the other
  // file exists. The test can so hold the answer back for as long as it needs.
  await repository.git('config', 'remote.origin.uploadpack', silence)
  const remove = (branch: string) => outcomeOf(git.deleteLocalBranch(repoId, branch))
  // Just these two timer functions are replaced, so the git processes and file access run on in
  // real time while the handler's waiting can be cut short.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const first = remove('one')
  // The clock may be moved only once the remote has been asked; before that there would be no
  // running question whose wait could end.
  await vi.waitFor(() => expect(existsSync(asked)).toBe(true), { timeout: 10_000 })
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  // The first deletion gives up waiting, and the second gets no answer either. The file still
  // holds a single line, so the second did not start a question of its own while the first was
  // open.
  expect([await first, await remove('two')]).toEqual(['work-unknown', 'work-unknown'])
  expect(readFileSync(asked, 'utf8')).toBe('\n')

  // Releases the blocked command, so the answer to the first question arrives long after the
  // deletion that asked for it has returned.
  writeFileSync(mayEnd, '')
  // An attempt may delete the branch, and then the next one would have nothing to try. It is
  // therefore made again from origin/gone, which by git's default also sets its upstream.
  const removeGone = async () => {
    if (!(await repository.git('branch', '--list', 'gone'))) await repository.git('branch', 'gone', 'origin/gone')
    return remove('gone')
  }
  await expect.poll(removeGone, { timeout: 20_000 }).toBe('BRANCH_NOT_MERGED')
  const before = readFileSync(asked, 'utf8')
  // The late answer is in by now and covers this branch too: it is deleted, and the file has
  // gained no line, so the remote was not asked again.
  expect([await remove('three'), readFileSync(asked, 'utf8')]).toEqual(['ok', before])
})

test('a branch that was published after the last deletion can be deleted', async () => {
  const { git, repoId, repository } = await openWithRemote()
  const publish = async (branch: string) => {
    await repository.addBranch(branch, { [branch]: 'work' })
    await repository.git('push', '--set-upstream', 'origin', branch)
  }
  await publish('one')
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'one'))).toBe('ok')
  // This branch reaches the remote after the first deletion has asked about its branches. An
  // answer remembered from then does not contain it, and that must not be read as the remote
  // having dropped it.
  await publish('two')
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'two'))).toBe('ok')
})

test('what a remote has said counts no longer once the clock was set back', async () => {
  const { git, repoId, repository, remote } = await openWithRemote()
  for (const branch of ['one', 'two']) {
    await repository.addBranch(branch, { [branch]: 'work' })
    await repository.git('push', '--set-upstream', 'origin', branch)
  }
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'one'))).toBe('ok')
  using colleague = await cloneRepository(remote)
  await colleague.git('push', 'origin', ':two')
  // Sets the date back by 3,600,000 ms, one hour. The answer from the first deletion now lies in
  // the future: its age would be about minus one hour, below any upper limit, so a check for too
  // old alone would go on using it, with two still listed.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'two'))).toBe('BRANCH_NOT_MERGED')
})

test('a remote that takes long to send all that was merged is still asked about the next branch', async () => {
  const { git, repoId, repository, remote, folder } = await openWithRemote()
  for (const branch of ['one', 'two']) {
    await repository.addBranch(branch, { [branch]: 'work' })
    await repository.git('push', '--set-upstream', 'origin', branch)
  }
  using colleague = await cloneRepository(remote)
  await colleague.git('push', 'origin', ':one', ':two')
  const [asked, mayEnd] = [join(folder, 'asked'), join(folder, 'end')]
  const slow = `echo >> '${asked}'; [ $(wc -l < '${asked}') != 2 ] || until [ -e '${mayEnd}' ]; do sleep 0.05; done; git-upload-pack`
  // The line count picks out the second call, which waits for the file; the first and any after
  // the second are served at once. So the remote answers one question quickly and then stalls on
  // the next.
  await repository.git('config', 'remote.origin.uploadpack', slow)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const first = outcomeOf(git.deleteLocalBranch(repoId, 'one'))
  // Two lines mean that the first call is through and the second is hanging. Moving the clock
  // before that would not cut off the slow transfer.
  await vi.waitFor(() => expect(readFileSync(asked, 'utf8')).toBe('\n\n'), { timeout: 10_000 })
  vi.advanceTimersByTime(10_000)
  vi.useRealTimers()
  // Neither outcome is 'work-unknown': the stalled call neither blurs the answer for one nor keeps
  // the remote from being asked about two.
  const outcomes = [await first, await outcomeOf(git.deleteLocalBranch(repoId, 'two'))]
  expect(outcomes).toEqual(['BRANCH_NOT_MERGED', 'BRANCH_NOT_MERGED'])
  // Lets the command that is still waiting come to an end, so that its loop does not outlive the
  // test.
  writeFileSync(mayEnd, '')
})

test('without a remote the local default branch is the base, and without that nothing is deleted', async () => {
  const { git, repoId, repository } = await openGitPage()
  await repository.git('branch', 'topic')
  expect(await git.listBranchInventory(repoId)).toMatchObject({ base: 'main', branches: [{ ahead: 0 }, { ahead: 0 }] })
  // The rename leaves no branch called main. HEAD now points at elsewhere, but that is not taken
  // as a base, and without one there is nothing to measure topic against.
  await repository.git('branch', '-m', 'main', 'elsewhere')
  expect(await outcomeOf(git.deleteLocalBranch(repoId, 'topic'))).toBe('base-unresolvable')
})

test('a remote branch is deleted only at the commit that was seen', async () => {
  const { git, repoId, repository, remote } = await openWithRemote()
  const expected = await repository.git('rev-parse', 'main')
  // Puts the same commit under four further branch names and one tag, so the expected hash fits
  // each of them until the colleague moves one and deletes another.
  await repository.git('push', 'origin', 'main:moved', 'main:gone', 'main:seen', 'main:plain', 'main:refs/tags/v1')
  using colleague = await cloneRepository(remote)
  await colleague.commit({ a: '1' })
  await colleague.git('push', 'origin', 'HEAD:moved', ':gone')

  const outcomes = []
  for (const branch of ['moved', 'gone', 'seen', 'main'])
    outcomes.push(await outcomeOf(git.deleteRemoteBranch(repoId, branch, 'origin', { expected })))
  // The branch that has moved on is kept, since its new commit was never seen here. One that is
  // already gone counts as deleted, and the base is refused even at the expected commit.
  expect(outcomes).toEqual(['moved', 'ok', 'ok', 'base-branch'])
  await git.deleteRemoteBranch(repoId, 'plain', 'origin')
  // The outcome is left open; what counts is the list below, in which v1 must remain, because a
  // tag is not to be deleted under the name of a branch.
  await outcomeOf(git.deleteRemoteBranch(repoId, 'v1', 'origin'))
  await expect(git.deleteRemoteBranch(repoId, 'moved', 'other')).rejects.toThrow("Unknown remote: 'other'")
  const listRefs = (at: string) => repository.git('-C', at, 'for-each-ref', '--format=%(refname:short)')
  expect(await listRefs(remote)).toBe('main\nmoved\nv1')
  // The tracking refs have to go as well, including that of gone, which the colleague had already
  // deleted on the remote.
  expect(await listRefs(repository.path)).not.toMatch(/gone|seen|plain/)
})

test("a repository's own folder is known as such where its git directory lies elsewhere", async () => {
  const { git, path, repoId, repository, folder } = await openGitPage()
  // Moves the git directory to store and leaves a small .git file in its place. The parent of the
  // git directory is now folder and not the repository's path, so the main worktree cannot be told
  // by that parent.
  await repository.git('init', '--separate-git-dir', join(folder, 'store'))
  const own = { isMainWorktree: true, branch: 'main' }
  expect(await git.inspectWorktreeDeletion(path, repoId, path)).toMatchObject(own)
  const { entries } = await git.listWorktreeInventory({ forceRefresh: true })
  expect(entries).toMatchObject([{ path, guard: own }])
})

test('beside a bare repository, the worktree by which it was added stays, and that of the default branch is known', async () => {
  const { app, git, path, repository, folder } = await openGitPage()
  const [bare, own, other] = ['bare', 'own', 'other'].map((name) => join(folder, name)) as [string, string, string]
  await repository.git('clone', '--quiet', '--bare', path, bare)
  // Without a branch argument git goes by the last part of the path: own and other get new
  // branches of those names, while the main folder added next checks out the branch that the bare
  // clone already has.
  for (const place of [own, other]) await repository.git('-C', bare, 'worktree', 'add', '--quiet', place)
  await repository.git('-C', bare, 'worktree', 'add', '--quiet', join(folder, 'main'))
  // The repository is registered by one of its worktrees. This makes own take the part of the main
  // worktree, which neither a reclaim nor a forced deletion may remove.
  const { id: repoId } = await app.addRepo({ path: own })
  await app.trustLocations([{ kind: 'repo', id: repoId }])
  const { entries } = await git.listWorktreeInventory()
  // The page's first repository is in the inventory too and has a base of its own, so the entries
  // are narrowed to this one.
  expect(entries.filter((entry) => entry.repoId === repoId && entry.isBase)).toMatchObject([{ branch: 'main' }])
  const answer = await git.reclaimWorktrees([own, other].map((worktreePath) => ({ repoId, worktreePath })))
  expect(answer).toMatchObject({ removed: [{ worktreePath: other }], skipped: [{ kind: 'main-worktree' }] })
  expect(await outcomeOf(git.deleteWorktree(own, repoId, own, { force: true }))).not.toBe('ok')
  expect(existsSync(own)).toBe(true)
})

test('the guard counts the work in a submodule that no status of the worktree shows', async () => {
  const { git, path, repoId, repository, remote, addWorktree } = await openWithRemote()
  // Git by default refuses to clone submodules from local paths. The option is passed along with
  // the command because it has to reach the clone that git starts for the submodule.
  const submodule = ['-c', 'protocol.file.allow=always', 'submodule']
  await repository.git(...submodule, 'add', remote, 'library')
  // With ignore set to dirty, git status says nothing of edited files inside the submodule, so the
  // guard has to look into it itself.
  await repository.git('config', '--file=.gitmodules', 'submodule.library.ignore', 'dirty')
  await repository.commit({})
  const { at, run, commit } = await addWorktree('topic')
  await run(...submodule, 'update', '--init')
  const counted = async () => {
    const { uncommittedFiles, unpushed } = await git.inspectWorktreeDeletion(path, repoId, at)
    // An unreadable worktree yields a word in place of a number, so a failed look cannot pass for
    // a count.
    return unpushed.kind === 'unavailable' ? unpushed.kind : uncommittedFiles
  }
  expect(await counted()).toBe(0)
  writeFiles(at, { 'library/README.md': 'edited' })
  expect(await counted()).toBe(1)
  await run('-C', 'library', '-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '-am', 'Only here')
  // Records the submodule's new commit in topic, which leaves the status empty. The commit's
  // content still exists just in the submodule's repository, so the count stays at 1.
  await commit({})
  expect([await run('status', '--porcelain'), await counted()]).toEqual(['', 1])
})

test('a worktree stays while a repository that was committed with it holds the only copy of its commits', async () => {
  const { git, path, repoId, remote, addWorktree } = await openWithRemote()
  const { at, run, commit } = await addWorktree('topic')
  await run('init', '--quiet', 'tool')
  const inTool = (...args: string[]) =>
    run('-C', 'tool', '-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args)
  await inTool('commit', '--quiet', '--allow-empty', '-m', 'Only here')
  // Adding the folder records just the hash of tool's commit, with no .gitmodules entry. The
  // status is empty and git knows no submodule here, yet the sole copy of that commit lies in this
  // worktree.
  await commit({})
  const counted = async () => (await git.inspectWorktreeDeletion(path, repoId, at)).uncommittedFiles
  expect([await run('status', '--porcelain'), await counted()]).toEqual(['', 1])
  await inTool('remote', 'add', 'origin', remote)
  // The full ref name is needed because HEAD stands for a commit here and the branch is new on the
  // remote. Once it is there, the count drops to 0 and the deletion goes through.
  await inTool('push', '--quiet', 'origin', 'HEAD:refs/heads/tool')
  expect([await counted(), await outcomeOf(git.deleteWorktree(path, repoId, at)), existsSync(at)]).toEqual([
    0,
    'ok',
    false,
  ])
})

test('a worktree stays while a repository in one of its ignored folders holds work of its own', async () => {
  const { git, path, repoId, remote, addWorktree } = await openWithRemote()
  // The pattern hides the folder from git status, so the clone made in it next is found just by a
  // search that does not stop at ignored folders.
  const { at, run } = await addWorktree('topic', { '.gitignore': 'tried' })
  await run('clone', '--quiet', remote, 'tried/library')
  const inLibrary = (...args: string[]) =>
    run('-C', 'tried/library', '-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args)
  const counted = async () => (await git.inspectWorktreeDeletion(path, repoId, at)).uncommittedFiles
  // The counts are taken at three points: 0 for a fresh clone that the remote can replace, 1 for
  // an edited file, and 1 again once the edit has become a commit that was not pushed.
  const counts = [await counted()]
  writeFiles(at, { 'tried/library/README.md': 'edited' })
  counts.push(await counted())
  await inLibrary('commit', '--quiet', '--all', '-m', 'Only here')
  counts.push(await counted())
  expect([counts, await outcomeOf(git.deleteWorktree(path, repoId, at)), existsSync(at)]).toEqual([
    [0, 1, 1],
    'COMMAND_FAILED',
    true,
  ])
  await inLibrary('push', '--quiet', 'origin', 'HEAD:refs/heads/kept')
  expect([await outcomeOf(git.deleteWorktree(path, repoId, at)), existsSync(at)]).toEqual(['ok', false])
})

test('what git merely ignores keeps no worktree, and is named with its size where that is large', async () => {
  const { git, path, repoId, repository, addWorktree } = await openWithRemote()
  await repository.commit({ '.gitignore': '.env\ndata/\nnode_modules/' })
  const { at } = await addWorktree('topic')
  writeFiles(at, { '.env': 'KEY=mine', 'data/set.bin': '', 'node_modules/library/large.bin': '' })
  const large = 300 * 1024 * 1024
  // Lengthens the empty file to 300 MiB, 314,572,800 bytes, by setting its size instead of writing
  // that much content. Although it is large, node_modules is not reported.
  truncateSync(join(at, 'node_modules/library/large.bin'), large)
  const inspect = () => git.inspectWorktreeDeletion(path, repoId, at)
  expect(await inspect()).not.toHaveProperty('largeRemains')
  truncateSync(join(at, 'data/set.bin'), large)
  // The sum is 314,572,800 plus the 8 bytes of .env, so 314,572,808. The small file adds to the
  // size but is not named, and node_modules enters neither the names nor the sum.
  const largeRemains = { names: ['data/'], bytes: large + 'KEY=mine'.length }
  expect(await inspect()).toMatchObject({ uncommittedFiles: 0, largeRemains })
  expect([await outcomeOf(git.deleteWorktree(path, repoId, at)), existsSync(at)]).toEqual(['ok', false])
})

test('edits that git was told to overlook keep a worktree, and files outside of a sparse checkout do not', async () => {
  const { git, path, repoId, repository, addWorktree } = await openWithRemote()
  // The second name has a space and a letter outside ASCII, which git by default puts in quotes
  // and escapes when it prints paths. Taken from such output as it stands, the name would match no
  // file.
  await repository.commit({ 'settings.json': 'base', 'notes é.md': 'base', 'left/out': '' })
  const { at, run } = await addWorktree('topic')
  await run('update-index', '--assume-unchanged', 'settings.json')
  // The flag tells git not to expect the file in the worktree, as in a sparse checkout. Left/out
  // is then removed and must not count as a deletion, while an edited file with the same flag has
  // to.
  await run('update-index', '--skip-worktree', 'notes é.md', 'left/out')
  rmSync(join(at, 'left/out'))
  const counted = async () => (await git.inspectWorktreeDeletion(path, repoId, at)).uncommittedFiles
  expect(await counted()).toBe(0)

  writeFiles(at, { 'settings.json': 'mine', 'notes é.md': 'mine' })
  expect([await run('status', '--porcelain'), await counted()]).toEqual(['', 2])
  expect(await outcomeOf(git.deleteWorktree(path, repoId, at))).not.toBe('ok')
  expect(existsSync(join(at, 'settings.json'))).toBe(true)
})

test('a worktree with submodules is deleted once they hold nothing of their own', async () => {
  const { git, path, repoId, repository, remote, addWorktree } = await openWithRemote()
  const submodule = ['-c', 'protocol.file.allow=always', 'submodule']
  // Remembers the commit before the submodule was added. Checking it out later is what takes the
  // submodule's folder out of the worktree.
  const plain = await repository.git('rev-parse', 'HEAD')
  await repository.git(...submodule, 'add', remote, 'deps/library')
  await repository.commit({})
  const { at, run } = await addWorktree('topic')
  await run(...submodule, 'update', '--init')
  const inLibrary = (...args: string[]) =>
    run('-C', 'deps/library', '-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args)
  await inLibrary('commit', '--allow-empty', '-m', 'Only here')
  const deletion = () => outcomeOf(git.deleteWorktree(path, repoId, at))

  // The submodule is nowhere to be seen, and its commit only in the worktree's git directory.
  await run('-c', 'submodule.recurse=true', 'checkout', '--force', '--detach', plain)
  expect([await run('status', '--porcelain'), await deletion()]).toEqual(['', 'COMMAND_FAILED'])

  // Brings the submodule's folder back, without which the next command would have no place to run
  // in.
  await run('-c', 'submodule.recurse=true', 'checkout', 'topic')
  await inLibrary('push', 'origin', 'HEAD:refs/heads/kept')
  expect([await deletion(), existsSync(at)]).toEqual(['ok', false])
})

test('a branch that a worktree is rebasing counts as checked out', async () => {
  const { git, repoId, repository, addWorktree } = await openWithRemote()
  const { at, run } = await addWorktree('topic', { 'README.md': 'theirs' })
  const expected = await run('rev-parse', 'HEAD')
  await repository.commit({ 'README.md': 'ours' })
  // The rebase stops at the conflict in README.md and git ends with an error, which is expected
  // and swallowed. Until it is finished, HEAD is detached and topic keeps its old tip, so the
  // expected hash still fits and the refusal comes from the checkout alone.
  await run('rebase', 'main').catch(() => {})
  await expect(git.deleteLocalBranch(repoId, 'topic', { force: true, expected })).rejects.toMatchObject({
    code: 'checked-out',
    data: { worktreePath: at },
  })
})

test('a branch with nothing ahead has landed only if it ever had work of its own', async () => {
  const { root, path, repository, addWorktree } = await openWithRemote()
  await addWorktree('merged', { a: '1' })
  await addWorktree('empty')
  // The branch once had a commit, but the reset throws it away and nothing of it reached main. It
  // therefore counts as untouched, like one that never had any.
  await (await addWorktree('dropped', { b: '2' })).run('reset', '--hard', 'main')
  await repository.git('merge', 'merged')
  // To git, the tag comes before the branch.
  await repository.git('tag', 'main', 'empty')
  // With a plain name git would take the tag main, which sits at the starting commit, and merged
  // would seem one ahead of it. The answer 'landed' shows that the name is read as a branch.
  const landed = async (branch: string) => (await root.lib.forRepo(path).landed.findUnlandedOf(branch, 'main')).is
  expect(await Promise.all(['merged', 'empty', 'dropped', 'main'].map(landed))).toEqual([
    'landed',
    ...Array.from({ length: 3 }, () => 'untouched'),
  ])
})
