/*
 * Checks that changes made outside the app, by another shell, an agent or a plain folder rename,
 * end up in the database and in the events that pages receive. The tests act on real repositories,
 * then wait for the watchers to notice or call `discovery.sweep` to compare the database with what
 * git lists. Worktree rows are marked with `goneAt` when their folder is missing, and tasks,
 * sessions, comments, locks and settings have to follow a worktree that moves. Watching starts in
 * the background, so tests that rely on it wait for `watchedSince` before they change anything.
 */
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { GitChangeScope } from '#common/git/change-scopes.ts'
import { taskLockReason } from '#common/git/worktree-lock-reason.ts'
import { claimWorktreeLock, releaseWorktreeLock } from '#backend/tasks/locks/worktree-locks.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { cloneRepository } from '#test/kit/repositories.ts'
import { promptOf, scriptedAgent } from '#test/kit/scripted-agent.ts'
import type { BackendRoot } from '../../backend-root.ts'
import { createSessionCatchUp } from '../../git/worktree-catch-up.ts'
import { installHook, openSettlingGitPage } from './testing/git-page.ts'

test('what another shell does reaches the pages, also when it happened while nothing was watched', async () => {
  const { app, git, root, path, repoId, repository, record } = await openSettlingGitPage()
  const [changes, signals, lists, gone] = [
    record('git-changed'),
    record('worktree-signals-changed'),
    record('worktrees-changed'),
    record('worktree-gone'),
  ]
  // Empties the record before making the change, so an earlier event cannot satisfy the wait, and
  // counts just those events that came from the watcher and not from the app's own operations.
  async function expectScope(scope: GitChangeScope, change: () => unknown) {
    changes.length = 0
    await change()
    await vi.waitFor(() =>
      expect(changes.filter(({ origin }) => origin === 'watcher').flatMap(({ scopes }) => scopes)).toContain(scope),
    )
  }
  await git.declareInterest({ leaseId: 'page', worktreePaths: [path] })
  // A change made before the watch stands could go unnoticed, so the test waits for its start time
  // as well as the first signals.
  await vi.waitFor(() =>
    expect([signals.length, root.lib.watchService.watchedSince(path)]).toEqual([1, expect.any(Number)]),
  )

  // The slashes make git create new folders below its branch refs, so the watch has to reach
  // folders that did not exist when it began.
  await expectScope('refs', () => repository.git('branch', 'x/a/b'))
  // The same for the working tree: the file appears three new folders deep, yet counts as one
  // uncommitted file.
  await expectScope('working-tree', () => writeFiles(path, { 'new/deep/down/file': '' }))
  await vi.waitFor(() => expect(signals.at(-1)).toMatchObject({ worktreePath: path, signals: { uncommittedFiles: 1 } }))
  await repository.commit({})
  await vi.waitFor(() => expect(signals.at(-1)?.signals.uncommittedFiles).toBe(0))
  await expectScope('worktree-list', () => repository.addWorktree('outside'))
  await vi.waitFor(() => expect(lists.at(-1)?.worktrees).toHaveLength(2))

  const outside = lists.at(-1)!.worktrees[1]!
  // A missing worktree keeps its row and is marked with a time, so its id stays valid if the
  // folder returns.
  const isGone = () => root.db.listWorktrees(repoId).some(({ id, goneAt }) => id === outside.id && goneAt !== null)
  // Compares three views of the worktree: its row, the announced change and git's discovery. The
  // record is cleared at the end, so the next call needs an announcement of its own.
  async function expectListed(isListed: boolean) {
    await vi.waitFor(() =>
      expect([isGone(), changes.some(({ scopes }) => scopes.includes('worktree-list'))]).toEqual([!isListed, true]),
    )
    expect(await git.discoverWorktrees(path, repoId)).toHaveLength(isListed ? 2 : 1)
    changes.length = 0
  }
  await expectListed(true)
  // Git is not told of this rename. The folder's absence alone marks the worktree as gone, and its
  // return brings it back.
  renameSync(outside.path, `${outside.path}-away`)
  await expectListed(false)
  renameSync(`${outside.path}-away`, outside.path)
  await expectListed(true)
  rmSync(outside.path, { recursive: true })
  await expectListed(false)
  expect(gone).toContainEqual({ worktreePath: outside.path })

  // Without trust the repository is no longer watched, so the branch switch below happens unseen.
  // Once trust returns, the `all` scope tells the pages to expect anything to have changed.
  await app.updateRepo(repoId, { trusted: false })
  await vi.waitFor(() => expect(root.interest.watchUsage().checkouts).toBe(0))
  await repository.git('switch', '-q', 'x/a/b')
  await expectScope('all', () => app.updateRepo(repoId, { trusted: true }))
})

