/*
 * Drives tasks through archive, return and deletion against real git repositories, then compares
 * what is left on disk, in git, in the database and in the recorded notices. Each test opens its
 * own page and prepares tasks on it, and recording starts before the request whose events it
 * checks. An archive request can resolve before its clean-up has ended, so those tests poll with
 * `until` or wait for `onCleanupSettled`, whereas deletions are checked as soon as their request
 * resolves. The later tests cover edits of a task and the removal of repositories, folders and
 * terminals.
 */
import { existsSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { agreementTo } from '#common/git/agreed-loss.ts'
import type { WorktreeCleanupResult } from '#common/tasks/cleanup.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { outcomeOf } from '../git/testing/git-page.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from './testing/task-page.ts'

/**
 * Asks for every kind of removal but carries no confirmation, so a worktree with something to lose
 * is still kept. Tests that want to go further spread this and add `confirmed`.
 */
const everything = { deleteWorktrees: true, deleteBranches: true, deleteRemoteBranches: true }

test('a clean-up removes what is safe, and names each worktree that it keeps', async () => {
  const { root, app, at, repository, prepare, prompts, record, locks } = await openTaskPage()
  await repository.addRemote()
  const clean = await prepare('clean', { adapterId, prompt: 'Work' })
  const [dirty, unpushed, shared, foreign] = await Promise.all(
    ['dirty', 'unpushed', 'shared', 'foreign'].map((name) => prepare(name)),
  )
  const inWorktree = (task: typeof clean, ...args: string[]) => repository.git('-C', task.place.worktreePath, ...args)
  // Commit, push, merge and push of main together make the branch landed: its commits are on the
  // remote's main as well, so the remote branch can go too. Without the merge it would stay there,
  // as the test of a pushed but unmerged branch shows.
  await inWorktree(clean, 'commit', '--allow-empty', '-m', 'Done')
  await inWorktree(clean, 'push', '--quiet', '--set-upstream', 'origin', 'clean')
  await repository.git('merge', '--quiet', '--ff-only', 'clean')
  await repository.git('push', '--quiet', 'origin', 'main')
  // This file stays uncommitted, while the next worktree gets a commit that no remote has. `commit
  // --all` takes up changes to tracked files only, so the second file must be one that the
  // repository already has.
  writeFiles(dirty!.place.worktreePath, { 'draft.txt': 'work' })
  writeFiles(unpushed!.place.worktreePath, { 'README.md': 'work' })
  await inWorktree(unpushed!, 'commit', '--all', '-m', 'Only here')
  // A second task now uses the same worktree, so archiving the first must not take it away.
  const other = await app.createTask('other', '', null, [{ ...at, worktreeId: shared!.place.worktreeId }])
  // The worktree already carries the lock of its task, and git refuses to lock one twice. It has
  // to be unlocked before it can get a lock with a reason that is not the task's.
  await repository.git('worktree', 'unlock', foreign!.place.worktreePath)
  await repository.git('worktree', 'lock', '--reason', 'on a stick', foreign!.place.worktreePath)
  await prompts(1)
  const all = [clean, dirty!, unpushed!, shared!, foreign!]
  const onDisk = () => all.map(({ place }) => existsSync(place.worktreePath))
  const [notices, rows] = [record('task-cleanup-failed'), record('task-rows-changed')]

  // Seven ids go in: five tasks, one of them repeated, and one that does not exist. The repeat is
  // folded into the first, so five tasks come back and the unknown id is the one failure, which
  // does not hold up the rest.
  const result = await app.archiveTasks([...all.map(({ taskId }) => taskId), clean.taskId, 'none'], everything)
  expect([result.tasks.length, result.failures]).toEqual([5, [{ taskId: 'none', error: 'Task not found: none' }]])
  // The archived rows are announced together in one event of five, not one by one.
  expect(rows.filter((changed) => changed.length === 5)).toHaveLength(1)
  const remoteBranches = () => repository.git('ls-remote', '--heads', 'origin', 'clean')
  // Four notices account for the four kept worktrees, but say nothing about the fifth task. Its
  // remote branch is polled too, since the assertions below rely on that clean-up being through.
  await until(async () => notices.length === 4 && (await remoteBranches()) === '')
  expect(Object.fromEntries(notices.map(({ taskName, failures }) => [taskName, failures[0]!.kept]))).toEqual({
    dirty: ['uncommitted'],
    unpushed: ['unpushed'],
    shared: ['shared'],
    foreign: ['locked'],
  })
  expect([onDisk(), await repository.git('branch', '--list', 'clean')]).toEqual([[false, true, true, true, true], ''])
  // The archived tasks have given up their own locks, even on the worktrees that were kept. What
  // remains is the lock of the second task on the shared worktree and the foreign one.
  expect((await locks()).sort()).toEqual([expect.stringContaining(other.id), 'locked on a stick'])
  expect(root.agent.getLiveSessionsForWorktree(clean.place.worktreeId, null)).toEqual([])

  // Back, it has its lock again, and a worktree that was removed is still one of its places.
  await app.unarchiveTasks([dirty!.taskId, clean.taskId])
  expect(await locks()).toContainEqual(expect.stringContaining(dirty!.taskId))
  expect((await app.getTask(clean.taskId))!.worktreeEntries).toMatchObject([{ goneAt: expect.any(String) }])

  // A confirmation passes the task's own work, and nobody else's.
  const confirmed = ({ taskId }: typeof clean) =>
    new Promise<WorktreeCleanupResult>((onCleanupSettled) => {
      // No `deleteBranches` here: the branches are left to `deleteMergedBranchesOnly`, which
      // spares a branch with commits of its own even though the loss of the worktree is confirmed.
      const options = { deleteWorktrees: true, confirmed: true }
      void root.tasks.archiveTask(taskId, options, { deleteMergedBranchesOnly: true, onCleanupSettled })
    })
  const results = await Promise.all(all.slice(1).map(confirmed))
  // In order: the dirty worktree's branch has no commit of its own and goes, the unpushed one
  // keeps its branch and thus its commit, and the shared and foreign worktrees have no `deleted`
  // entry at all, hence undefined.
  expect(results.map(({ deleted }) => deleted[0]?.branchDeleted)).toEqual([true, false, undefined, undefined])
  expect(onDisk()).toEqual([false, false, false, true, true])
})

test('what an agent writes after the person was told that nothing is lost is kept', async () => {
  const { app, prepare, record } = await openTaskPage()
  const tasks = await Promise.all(['told', 'untold'].map((name) => prepare(name)))
  for (const { place } of tasks) writeFiles(place.worktreePath, { 'draft.txt': 'work' })
  const notices = record('task-cleanup-failed')
  // Both worktrees hold the same draft, but the second is listed as one that was shown to lose
  // nothing. The confirmation therefore does not cover its draft: the first worktree goes, the
  // second is kept as uncommitted.
  const options = { ...everything, confirmed: true, losslessWorktreeIds: [tasks[1]!.place.worktreeId] }
  await app.archiveTasks(
    tasks.map(({ taskId }) => taskId),
    options,
  )
  await until(() => notices.length > 0 && !existsSync(tasks[0]!.place.worktreePath))
  expect(notices).toMatchObject([{ taskName: 'untold', failures: [{ kept: ['uncommitted'] }] }])
  expect(existsSync(join(tasks[1]!.place.worktreePath, 'draft.txt'))).toBe(true)
})

test('whoever agrees to lose a file agrees to lose no other one that lies there by then', async () => {
  const { app, prepare, record, repository } = await openTaskPage()
  const tasks = await Promise.all(['same', 'other', 'rewritten', 'fewer', 'cloned'].map((name) => prepare(name)))
  const places = tasks.map(({ place }) => place.worktreePath)
  for (const place of places) writeFiles(place, { 'shown.txt': 'shown', 'second.txt': 'shown' })
  const clone = join(places.at(-1)!, 'clone')
  // The clone is made before the inspection, so it is part of what gets agreed to. Only the file
  // written into it later is new.
  await repository.git('clone', '--quiet', repository.path, clone)
  const guards = Object.values(await app.inspectTasksWorktrees(tasks.map(({ taskId }) => taskId))).flat()
  // Each agreement is made from the guard of one worktree, as inspected at this moment. The
  // changes below have to come after it, or they would be part of what was agreed.
  const confirmed = Object.fromEntries(
    guards.map((guard) => [guard.worktreeId, agreementTo(guard, { deleteBranch: true })]),
  )
  const [same, other, rewritten, fewer] = places
  // Writing the same words again is no change, so this worktree still goes. The rename puts a file
  // under a name that was not shown, and the worktree stays.
  writeFiles(same!, { 'shown.txt': 'shown' })
  renameSync(join(other!, 'shown.txt'), join(other!, 'mine.txt'))
  // `mine!` has five characters, just like `shown`, so a comparison of names and sizes would miss
  // the change. The worktree has to be kept with this file reported as new.
  writeFiles(rewritten!, { 'shown.txt': 'mine!' })
  // A file less than was agreed to is no further loss, so this worktree goes like the unchanged
  // one.
  rmSync(join(fewer!, 'shown.txt'))
  writeFiles(clone, { 'mine.txt': 'mine' })
  const notices = record('task-cleanup-failed')
  await app.archiveTasks(
    tasks.map(({ taskId }) => taskId),
    { ...everything, confirmed },
  )
  await until(() => notices.length === 3 && !existsSync(same!) && !existsSync(fewer!))
  const told = notices.map(({ taskName, failures }) => [taskName, failures[0]!.newFiles])
  // Just the files outside the agreement are named: `second.txt` was shown and is left out, though
  // it stays on disk with its worktree. A nested repository is named as a folder, `clone/`, and
  // not by the file that changed in it.
  expect(Object.fromEntries(told)).toEqual({ other: ['mine.txt'], rewritten: ['shown.txt'], cloned: ['clone/'] })
  expect([existsSync(join(other!, 'mine.txt')), existsSync(join(rewritten!, 'second.txt'))]).toEqual([true, true])
})

test('a clean-up leaves a pushed branch on its remote that was never merged: nothing else has its commits', async () => {
  const { app, repository, prepare, record } = await openTaskPage()
  await repository.addRemote()
  const { taskId, place } = await prepare('pushed')
  const inWorktree = (...args: string[]) => repository.git('-C', place.worktreePath, ...args)
  await inWorktree('commit', '--quiet', '--allow-empty', '-m', 'Work')
  await inWorktree('push', '--quiet', '--set-upstream', 'origin', 'pushed')
  const notices = record('task-cleanup-failed')
  await app.archiveTask(taskId, everything)
  await until(() => notices.length > 0)
  expect(notices).toMatchObject([{ failures: [{ remoteReason: 'not-landed' }] }])
  expect(await repository.git('ls-remote', '--heads', 'origin', 'pushed')).toContain('pushed')
  // The local branch can go because the remote holds its commit, and for the same reason the
  // remote branch has to stay.
  expect(await repository.git('branch', '--list', 'pushed')).toBe('')
})

test.each(['knows', 'has forgotten', 'has made it again and no longer knows'])(
  'a branch that a team may share stays on its remote when git %s how it began',
  async (git) => {
    const { root, app, at, repository, prepare, record } = await openTaskPage()
    await repository.git('branch', 'develop')
    await repository.addRemote()
    // The branch is left on the remote alone, so the task takes up one that began elsewhere. That
    // origin is what has to protect it, whatever git can still tell about it.
    await repository.git('branch', '--quiet', '-D', 'develop')
    const { taskId, place } = await prepare('shared', { repos: [{ ...at, strategy: 'branch', branch: 'develop' }] })
    // The first archive leaves out remote branches, so just the local one goes, and the worktree
    // is then made again with a new local branch. The other variant empties the branch's reflog,
    // where git notes how a branch was created. All three must end with `not-from-here`.
    if (git.includes('again')) {
      await app.archiveTask(taskId, { deleteWorktrees: true, deleteBranches: true })
      await until(async () => (await repository.git('branch', '--list', 'develop')) === '')
      await app.unarchiveTask(taskId)
      await root.git.worktreeRecreate(at.repoPath, at.repoId, place.worktreeId)
    } else if (git !== 'knows') await repository.git('reflog', 'expire', '--expire=now', 'refs/heads/develop')
    const notices = record('task-cleanup-failed')
    await app.archiveTask(taskId, everything)
    await until(() => notices.length > 0)
    expect(notices).toMatchObject([{ failures: [{ remoteReason: 'not-from-here' }] }])
    expect(await repository.git('ls-remote', '--heads', 'origin', 'develop')).toContain('develop')
    expect(await repository.git('branch', '--list', 'develop')).toBe('')
  },
)

test.each([
  { commits: 'the same remote', pushRemote: 'origin', failures: [{ remoteReason: 'not-from-here' }] },
  { commits: 'a fork', pushRemote: 'fork', failures: [] },
])(
  'a clean-up never deletes the remote branch that a branch of another name follows, whose commits go to $commits',
  async ({ pushRemote, failures }) => {
    const { root, repository, prepare } = await openTaskPage()
    await repository.git('branch', 'develop')
    await repository.addRemote()
    await repository.git('branch', '--quiet', '-D', 'develop')
    // The test itself does not push to the fork or fetch from it, so a path that leads nowhere
    // will do.
    await repository.git('remote', 'add', 'fork', '/nowhere/fork')
    // `remote.pushDefault` decides where a plain push goes, independently of the remote that the
    // branch follows. With `fork`, the branch follows `origin/develop` but pushes elsewhere, and
    // leaving `develop` alone is then not reported as a failure.
    await repository.git('config', 'remote.pushDefault', pushRemote)
    const { taskId } = await prepare('Work')
    // The local branch is `work` and its upstream is `develop`. Whoever took the upstream for the
    // task's own remote branch would delete `develop`.
    await repository.git('branch', '--quiet', '--set-upstream-to', 'origin/develop', 'work')
    const settled = Promise.withResolvers<WorktreeCleanupResult>()
    await root.tasks.archiveTask(taskId, everything, { onCleanupSettled: settled.resolve })
    expect(await settled.promise).toMatchObject({ deleted: [{ branchDeleted: true }], failures })
    expect(await repository.git('ls-remote', '--heads', 'origin', 'develop')).toContain('develop')
  },
)

test('a clean-up keeps a pushed branch that somebody has meanwhile deleted on its remote', async () => {
  const { app, repository, prepare, record } = await openTaskPage()
  const remote = await repository.addRemote()
  const { taskId, place } = await prepare('pushed')
  const inWorktree = (...args: string[]) => repository.git('-C', place.worktreePath, ...args)
  await inWorktree('commit', '--quiet', '--allow-empty', '-m', 'Work')
  await inWorktree('push', '--quiet', '--set-upstream', 'origin', 'pushed')
  // The deletion happens in the remote itself, and nothing is fetched afterwards. The local
  // repository thus still has its `origin/pushed` reference, which suggests that the commit is on
  // the remote when it no longer is.
  await repository.git('-C', remote, 'branch', '--quiet', '-D', 'pushed')
  const notices = record('task-cleanup-failed')
  await app.archiveTask(taskId, everything)
  await until(() => notices.length > 0)
  expect(notices).toMatchObject([{ failures: [{ stage: 'branch' }] }])
  // The worktree has nothing uncommitted and goes. The local branch stays, because it is now the
  // last one to hold the commit.
  expect([existsSync(place.worktreePath), await repository.git('branch', '--list', 'pushed')]).toEqual([
    false,
    expect.stringContaining('pushed'),
  ])
})

test('a worktree goes with the one that an agent has made within it', async () => {
  const { app, repository, prepare, record } = await openTaskPage()
  // Ignoring the inner folder keeps it from counting as an untracked file of the outer worktree.
  // The commit comes before the task is prepared, so that the task's branch has the rule from the
  // start.
  await repository.commit({ '.gitignore': 'inner' })
  const { taskId, place } = await prepare('Outer')
  const inner = join(place.worktreePath, 'inner')
  await repository.git('worktree', 'add', '--quiet', '-b', 'inner', inner)
  await app.attachFolderToTask({ taskId, cwd: inner })
  const notices = record('task-cleanup-failed')
  await app.archiveTask(taskId, everything)
  // A notice ends the wait as well, so a failed clean-up shows up as the notice itself in the next
  // line and not as a mere time-out.
  await until(() => !existsSync(place.worktreePath) || notices.length > 0)
  expect(notices).toEqual([])
})

test('a task that comes back has a branch of its own again, also when a later one has got its name', async () => {
  const { app, git, at, prepare } = await openTaskPage()
  const first = await prepare('Update dependencies')
  await app.archiveTask(first.taskId, everything)
  // The branch must really be gone from git before the second task starts. Otherwise the second
  // name would get its suffix from a plain clash of branches, and the test would prove nothing
  // about archived tasks.
  await until(async () => !(await git.branchList(at.repoPath)).some(({ name }) => name === first.place.branch))
  const second = await prepare('Update dependencies')
  await app.unarchiveTask(first.taskId)
  const { worktrees } = await git.recreateWorktree(at.repoPath, at.repoId, first.place.worktreeId)
  const branchOf = (path: string) => worktrees.find((worktree) => worktree.path === path)?.branch
  // The returning task gets its old branch name back, and the later one has
  // `update-dependencies-2`, although git had no branch of the first name when it started.
  expect(branchOf(first.place.worktreePath)).toBe(first.place.branch)
  expect(branchOf(second.place.worktreePath)).toBe('update-dependencies-2')
})

test('a task starts also where git still knows an earlier worktree of its name, whose folder was deleted by hand', async () => {
  const { app, repository, prepare } = await openTaskPage()
  const { taskId, place } = await prepare('Work')
  // Moving the branch frees the name `work`, and deleting the folder by hand leaves git's own
  // record of the worktree behind. What could still be in the way of the new task is therefore
  // that record, not a branch; a result of `work` shows that it was overcome.
  await repository.git('branch', '--move', 'work', 'earlier')
  rmSync(place.worktreePath, { recursive: true })
  await app.deleteTask(taskId)
  expect((await prepare('Work')).place.branch).toBe('work')
})

test('worktrees go with tasks that are archived while their agents are being started', async () => {
  const { root, app, prepare, repository } = await openTaskPage()
  const launches = ['a', 'b', 'c', 'd'].map((name) => prepare(name, { adapterId, prompt: 'Work' }))
  // The launches are deliberately not awaited yet. Once all four tasks are listed they can be
  // archived, while their worktrees and agents may still be in the making.
  await until(async () => (await app.listTasks()).length === launches.length)
  const settled = (await app.listTasks()).map(
    ({ id }) =>
      new Promise<WorktreeCleanupResult>((onCleanupSettled) => {
        void root.tasks.archiveTask(id, everything, { onCleanupSettled })
      }),
  )
  expect((await Promise.all(settled)).flatMap(({ kept, failures }) => [...kept, ...failures])).toEqual([])
  // The launches have to resolve even though their tasks were archived meanwhile. Awaiting them
  // also makes sure that none can still add a worktree or session after the checks below.
  await Promise.all(launches)
  expect(await repository.git('worktree', 'list')).not.toContain('worktrees')
  expect(root.agent.hasBusySessions()).toBe(false)
})

test('a task that is taken back before its clean-up keeps its worktree and lock, and nobody is told', async () => {
  const { root, app, prepare, record, locks } = await openTaskPage()
  const { taskId, place } = await prepare('Work')
  const notices = record('task-cleanup-failed')
  const settled = Promise.withResolvers<WorktreeCleanupResult>()
  await root.tasks.archiveTask(taskId, everything, { onCleanupSettled: settled.resolve })
  // The archive request has resolved, but its clean-up is still to come. It has to notice that the
  // task is active again and settle with three empty lists, neither reporting the worktree as kept
  // nor as a failure.
  await app.unarchiveTask(taskId)
  expect(await settled.promise).toEqual({ deleted: [], kept: [], failures: [] })
  expect([existsSync(place.worktreePath), notices]).toEqual([true, []])
  expect(await locks()).toEqual([expect.stringContaining(taskId)])
})

test('a task that is taken back while its clean-up looks at the remote branch keeps its worktree', async () => {
  const { root, app, prepare, repository } = await openTaskPage()
  await repository.addRemote()
  const { taskId, place } = await prepare('pushed')
  const inWorktree = (...args: string[]) => repository.git('-C', place.worktreePath, ...args)
  await inWorktree('commit', '--quiet', '--allow-empty', '-m', 'Work')
  await inWorktree('push', '--quiet', '--set-upstream', 'origin', 'pushed')
  // The original is taken out before the spy replaces it, since the mock would otherwise call
  // itself. The task comes back in the middle of the check, so a clean-up that looked at its
  // status just once, at the start, would delete the worktree of an active task.
  const { checkBranchLanded } = root.branchInventory
  vi.spyOn(root.branchInventory, 'checkBranchLanded').mockImplementation(async (...args) => {
    await app.unarchiveTask(taskId)
    return checkBranchLanded(...args)
  })
  const settled = Promise.withResolvers<WorktreeCleanupResult>()
  await root.tasks.archiveTask(taskId, everything, { onCleanupSettled: settled.resolve })
  expect(await settled.promise).toEqual({ deleted: [], kept: [], failures: [] })
  expect(existsSync(place.worktreePath)).toBe(true)
})

test('a deletion takes all of a task, and nothing of one whose agent cannot be ended', async () => {
  const { root, app, at, folder, prepare, prompts, record, locks } = await openTaskPage()
  const [going, stuck] = await Promise.all(
    ['going', 'stuck'].map((name) => prepare(name, { adapterId, prompt: 'Work' })),
  )
  // The task to be deleted now also has the other one's worktree as a place. Deleting it must
  // leave that worktree alone, though the request is confirmed.
  await app.addTaskWorktree(going!.taskId, at.repoId, stuck!.place.worktreeId)
  await prompts(2)
  const { terminate } = root.agent
  // Ending the agent fails for one session and works as usual for the other. A task whose agent
  // may still run must keep everything, or the agent would lose the folder it writes in.
  vi.spyOn(root.agent as { terminate: typeof terminate }, 'terminate').mockImplementation((id) =>
    id === stuck!.sessionId ? Promise.reject(new Error('It may still run.')) : terminate(id),
  )
  const lists = record('tasks-changed')
  const attachment = `data/attachments/${going!.taskId}/shot.txt`
  writeFiles(folder, { [attachment]: 'picture' })
  // The file lies in the attachment folder of the task that goes, but is also registered as a
  // resource of its own. The deletion has to spare it for that reason.
  root.db.addFsResource({ kind: 'file', path: join(folder, attachment), name: 'shot.txt' })

  expect(await app.deleteTasks([going!.taskId, stuck!.taskId], { ...everything, confirmed: true })).toEqual({
    tasks: [],
    failures: [{ taskId: stuck!.taskId, error: 'It may still run.' }],
  })
  // Three traces of a task, in order: its worktree, its folder and the stored record of its
  // session. They go together or stay together.
  const left = ({ place, task, sessionId }: NonNullable<typeof going>) => [
    existsSync(place.worktreePath),
    existsSync(task.folderPath!),
    root.db.getSessionMetadata(sessionId!) !== undefined,
  ]
  expect([left(going!), left(stuck!)]).toEqual([
    [false, false, false],
    [true, true, true],
  ])
  // Another task has come to use it.
  expect(existsSync(join(folder, attachment))).toBe(true)
  expect(await locks()).toEqual([expect.stringContaining(stuck!.taskId)])
  // One announcement is made for the whole request, and its list holds just the task that stayed.
  expect(lists).toMatchObject([[{ id: stuck!.taskId }]])
})

test('a task that is deleted twice at once is gone, and nobody is told of a failure', async () => {
  const { root, app, prepare, prompts } = await openTaskPage()
  const { taskId } = await prepare('Work', { adapterId, prompt: 'Work' })
  await prompts(1)
  const results = await Promise.all([app.deleteTasks([taskId]), app.deleteTasks([taskId])])
  // The two requests overlap, and the one that comes second finds the work under way or done and
  // counts that as success. A request made after both have ended fails, as the last line shows,
  // because the task is then unknown.
  expect(results.map(({ failures }) => failures)).toEqual([[], []])
  // No begun deletion may be left on record either, next to the missing task.
  expect([root.db.getTaskSummary(taskId), root.db.listBegunWork('deletion')]).toEqual([undefined, []])
  expect((await app.deleteTasks([taskId])).failures).toHaveLength(1)
})

test('an archive waits for who holds the task, stops its agent and keeps its lock', async () => {
  const { root, app, prepare, prompts, locks } = await openTaskPage()
  const { taskId, sessionId, place } = await prepare('Work', { adapterId, prompt: 'Work' })
  await prompts(1)
  await expect(root.tasks.detachTaskWorktree(taskId, place.worktreeId, { callerSessionId: sessionId })).rejects.toThrow(
    'cannot detach it from within itself',
  )
  // The hold makes the archive wait. Until it is disposed of, a further `holdTask` gives undefined
  // and the task stays active, which is why the archive's promise is kept and not awaited here.
  const held = root.tasks.holdTask(taskId)!
  const archived = root.tasks.archiveTask(taskId)
  expect([root.tasks.holdTask(taskId), (await app.getTask(taskId))!.status]).toEqual([undefined, 'active'])
  held[Symbol.dispose]()
  expect((await archived).status).toBe('archived')
  expect(root.agent.hasBusySessions()).toBe(false)
  // An archive without clean-up options leaves the worktree in place and its lock with it. The
  // lock goes when the worktree is removed from the task, further down.
  expect(await locks()).toHaveLength(1)
  await expect(app.launchTask({ taskId, repos: [], adapterId })).rejects.toThrow('The task is archived')
  await app.removeTaskWorktree(taskId, place.worktreeId)
  expect(await locks()).toEqual([])
})

test('prompt, stage, files and order are changed by requests, and announced', async () => {
  const { root, app, record } = await openTaskPage()
  const [contexts, stages, orders] = [
    record('task-context-changed'),
    record('task-stages-changed'),
    record('dashboard-view-task-order-changed'),
  ]
  const [{ id }, { id: second }] = [await app.createTask('One', ''), await app.createTask('Two', '')]

  await app.updateTask(id, { prompt: 'First words' })
  // The same prompt again changes nothing, so it must not be announced a second time.
  await app.updateTask(id, { prompt: 'First words' })
  expect(contexts).toHaveLength(1)
  // Whoever searches for its words finds a new task at once.
  const { task } = await app.launchTask({ taskName: 'Three', prompt: 'Third words', repos: [] })
  // `splice(1)` returns what came after the first event and takes it out, which proves that the
  // launch announced exactly one change.
  expect(contexts.splice(1)).toEqual([{ taskId: task.id }])
  const { id: itemId } = root.taskContext.findPromptItem(id)!
  await app.updateTaskContextItem(id, itemId, { content: 'Other words', expectedVersion: 1 })
  expect((await app.getTask(id))!.prompt).toBe('Other words')
  // The edit before this one was made on version 1 and moved the item on. The same number is now
  // out of date, so the second edit is refused and does not overwrite the first.
  expect(await outcomeOf(app.updateTaskContextItem(id, itemId, { content: '', expectedVersion: 1 }))).toBe(
    'version_conflict',
  )
  await expect(app.updateTaskContextItem(id, itemId, { expectedVersion: 2.5 })).rejects.toThrow('must be an integer')
  await expect(app.updateTaskContextItem(id, itemId, { origin: 'user' } as never)).rejects.toThrow('can only patch')

  const wake = { on: 'task-done', taskId: second } as const
  await app.reportTaskStages([{ taskId: id, stage: 'development' }])
  await expect(app.setTaskStage(id, 'later', { wake })).rejects.toThrow('A wake condition needs the On hold stage.')
  // Putting a task on hold is no stage of its own: the stage stays at the reported `development`,
  // no explicit choice is noted, and the hold shows in the task's status.
  expect(await app.setTaskStage(id, 'on-hold', { wake })).toMatchObject({ stage: 'development', explicit: null })
  expect(await app.getTask(id)).toMatchObject({ status: 'on-hold', hold: { wake } })
  expect((await app.setTaskStage(id, 'review')).explicit).toMatchObject({
    source: 'user',
    evidenceStage: 'development',
  })
  // The automation marks both tasks as done, but a stage that the user has chosen wins: the first
  // stays in `review`, and the second, without such a choice, becomes `done`.
  await Promise.all([id, second].map((taskId) => root.automationStageMarks.markDone(taskId, null)))
  expect((await app.listTaskStages()).map(({ explicit }) => explicit?.stage)).toEqual(['review', 'done'])
  expect([(await app.getTask(id))!.status, stages.length]).toEqual(['active', 3])

  const file = await root.taskAttachments.store(id, {
    name: 'a.txt',
    mimeType: 'text/plain',
    source: new Uint8Array(1),
  })
  await expect(app.renameOwnedFile(id, file.resourceId, '../b')).rejects.toMatchObject({
    data: { reason: 'separator' },
  })
  await expect(app.renameOwnedFile(second, file.resourceId, 'b')).rejects.toMatchObject({
    data: { reason: 'not-owned' },
  })
  // The leading space is trimmed, and the type follows the new ending: `text/plain` turns into
  // `image/png`, although the content is the same single byte.
  const renamed = await app.renameOwnedFile(id, file.resourceId, ' b.png')
  expect([renamed.name, renamed.mimeType, existsSync(renamed.path)]).toEqual(['b.png', 'image/png', true])
  await app.unbindTaskFsResource(id, file.resourceId, { deleteOwned: true })
  expect([existsSync(renamed.path), root.db.listPendingFsRemovals()]).toEqual([false, []])

  const [view] = await app.ensureDashboardViews({ tasks: { name: 'Tasks', state: {} } })
  // A task cannot be placed before itself, so the anchor is what gets refused.
  await expect(app.reorderDashboardViewTask(view!.id, id, { before: id })).rejects.toMatchObject({
    data: { part: 'anchor' },
  })
  await app.reorderDashboardViewTask(view!.id, id, { after: second }, [id, second])
  // The task already stands after the second one, so repeating the move is not announced. The two
  // events recorded are the first move and the copy, which is announced under its own id.
  await app.reorderDashboardViewTask(view!.id, id, { after: second })
  const copy = await app.createDashboardView({ type: 'tasks', name: 'Copy', state: {}, duplicateOf: view!.id })
  expect(orders.map(({ viewId }) => viewId)).toEqual([view!.id, copy.id])
  const group = await app.createTaskGroup({ name: 'Checkout', taskIds: [id] })
  expect((await app.getTask(id))!.groupId).toBe(group.id)
})

test('a repository that leaves the library unlocks the worktrees of its tasks, and stays while a task plans one there', async () => {
  const { root, app, at, prepare, addRepository, locks } = await openTaskPage()
  const { taskId } = await prepare('Work')
  const { at: planned } = await addRepository('planned')
  root.db.saveTaskPlannedPlace(taskId, planned.repoId, {})
  // Neither counts as unused: one repository has a worktree of a task, and the other is merely
  // planned as a place for it. The explicit `removeRepo` below goes ahead in spite of such use.
  expect(await app.removeUnusedRepos([at.repoId, planned.repoId])).toEqual({ removedRepoIds: [] })
  expect(await locks()).toHaveLength(1)
  await app.removeRepo(at.repoId)
  expect(await locks()).toEqual([])
})

test('nothing new begins in a repository while its agents are being ended, and one that stays is as it was', async () => {
  const { root, app, at, repository, newBranch, locks, prepare } = await openTaskPage()
  const { place } = await prepare('Work')
  const { promise, reject } = Promise.withResolvers<void>()
  // The promise stays open, which halts the removal at the moment when agents are being ended.
  // Everything up to `reject` happens within that gap.
  const ending = vi.spyOn(root.agent, 'removeRepositorySessions').mockReturnValueOnce(promise)
  const removal = outcomeOf(app.removeRepo(at.repoId))
  await until(() => ending.mock.calls.length > 0)
  const { worktreeId, worktreePath } = place
  const session = { adapterId, repoId: at.repoId, worktreeId, worktreePath, initialPrompt: 'say late' }
  // Trust is withdrawn for the time of the removal, and that is what turns the new session away.
  // After the failure at the end, the repository must be trusted again.
  expect(await outcomeOf(root.agent.startSession(session))).toBe('REPO_UNTRUSTED')
  expect(await outcomeOf(app.launchTask({ taskName: 'Late', repos: [newBranch()] }))).not.toBe('ok')
  // Git prints one line for each worktree: the main one and that of the prepared task. The refused
  // launch has left none behind.
  expect((await repository.git('worktree', 'list')).split('\n')).toHaveLength(2)
  reject(new Error('Its agent goes on'))
  expect(await removal).not.toBe('ok')
  expect([root.db.getRepos()[0]!.trusted, (await locks()).length]).toEqual([true, 1])
})

test('a folder that leaves the library takes its agents and terminals with it, but no conversation', async () => {
  const { root, app, folder, prompts } = await openTaskPage({ prompts: { hang: [{ do: 'hang' }] } })
  writeFiles(folder, { 'notes/todo.txt': '' })
  const notes = root.db.addFsResource({ kind: 'folder', path: join(folder, 'notes'), name: 'notes', trusted: true })
  // With `direct` the agent works in the folder itself and not in a worktree, so removing the
  // folder from the library has to end an agent that is at work there.
  const repos = [{ strategy: 'direct' as const, repoId: notes.id, repoPath: notes.path }]
  const { task } = await app.launchTask({ adapterId, prompt: 'hang on', repos })
  await prompts(1)
  const working = () => root.agent.listSessions().filter(({ state }) => state === 'running')
  const [session] = working()
  expect(session).toMatchObject({ taskId: task.id })

  await app.removeFsResource(notes.id)
  expect(root.db.listFsResources()).toEqual([])
  expect(working()).toEqual([])
  // The session has stopped running but is still recorded for its task, so its conversation can be
  // found. The folder's files also stay, since what goes is the library's entry.
  expect(root.db.getSessionsForTask(task.id)).toMatchObject([{ id: session!.id }])
  expect(existsSync(join(notes.path, 'todo.txt'))).toBe(true)
})

test.runIf(process.platform === 'linux')(
  'an archived task takes its terminals with it, but nothing that runs there unless somebody was told',
  async () => {
    const { root, app, prepare, record } = await openTaskPage()
    const { terminal } = root
    const { taskId, place } = await prepare('busy')
    const { worktreeId, worktreePath, repoId } = place
    const open = async (label: string, keys: string) => {
      const shell = { command: 'bash', args: ['--norc'], taskId, worktreeId, repoId, worktreePath, label }
      const { terminalId } = await terminal.startTerminal(shell)
      terminal.sendInput(terminalId, keys)
      return terminalId
    }
    // Three kinds of terminal: a job that will be suspended, a job in the background, and a shell
    // that does nothing. The differing durations tell the two jobs apart in the list of commands.
    const ids = [await open('suspended', 'sleep 601\n'), await open('server', 'sleep 602 &\n'), await open('idle', '')]
    await until(async () => (await terminal.probeBusy(ids[0]!)).busy)
    // This is Ctrl+Z, which suspends the job in the foreground. It is sent once the shell is known
    // to be busy, because before that there would be no job to suspend.
    terminal.sendInput(ids[0]!, '\x1a')
    const listBusy = async () =>
      (await terminal.listBusy((each) => each.taskId === taskId)).map(({ command }) => command)
    const isAside = async () => (await terminal.probeBusy(ids[0]!)).reason === 'suspended-job'
    await until(async () => (await isAside()) && (await listBusy()).length === 2)
    expect(await listBusy()).toEqual(['sleep 601', 'sleep 602'])

    const notices = record('task-cleanup-failed')
    await app.archiveTask(taskId, everything)
    await until(() => notices.length === 1)
    expect(notices).toMatchObject([{ failures: [{ kept: ['terminal'] }] }])
    // The idle shell is closed with the task. The other two survive, and they are the reason why
    // the worktree is kept.
    expect(terminal.listTerminals().map(({ id }) => id)).toEqual(ids.slice(0, 2))

    await app.unarchiveTask(taskId)
    // Naming the terminals says that somebody was told what will end, so the running jobs no
    // longer hold up the clean-up. The list still includes the idle one, which is already gone,
    // and that does no harm.
    await app.archiveTask(taskId, { ...everything, endedTerminalIds: ids })
    await until(() => !existsSync(worktreePath))
    expect(terminal.listTerminals()).toEqual([])
  },
)
