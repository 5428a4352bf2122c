/*
 * Runs task launches against real git repositories and compares what comes back with what is left
 * behind in branches, worktrees, files, recorded events and the messages that a scripted agent
 * received. A test opens its own page, sets the repository or the remote in the state it needs,
 * and then launches through `launchTask`, `expandTask` or the kit's `prepare`. Agents start after
 * the launch call has returned, so recorders are set up before the launch and results of the start
 * are awaited with `until`. A second clone plays the colleague whose pushes the repository under
 * test does not know of yet. `silenceRemote` replaces the global `setTimeout` until its test has
 * finished.
 */
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { firstFetchBudgetMs, refreshBudgetMs } from '#common/git/network.ts'
import { findAwaitedSignIn } from '#common/tasks/awaited-sign-in.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { cloneRepository, createRepository } from '#test/kit/repositories.ts'
import { pageClientAt } from '#test/kit/requests.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { startServer } from '#test/kit/server.ts'
import { outcomeOf } from '../git/testing/git-page.ts'
import { openProviderPage } from '../provider/testing/provider-page.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from './testing/task-page.ts'

test('one launch binds the places that can be had, names the one that cannot, and starts the agent in the first', async () => {
  const { root, app, agent, folder, record, at, newBranch, addRepository, prompts, locks } = await openTaskPage()
  const [second, broken] = await Promise.all([addRepository('second'), addRepository('broken')])
  await second.repository.addBranch('topic', { 'a.txt': 'a' })
  // Without its `.git` the folder is still registered but is no repository any more, so this one
  // place fails while the other three can still be bound.
  rmSync(join(broken.repository.path, '.git'), { recursive: true })
  writeFiles(folder, { 'notes/todo.txt': '', 'data/uploads/one/shot.txt': 'picture' })
  const notes = root.db.addFsResource({ kind: 'folder', path: join(folder, 'notes'), name: 'notes', trusted: true })
  // The command leaves a file in the place where it runs. Its presence in the new worktree later
  // proves that it ran there.
  root.db.setRepoCommands(at.repoId, [
    { id: 'c', name: 'Install', command: 'echo ok > installed', trigger: 'copy-created' },
  ])
  // Settings are stored as JSON text, hence the `stringify`. With this prefix, the prompt's first
  // sentence becomes `ada/fix-the-total-of-a-cart-with-discounts`.
  await app.setSetting('tasks.branchPrefix', JSON.stringify('ada/'))
  // The recorders have to listen before the launch, or the first phase would be missed and the
  // exact list compared below would not match.
  const [phases, commands] = [record('task-launch-phase'), record('commands-executed')]
  // Builds an attachment without looking at the disk. `one/shot.txt` was written above and
  // `two/lost.txt` was not, so the second one has to come back in `stagedMissing`.
  const staged = (name: string, path: string) => ({
    name,
    mimeType: 'text/plain',
    path: join(folder, 'data/uploads', path),
  })

  // The place that fails is asked for first on purpose: the agent must start in the first place
  // that was bound, not in the first that was requested.
  const result = await app.launchTask({
    taskId: 'chosen-by-the-page',
    adapterId,
    prompt: 'Fix the total of a cart with discounts. It is off by one.',
    repos: [
      newBranch(broken.at),
      newBranch(),
      { strategy: 'branch-in-place', ...second.at, branch: 'topic' },
      { strategy: 'direct', repoId: notes.id, repoPath: notes.path },
    ],
    attachments: [staged('shot.txt', 'one/shot.txt'), staged('lost.txt', 'two/lost.txt')],
    links: [{ url: 'https://example.com/design' }],
  })

  // The broken repository has no entry in `worktrees`, so index 0 is the second requested place,
  // the new worktree of the page's own repository.
  const [own] = result.worktrees
  // The failed place is not lost: the task keeps it in `plannedPlaces` with the same error text
  // that `errors` reports. `hasLaunchSession` is still true here because the agent has yet to
  // start.
  expect(result).toMatchObject({
    task: {
      id: 'chosen-by-the-page',
      name: 'Fix the total of a cart with discounts',
      hasLaunchSession: true,
      plannedPlaces: [{ repoId: broken.at.repoId, error: result.errors[0]!.error }],
    },
    worktrees: [
      { branch: 'ada/fix-the-total-of-a-cart-with-discounts', base: 'main', isMainWorktree: false },
      { branch: 'topic', isMainWorktree: true },
      { worktreeId: `direct:${notes.id}` },
    ],
    errors: [{ repoId: broken.at.repoId }],
    stagedMissing: ['lost.txt'],
  })
  expect(await second.repository.git('branch', '--show-current')).toBe('topic')
  // Three places are bound, yet there is exactly one lock, and its text carries the id of the
  // task.
  expect(await locks()).toEqual([expect.stringContaining('chosen-by-the-page')])

  const [prompt] = await prompts(1)
  expect(agent.received('session/new')[0]!.params.cwd).toBe(own!.worktreePath)
  // The name was cut from the prompt's first sentence. Counting the second sentence shows that the
  // prompt reaches the agent whole and not twice.
  expect(prompt!.match(/It is off by one/g)).toHaveLength(1)
  // The agent runs in one folder, so its prompt has to tell it about the other places, the link
  // and the attachment.
  for (const told of [second.at.repoPath, notes.path, 'https://example.com/design', 'shot.txt'])
    expect(prompt).toContain(told)
  // The upload is moved, not copied: its content is now under the task's folder, and the uploads
  // folder is empty down to the `one` directory that held it.
  const file = (await app.listTaskResources(result.task.id)).find((resource) => resource.kind === 'file')!
  expect([file.path.startsWith(result.task.folderPath!), readFileSync(file.path, 'utf8')]).toEqual([true, 'picture'])
  expect(readdirSync(join(folder, 'data/uploads'))).toEqual([])

  // The command and the agent's start both finish after `launchTask` has returned. Looking for
  // `installed` before both are done would be a race.
  await until(async () => commands.length > 0 && !(await app.getTask(result.task.id))!.hasLaunchSession)
  expect(existsSync(join(own!.worktreePath, 'installed'))).toBe(true)
  expect(phases.map(({ phase }) => phase)).toEqual(['preparing', 'starting', 'started'])
  expect(await app.resolveSessionTask(result.sessionId!)).toEqual({ status: 'known', taskId: result.task.id })
})

