/*
 * Checks what happens when starting agents, making worktrees and leaving tasks overlap, or when
 * git's state was changed behind the server. Each test opens a real server and repository through
 * `openTaskPage`. The tests of overlap hold one step open with a lock, a git hook or an unresolved
 * promise, begin the competing requests, and then let go. The waits in between matter: without
 * them the requests could simply run one after another, and the test would prove nothing.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { materializePlannedPlaces } from '#backend/tasks/launch/planned-places.ts'
import { createPlacesPort } from '#backend/tools/ports/places/places-port.ts'
import { buildTaskCreationPort } from '#backend/server/tools/creation-port.ts'
import { installHook, outcomeOf } from '../git/testing/git-page.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from './testing/task-page.ts'

test('whoever starts while the worktree of a task is still being made works in that one', async () => {
  const { root, app, at, newBranch, prepare, repository } = await openTaskPage()
  const { sessionId: caller } = await prepare('Lead', { adapterId, prompt: 'Lead' })
  const port = buildTaskCreationPort(root, (_caller, { id }) => ({ id }))
  const isFree = Promise.withResolvers<void>()
  // Holds the repository's worktree lock until `isFree` resolves. It must be taken before the
  // launch, so that the launch can note its planned place but not yet make the worktree.
  void root.tasks.withRepoWorktreeLock(at.repoPath, () => isFree.promise)

  const taskId = 'new'
  const launched = app.launchTask({ taskId, taskName: 'New', repos: [newBranch()] })
  // The planned place is what later starters find and join, so they may begin only once it is
  // stored.
  await until(() => root.db.listTaskPlannedPlaces(taskId).length > 0)
  // Two starts by each road join the same unfinished plan while the lock is still held.
  const byPages = [1, 2].map(() => materializePlannedPlaces(root.launchParts, taskId))
  const byAgents = [1, 2].map(() => port.sessionStart(caller!, { taskId, prompt: 'Help', taskApproved: true }))
  isFree.resolve()

  const { worktreeId } = (await launched).worktrees[0]!
  const started = (await Promise.all(byAgents)).map((answer) => (answer.kind === 'started' ? answer.sessionId : ''))
  // Two homes from the pages and two from the agents' sessions make four ids, all equal to the
  // worktree of the launch.
  expect([
    ...(await Promise.all(byPages)).map((home) => home?.worktreeId),
    ...started.map((id) => root.db.getSessionMetadata(id)?.worktreeId),
  ]).toEqual([worktreeId, worktreeId, worktreeId, worktreeId])
  // Git prints one line per worktree: the main checkout, the one of the task Lead and the single
  // one of the new task. A duplicate would make it four.
  expect((await repository.git('worktree', 'list')).split('\n')).toHaveLength(3)
})

test('two windows that start one session at once get one worktree for it, and a new one once that was deleted', async () => {
  const { app, newBranch, prepare, repository } = await openTaskPage()
  const { taskId } = await prepare('Cart', { repos: [] })
  const start = (sessionId: string) => app.createTaskWorktree(taskId, newBranch(), sessionId)
  // The same session asks twice at once and another session asks alongside, so both sharing and
  // keeping apart are covered.
  const [first, second, other] = await Promise.all([start('session'), start('session'), start('other')])
  // This later call comes after the first has finished, and gets the same place because the
  // worktree is still bound to the task.
  expect([second, await start('session')]).toEqual([first, first])
  expect(other.worktreeId).not.toBe(first.worktreeId)
  // Git wants `--force` twice before it removes a locked worktree. The next step drops it from the
  // task as well, which is what makes the remembered place stale.
  await repository.git('worktree', 'remove', '--force', '--force', first.worktreePath)
  await app.removeTaskWorktree(taskId, first.worktreeId)
  // An answer from the cache would name the path that was just removed, so an existing path shows
  // that a new worktree was made.
  expect(existsSync((await start('session')).worktreePath)).toBe(true)
})

test('a session whose worktree is made while its task is archived does not start there', async () => {
  const { root, connect, at, folder, repository, agent } = await openTaskPage()
  const { id: taskId } = root.db.createTask({ name: 'Planned', prompt: '' })
  // Only a plan is stored, so starting the session is what has to make the worktree.
  root.db.saveTaskPlannedPlace(taskId, at.repoId, { branchName: 'planned', strategy: 'new-branch' })
  const [isMaking, mayEnd] = ['making', 'end'].map((name) => join(folder, name)) as [string, string]
  // Git runs this hook while it adds the worktree. It leaves a file to show that it was reached,
  // then loops until the other file appears, which keeps the creation open for as long as the test
  // needs.
  installHook(repository, 'post-checkout', `touch '${isMaking}'; while [ ! -e '${mayEnd}' ]; do sleep 0.05; done`)

  const page = connect('owner', 'page').agent
  const started = outcomeOf(page.startSession({ adapterId, taskId, repoId: '', worktreeId: '', initialPrompt: 'Work' }))
  await until(() => existsSync(isMaking))
  // Archiving begins while the hook still blocks and is not awaited yet, because the file written
  // next is what lets the creation end.
  const archived = root.tasks.archiveTask(taskId)
  writeFileSync(mayEnd, '')

  // The start is refused and the archiving succeeds. The worktree stays recorded with the task,
  // but no prompt has reached the agent.
  expect(await started).toBe('task_request_refused')
  expect((await archived).status).toBe('archived')
  expect(root.db.getTaskWorktreeEntries(taskId)).toHaveLength(1)
  expect(agent.received('session/prompt')).toEqual([])
})

test.each([
  { by: 'a person', leave: 'archiveTask' },
  { by: 'an agent', leave: 'deleteTask' },
] as const)('$leave does not wait for the agent that $by is starting, which ends by itself', async ({ by, leave }) => {
  const { root, app, connect, prepare, prompts } = await openTaskPage()
  const { sessionId: caller } = await prepare('Lead', { adapterId, prompt: 'Lead', repos: [] })
  const { taskId, place } = await prepare('Cart')
  // Waits until the first agent has its prompt, so that its own start cannot use up the single
  // replaced call below.
  await prompts(1)
  // Taken before the spy is installed, since the replacement has to call the real function once it
  // may go on.
  const { prepareAgent } = root.launching
  const mayStart = Promise.withResolvers<void>()
  const reached = vi.spyOn(root.launching, 'prepareAgent').mockImplementationOnce(async (...args) => {
    await mayStart.promise
    return prepareAgent(...args)
  })
  const { repoId, worktreeId, worktreePath } = place
  const startByAgent = () =>
    buildTaskCreationPort(root, () => ({})).sessionStart(caller!, { taskId, prompt: 'Work', taskApproved: true })
  const startByPage = () =>
    connect('owner', 'page').agent.startSession({ adapterId, taskId, repoId, worktreeId, worktreePath })
  const started = outcomeOf(by === 'an agent' ? startByAgent() : startByPage())
  // From here the start is known to be stuck inside `prepareAgent`.
  await until(() => reached.mock.calls.length > 0)

  // This is awaited while the start is still blocked, so the test would hang here if leaving the
  // task waited for the agent.
  await app[leave](taskId)
  mayStart.resolve()
  await started
  expect(await root.agent.sessionsStillInWorktree(worktreeId, worktreePath)).toEqual([])
  // An archived task keeps the record of its session, while a deleted one has none left.
  expect(root.db.getSessionsForTask(taskId)).toHaveLength(leave === 'archiveTask' ? 1 : 0)
})

test.each([
  { left: 'an archived task', leave: 'archiveTask' as const, by: 'agent' },
  { left: 'no task', leave: 'deleteTask' as const, by: 'person' },
])(
  'a worktree of $left that was deleted by hand is not offered, and its branch can be worked on again',
  async (road) => {
    const { root, app, git, at, prepare } = await openTaskPage()
    const { taskId, place } = await prepare('Cart')
    const { worktreeId, worktreePath, branch } = place
    await app[road.leave](taskId)
    // The folder disappears without git being told, as when somebody deletes it by hand. The wait
    // below ends when only the main checkout is still discovered.
    rmSync(worktreePath, { recursive: true })
    await until(async () => (await git.discoverWorktrees(at.repoPath, at.repoId)).length === 1)
    await expect(prepare('Old', { repos: [{ ...at, strategy: 'existing-worktree', worktreeId }] })).rejects.toThrow(
      'Worktree no longer exists',
    )
    const { taskId: next } = await prepare('Next', { repos: [] })
    // The two rows take the branch up again by different roads, one through the page's request and
    // one through the port that agents use. Git refuses a branch that it still counts as checked
    // out elsewhere, so success shows that the old entry no longer blocks it.
    if (road.by === 'person') await app.createTaskWorktree(next, { ...at, strategy: 'branch', branch: branch! })
    else await createPlacesPort(root).worktreeCreate('', next, { repoId: at.repoId, branchName: branch! })
    const [again] = root.db.getTaskWorktreeEntries(next)
    expect(again).toMatchObject({ branch })
    expect(existsSync(join(root.db.getWorktree(again!.worktreeId)!.path!, 'README.md'))).toBe(true)
  },
)

test('a worktree that was cut off while git wrote its files is made again before somebody works on its branch', async () => {
  const { at, prepare, repository, folder } = await openTaskPage()
  const path = join(folder, 'half')
  await repository.git('branch', 'cart')
  // `--no-checkout` registers the worktree and its branch but writes no files. Together with the
  // lock reason 'initializing', which git itself sets while it adds a worktree, this imitates an
  // interrupted run.
  await repository.git('worktree', 'add', '--no-checkout', path, 'cart')
  await repository.git('worktree', 'lock', '--reason', 'initializing', path)
  const { place } = await prepare('Cart', { repos: [{ ...at, strategy: 'branch', branch: 'cart' }] })
  // The README can only be there if the files were written after all, since the half-made worktree
  // had none.
  expect([place.branch, existsSync(join(place.worktreePath, 'README.md'))]).toEqual(['cart', true])
})