test('a worktree whose folder was away while git listed the worktrees is found when it is back', async () => {
  const { root, repoId, repository } = await openSettlingGitPage()
  const path = await repository.addWorktree('topic')
  // The loose comparison makes a missing row count as not gone, just like a row whose `goneAt` is
  // null.
  const isGone = () => root.db.listWorktrees(repoId).find((row) => row.path === path)?.goneAt != null
  await vi.waitFor(() => expect(root.db.listWorktrees(repoId)).toHaveLength(2))
  // Taken before the spy replaces the method; otherwise the mock would end up calling itself.
  const list = root.git.worktreeDiscover.bind(root.git)
  // Forces the awkward order: the folder is away while git lists, the loss gets recorded, and the
  // folder is back before discovery receives that outdated list.
  const discover = vi.spyOn(root.git, 'worktreeDiscover').mockImplementationOnce(async (...request) => {
    renameSync(path, `${path}-away`)
    const listed = await list(...request)
    await vi.waitFor(() => expect(isGone()).toBe(true))
    renameSync(`${path}-away`, path)
    return listed
  })
  await root.discovery.sweep(repoId)
  // A failed wait inside the mock would show as `rejected` here, so the check also proves that the
  // forced order really took place.
  await vi.waitFor(() => expect([discover.mock.settledResults[0]?.type, isGone()]).toEqual(['fulfilled', false]))
})

test('the worktrees of a repository are there again once its disk is back', async () => {
  const { root, path, repoId, repository } = await openSettlingGitPage()
  const linked = await repository.addWorktree('topic')
  const goneAt = () => root.db.listWorktrees(repoId).find((row) => row.path === linked)?.goneAt
  // `toBeNull` also waits for the row to exist, since a worktree not yet known gives `undefined`.
  await vi.waitFor(() => expect(goneAt()).toBeNull())
  // Renaming the parent folder takes the main checkout away as well, so for a while there is no
  // repository to ask.
  const disk = dirname(path)
  renameSync(disk, `${disk}-away`)
  // As whoever runs git there reports it.
  root.events.emit('worktree-gone', { worktreePath: linked })
  await vi.waitFor(() => expect(goneAt()).toBeTruthy())
  renameSync(`${disk}-away`, disk)
  // No sweep is called; the return of the folder has to be noticed without one.
  await vi.waitFor(() => expect(goneAt()).toBeNull())
})

test('a commit right after a switch of branches, and a commit that is taken back, reach the pages', async () => {
  const { git, root, path, repository, record } = await openSettlingGitPage()
  const linked = await repository.addWorktree('topic')
  const run = (...args: string[]) => repository.git('-C', linked, ...args)
  const [changes, signals] = [record('git-changed'), record('worktree-signals-changed')]
  // Leaves out events about the main checkout, which is watched too and shares its refs with the
  // linked one.
  const scopesOf = () => changes.filter(({ repoPath }) => repoPath === linked).flatMap(({ scopes }) => scopes)
  const expectScopes = (...scopes: GitChangeScope[]) =>
    vi.waitFor(() => expect(scopesOf()).toEqual(expect.arrayContaining(scopes)))
  await git.declareInterest({ leaseId: 'page', worktreePaths: [path, linked] })
  // Two signals are due, one for each of the two declared checkouts.
  await vi.waitFor(() =>
    expect([signals.length, root.lib.watchService.watchedSince(linked)]).toEqual([2, expect.any(Number)]),
  )

  await run('switch', '--quiet', '--create', 'other')
  await expectScopes('all')
  changes.length = 0
  // An empty commit right after the switch touches no file of the working tree, so the news has to
  // come from the moved branch. The record was cleared first to rule out events of the switch.
  await run('commit', '--quiet', '--allow-empty', '--message', 'Right after')
  await expectScopes('refs')

  writeFiles(linked, { new: '' })
  await run('add', 'new')
  await run('commit', '--quiet', '--message', 'New')
  // Ahead by two: the empty commit and `New`, both made on `other`.
  await vi.waitFor(() => expect(signals.at(-1)?.signals).toMatchObject({ uncommittedFiles: 0, aheadOfBase: 2 }))
  changes.length = 0
  // A soft reset moves the branch back by one commit and leaves `new` staged, so both the refs and
  // the state of the worktree change.
  await run('reset', '--quiet', '--soft', 'HEAD~')
  await expectScopes('refs', 'worktree-state')
})