// Four calls, three launches: the first two have no task id and count as separate tasks, while the
// last two share the id `again` and must become one.
test('launches at once get a branch and a folder each, and one that is sent twice is carried out once', async () => {
  const { app, newBranch, repository } = await openTaskPage()
  const input = { prompt: 'Retry failed webhooks', repos: [newBranch()] }
  const results = await Promise.all([
    app.launchTask(input),
    app.launchTask(input),
    app.launchTask({ ...input, taskId: 'again' }),
    app.launchTask({ ...input, taskId: 'again' }),
  ])
  const branches = results.map(({ worktrees }) => worktrees[0]!.branch)
  // Which launch gets which suffix depends on timing, so the names are compared as sets: no
  // suffix, `-2` and `-3`.
  expect(new Set(branches)).toEqual(new Set(['', '-2', '-3'].map((end) => `retry-failed-webhooks${end}`)))
  expect(branches[2]).toBe(branches[3])
  // Git lists one line for each worktree, the main one included: 1 + 3 = 4. A fifth line would
  // mean that the repeated launch had made a folder of its own.
  expect((await repository.git('worktree', 'list')).split('\n')).toHaveLength(4)
})

test('a launch that is refused leaves no task, no branch, and its uploads and files', async () => {
  const { root, app, at, folder, newBranch, addRepository, repository } = await openTaskPage()
  // `false` leaves this repository untrusted, as the refusal below shows.
  const stranger = await addRepository('stranger', false)
  writeFiles(folder, { 'plain/a.txt': '', 'data/uploads/one/shot.txt': 'picture' })
  const plain = root.db.addFsResource({ kind: 'folder', path: join(folder, 'plain'), name: 'plain' })
  const upload = { name: 'shot.txt', mimeType: 'text/plain', path: join(folder, 'data/uploads/one/shot.txt') }
  const file = root.db.addFsResource({ kind: 'file', path: join(folder, 'plain/a.txt'), name: 'a.txt' })
  // Each refused launch carries an upload and a file, so there is something to lose if files were
  // moved before the input had been checked.
  const carried = { attachments: [upload], fileResourceIds: [file.id] }
  // `input` is spread last, so a case can replace the prompt, the places or anything else with its
  // own bad value.
  const launch = (input: object) => app.launchTask({ prompt: 'Work', repos: [newBranch()], ...carried, ...input })

  // Both untrusted places are named in one error, in the order they were asked for, so a person
  // can be asked about them together.
  await expect(
    launch({ repos: [newBranch(stranger.at), { strategy: 'direct', repoId: plain.id, repoPath: plain.path }] }),
  ).rejects.toMatchObject({
    code: 'REPO_UNTRUSTED',
    data: {
      locations: [
        { kind: 'repo', id: stranger.at.repoId },
        { kind: 'folder', id: plain.id },
      ],
    },
  })
  // Some values look harmless to a simple check but mean something else to git:
  // `origin/a:refs/heads/main` reads as a refspec that writes to `main`, `--force` as an option,
  // and `README.md` as a path that `git checkout` would accept in place of a branch. `toThrow`
  // matches each sentence as a part of the message.
  const refusals: [input: object, sentence: string][] = [
    [{ links: [{ url: 'https://example.com' }, { url: 'javascript:alert(1)' }] }, 'not a web address'],
    [{ adapterId: 'nobody' }, 'knows no agent'],
    [{ taskId: '../../outside' }, 'A task id holds only'],
    [{ projectId: 'none' }, 'Project not found'],
    [{ repos: [newBranch({ baseBranch: 'origin/a:refs/heads/main' })] }, 'not a name that git accepts'],
    [{ repos: [newBranch({ branchName: '--force' })] }, 'not a name that git accepts'],
    [{ repos: [newBranch({ repoId: 'none' })] }, 'Repo not found'],
    [{ repos: [{ strategy: 'branch', ...at, branch: 'main' }] }, "Branch 'main' is already checked out"],
    [{ repos: [{ strategy: 'branch', ...at, branch: 'gone' }] }, "Branch 'gone' no longer exists in repository"],
    [{ repos: [{ strategy: 'branch-in-place', ...at, branch: 'README.md' }] }, 'no longer exists in repository'],
    [{ repos: [{ strategy: 'existing-worktree', ...at, worktreeId: 'w' }] }, 'refresh the launcher and retry'],
  ]
  // One launch after the other, so that a refusal can't be explained by another launch still under
  // way. The checks below then cover what all of them left.
  for (const [input, sentence] of refusals) await expect(launch(input)).rejects.toThrow(sentence)

  expect(await app.listTasks()).toEqual([])
  expect(await repository.git('branch', '--format=%(refname:short)')).toBe('main')
  expect([existsSync(upload.path), readdirSync(join(folder, 'OrvaneWork/tasks'))]).toEqual([true, []])
})

test('the branch of a folder is not switched under an agent that is about to work there', async () => {
  using gate = temporaryFolder()
  const isOpen = join(gate.path, 'open')
  // The agent's start blocks until the file `open` exists, which holds the session in `spawning`
  // for as long as the test needs.
  const { root, at, repository, prepare, prompts } = await openTaskPage({
    start: [{ do: 'wait-for-file', path: isOpen }],
  })
  const inPlace = (branchName: string) => ({ repos: [{ ...at, strategy: 'new-branch-in-place' as const, branchName }] })
  const { sessionId } = await prepare('One', { ...inPlace('one'), adapterId, prompt: 'say one' })
  // The second launch must come while the first agent is still starting. That is the moment when a
  // folder is already spoken for, though no prompt has been sent.
  await until(() => root.agent.findSessionRecord(sessionId!)?.state === 'spawning')
  expect(await outcomeOf(prepare('Two', inPlace('two')))).toBe('worktree_busy')
  expect(await repository.git('branch', '--show-current')).toBe('one')
  // Opens the gate. Once the session has had its turn and is `unread`, the very switch that was
  // refused goes through, so the refusal depends on the agent's state and not on the branch.
  writeFileSync(isOpen, '')
  await prompts(1)
  await until(() => root.agent.findSessionRecord(sessionId!)?.state === 'unread')
  expect((await prepare('Two', inPlace('two'))).place.branch).toBe('two')
})

