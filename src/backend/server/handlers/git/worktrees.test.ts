/*
 * Tests how worktrees are made, adopted, made again, deleted and replaced by a pull request's
 * head, with real repositories and folders on disk. A test starts from `openGitPage`, or from
 * `openWithWorktree` where it needs a `topic` worktree to begin with. It acts through the page's
 * `git` and `app` or the back end's `root`, and then compares the answer with what plain git, the
 * database and the files say. Most of the cases put something in the way first, such as a hook, a
 * lock, a lost folder or a write at a bad moment, and check that no work is lost.
 */
import {
  appendFileSync,
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  unlinkSync,
  writeSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { taskLockReason } from '#common/git/worktree-lock-reason.ts'
import { readTrackingRefReflog, resolveForkRemote } from '#backend/repos/worktrees/pull-request-branch.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { isProcessAlive } from '#test/kit/processes.ts'
import { cloneRepository } from '#test/kit/repositories.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import { installHook, openGitPage, outcomeOf } from './testing/git-page.ts'

/**
 * Extends the page with a worktree on `topic` that was made through the service, so that its
 * database row has a base and a maker like any other.
 */
async function openWithWorktree() {
  const page = await openGitPage()
  const { git, path, repoId, folder, root } = page
  const at = join(folder, 'worktrees', 'topic')
  const { worktrees } = await git.createWorktree(path, repoId, { path: at, branch: 'topic', baseBranch: 'main' })
  // The main worktree comes first in the list, so the new one is at index 1.
  const { id } = worktrees[1]!
  // Reads the database anew at each call, so that a test sees what a sweep or a deletion has
  // written in the meantime.
  const row = () => root.db.listWorktrees(repoId).find((known) => known.id === id)
  return { ...page, at, id, row, inWorktree: (...args: string[]) => page.repository.git('-C', at, ...args) }
}

// The path is asked for through a link, but the worktree is listed under the folder that the link
// leads to: `link/x` becomes `real/x`.
test('a worktree is made, recorded and announced, also behind a link', async () => {
  const { git, path, repoId, folder, root, record, repository } = await openGitPage()
  const announced = record('worktrees-changed')
  mkdirSync(join(folder, 'real'))
  symlinkSync(join(folder, 'real'), join(folder, 'link'))
  const request = { path: join(folder, 'link/x'), branch: 'x/a', baseBranch: 'main' }
  const { worktrees, adopted } = await git.createWorktree(path, repoId, request)

  const head = await repository.git('rev-parse', 'HEAD')
  expect(worktrees).toMatchObject([
    { path, branch: 'main', isMainWorktree: true },
    { path: join(folder, 'real/x'), branch: 'x/a', head, repoId, isMainWorktree: false, bare: false },
  ])
  expect(root.db.listWorktrees(repoId)).toContainEqual(
    expect.objectContaining({ id: worktrees[1]!.id, base: 'main', createdBy: 'user' }),
  )
  // The same request a second time finds its own worktree and adopts it. The list, ids included,
  // stays the same.
  expect([adopted, await git.createWorktree(path, repoId, request)]).toEqual([false, { worktrees, adopted: true }])
  // The discovery after the start may announce too, whenever it comes.
  expect([announced.at(-1), await git.discoverWorktrees(path, repoId)]).toEqual([
    { repoPath: path, worktrees },
    worktrees,
  ])
})

// A fresh checkout can count as modified when the committed bytes contradict the attributes. Such
// a worktree would look dirty from its first moment, and a deletion would ask about changes that
// nobody made.
test('a new worktree has no changes where the line ends of a file are not as they should be', async () => {
  const { git, path, repoId, folder, repository } = await openGitPage({ windows: 'a\r\n' })
  // The attribute is set after the commit, so the stored file has CRLF where `text` wants LF. It
  // is in `.git/info`, which leaves the commit and the status of the repository as they are.
  writeFiles(path, { '.git/info/attributes': 'windows text' })
  const at = join(folder, 'topic')
  await git.createWorktree(path, repoId, { path: at, branch: 'topic' })
  expect((await git.status(at)).unstaged).toEqual([])
  expect(await repository.git('-C', at, 'status', '--porcelain')).toBe('')
  await git.deleteWorktree(path, repoId, at)

  // The counterpart: a hook that really changes the text from `a` to `b` must still show up, or
  // the remedy for line ends would hide true edits. `String.raw` leaves the escapes for the
  // shell's `printf`.
  installHook(repository, 'post-checkout', String.raw`printf 'b\r\n' > windows`)
  await git.createWorktree(path, repoId, { path: at, branch: 'other' })
  expect(await repository.git('-C', at, 'status', '--porcelain')).toBe(' M windows')
})

// The row is found by an id that stays the same for the same place, so what belonged to the
// earlier worktree has to be cleared from it explicitly.
test('a worktree at the place of a deleted one inherits neither its base nor who made it', async () => {
  const { git, root, path, repoId, repository, at, row } = await openWithWorktree()
  await root.discovery.sweep(repoId)
  // A sweep that is asked for during another one runs after it.
  await vi.waitFor(() => expect(row()?.gitDirId).toBeTruthy())
  // Nothing sees the place without a worktree.
  await repository.git('worktree', 'remove', at)
  // Made by plain git behind the service's back, at the same path. The sweep can't know its base
  // or its maker, so both must become null instead of keeping `main` and `user`.
  await repository.git('worktree', 'add', '--quiet', '-b', 'another', at)
  await root.discovery.sweep(repoId)
  await vi.waitFor(() => expect(row()).toMatchObject({ branch: 'another', base: null, createdBy: null, goneAt: null }))

  // Gives the row values that the next worktree must not take over. After a deletion and a new
  // creation through the service, the base is `main` again, the maker is the user and the session
  // is gone.
  root.db.upsertWorktree({ ...row()!, base: 'another', createdBy: 'agent', sessionId: 's' })
  await git.deleteWorktree(path, repoId, at)
  await git.createWorktree(path, repoId, { path: at, branch: 'third', baseBranch: 'main' })
  await root.discovery.sweep(repoId)
  expect(row()).toMatchObject({ branch: 'third', base: 'main', createdBy: 'user', sessionId: null })
})

test('worktrees that git refuses to list come with its reason', async () => {
  const { git, path, repoId } = await openGitPage()
  // A section header without its closing bracket makes git refuse the whole config, so the listing
  // fails before it finds anything.
  writeFiles(path, { '.git/config': '[core' })
  await expect(git.discoverWorktrees(path, repoId)).rejects.toThrow('bad config line')
})

// Git reports a failure in both cases, so the exit code alone can't decide. What counts is whether
// the checkout is complete.
test('a worktree whose hook fails is made all the same, and one that lacks a file is not', async () => {
  const { git, path, repoId, folder, repository } = await openGitPage({ a: '', '.gitattributes': 'b filter=missing\n' })
  const create = (branch: string) => git.createWorktree(path, repoId, { path: join(folder, branch), branch })
  installHook(repository, 'post-checkout', 'exit 2')
  expect(await create('hooked')).toMatchObject({ adopted: false, worktrees: [{}, { branch: 'hooked' }] })
  // The file is committed while its filter is still undefined, which git tolerates. Only then is
  // the filter given a command that fails and marked as required, so that the checkout of `b`
  // breaks in the new worktree.
  await repository.commit({ b: '' })
  for (const setting of ['smudge=false', 'required=true'])
    await repository.git('config', ...`filter.missing.${setting}`.split('='))
  await expect(create('partial')).rejects.toThrow('external filter')
})

// Goes through what can be found at the requested path: a worktree, a folder that git has
// forgotten, a stranger's folder, a file in the way, and no obstacle at all.
test('what is at the path already is adopted, moved aside or left alone', async () => {
  const { git, path, repoId, folder, repository, at, inWorktree } = await openWithWorktree()
  const create = (branch: string, more = {}) => git.createWorktree(path, repoId, { path: at, branch, ...more })
  // On a detached head the adopted worktree has no branch to lose, so it can be put on the new
  // branch `second`.
  await inWorktree('switch', '-q', '--detach')
  expect([(await create('second')).adopted, await inWorktree('branch', '--show-current')]).toEqual([true, 'second'])
  // The full ref name has to be understood as the branch `topic`, not as a new branch of that long
  // name.
  await create('refs/heads/topic', { mode: 'adopt-or-create-existing' })
  await expect(create('third', { mode: 'create-from-remote' })).rejects.toThrow(
    'refusing to adopt for create-from-remote',
  )
  expect(await inWorktree('branch', '--show-current')).toBe('topic')

  writeFiles(at, { unsaved: 'work' })
  // Without its administrative folder the worktree is unknown to git, while its files are still
  // there. They are moved aside, and `earlierFiles` says where to.
  rmSync(join(path, '.git/worktrees/topic'), { recursive: true })
  const { adopted, earlierFiles } = await create('fourth')
  expect(adopted).toBe(false)
  expect(readFileSync(join(earlierFiles!, 'unsaved'), 'utf8')).toBe('work')

  writeFiles(folder, { 'mine/notes': '' })
  // A folder without a trace of a worktree may be anyone's, so it is neither adopted nor moved.
  await expect(create('fifth', { path: join(folder, 'mine') })).rejects.toMatchObject({ code: 'WORKTREE_PATH_EXISTS' })
  await expect(create('sixth', { path: join(folder, 'mine/notes/below') })).rejects.toThrow('Unable to create worktree')
  await expect(create('second', { path: join(folder, 'free') })).rejects.toThrow('already exists')
  expect(await outcomeOf(create('main', { path: join(folder, 'free'), mode: 'adopt-or-create-existing' }))).toBe(
    'BRANCH_IN_USE',
  )
  // The refused requests left no branch behind: `third`, `fifth` and `sixth` are missing from the
  // list.
  expect(await repository.git('branch', '--format=%(refname:short)')).toBe('fourth\nmain\nsecond\ntopic')
})

// Takes away more with each step: first nothing, then the folder, then the branch too, then also
// the recorded head and base. What can still be found decides where the new worktree begins.
test('a worktree that was deleted by hand is made again from what is left of it', async () => {
  const { git, root, path, repoId, repository, at, id, row, inWorktree } = await openWithWorktree()
  const recreate = () => git.recreateWorktree(path, repoId, id)
  await inWorktree('commit', '--allow-empty', '-m', 'Work')
  const tip = await inWorktree('rev-parse', 'HEAD')
  expect(await recreate()).toMatchObject({ adopted: true })

  // The lock has to give way here, since git doesn't make a worktree at a missing but locked place
  // without being forced.
  await root.git.worktreeLock(path, at, taskLockReason('t'))
  rmSync(at, { recursive: true })
  expect(await recreate()).toMatchObject({ adopted: false, branchRecreated: false, worktrees: [{}, { id, head: tip }] })

  // Deletes the worktree and its branch, then restores the row as it was before, with the given
  // changes. So a test can choose what the service still remembers.
  const loseBranch = async (changes = {}) => {
    const known = row()!
    await git.deleteWorktree(path, repoId, at)
    await repository.git('branch', '-D', 'topic')
    // Only now, or a sweep would put the true head back.
    root.db.upsertWorktree({ ...known, ...changes })
  }
  // The recorded head still exists as a commit, so the branch returns at that commit and doesn't
  // count as begun anew.
  await loseBranch()
  expect(await recreate()).toMatchObject({ branchRecreated: false, worktrees: [{}, { head: tip, branch: 'topic' }] })
  // Neither the recorded head nor the recorded base exists, so nothing of the old branch can be
  // found. It begins anew from `main`, and the answer says so.
  await loseBranch({ head: 'f'.repeat(40), base: 'vanished' })
  expect(await recreate()).toMatchObject({ branchRecreated: true, branchBase: 'main' })
  expect(row()).toMatchObject({ goneAt: null, recreatedAt: expect.any(String) })

  // Puts back a row from before the last commit, so that the recorded head is one commit behind.
  // The newer commit must win over the record, or making the worktree again would lose it.
  const beforeCommit = row()!
  await inWorktree('commit', '--allow-empty', '-m', 'Unseen')
  const unseen = await inWorktree('rev-parse', 'HEAD')
  root.db.upsertWorktree(beforeCommit)
  await git.deleteWorktree(path, repoId, at)
  await repository.git('branch', '-D', 'topic')
  expect(await recreate()).toMatchObject({ branchRecreated: false, worktrees: [{}, { head: unseen, branch: 'topic' }] })
  await expect(git.recreateWorktree(path, repoId, 'x')).rejects.toThrow('Unknown worktree: x')
})

// `git branch -D` also removes the `branch.topic` section from the config, and with it the
// upstream and the recorded base. Both have to be written again.
test('a pushed branch that is made again with its worktree has its base and its upstream again', async () => {
  const { git, root, path, repoId, repository, at, id, inWorktree } = await openWithWorktree()
  await inWorktree('commit', '--allow-empty', '-m', 'Work')
  await repository.addRemote()
  await git.deleteWorktree(path, repoId, at)
  await repository.git('branch', '-D', 'topic')
  await git.recreateWorktree(path, repoId, id)
  expect([
    await inWorktree('rev-parse', '--abbrev-ref', '@{upstream}'),
    await root.lib.forRepo(path).config.getQmConfig('branch.topic.qm-merge-base'),
  ]).toEqual(['origin/topic', 'main'])
})

// No ref but the worktree's own HEAD leads to this commit. Once that HEAD is replaced, git could
// collect it, so some branch has to hold it first.
test('making a worktree again keeps the commits that only its detached head held', async () => {
  const { git, path, repoId, repository, at, id, inWorktree } = await openWithWorktree()
  await inWorktree('switch', '-q', '--detach')
  await inWorktree('commit', '--allow-empty', '-m', 'On no branch')
  const tip = await inWorktree('rev-parse', 'HEAD')
  rmSync(at, { recursive: true })
  await git.recreateWorktree(path, repoId, id)
  // Any branch name will do: the pattern asks only that at least one branch contains the commit.
  expect([existsSync(at), await repository.git('branch', '--contains', tip)]).toEqual([
    true,
    expect.stringMatching(/\w/),
  ])
})

// A missing folder can mean a deleted worktree or a disk that is away. Making it again in the
// second case would cut the real one off from the repository.
test('a worktree whose disk is not connected is not made again, and is whole once the disk is back', async () => {
  const { git, path, repoId, at, id, inWorktree } = await openWithWorktree()
  writeFiles(at, { unsaved: '' })
  const disk = dirname(at)
  renameSync(disk, `${disk}-away`)
  // No folder can be made behind a link that leads nowhere.
  symlinkSync(`${disk}-unplugged`, disk)
  await expect(git.recreateWorktree(path, repoId, id)).rejects.toThrow('not connected')
  unlinkSync(disk)
  renameSync(`${disk}-away`, disk)
  // The status works and shows the unsaved file, so neither the folder nor git's own record of the
  // worktree was touched.
  expect(await inWorktree('status', '--porcelain')).toBe('?? unsaved')
})

// During a rebase HEAD is detached, so git's plain answer would be that the worktree is on no
// branch. The name has to come from the state of the rebase.
test('a worktree still has its branch while a rebase waits, also when it is made again', async () => {
  const { git, root, path, repoId, repository, at, id, row, inWorktree } = await openWithWorktree()
  await inWorktree('branch', '-m', 'ada/login')
  writeFiles(at, { clashing: 'theirs' })
  await inWorktree('add', '.')
  await inWorktree('commit', '-m', 'Work')
  const head = await repository.commit({ clashing: 'ours' })
  await expect(inWorktree('rebase', 'main')).rejects.toThrow('clashing')
  await root.discovery.sweep(repoId)
  // The recorded head is the tip of `main`, because the rebase stands there until its first commit
  // is applied.
  await vi.waitFor(() => expect(row()).toMatchObject({ head, branch: 'ada/login' }))

  rmSync(at, { recursive: true })
  expect(await git.recreateWorktree(path, repoId, id)).toMatchObject({ worktrees: [{}, { id, branch: 'ada/login' }] })
})

// The recreation is asked for while the lock is held and has to wait for it. If it ran at once, it
// would find the worktree still in place and answer `adopted: true`, just before the deletion.
test('a worktree that is still being cleaned up is made again after that', async () => {
  const { git, root, path, repoId, at, id } = await openWithWorktree()
  const { recreation } = await root.tasks.withRepoWorktreeLock(path, async () => {
    const asked = git.recreateWorktree(path, repoId, id)
    await git.deleteWorktree(path, repoId, at)
    // The promise is wrapped in an object on purpose. Returned bare, it would be awaited inside
    // the lock, and the recreation, which waits for that same lock, would never come to an end.
    return { recreation: asked }
  })
  expect(await recreation).toMatchObject({ adopted: false, worktrees: [{}, { id }] })
})

// Goes through the obstacles one after another. Some hold even with `force`: the main working
// tree, a worktree nested inside, and a lock that someone else has set.
test('deleting asks before it loses work or passes a lock', async () => {
  const { git, root, path, repoId, at, id, row, inWorktree, record } = await openWithWorktree()
  const task = root.db.createTask({ name: 'Task', prompt: '' })
  root.db.addTaskWorktree(task.id, repoId, id, 'topic', {})
  const failures = record('worktree-delete-failed')
  const remove = (options = {}) => git.deleteWorktree(path, repoId, at, options)
  await expect(git.deleteWorktree(path, repoId, path, { force: true })).rejects.toThrow(
    'Cannot delete the default working tree',
  )

  // The relative path is resolved inside the outer worktree, so removing that folder would take
  // the inner worktree along.
  await inWorktree('worktree', 'add', '--detach', 'inner')
  await expect(remove({ force: true })).rejects.toThrow('holds another worktree')
  await git.deleteWorktree(path, repoId, join(at, 'inner'))

  await inWorktree('worktree', 'lock', '--reason', 'on a stick', at)
  await expect(remove({ force: true })).rejects.toMatchObject({
    code: 'WORKTREE_LOCKED',
    data: { lockReason: 'on a stick' },
  })
  expect(failures.at(-1)).toMatchObject({ branch: 'topic', code: 'WORKTREE_LOCKED', lockReason: 'on a stick' })
  // False means that no new lock was set. The earlier one is still in place with its own reason.
  expect(await root.git.worktreeLock(path, at, 'again')).toBe(false)
  await root.git.worktreeUnlock(path, at)
  // A lock for a task is passed by that task alone. A request in the name of another one is
  // refused.
  await root.git.worktreeLock(path, at, taskLockReason(task.id))
  await expect(remove({ taskId: 'other' })).rejects.toThrow(`locked by Orvane for task ${task.id}`)

  writeFiles(at, { unsaved: '' })
  // The right task gets past the lock, but is still asked about uncommitted work.
  await expect(remove({ taskId: task.id })).rejects.toThrow('Uncommitted changes in worktree')
  await inWorktree('switch', '-q', '--detach')
  await inWorktree('add', '.')
  // Now the folder is clean, yet the commit is reachable from the detached HEAD alone and would be
  // lost with it.
  await inWorktree('commit', '-m', 'On no branch')
  await expect(remove({ taskId: task.id })).rejects.toThrow('commits that are on no branch')
  // After all these refusals the task is still bound and the row isn't marked as gone, so a
  // refused deletion leaves no trace.
  expect([root.db.boundTaskIds(id), row()?.goneAt]).toEqual([[task.id], null])

  // With `force` the task's lock and the commit on no branch no longer stop it.
  await remove({ force: true })
  expect([existsSync(at), root.db.boundTaskIds(id), root.db.listPendingWorktreeDeletions()]).toEqual([false, [], []])
  // The row outlives the worktree, with the time of its deletion, which is what allows it to be
  // made again later.
  expect([row()?.goneAt, (await git.discoverWorktrees(path, repoId)).length]).toEqual([expect.any(String), 1])
})

// A paused rebase keeps the changes it put aside in the worktree's administrative folder, which
// goes away with the worktree. They have to move to the stash, which all worktrees of a repository
// share.
test.each([
  { name: 'deleting a worktree', isGone: false },
  { name: 'deleting a worktree whose folder is gone', isGone: true },
  { name: 'making a worktree again', isGone: true, isMadeAgain: true },
])('$name keeps the changes that its paused rebase had put aside', async ({ isGone, isMadeAgain }) => {
  const { git, path, repoId, repository, at, id, inWorktree } = await openWithWorktree()
  await repository.commit({ a: 'main' })
  writeFiles(at, { a: 'topic', 'README.md': 'unsaved' })
  await inWorktree('add', 'a')
  await inWorktree('commit', '-m', 'Work')
  await git.rebase(at, 'main')
  // Settles the conflict with the version of HEAD. The worktree then has no changes of its own, so
  // nothing but the changes put aside could be lost, and a deletion without `force` isn't refused.
  await inWorktree('checkout', 'HEAD', '--', 'a')
  if (isGone) rmSync(at, { recursive: true })
  await (isMadeAgain ? git.recreateWorktree(path, repoId, id) : git.deleteWorktree(path, repoId, at))
  expect(await repository.git('show', 'stash:README.md')).toBe('unsaved')
})

// The deletion first takes the worktree from its task and then removes the folder. When the second
// step fails, the first has to be undone.
test('a deletion that fails gives the worktree back to its task, and never takes a stranger’s folder', async () => {
  const { git, root, path, repoId, folder, at, id, row } = await openWithWorktree()
  const task = root.db.createTask({ name: 'Task', prompt: '' })
  root.db.addTaskWorktree(task.id, repoId, id, 'topic', {})
  await root.git.worktreeLock(path, at, taskLockReason(task.id))
  const pending: unknown[] = []
  // As an agent would, between the check and the removal.
  root.events.once('task-resources-changed', () => {
    // Read while the deletion is under way: the pending entry holds the bindings and notes that
    // the row was marked as gone, which is what is needed to put both back.
    pending.push(...root.db.listPendingWorktreeDeletions())
    writeFiles(at, { late: '' })
  })
  await expect(git.deleteWorktree(path, repoId, at, { taskId: task.id })).rejects.toThrow(
    'Uncommitted changes in worktree',
  )
  expect(pending).toMatchObject([{ worktreeId: id, bindings: [{ taskId: task.id }], weTombstoned: true }])
  // Binding, row and lock are all as they were before the attempt.
  expect([root.db.boundTaskIds(id), row()?.goneAt, (await root.git.worktreeLockState(path, at)).locked]).toEqual([
    [task.id],
    null,
    true,
  ])

  // `force` agrees to lose work in a worktree. It is no permission to delete a folder that never
  // was one.
  writeFiles(folder, { 'mine/notes': '' })
  await expect(git.deleteWorktree(path, repoId, join(folder, 'mine'), { force: true })).rejects.toThrow(
    'cannot confirm it created it',
  )
  // Git no longer knows this worktree, but the service has it on record as its own, so it can
  // still be deleted.
  rmSync(join(path, '.git/worktrees/topic'), { recursive: true })
  await git.deleteWorktree(path, repoId, at, { force: true })
  expect([existsSync(at), existsSync(join(folder, 'mine/notes'))]).toEqual([false, true])
})

// `git worktree prune` would drop the record of each worktree whose folder is missing, and so that
// of the unplugged one too. Only the damaged one may be dropped.
test('deleting a damaged worktree keeps another one, whose disk is not plugged in', async () => {
  const { git, path, repoId, folder, repository, at } = await openWithWorktree()
  const stick = join(folder, 'stick')
  await repository.git('worktree', 'add', '--detach', stick)
  renameSync(stick, `${stick} unplugged`)
  rmSync(join(at, '.git'))
  await expect(git.deleteWorktree(path, repoId, at, { force: true })).rejects.toThrow('already gone')
  renameSync(`${stick} unplugged`, stick)
  expect(await repository.git('-C', stick, 'status', '--porcelain')).toBe('')
  // The deletion is reported as refused, yet the record of `topic` is gone afterwards, while that
  // of `stick` is kept.
  expect(readdirSync(join(path, '.git/worktrees'))).toEqual(['stick'])
})

// The agent is started inside a shell that first makes a worktree with plain git. This shows that
// git run by the agent reports the session it belongs to.
test("an agent's own git names its session, its edits are attributed, and deleting its worktree ends it", async () => {
  const { git, root, path, repoId, folder, repository, at, id } = await openWithWorktree()
  using agent = scriptedAgent()
  // The repository has a hook of its own for the same event. It must still run beside whatever
  // tells the back end about the session.
  installHook(repository, 'post-checkout', `touch '${folder}/own-hook-ran'`)
  const byAgent = join(folder, 'by-agent')
  // In `sh -c` the first argument after the script is `$0`, so `exec "$0" "$@"` turns the shell
  // into the agent. Git's output goes to stderr, since stdout carries the messages of the
  // protocol.
  const args = ['-c', `git worktree add -q -b agent '${byAgent}' >&2; exec "$0" "$@"`, agent.command, ...agent.args]
  root.db.setSetting(
    customAgentsKey,
    JSON.stringify([{ id: 'a', name: 'Scripted', command: '/bin/sh', args, env: {}, kind: 'acp' }]),
  )

  const initialPrompt = promptOf({ do: 'edit', path: 'README.md' })
  const { sessionId } = await root.agent.startSession({
    adapterId: 'custom:a',
    repoId,
    worktreeId: id,
    worktreePath: at,
    initialPrompt,
  })
  await vi.waitFor(() => expect(root.writeAttribution.lastWriter(join(at, 'README.md'))).toBe(sessionId))
  await vi.waitFor(() =>
    expect(root.db.listWorktrees(repoId)).toContainEqual(expect.objectContaining({ path: byAgent, sessionId })),
  )
  expect(existsSync(join(folder, 'own-hook-ran'))).toBe(true)

  await git.deleteWorktree(path, repoId, at, { force: true })
  // Checked without waiting: by the time the deletion has answered, the process must have ended,
  // or it could go on writing into the deleted folder.
  expect(await isProcessAlive(agent.log()[0]!.pid)).toBe(false)
})

// The state that the person is shown comes with a `snapshotId`. The replacement passes this id
// back and is refused when the worktree is no longer like that.
test("a worktree is replaced by its pull request's head only while it is as the person saw it", async () => {
  const { app, root, path, repoId, repository, at, inWorktree } = await openWithWorktree()
  using colleague = await cloneRepository(await repository.addRemote())
  const input = { repoPath: path, repoId, headBranch: 'topic' }
  expect(await app.getPrLaunchState(input)).toMatchObject({
    worktreePath: at,
    clean: true,
    atRemoteHead: true,
    fetchOk: true,
  })
  // No worktree is on this branch, so there is no state to show.
  expect(await app.getPrLaunchState({ ...input, headBranch: 'nowhere' })).toBeNull()

  const theirs = await colleague.commit({ theirs: '' })
  await colleague.git('push', '-q', 'origin', 'main:topic')
  writeFiles(at, { 'README.md': 'changed', 'new/file': '' })
  // Still true although the colleague has pushed, because without `fresh` the answer rests on the
  // earlier fetch.
  expect((await app.getPrLaunchState(input))?.atRemoteHead).toBe(true)
  await inWorktree('commit', '--quiet', '--allow-empty', '--message', 'Mine')
  const mine = await inWorktree('rev-parse', 'HEAD')
  const state = (await app.getPrLaunchState(input, { fetch: 'fresh' }))!
  expect(state).toMatchObject({ clean: false, atRemoteHead: false, modifiedCount: 1, untrackedCount: 1 })
  expect(
    (await readTrackingRefReflog(root.lib.forRepo(path), root.logger, 'refs/remotes/origin/topic')).fetched,
  ).toEqual(new Set([theirs]))

  // Uses the one snapshot taken above for every attempt, so each is measured against what was
  // shown at that time.
  const replace = (headRepo?: { owner: string }) =>
    root.git.hardResetToRemote(path, at, repoId, 'topic', state.snapshotId, headRepo)
  await expect(replace({ owner: 'alice' })).rejects.toThrow('has no address to fetch from')
  // Makes the fetch itself create a file in the worktree. The change comes after the request has
  // begun, so a comparison made just once at the start would miss it.
  await repository.git('config', 'remote.origin.uploadpack', `touch '${at}/meanwhile'; git-upload-pack`)
  expect([await outcomeOf(replace()), existsSync(join(at, 'meanwhile'))]).toEqual([
    'STATE_CHANGED_SINCE_SNAPSHOT',
    true,
  ])

  await repository.git('config', '--unset', 'remote.origin.uploadpack')
  rmSync(join(at, 'meanwhile'))
  await replace()
  expect([await inWorktree('rev-parse', 'HEAD'), await inWorktree('status', '--porcelain')]).toEqual([theirs, ''])
  // The local commit isn't on the pull request's branch any more, so it is kept on a branch named
  // after the first ten characters of its hash.
  expect(await repository.git('branch', '--format=%(refname:short)', '--contains', mine)).toBe(
    `replaced-${mine.slice(0, 10)}`,
  )
  // Goes back to the commit before the colleague's, where the files are as they were when the
  // changes were put aside, so the stash applies without a conflict.
  await inWorktree('reset', '-q', '--hard', 'HEAD~')
  await inWorktree('stash', 'pop')
  expect([readFileSync(join(at, 'README.md'), 'utf8'), existsSync(join(at, 'new/file'))]).toEqual(['changed', true])
})

// Each step hides work in another way from a plain `git status`, or adds it late. The replacement
// must refuse and leave the file as it is.
test("a pull request's head replaces no work that the person wasn't shown", async () => {
  const { app, root, path, repoId, repository, at, inWorktree } = await openWithWorktree()
  using colleague = await cloneRepository(await repository.addRemote())
  await colleague.commit({ 'README.md': 'theirs', '.env': 'theirs', 'tool/notes': 'theirs' })
  await colleague.git('push', '-q', 'origin', 'main:topic')
  // The list of ignored files is inside the worktree, so a step can change what is ignored by
  // writing `ignored`.
  await repository.git('config', 'core.excludesFile', join(at, 'ignored'))
  // Takes a new snapshot for each attempt and then runs `afterwards`, which stands for a change
  // between the person's look and their click.
  const replace = async (afterwards?: () => void) => {
    const { snapshotId } = (await app.getPrLaunchState({ repoPath: path, repoId, headBranch: 'topic' }))!
    afterwards?.()
    return outcomeOf(root.git.hardResetToRemote(path, at, repoId, 'topic', snapshotId))
  }
  const contentOf = (file: string) => readFileSync(join(at, file), 'utf8')

  writeFiles(at, { ignored: '.env', 'README.md': 'mine' })
  // The file was modified before and is modified after, so the status reads the same. Only a
  // comparison of the contents can tell.
  const editAgain = () => writeFiles(at, { 'README.md': 'mine, and more' })
  expect([await replace(editAgain), contentOf('README.md')]).toEqual(['STATE_CHANGED_SINCE_SNAPSHOT', 'mine, and more'])

  // An ignored file isn't among the changes that are shown, but the pull request brings a `.env`
  // of its own, which would overwrite it.
  writeFiles(at, { '.env': 'mine' })
  expect([await replace(), contentOf('.env')]).toEqual(['LOCAL_CHANGES', 'mine'])
  rmSync(join(at, '.env'))

  // A repository inside the worktree can't be put in the stash, and the pull request has a file at
  // the same path.
  await inWorktree('clone', '-q', path, 'tool')
  writeFiles(at, { 'tool/notes': 'mine' })
  expect([await replace(), contentOf('tool/notes')]).toEqual(['LOCAL_CHANGES', 'mine'])
  rmSync(join(at, 'tool'), { recursive: true })

  // With this flag git reports the file as unchanged, so the edit would be overwritten without a
  // word.
  await inWorktree('update-index', '--assume-unchanged', 'README.md')
  expect([await replace(), contentOf('README.md')]).toEqual(['LOCAL_CHANGES', 'mine, and more'])
  await inWorktree('update-index', '--no-assume-unchanged', 'README.md')

  // Git runs this hook with the changed refs on its input. It writes `late` when the stash is
  // updated, which is after the changes were put aside and before the files are replaced. The
  // final `:` makes it succeed for all other refs.
  const hook = join(path, '.git/hooks/reference-transaction')
  writeFiles(path, {
    '.git/hooks/reference-transaction': `#!/bin/sh\ngrep -q refs/stash && echo late >'${at}/late'\n:`,
  })
  chmodSync(hook, 0o700)
  expect([await replace(), contentOf('late')]).toEqual(['STATE_CHANGED_SINCE_SNAPSHOT', 'late\n'])
  rmSync(hook)
  // With each obstacle gone the same request goes through, so the refusals above weren't caused by
  // anything else.
  expect([await replace(), contentOf('README.md')]).toEqual(['ok', 'theirs'])
})

// Here the late work comes after the last comparison, too late to refuse. So it must be kept
// elsewhere.
test("what an agent does while a pull request's head replaces its worktree is kept", async () => {
  const { app, root, path, repoId, repository, at, inWorktree } = await openWithWorktree()
  using colleague = await cloneRepository(await repository.addRemote())
  const theirs = await colleague.commit({ 'README.md': 'theirs' })
  await colleague.git('push', '-q', 'origin', 'main:topic')
  writeFiles(at, { 'new/seen': 'seen' })
  const { snapshotId } = (await app.getPrLaunchState({ repoPath: path, repoId, headBranch: 'topic' }))!

  const openFolder = root.lib.checkouts.openFolder.bind(root.lib.checkouts)
  // Runs once, just before the folder is opened for the change. The real function is bound
  // beforehand, because the spy takes its place on the object.
  vi.spyOn(root.lib.checkouts, 'openFolder').mockImplementationOnce(async (...args) => {
    await inWorktree('commit', '-q', '--allow-empty', '-m', 'Late')
    writeFiles(at, { 'README.md': 'late', 'new/late': 'late' })
    return openFolder(...args)
  })
  await root.git.hardResetToRemote(path, at, repoId, 'topic', snapshotId)
  expect([await inWorktree('rev-parse', 'HEAD'), readFileSync(join(at, 'README.md'), 'utf8')]).toEqual([
    theirs,
    'theirs',
  ])
  // The file that the person saw was put aside. The late one isn't in the way of the new commit,
  // so it stays where it is.
  expect([existsSync(join(at, 'new/seen')), existsSync(join(at, 'new/late'))]).toEqual([false, true])
  expect(await repository.git('log', '--branches=replaced-*', '-1', '--format=%s')).toBe('Late')
  // Two entries, the newest first: `stash@{0}` has the late edit, `stash@{1}` what was there at
  // the snapshot.
  expect(await repository.git('show', 'stash@{0}:README.md')).toBe('late')
  expect(await repository.git('show', 'stash@{1}:new/seen')).toBe('seen')
})

test('what an agent writes into a new file while that makes room for a pull request is kept', async () => {
  const { app, root, path, repoId, repository, at } = await openWithWorktree()
  using colleague = await cloneRepository(await repository.addRemote())
  await colleague.commit({ 'README.md': 'theirs' })
  await colleague.git('push', '-q', 'origin', 'main:topic')
  writeFiles(at, { 'new/notes': 'seen\n' })
  const notes = join(at, 'new/notes')
  // Lets `meanwhile` run right before the first change of the checkout, when the state has been
  // taken but the file is still in its place.
  const replace = async (meanwhile: () => void) => {
    const { snapshotId } = (await app.getPrLaunchState({ repoPath: path, repoId, headBranch: 'topic' }))!
    const change = root.lib.checkouts.change.bind(root.lib.checkouts)
    vi.spyOn(root.lib.checkouts, 'change').mockImplementationOnce((...args) => {
      meanwhile()
      return change(...args)
    })
    return outcomeOf(root.git.hardResetToRemote(path, at, repoId, 'topic', snapshotId))
  }

  // The appended line makes the file differ from the snapshot, so the replacement stops and the
  // file keeps both lines.
  expect([await replace(() => appendFileSync(notes, 'late\n')), readFileSync(notes, 'utf8')]).toEqual([
    'STATE_CHANGED_SINCE_SNAPSHOT',
    'seen\nlate\n',
  ])

  // An editor has it open.
  const file = openSync(notes, 'a')
  // Looks every millisecond until the file has left its place, then writes through the handle,
  // which still leads to the moved file. This line reaches no path that a later look at the folder
  // would find.
  const writeOnceGone = () => (existsSync(notes) ? void setTimeout(writeOnceGone, 1) : writeSync(file, 'later\n'))
  expect(await replace(() => void setTimeout(writeOnceGone, 1))).toBe('ok')
  closeSync(file)
  // The file is back at its place with the late line, since what was put aside no longer held all
  // of it.
  expect(readFileSync(notes, 'utf8')).toBe('seen\nlate\nlater\n')
})

// Git would have to fetch the submodule's commit to check it out. When it can't, the replacement
// of the outer files must not fail with it.
test("a pull request's head replaces a worktree also where a submodule lacks its new commit", async () => {
  const { app, root, path, repoId, repository, at, inWorktree } = await openWithWorktree()
  await repository.addRemote()
  // Git refuses to clone submodules from local paths unless this is allowed, so it is allowed for
  // this one command.
  await inWorktree('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', path, 'library')
  await inWorktree('commit', '-qm', 'Add the library')
  // Records a commit for the submodule that exists nowhere, without touching its files.
  await inWorktree('update-index', '--cacheinfo', `160000,${'a'.repeat(40)},library`)
  await inWorktree('commit', '-qm', 'Update the library')
  await inWorktree('push', '-q', 'origin', 'topic')
  const theirs = await inWorktree('rev-parse', 'HEAD')
  await inWorktree('reset', '-q', '--hard', 'HEAD~')
  // With this setting git's own commands would go into the submodule by themselves, where they
  // would miss the commit or overwrite the work.
  await repository.git('config', 'submodule.recurse', 'true')
  writeFiles(at, { 'library/README.md': 'work' })

  const { snapshotId } = (await app.getPrLaunchState({ repoPath: path, repoId, headBranch: 'topic' }))!
  await root.git.hardResetToRemote(path, at, repoId, 'topic', snapshotId)
  expect(await inWorktree('rev-parse', 'HEAD')).toBe(theirs)
  expect(readFileSync(join(at, 'library/README.md'), 'utf8')).toBe('work')
})

test("a fork's remote is found under any form of its address, or added under a free name", async () => {
  const { root, path, repository } = await openGitPage()
  for (const name of ['origin', 'alice', 'alice-1'])
    await repository.git('remote', 'add', name, `git@host.test:${name}/other.git`)
  const fork = (name: string) => ({
    owner: 'alice',
    cloneHttps: `https://host.test/alice/${name}`,
    cloneSsh: `ssh://git@host.test/Alice/${name}`,
  })
  const resolve = (name: string, addIfMissing: boolean) =>
    resolveForkRemote(root, root.lib.forRepo(path), fork(name), { addIfMissing })
  // The order matters, since the third call adds what the fourth one finds. `alice` and `alice-1`
  // are taken by remotes with other addresses, so the new one is `alice-2`.
  expect([
    await resolve('other', false),
    await resolve('repo', false),
    await resolve('repo', true),
    await resolve('repo', false),
  ]).toEqual(['alice', undefined, 'alice-2', 'alice-2'])
  expect(await repository.git('remote', 'get-url', 'alice-2')).toBe('ssh://git@host.test/Alice/repo')
})