/**
 * Opens a page with one linked worktree and one task on it. `addTask` can be called again to put
 * further tasks on the same worktree. Index 1 is the new worktree, as the main checkout comes
 * first.
 */
async function openWithTask() {
  const page = await openSettlingGitPage()
  const { git, root, path, repoId, folder } = page
  const { worktrees } = await git.createWorktree(path, repoId, { path: join(folder, 'topic'), branch: 'topic' })
  const { id: worktreeId, path: worktreePath } = worktrees[1]!
  const addTask = () =>
    root.db.createTask({ name: 'Task', prompt: '', worktrees: [{ repoId, worktreeId, branch: 'topic' }] }).id
  return { ...page, worktreeId, worktreePath, addTask, taskId: addTask() }
}

test("a worktree that an agent makes is bound to the agent's task, and the agent's writes are announced", async () => {
  const { root, path, repoId, folder, repository, record, worktreeId, worktreePath, taskId } = await openWithTask()
  using agent = scriptedAgent()
  // The repository has a checkout hook of its own, which must still run although the agent's
  // worktree is being tracked; the file it touches proves that.
  installHook(repository, 'post-checkout', `touch '${folder}/own-hook-ran'`)
  const byAgent = join(folder, 'by-agent')
  // The shell makes the worktree first and then turns into the scripted agent, whose command and
  // arguments arrive as `$0` and `$@`. Git's output goes to stderr to keep it out of the agent's
  // protocol on stdout.
  const args = ['-c', `git worktree add -q -b agent '${byAgent}' >&2; exec "$0" "$@"`, agent.command, ...agent.args]
  const custom = { id: 'a', name: 'Scripted', command: '/bin/sh', args, env: {}, kind: 'acp' }
  root.db.setSetting(customAgentsKey, JSON.stringify([custom]))
  const changes = record('git-changed')
  const initialPrompt = promptOf({ do: 'edit', path: 'README.md' })
  const place = { taskId, repoId, worktreeId, worktreePath }
  const { sessionId } = await root.agent.startSession({ adapterId: 'custom:a', ...place, initialPrompt })

  // The lock naming the task is awaited first; the row and binding checked below are expected to
  // be there by then.
  await vi.waitFor(async () => expect(await root.git.getWorktreeLockReason(path, byAgent)).toBe(taskLockReason(taskId)))
  const row = root.db.listWorktrees(repoId).find((each) => each.path === byAgent)!
  expect([row.createdBy, row.sessionId, existsSync(join(folder, 'own-hook-ran'))]).toEqual(['agent', sessionId, true])
  expect(root.db.getWorktreeBindings(row.id)).toMatchObject([{ taskId, branch: 'agent', addedBy: 'agent', sessionId }])
  await vi.waitFor(() =>
    expect(changes).toContainEqual(expect.objectContaining({ repoPath: worktreePath, scopes: ['working-tree'] })),
  )
  // The session alone has its checkout watched, and the task the others.
  await vi.waitFor(() => expect(root.interest.watchUsage()).toEqual({ checkouts: 3, workingTrees: 1 }))

  // With a broken config git cannot list the worktrees. A sweep must take that as a failure and
  // not as an empty list, or it would report them as gone.
  const gone = record('worktree-gone')
  const config = readFileSync(join(path, '.git/config'))
  writeFileSync(join(path, '.git/config'), '[broken')
  await root.discovery.sweep(repoId)
  writeFileSync(join(path, '.git/config'), config)
  expect(gone).toEqual([])

  // Git lists a locked worktree even without its folder.
  rmSync(byAgent, { recursive: true })
  await vi.waitFor(() => expect(root.db.getTaskWorktreeEntries(taskId)[1]?.goneAt).toBeTruthy())
  await root.discovery.sweep(repoId)
  // Checked again after a sweep, because git's list still holds the locked worktree and must not
  // bring its row back to life.
  expect(root.db.getTaskWorktreeEntries(taskId)[1]?.goneAt).toBeTruthy()
})