test('places start from what the remote has now, and from what is here when it cannot be reached', async () => {
  const { app, at, repository, newBranch, prepare, record } = await openTaskPage()
  const remote = await repository.addRemote()
  using colleague = await cloneRepository(remote)
  // Pushes the colleague's current commit to any branch name and returns its id, to be compared
  // with the `head` of a place.
  const push = async (branch: string, ...options: string[]) => {
    await colleague.git('push', '--quiet', ...options, 'origin', `HEAD:refs/heads/${branch}`)
    return colleague.git('rev-parse', 'HEAD')
  }
  await colleague.commit({ 'new.txt': '' })
  const newest = await push('main')
  // The cast lets one helper take configs of different strategies. Each call makes a new task
  // named `Work`.
  const placeOf = async (config: object) => (await prepare('Work', { repos: [{ ...at, ...config } as never] })).place

  // The local `main` lacks the colleague's commit and nobody has fetched it, so this head can only
  // come from a fetch during the launch.
  expect(await placeOf(newBranch())).toMatchObject({ head: newest, base: 'origin/main' })
  // `git config` fails for a key that is not set. The new branch `work` must not follow
  // `origin/main`, or a plain pull or push there could involve the wrong branch.
  expect(await outcomeOf(repository.git('config', 'branch.work.merge'))).not.toBe('ok')
  // The `local` override keeps the branch at the state that is here, even though the remote is
  // known to be ahead.
  expect((await placeOf(newBranch({ baseBranch: 'main', baseRefOverride: 'local' }))).head).not.toBe(newest)
  // A base that is gone on the remote does not fail the launch; the default branch takes its
  // place, and `base` says so.
  expect(await placeOf(newBranch({ baseBranch: 'origin/deleted' }))).toMatchObject({ base: 'origin/main' })
  await push('never-fetched')
  expect(await placeOf({ strategy: 'branch', branch: 'never-fetched' })).toMatchObject({ head: newest })
  // The branch is already checked out in a worktree and falls behind when the colleague pushes.
  // The launch reuses that same folder and moves it forward to the newest commit.
  const worktreePath = await repository.addWorktree('left')
  await repository.git('push', '--quiet', '--set-upstream', 'origin', 'left')
  await push('left')
  expect(await placeOf({ strategy: 'branch', branch: 'left' })).toMatchObject({ worktreePath, head: newest })

  // A pull request's branch follows a forced push, but never over a commit of the person's.
  const diverted = record('pr-branch-diverted')
  // `done` deletes the task together with its worktree, but the local branch `pr` stays. The next
  // review therefore meets a branch left over from the one before.
  const review = async () => {
    const { taskId, place } = await prepare('Review', { repos: [{ strategy: 'pr-branch', ...at, branch: 'pr' }] })
    const done = () => app.deleteTask(taskId, { deleteWorktrees: true, confirmed: true })
    return { ...place, done }
  }
  await colleague.commit({ 'pr.txt': '1' })
  await push('pr')
  await (await review()).done()
  // Amending gives the commit a new id, so the old `pr` is no ancestor of the new one and only a
  // forced push is accepted. The leftover branch has to be moved, not fast-forwarded.
  await colleague.git('commit', '--quiet', '--amend', '-m', 'Again')
  const rewritten = await push('pr', '--force')
  const again = await review()
  expect(again).toMatchObject({ branch: 'pr', head: rewritten })
  // An empty commit is enough to make the branch hold something that exists nowhere else.
  await repository.git('-C', again.worktreePath, 'commit', '--quiet', '--allow-empty', '-m', 'Mine')
  await again.done()
  await colleague.commit({ 'pr.txt': '2' })
  const latest = await push('pr')
  // `pr` now ends in the person's commit, so the newest state goes to a second branch, `pr-pr`.
  // One event tells of it, and `pr` still ends in `Mine`.
  expect(await review()).toMatchObject({ branch: 'pr-pr', head: latest })
  expect([await repository.git('log', '-1', '--format=%s', 'pr'), diverted.length]).toEqual(['Mine', 1])

  // What the person has merged here counts before they push it, but for a branch that lacks what others have pushed.
  await repository.commit({ 'merged.txt': '' })
  // The local `main` has a commit of its own but lacks the colleague's, so the two have diverged
  // and the remote's state is taken.
  expect((await placeOf(newBranch())).head).toBe(newest)
  // After the rebase the local `main` contains all that the remote has plus one commit. It is now
  // the fuller of the two, so the base becomes `main` although nothing was pushed.
  await repository.git('rebase', '--quiet', newest)
  const merged = await repository.git('rev-parse', 'main')
  expect(await placeOf(newBranch())).toMatchObject({ head: merged, base: 'main' })
  // Drops the extra commit, so that the next checks can expect `newest` whichever of the two
  // branches is chosen.
  await repository.git('reset', '--quiet', '--hard', newest)

  // With its folder deleted, the remote can't be fetched from. The launch goes on from what was
  // fetched before.
  rmSync(remote, { recursive: true })
  expect(await placeOf(newBranch())).toMatchObject({ head: newest })
  // The name `main` is taken, so the new branch becomes `main-2`. It is checked out in the
  // repository's own folder, hence `isMainWorktree`.
  expect(
    await placeOf({ strategy: 'new-branch-in-place', baseBranch: 'origin/main', branchName: 'main' }),
  ).toMatchObject({
    branch: 'main-2',
    head: newest,
    isMainWorktree: true,
  })
})

test('a launch from an old state is told when the remote refuses, and not while it is out of reach', async () => {
  const { repository, newBranch, prepare, record } = await openTaskPage()
  const remote = await repository.addRemote()
  // Answers each request with 401, which makes a host that is reached but refuses, as opposed to
  // one that can't be reached.
  const host = createServer((_request, answer) => answer.writeHead(401, { 'www-authenticate': 'Basic' }).end())
  await once(host.listen(0, '127.0.0.1'), 'listening')
  const { port } = host.address() as AddressInfo
  await repository.git('remote', 'set-url', 'origin', `http://127.0.0.1:${port}/shop.git`)
  const refused = record('branch-fetch-refused')
  // A base named by its local branch is reported as well, since it is compared with the remote
  // too. Each event carries the name as it was asked for.
  const bases = ['origin/main', 'main']
  for (const baseBranch of bases) await prepare('Work', { repos: [newBranch({ baseBranch })] })
  const reason = expect.stringContaining('Sign in')
  expect(refused).toEqual(bases.map((branch) => ({ repoId: expect.any(String), branch, reason })))
  // With the port closed the connection itself fails. That counts as being offline and adds no
  // event, so the number stays at 2.
  host.close()
  await prepare('Work')
  expect(refused).toHaveLength(2)

  // The remote can be reached again, but `main` is no longer on it. The launch still succeeds from
  // the old state, and the person is told: event number 3.
  await repository.git('remote', 'set-url', 'origin', remote)
  await repository.git('-C', remote, 'branch', '--move', 'main', 'renamed')
  await prepare('Work', { repos: [newBranch({ baseBranch: 'origin/main' })] })
  expect(refused).toHaveLength(3)
})

test('a new branch starts from the default branch also right after it was renamed on the remote', async () => {
  const { repository, newBranch, prepare, record } = await openTaskPage()
  const remote = await repository.addRemote()
  // Writes down locally that the remote's default branch is `main`. The rename below makes this
  // record outdated, and the launch must not rely on it.
  await repository.git('remote', 'set-head', 'origin', 'main')
  using colleague = await cloneRepository(remote)
  const head = await colleague.commit({ 'new.txt': '' })
  await colleague.git('push', '--quiet')
  // The rename is done inside the remote itself, so the repository under test has no trace of
  // `trunk` until it asks.
  await repository.git('-C', remote, 'branch', '--move', 'main', 'trunk')
  const refused = record('branch-fetch-refused')
  expect((await prepare('Work', { repos: [newBranch()] })).place).toMatchObject({ head, base: 'origin/trunk' })
  // The old name is missing on the remote now, but a launch that found the new default has nothing
  // to report.
  expect(refused).toEqual([])
})

test('a new branch starts from the repository that was forked, where the default branch follows that one', async () => {
  const { repository, newBranch, prepare } = await openTaskPage()
  await repository.addRemote()
  // Adding `company` second makes the local `main` follow it instead of `origin`. The commit is
  // pushed to `company` alone, so `head` shows which remote was asked.
  using colleague = await cloneRepository(await repository.addRemote('company'))
  const head = await colleague.commit({ 'new.txt': '' })
  await colleague.git('push', '--quiet')
  const { place } = await prepare('Work', { repos: [newBranch()] })
  expect(place).toMatchObject({ head, base: 'company/main' })
})

test('a new branch has a base also where no remote and no usual name tells the default branch', async () => {
  const { repository, newBranch, prepare } = await openTaskPage()
  // `trunk` is the single branch here and there is no remote to ask, so the base has to come from
  // what is checked out.
  await repository.git('branch', '--move', 'trunk')
  expect((await prepare('Work', { repos: [newBranch()] })).place).toMatchObject({ base: 'trunk' })
})

test('a repository without a commit says so, wherever the new branch is to be checked out', async () => {
  const { at, repository, newBranch, prepare } = await openTaskPage()
  // Deletes the commit that the current branch points to. `HEAD` then names a branch that does not
  // exist yet, as in a freshly created repository.
  await repository.git('update-ref', '-d', 'HEAD')
  for (const place of [newBranch(), { ...at, strategy: 'new-branch-in-place' as const }])
    expect(await outcomeOf(prepare('Work', { repos: [place] }))).toBe('REPO_HAS_NO_COMMITS')
})

test('a new branch starts from what its remote has now, also when the name of the remote has a slash', async () => {
  const { repository, newBranch, prepare } = await openTaskPage()
  // Splitting `ada/shop/main` at its first slash would give a remote `ada` and a branch
  // `shop/main`, neither of which exists. The name has to be matched against the remotes that are
  // configured.
  using colleague = await cloneRepository(await repository.addRemote('ada/shop'))
  const newest = await colleague.commit({ 'new.txt': '' })
  await colleague.git('push', '--quiet', 'origin', 'HEAD:main')
  const { place } = await prepare('Work', { repos: [newBranch({ baseBranch: 'ada/shop/main' })] })
  expect(place).toMatchObject({ head: newest, base: 'ada/shop/main' })
})