test('a task and its comments go along with a worktree that another shell moves', async () => {
  const { app, root, repoId, repository, worktreePath, worktreeId, taskId } = await openWithTask()
  await root.discovery.sweep(repoId)
  const lines = { path: 'file', side: 'additions', startLine: 1, endLine: 1, quoted: [], scope: 'working' } as const
  // The comment's home key joins the ids of task and worktree, which is also the id of the
  // matching task resource. `listPlaces` pairs them by it.
  const home = { homeKey: `${taskId}:${worktreeId}`, worktreeId, root: worktreePath, originSessionId: null }
  await app.createReviewItem({ id: 'c', taskId, kind: 'comment', body: 'Why?', ...lines, ...home })
  // Gives one entry per worktree of the task: its path, whether it is gone, and the folder its
  // comment points to. A finished move has both paths at the new place.
  const listPlaces = async () => {
    const comments = await app.listReviewItems(taskId)
    return (await app.listTaskResources(taskId)).flatMap((resource) =>
      resource.kind === 'worktree'
        ? [[resource.path, resource.goneAt, comments.find(({ homeKey }) => homeKey === resource.id)?.root]]
        : [],
    )
  }
  const elsewhere = `${worktreePath}-moved`
  // Moves there and back, so the second round also covers a return to a path that was in use
  // before.
  for (const [from, to] of [
    [worktreePath, elsewhere],
    [elsewhere, worktreePath],
  ] as const) {
    // Git wants `--force` twice to move a locked worktree, and this one is locked for its task.
    await repository.git('worktree', 'move', '--force', '--force', from, to)
    await vi.waitFor(async () => expect(await listPlaces()).toEqual([[to, null, to]]))
  }
})

test('a branch that gets another worktree right after its first one was removed takes nothing of that along', async () => {
  const { root, repoId, repository, folder, worktreePath, worktreeId } = await openWithTask()
  await root.discovery.sweep(repoId)
  // The id of the git directory has to be on record before the removal, so that the row has an
  // identity beyond its path and branch.
  await vi.waitFor(() => expect(root.db.getWorktree(worktreeId)?.gitDirId).toBeTruthy())
  await repository.git('worktree', 'remove', '--force', '--force', worktreePath)
  const another = join(folder, 'another')
  // No sweep runs between removal and addition, so discovery meets both at once: one worktree
  // missing and another on the same branch, which looks much like a move.
  await repository.git('worktree', 'add', '--quiet', another, 'topic')
  await root.discovery.sweep(repoId)
  const { id } = await vi.waitUntil(() => root.db.listWorktrees(repoId).find(({ path }) => path === another))
  // Sharing the branch is not enough to inherit anything: the new row has no tasks and no known
  // creator.
  expect([root.db.boundTaskIds(id), root.db.getWorktree(id)?.createdBy]).toEqual([[], null])
})

/**
 * Registers a scripted agent, starts a session with a first prompt and waits for `unread`, when
 * the turn is over. The program has to outlive this function, so it is disposed of when the test
 * finishes.
 */
async function startScriptedSession(
  { db, agent }: Pick<BackendRoot, 'db' | 'agent'>,
  place: { taskId?: string; repoId: string; worktreeId: string; worktreePath: string },
) {
  const program = scriptedAgent()
  onTestFinished(() => program[Symbol.dispose]())
  const custom = { id: 'a', name: 'Scripted', command: program.command, args: program.args, env: {}, kind: 'acp' }
  db.setSetting(customAgentsKey, JSON.stringify([custom]))
  const { sessionId } = await agent.startSession({ adapterId: 'custom:a', ...place, initialPrompt: 'say Hello' })
  const state = () => agent.findSessionRecord(sessionId)
  await vi.waitFor(() => expect(state()?.state).toBe('unread'))
  return { sessionId, state }
}