test("a fork's pull request gets a branch of its own, and its worktree is replaced only as it was seen", async () => {
  const { root, at, repository, prepare } = await openTaskPage()
  const remote = await repository.addRemote()
  using fork = await cloneRepository(remote)
  const commit = async (text: string) => {
    await fork.commit({ 'fork.txt': text })
    return fork.git('rev-parse', 'HEAD')
  }
  const [ownHead, first] = [await repository.git('rev-parse', 'main'), await commit('1')]
  // The folder of the clone serves as both addresses, so fetching from the fork needs no network.
  const headRepo = { owner: 'mallory', cloneHttps: fork.path, cloneSsh: fork.path }
  const pullRequest = { ...at, branch: 'main', headRepo, baseBranch: 'origin/main' }
  const { place } = await prepare('Review', { repos: [{ strategy: 'pr-branch', ...pullRequest }] })
  // The fork's branch is called `main` like the person's own, so the owner is put in front:
  // `mallory-main`. The person's `main` is checked at the end to be where it was.
  expect(place).toMatchObject({ branch: 'mallory-main', head: first, base: 'origin/main', isMainWorktree: false })

  const { worktreeId, worktreePath } = place
  const second = await commit('2')
  writeFiles(worktreePath, { 'fork.txt': 'mine' })
  // The id stands for the state of the worktree as it was looked at. `replace` hands it back, so
  // that nothing is thrown away which the person had not seen.
  const look = async () => (await root.git.getPrLaunchState({ ...at, headBranch: 'main', headRepo }))!.snapshotId
  const replace = (snapshotId: string) =>
    prepare('Again', { repos: [{ strategy: 'replace-worktree', ...pullRequest, worktreeId, snapshotId }] })
  const stale = await look()
  // A file that appears after the look makes the id outdated. The refusal must come before
  // anything is touched, which is why the earlier edit is read again below.
  writeFiles(worktreePath, { 'unseen.txt': 'work' })
  await expect(replace(stale)).rejects.toMatchObject({ code: 'STATE_CHANGED_SINCE_SNAPSHOT' })
  expect(readFileSync(join(worktreePath, 'fork.txt'), 'utf8')).toBe('mine')

  // With a fresh look the same edits may go: the worktree keeps its id and folder, moves to the
  // fork's second commit, and has no changed or untracked files left.
  expect((await replace(await look())).place).toMatchObject({ worktreeId, branch: 'mallory-main', head: second })
  expect(await repository.git('-C', worktreePath, 'status', '--porcelain')).toBe('')
  expect(await repository.git('rev-parse', 'main')).toBe(ownHead)

  // The folder vanishes without git being told, so git still has the worktree on record. A new
  // launch must get past that record and bring the branch back with its files.
  rmSync(worktreePath, { recursive: true })
  const { place: again } = await prepare('Once more', { repos: [{ strategy: 'pr-branch', ...pullRequest }] })
  expect([again.branch, readFileSync(join(again.worktreePath, 'fork.txt'), 'utf8')]).toEqual(['mallory-main', '2'])
})

test("a pull request's branch comes from the remote that the pull request is on, and not from a fork of it", async () => {
  const { at, repository, prepare } = await openTaskPage()
  await repository.git('branch', 'develop')
  using colleague = await cloneRepository(await repository.addRemote('company'))
  await repository.addRemote()
  // What a remote is on is told by the address that it is pushed to.
  for (const [name, owner] of Object.entries({ origin: 'ada', company: 'acme' }))
    await repository.git('remote', 'set-url', '--push', name, `https://github.com/${owner}/shop.git`)
  // Only `company` receives this commit. Whether a place has it tells which remote its branch was
  // taken from.
  const head = await colleague.commit({ 'new.txt': '' })
  await colleague.git('push', '--quiet', 'origin', 'HEAD:develop')

  // The link is the single thing that differs between the two calls: `acme` leads to the remote
  // `company`, and `ada` to `origin`, where the person's own `develop` is used.
  const branchOf = async (owner: string) => {
    const links = [{ url: `https://github.com/${owner}/shop/pull/7` }]
    const { place } = await prepare('Review', { repos: [{ strategy: 'pr-branch', ...at, branch: 'develop' }], links })
    return [place.branch, place.head === head]
  }
  expect([await branchOf('acme'), await branchOf('ada')]).toEqual([
    ['company-develop', true],
    ['develop', false],
  ])
})

test('a pull request that is looked at again is there as it is now, but not over changes that were made there', async () => {
  const { at, repository, prepare } = await openTaskPage()
  using colleague = await cloneRepository(await repository.addRemote())
  const push = async (text: string) => {
    const head = await colleague.commit({ 'new.txt': text })
    await colleague.git('push', '--quiet', '--force', 'origin', 'HEAD:topic')
    return head
  }
  const review = async () =>
    (await prepare('Review', { repos: [{ strategy: 'pr-branch', ...at, branch: 'topic' }] })).place
  // Collects the pushed commits in order, to be compared in one go with the heads that the three
  // reviews found.
  const heads = [await push('1')]
  const { worktreePath, head } = await review()
  heads.push(await push('2'))
  const second = await review()
  // Takes back both pushed commits, so the next push rewrites the branch instead of extending it.
  // The worktree has to follow that as well.
  await colleague.git('reset', '--quiet', '--hard', 'HEAD~2')
  heads.push(await push('rebased'))
  const third = await review()
  expect([head, second.head, third.head]).toEqual(heads)

  // An uncommitted edit is enough to hold the worktree at the third state; the fourth push is left
  // aside instead of overwriting the file.
  writeFiles(worktreePath, { 'new.txt': 'mine' })
  await push('4')
  expect(await review()).toMatchObject({ worktreePath, head: third.head })
})

test('the branch of a pull request stays where it is while an agent rebases it', async () => {
  const { at, repository, prepare } = await openTaskPage()
  using colleague = await cloneRepository(await repository.addRemote())
  const push = async (text: string) => {
    await colleague.commit({ 'new.txt': text })
    await colleague.git('push', '--quiet', 'origin', 'HEAD:topic')
  }
  const review = () => prepare('Review', { repos: [{ strategy: 'pr-branch', ...at, branch: 'topic' }] })
  await push('1')
  const { worktreePath } = (await review()).place
  const rebase = (...args: string[]) => outcomeOf(repository.git('-C', worktreePath, 'rebase', ...args))
  // The rebase replays one commit and then runs `test -e done`, which fails as the file is
  // missing. Git stops there with the rebase half done and `HEAD` detached, so the branch is in
  // use although no worktree seems to have it checked out.
  await rebase('--force-rebase', '--exec', 'test -e done', 'HEAD~')
  await push('2')
  expect(await outcomeOf(review())).toBe('BRANCH_IN_USE')
  writeFiles(worktreePath, { done: '' })
  // Being able to continue shows that the refused launch has not disturbed the rebase.
  expect(await rebase('--continue')).toBe('ok')
})

/** Makes the repository's remote silent until `answer` is called. Nobody waits for it longer than `budgetMs`. */
async function silenceRemote({ folder, repository }: Awaited<ReturnType<typeof openTaskPage>>, budgetMs: number) {
  // Two marker files serve as signals: git's side creates `asked`, and the test creates `answer`.
  const [isAsked, mayAnswer] = [join(folder, 'asked'), join(folder, 'answer')]
  // Runs in place of the program that serves a fetch. It reports that it was called, waits in
  // steps of 0.05 seconds, and then hands over to the real `git-upload-pack`, to which git adds
  // the repository's path.
  const silence = `touch '${isAsked}'; while [ ! -e '${mayAnswer}' ]; do sleep 0.05; done; git-upload-pack`
  await repository.git('config', 'remote.origin.uploadpack', silence)
  // The real timer has to be kept before the spy is installed; otherwise `hurry` would call
  // itself.
  const wait = setTimeout
  // Only a timer of exactly `budgetMs` runs out at once. Other delays stay as they are, so polling
  // and the rest of the server keep their pace.
  const hurry = (work: (...given: unknown[]) => void, ms?: number, ...given: unknown[]) =>
    wait(work, ms === budgetMs ? 0 : ms, ...given)
  const impatient = vi.spyOn(globalThis, 'setTimeout').mockImplementation(hurry as typeof setTimeout)
  onTestFinished(() => impatient.mockRestore())
  return async function answer() {
    // Waits until the fetch has really started. This also proves that the launch did ask the
    // remote and did not skip it.
    await until(() => existsSync(isAsked))
    writeFileSync(mayAnswer, '')
  }
}

test('a pull request that was fetched before is worked on also while its host does not answer', async () => {
  const page = await openTaskPage()
  const { at, repository, prepare } = page
  await repository.addRemote()
  await repository.git('push', '--quiet', 'origin', 'main:topic')
  // Makes `origin/topic` known here before the remote falls silent. After that, this same command
  // would hang.
  await repository.git('fetch', '--quiet')
  const answer = await silenceRemote(page, refreshBudgetMs)
  // Resolves while the remote is still silent: the refresh runs out of its budget, and the state
  // fetched before is used.
  const { place } = await prepare('Review', { repos: [{ strategy: 'pr-branch', ...at, branch: 'topic' }] })
  expect(place).toMatchObject({ branch: 'topic', head: await repository.git('rev-parse', 'main') })
  // Lets the waiting fetch come to its end, so that no shell is left looping after the test.
  await answer()
})

test.each(['branch', 'pr-branch'] as const)(
  'the first fetch of a %s does not keep its repository for a host that does not answer',
  async (strategy) => {
    const page = await openTaskPage()
    const { at, repository, prepare } = page
    using colleague = await cloneRepository(await repository.addRemote())
    const head = await colleague.commit({ 'new.txt': '' })
    await colleague.git('push', '--quiet', 'origin', 'HEAD:topic')
    const answer = await silenceRemote(page, firstFetchBudgetMs)
    const start = () => prepare('Work', { repos: [{ strategy, ...at, branch: 'topic' }] })
    // Nothing of `topic` is here yet, so unlike with a refresh there is no older state to fall
    // back on, and the launch has to fail.
    expect(await outcomeOf(start())).toBe('REMOTE_UNREACHABLE')
    await answer()
    // `rev-parse` fails as long as the branch is unknown. The empty string turns that into a value
    // which the poll can compare.
    const isFetched = () => repository.git('rev-parse', '--verify', '--quiet', 'origin/topic').catch(() => '')
    // The fetch outlives the launch that gave up on it: once the host answers, it still brings the
    // branch in, and the next start finds it.
    await expect.poll(isFetched, { timeout: 30_000 }).toBe(head)
    expect((await start()).place).toMatchObject({ branch: 'topic', head })
  },
)

test("a pull request from the fork that was cloned is worked on in the person's own branch", async () => {
  const { at, repository, prepare } = await openTaskPage()
  await repository.git('branch', 'fix')
  const fork = await repository.addRemote()
  // From here on, `main` follows the repository that was forked.
  await repository.addRemote('company')
  // Whoever pushed it did not have it follow anything.
  await repository.git('branch', '--unset-upstream', 'fix')
  // The address of the head repository is that of `origin`, the person's own fork, so the pull
  // request's branch may be the person's branch.
  const headRepo = { owner: 'ada', cloneHttps: fork, cloneSsh: fork }
  const branchOf = async (branch: string) =>
    (await prepare('Mend', { repos: [{ strategy: 'pr-branch', ...at, branch, headRepo }] })).place.branch
  // `fix` follows nothing and is used as it is. `main` follows `company`, so it is not the fork's
  // `main`, which gets the name `origin-main` instead.
  expect([await branchOf('fix'), await branchOf('main')]).toEqual(['fix', 'origin-main'])
})

// The two rows differ in where the prompt is kept: a second prompt gets a draft with an id of its
// own, while the task's own prompt goes to the draft whose id is empty.
test.each([
  { whose: 'a prompt of its own', prompt: 'A second thought', draftId: expect.stringMatching(/./) },
  { whose: "the task's prompt", prompt: 'First', draftId: '' },
])('a start that failed keeps $whose with its files, and is tried again in the same place', async (road) => {
  const { root, app, folder, newBranch, prepare, prompts, record } = await openTaskPage()
  const { taskId } = await prepare('Work', { prompt: 'First', repos: [] })
  const failed = record('task-session-spawn-failed')
  // Fails one start and then lets the real method through, so the retry below can work. It is set
  // after `prepare`, which must not use up the failure.
  vi.spyOn(root.launching, 'prepareAgent').mockRejectedValueOnce(new Error('The account is being removed.'))
  writeFiles(folder, { 'data/uploads/one/shot.txt': 'picture' })
  const shot = { name: 'shot.txt', mimeType: 'text/plain', path: join(folder, 'data/uploads/one/shot.txt') }

  const { prompt, draftId } = road
  const asked = { taskId, repoConfig: newBranch(), adapterId, prompt, attachments: [shot] }
  // The place is bound and returned even though the agent's start fails afterwards. The failure is
  // told by an event, hence the wait.
  const { worktrees } = await app.expandTask(asked)
  await until(() => failed.length > 0)
  const [failure] = await app.getTaskStartFailures(taskId)
  expect(failure).toMatchObject({ adapterId, worktreeId: worktrees[0]!.worktreeId, retrying: false })
  const attachments = [{ id: expect.any(String), name: 'shot.txt' }]
  // The staged upload has become an attachment of the draft, so neither text nor file is lost with
  // the failed start.
  expect(await app.listTaskDrafts(taskId)).toMatchObject([{ draftId, text: prompt, attachments }])

  expect(await app.retryTaskLaunch(taskId, failure!.failureId, 'key')).toEqual({ outcome: 'started' })
  expect((await prompts(1))[0]).toContain(prompt)
  // A start that worked clears both the failure and its draft. Asking again with the same failure
  // id finds nothing and must not start a second agent.
  await until(async () => (await app.getTaskStartFailures(taskId)).length === 0)
  expect(await app.listTaskDrafts(taskId)).toEqual([])
  expect(await app.retryTaskLaunch(taskId, failure!.failureId, 'key')).toEqual({ outcome: 'gone' })
})