test('an agent goes on where its worktree was moved, and not in the old folder', async () => {
  const { root, repoId, repository, worktreeId, worktreePath, taskId } = await openWithTask()
  await root.discovery.sweep(repoId)
  const { sessionId, state } = await startScriptedSession(root, { taskId, repoId, worktreeId, worktreePath })
  const elsewhere = `${worktreePath}-moved`
  await repository.git('worktree', 'move', '--force', '--force', worktreePath, elsewhere)
  // The session takes on the new path and its process is ended, since that one was started in the
  // old folder. The next prompt has to bring up another in the new place.
  await vi.waitFor(() => expect(state()).toMatchObject({ worktreePath: elsewhere, process: null }))
  await root.handlers.agent.sendPrompt(sessionId, promptOf({ do: 'edit', path: 'later' }))
  await vi.waitFor(() => expect(existsSync(join(elsewhere, 'later'))).toBe(true))
  expect(existsSync(worktreePath)).toBe(false)

  // Without git's knowledge, nobody can follow.
  await vi.waitFor(() => expect(state()?.state).toBe('unread'))
  // Renamed without git, so the recorded path stays the one git knows. The process is ended all
  // the same, as its folder is gone.
  renameSync(elsewhere, `${elsewhere}-by-hand`)
  await root.discovery.sweep(repoId)
  await vi.waitFor(() => expect(state()).toMatchObject({ worktreePath: elsewhere, process: null }))
})

test('a task hears that its branch was renamed in another shell, and the chosen merge target stays', async () => {
  const { git, root, repoId, repository, worktreePath, worktreeId, taskId, record } = await openWithTask()
  await git.declareInterest({ leaseId: 'page', worktreePaths: [worktreePath] })
  await vi.waitFor(() => expect(root.lib.watchService.watchedSince(worktreePath)).toEqual(expect.any(Number)))
  await root.discovery.sweep(repoId)
  const { branches } = root.lib.forRepo(worktreePath)
  // Stored under the old name before the rename; below it has to be found under `renamed`.
  await branches.storeUserMergeTargetBranchName('topic', 'origin/release')
  const news = record('task-resources-changed')
  await repository.git('-C', worktreePath, 'branch', '-m', 'renamed')
  await vi.waitFor(() => expect(news).toContainEqual({ taskId }))
  expect(root.db.getWorktree(worktreeId)?.branch).toBe('renamed')
  expect(await branches.getStoredUserMergeTargetBranchName('renamed')).toBe('origin/release')

  // The counterpart: creating a branch and switching to it is no rename, so the chosen target must
  // not be carried over.
  await repository.git('-C', worktreePath, 'switch', '-q', '-c', 'another')
  await root.discovery.sweep(repoId)
  expect(await branches.getStoredUserMergeTargetBranchName('another')).toBeUndefined()
})

test("a worktree's lock moves between its tasks, and another tool's stays", async () => {
  const { root, path, repository, worktreeId, worktreePath, addTask, taskId: first } = await openWithTask()
  const [second, third] = [addTask(), addTask()]
  // `retiring` lists tasks that are on their way out and must not inherit the lock.
  const request = (taskId: string, ...retiring: string[]) => ({
    repoPath: path,
    worktreePath,
    worktreeId,
    taskId,
    retiring,
  })
  const reasonAfter = (change: Promise<unknown>) =>
    change.then(() => root.git.getWorktreeLockReason(path, worktreePath))

  // The lock names a task that does not exist, so the first claim may replace it. The second claim
  // finds a living holder and leaves the lock there.
  await repository.git('worktree', 'lock', '--reason', taskLockReason('long-gone'), worktreePath)
  expect(await reasonAfter(claimWorktreeLock(root, request(first)))).toBe(taskLockReason(first))
  expect(await reasonAfter(claimWorktreeLock(root, request(second)))).toBe(taskLockReason(first))
  // The first task lets go while the second is retiring, so the lock passes to the third. When
  // that one goes too, with the others retiring, nobody is left and the worktree is unlocked.
  expect(await reasonAfter(releaseWorktreeLock(root, request(first, second)))).toBe(taskLockReason(third))
  expect(await reasonAfter(releaseWorktreeLock(root, request(third, first, second)))).toBeUndefined()
  // A reason that names no task belongs to someone else, so neither claim nor release may touch
  // it.
  await repository.git('worktree', 'lock', '--reason', 'on a stick', worktreePath)
  await claimWorktreeLock(root, request(first))
  expect(await reasonAfter(releaseWorktreeLock(root, request(first)))).toBe('on a stick')
})