test('a launch waits for the sign-in of its agent, and a wrong key does not make it spin', async () => {
  const { root, app, agent, prepare, record } = await openTaskPage({ needsSignIn: true })
  root.launching.authEnv.set(adapterId, { API_KEY: 'wrong' })
  const [phases, cancelled] = [record('task-launch-phase'), record('task-sign-in-wait-cancelled')]
  // Counts how often the launch has begun to wait. A launch that kept retrying with the wrong key
  // would push this number up without end.
  const waits = () => phases.filter(({ phase }) => phase === 'awaiting-sign-in').length
  // Without the account that it names, the agent's own login is what it runs with.
  const { taskId } = await prepare('Work', { adapterId, accountId: 'removed', prompt: 'Go', repos: [] })
  // `null` stands for the agent's own login, and a string names an account. The cast allows an
  // event with just the fields that matter here.
  const signIn = (accountId: string | null) =>
    root.events.emit('adapter-auth-changed', { adapterId, accountId, authenticated: true } as never)

  const awaited = async () => findAwaitedSignIn((await app.getTask(taskId))!)

  // Two waits come about without any sign-in being reported. From there the launch must rest, and
  // opening the task must not set it off again.
  await until(() => waits() === 2)
  await app.noteTaskOpened(taskId)
  // The account `removed` is not known, so the wait is for the agent's own login, `null`, and not
  // for an account that nobody can sign in to.
  expect(await awaited()).toEqual({ adapterId, accountId: null })
  // A sign-in to a different account must not wake the launch. The request that follows gives a
  // wrong reaction time to show up.
  signIn('another')
  await app.listTasks()
  expect(phases.at(-1)!.phase).toBe('awaiting-sign-in')
  // This is the login that is awaited, so the agent is started again. It still refuses, which
  // makes wait number 3.
  signIn(null)
  await until(() => waits() === 3)

  await app.cancelTaskSignInWait(taskId)
  await until(async () => (await app.getTask(taskId))!.notStarted === true)
  expect([cancelled, phases.at(-1)!.phase]).toEqual([[{ taskId }], 'cancelled'])
  expect(await awaited()).toBeUndefined()
  // Two starts before the sign-in and one after it make three. None got as far as sending the
  // prompt.
  expect(phases.filter(({ phase }) => phase === 'starting')).toHaveLength(3)
  expect(agent.received('session/prompt')).toEqual([])
})

test('a folder joins a task as what it is: a worktree, a folder, or a repository inside a folder', async () => {
  const { root, app, at, folder, repository, prepare } = await openTaskPage()
  const { taskId } = await prepare('Work', { repos: [] })
  const worktree = await repository.addWorktree('side')
  // The `deep` folders check that a path inside a place leads to that place. `inner` is turned
  // into a repository next, so it must not count as a part of `plain`.
  for (const path of [join(worktree, 'deep'), join(folder, 'plain/deep'), join(folder, 'plain/inner')])
    mkdirSync(path, { recursive: true })
  await repository.git('init', '--quiet', join(folder, 'plain/inner'))
  const attach = (cwd: string) => app.attachFolderToTask({ taskId, cwd })

  // The worktree belongs to a repository that is already registered, so the task joins it and
  // nothing new is added.
  expect(await attach(join(worktree, 'deep'))).toMatchObject({ repoId: at.repoId, addedRepo: false })
  const plain = await attach(join(folder, 'plain'))
  expect(plain).toMatchObject({ worktreeId: `direct:${plain.repoId}`, addedRepo: true })
  // A folder below one that was already added resolves to that one, with the same ids and no
  // second entry.
  expect(await attach(join(folder, 'plain/deep'))).toEqual({ ...plain, addedRepo: false })
  expect(await outcomeOf(attach(join(folder, 'plain/inner')))).toBe('REPO_UNTRUSTED')
  // The repository of the page and the folder `plain` make two. The refused `inner` has left no
  // entry behind.
  expect(root.db.getRepos()).toHaveLength(2)
  await expect(app.attachFolderToTask({ taskId: 'none', cwd: folder })).rejects.toThrow('No task: none')
  expect(await app.listTaskResources(taskId)).toMatchObject([{ kind: 'worktree', branch: 'side' }, { kind: 'folder' }])
})

test("with an endpoint of the person's own, a model names the task; without one nothing is asked", async () => {
  const { app, at, prepare, record, repository } = await openTaskPage()
  // Quotes and the final full stop are there to be stripped: the task is to be called `Speed up
  // the checkout`. The variable is changed later to make the model answer with a branch name.
  let reply = '"Speed up the checkout."'
  const calls: { authorization?: string; isMakers: boolean; body: unknown }[] = []
  const endpoint = createServer(async (request, response) => {
    const { authorization, 'qm-action': action } = request.headers
    calls.push({ authorization, isMakers: action !== undefined, body: await json(request) })
    response.end(JSON.stringify({ choices: [{ message: { content: reply } }] }))
  })
  await new Promise<void>((resolve) => endpoint.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void endpoint.close())
  const { port } = endpoint.address() as AddressInfo
  const naming = record('task-name-generating')

  // Before an endpoint is set, the prompt itself is the name, a suggestion is `null`, and no event
  // says that a name is being made.
  const plain = await prepare('', { prompt: 'why is it slow' })
  expect([plain.task.name, await app.suggestTaskName(plain.taskId), naming]).toEqual(['why is it slow', null, []])

  // The address ends in a slash here and has none further down; both forms have to lead to the
  // same requests.
  await app.setSetting('agents.modelEndpoint', JSON.stringify(`http://127.0.0.1:${port}/v1/`))
  await app.setSetting('agents.modelId', JSON.stringify('small'))
  await app.setModelKey('secret')
  const { taskId } = await prepare('', { prompt: 'why is it slow' })
  // The name is read after the second event, as it arrives some time after the task was created.
  await until(() => naming.length === 2)
  expect((await app.getTask(taskId))!.name).toBe('Speed up the checkout')
  expect(calls).toMatchObject([{ authorization: 'Bearer secret', isMakers: false, body: { model: 'small' } }])
  expect(JSON.stringify(await app.getSettings())).not.toContain('secret')

  // The same server under another host name. The key was entered for the earlier address and must
  // not go along to this one, which the last check confirms.
  await app.setSetting('agents.modelEndpoint', JSON.stringify(`http://localhost:${port}/v1`))
  expect(await app.suggestBranchName({ prompt: 'slow', identifier: 'SHOP-7' })).toBe('SHOP-7-speed-up-the-checkout')
  await repository.addBranch('fix/old', { 'a.txt': 'a' })
  reply = 'fix/faster-checkout'
  const asked = { prompt: 'slow', repoId: at.repoId }
  // The issue's identifier goes behind the folder part of the suggested name:
  // `fix/faster-checkout` becomes `fix/SHOP-7-faster-checkout`. The person's prefix, once set,
  // comes before all of it.
  expect(await app.suggestBranchName({ ...asked, identifier: 'SHOP-7' })).toBe('fix/SHOP-7-faster-checkout')
  await app.setSetting('tasks.branchPrefix', JSON.stringify('ada/'))
  expect(await app.suggestBranchName(asked)).toBe('ada/fix/faster-checkout')
  // The names of existing branches are sent along, so that the model can follow the habits of the
  // repository.
  expect(JSON.stringify(calls.at(-1)!.body)).toContain('- fix/old')
  expect(calls[1]!.authorization).toBeUndefined()
})

test('a task for an issue gets its description as a note, and a conversation that cannot be resumed gets no task', async () => {
  const github = new GitHubStandIn()
  const { root, app, connect } = await openProviderPage([github])
  await connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  const { number } = github.addIssue('ada/shop', { title: 'It breaks', body: 'Add two gift cards.' })
  const url = `https://github.com/ada/shop/issues/${number}`

  const issueLink = { url, title: 'It breaks' }
  // The path of the running test itself is used, as a file that is sure to exist.
  const draftAttachments = [{ name: 'shot.txt', mimeType: 'text/plain', path: import.meta.filename }]
  // Without a `prompt` no agent is started: the text waits as a draft, and the task takes its name
  // from the issue's title.
  const { task } = await app.launchTask({ repos: [], issueLink, draftPrompt: 'Later', draftAttachments })
  expect(task).toMatchObject({ name: 'It breaks', notStarted: true, issueLinks: [{ url, state: expect.any(String) }] })
  expect(root.db.listTaskFiles(task.id)).toMatchObject([
    { origin: 'launch', content: `URL: ${url}\n\nAdd two gift cards.` },
  ])
  // Composers show no file without an id.
  const attachments = [{ id: expect.any(String), name: 'shot.txt' }]
  expect(await app.listTaskDrafts(task.id)).toMatchObject([{ draftId: '', text: 'Later', attachments }])
  expect(await app.getLinkedTaskHistory('issue', [url])).toMatchObject({ [url]: [{ id: task.id }] })

  const conversation = { adapterId: 'nobody', sessionId: 'one', cwd: task.folderPath! }
  // No agent is registered under `nobody`. The refusal must come before a task is made, so the
  // count below stays at 1.
  expect(await outcomeOf(app.orvaneizeStoredSession(conversation))).not.toBe('ok')
  expect(await app.listTasks()).toHaveLength(1)
})

test('on the built server, a launch that is cut off by a crash leaves its task whole, and it can be started', async () => {
  using repository = await createRepository()
  using signedOut = scriptedAgent({ needsSignIn: true })
  using signedIn = scriptedAgent()
  await using server = await startServer()
  const { app } = await pageClientAt(server.signInAddress)
  // The index gives the ids `a0` and `a1`, which the launches address as `custom:a0` and
  // `custom:a1`.
  const agents = [signedOut, signedIn].map(({ command, args }, at) => ({
    id: `a${at}`,
    name: `A${at}`,
    command,
    args,
    env: {},
    kind: 'acp',
  }))
  await app.setSetting(customAgentsKey, JSON.stringify(agents))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  // Needed before the launch, since places in an untrusted repository are refused.
  await app.trustLocations([{ kind: 'repo', id: repoId }])
  const repos = [{ strategy: 'new-branch', repoId, repoPath } as const]
  const { task, worktrees } = await app.launchTask({ adapterId: 'custom:a0', prompt: 'Mend the cart', repos })
  // The agent has been asked for a session but wants a sign-in first. The launch is thus caught
  // halfway: the task and its worktree exist, and the prompt has not been sent.
  await until(() => signedOut.received('session/new').length > 0)

  await server.restart()
  const after = (await app.getTask(task.id))!
  expect([after.prompt, after.worktreeEntries.length]).toEqual(['Mend the cart', 1])
  // The id of an existing task with no places asked for: the launch goes on in the worktree that
  // the task already has, as the agent's `cwd` shows.
  await app.launchTask({ taskId: task.id, adapterId: 'custom:a1', prompt: after.prompt, repos: [] })
  await until(() => signedIn.received('session/prompt').length > 0)
  expect(signedIn.received('session/new').at(-1)!.params.cwd).toBe(worktrees[0]!.worktreePath)
}, 240_000)