test('only a clean worktree catches up with its upstream', async () => {
  const { root, repository, path, repoId } = await openSettlingGitPage()
  using colleague = await cloneRepository(await repository.addRemote())
  await repository.git('branch', '-u', 'origin/main')
  const theirs = await colleague.commit({ theirs: '' })
  await colleague.git('push', '-q')
  const request = { sessionId: 's', repoId, worktreeId: 'w', worktreePath: path, fetchIntent: 'user' }
  // Makes a new catch-up per call, so an abandoned one has no effect on the next.
  const catchUp = () => createSessionCatchUp(root.git, () => [])({ ...request, note: 'before-resume' })!

  // An untracked file is enough to make the worktree count as unclean.
  writeFiles(path, { unsaved: '' })
  expect((await catchUp().outcome).moved).toBeUndefined()
  rmSync(join(path, 'unsaved'))
  // Abandoned before its outcome is awaited, so the branch must stay put even though the worktree
  // is clean by now.
  const abandoned = catchUp()
  abandoned.abandon()
  expect((await abandoned.outcome).moved).toBeUndefined()
  // The elements are evaluated in order, so `HEAD` is read after the catch-up: one commit further,
  // at the colleague's commit.
  expect([(await catchUp().outcome).moved, await repository.git('rev-parse', 'HEAD')]).toEqual([
    { branch: 'main', commits: 1 },
    theirs,
  ])
})

test('what a worktree has without a task goes along too, when it is moved by hand and repaired much later', async () => {
  const { git, root, repoId, repository, folder, path, record } = await openSettlingGitPage()
  const moves = record('worktree-moved')
  // Detached, so there is no branch by which the worktree could be recognised later.
  await repository.git('worktree', 'add', '--quiet', '--detach', join(folder, 'here'))
  const { id: worktreeId, path: worktreePath } = (await git.discoverWorktrees(path, repoId))[1]!
  const { sessionId } = await startScriptedSession(root, { repoId, worktreeId, worktreePath })
  const target = { adapterId: 'a', accountId: null }
  // A setting keyed by folder and not by worktree id, so it is lost unless the move rewrites its
  // path.
  root.db.setMcpSessionServer({ ...target, cwd: worktreePath }, 'browser', false)
  await root.discovery.sweep(repoId)
  await vi.waitFor(() => expect(root.db.getWorktree(worktreeId)?.gitDirId).toBeTruthy())

  const elsewhere = join(folder, 'elsewhere')
  renameSync(worktreePath, elsewhere)
  await root.discovery.sweep(repoId)
  await vi.waitFor(() => expect(root.db.getWorktree(worktreeId)?.goneAt).toBeTruthy())
  // Puts the clock an hour ahead, so the repair comes long after the loss. Just `Date` is faked;
  // the timers that the waits depend on keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60 * 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  // Tells git where the folder is now, which makes the worktree appear in its list under the new
  // path.
  await repository.git('worktree', 'repair', elsewhere)
  // As when the back end is killed then.
  const moveWorktree = vi.spyOn(root.db, 'moveWorktree').mockImplementationOnce(() => {
    throw new Error('killed')
  })
  await root.discovery.sweep(repoId)
  await vi.waitFor(() => expect(moveWorktree).toHaveBeenCalled())
  // The first attempt threw before anything was moved, so this sweep has to find the same move
  // again and complete it.
  await root.discovery.sweep(repoId)
  await vi.waitFor(() => expect(root.agent.findSessionRecord(sessionId)?.worktreePath).toBe(elsewhere))
  expect(root.db.getMcpSessionSwitches({ ...target, cwd: elsewhere }).servers).toEqual({ browser: false })
  // One event in total, so the attempt that failed announced nothing.
  expect(moves).toMatchObject([{ former: { id: worktreeId, path: worktreePath }, now: { path: elsewhere } }])
})
