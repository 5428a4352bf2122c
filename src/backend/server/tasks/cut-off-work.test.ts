/*
 * Ends a back end in the middle of a piece of work and checks that the next one on the same folder
 * finishes it, without loss and without doing it twice. Most tests replace one inner call with a
 * promise that never settles, wait until the work has reached it, and then call `startAgain`.
 * Others write by hand the files and the begun-work records that an interruption leaves. At the
 * end the effects are counted and, in many tests, the list of begun work must be empty again.
 */
import { cpSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { maxUnattendedAgents } from '#backend/agents/unattended/unattended-queue.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import { encodeTaskSharePatch } from '#backend/tasks/sharing/share-patch.ts'
import { createPlacesPort } from '#backend/tools/ports/places/places-port.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { startDraftsService } from '#test/kit/drafts-service.ts'
import { writeFiles } from '#test/kit/folders.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { openSettlingGitPage } from '../handlers/git/testing/git-page.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from '../handlers/tasks/testing/task-page.ts'

/**
 * Stands in for a call that is still running when the back end ends: it neither returns nor
 * throws, so nothing after it is carried out.
 */
const never = () => new Promise<never>(() => {})

/** Starts the next back end on the same folder. The one before was ended while it waited for something. */
async function startAgain({ root, folder }: { root: BackendRoot; folder: string }): Promise<BackendRoot> {
  // Without `endSessions` here, unlike in the final shutdown below. The spies are restored only
  // afterwards, so a hung call cannot go on while the old back end is still closing.
  await root.shutdown()
  vi.restoreAllMocks()
  const next = openScratchBackend(folder, createRecordingLogger().logger)
  onTestFinished(() => next.shutdown({ endSessions: true }))
  return next
}

// Each stage hangs one later call of the same launch, so the next start finds more or less of the
// work already done.
test.each([
  { stage: 'while its worktree is made', hang: ({ git }: BackendRoot) => vi.spyOn(git, 'worktreeCreate') },
  { stage: 'before git locks its worktree', hang: ({ git }: BackendRoot) => vi.spyOn(git, 'worktreeLockState') },
  { stage: 'before its agent starts', hang: ({ launching }: BackendRoot) => vi.spyOn(launching, 'prepareAgent') },
])('a launch that ends with the back end $stage goes on with the next start', async ({ hang }) => {
  const page = await openTaskPage()
  const { root, app, folder, newBranch, prompts, repository } = page
  const upload = `data/uploads/${crypto.randomUUID()}/shot.txt`
  writeFiles(folder, { [upload]: 'picture' })
  const attachments = [{ name: 'shot.txt', mimeType: 'text/plain', path: join(folder, upload) }]
  const reached = hang(root).mockImplementation(never)
  const input = { taskId: 'cut-off', adapterId, prompt: 'Mend the cart', repos: [newBranch()], attachments }
  // The launch hangs and is not awaited. The empty catch keeps a rejection during the shutdown
  // from failing the test.
  app.launchTask(input).catch(() => {})
  await until(() => reached.mock.calls.length > 0)

  const next = await startAgain(page)
  // Right after the start the task still counts as launching; the flag goes once the launch is
  // through.
  expect(next.db.getTaskSummary('cut-off')).toMatchObject({ hasLaunchSession: true })
  expect((await prompts(1))[0]).toContain('Mend the cart')
  await until(() => !next.db.getTaskSummary('cut-off')!.hasLaunchSession)
  const files = next.listTaskResources('cut-off').filter((resource) => resource.kind === 'file')
  expect(files.map(({ path }) => readFileSync(path, 'utf8'))).toEqual(['picture'])
  // Two lines are the repository itself and one worktree. A launch that began from scratch beside
  // the first would leave a third.
  expect((await repository.git('worktree', 'list')).split('\n')).toHaveLength(2)
  expect(await page.locks()).toEqual([expect.stringContaining('cut-off')])
  // Only the lengths are compared: one prompt reached the agent and the task has one session.
  expect([await prompts(1), next.db.getSessionsForTask('cut-off')]).toMatchObject([{ length: 1 }, { length: 1 }])
  expect([next.db.listTaskDrafts('cut-off'), next.db.listBegunWork('launch')]).toEqual([[], []])
})

test('what lay in a worktree whose removal was cut off comes back with one that is made before anybody has looked after it', async () => {
  const page = await openTaskPage()
  const { folder, at, repository } = page
  const { place } = await page.prepare('topic')
  // The folder is ignored by git, so its content exists nowhere but in the worktree and cannot
  // come back from a commit.
  writeFiles(join(repository.path, '.git/info'), { exclude: 'secrets/' })
  writeFiles(place.worktreePath, { 'secrets/key': 'a' })
  // Git's own record of the worktree is saved here, because the deletion takes it away and the
  // test has to put it back.
  const entry = join(repository.path, '.git/worktrees', basename(place.worktreePath))
  cpSync(entry, join(folder, 'entry'), { recursive: true })
  await page.root.git.worktreeDelete(at.repoPath, at.repoId, place.worktreePath, { unlock: true })
  await page.root.shutdown()
  // Of a removal that was killed in the middle, git still has its part.
  const store = join(folder, 'data/removed-worktrees')
  // Names with a leading dot are passed over; the entry that is left holds what was kept of the
  // removed worktree.
  const [kept] = readdirSync(store).filter((name) => !name.startsWith('.'))
  rmSync(join(store, kept!, 'git'), { recursive: true })
  cpSync(join(folder, 'entry'), entry, { recursive: true })

  const next = await startAgain(page)
  const made = { path: place.worktreePath, branch: place.branch! }
  // Called straight after the start, with no wait for background work, so the creation itself must
  // see to the unfinished removal at this path.
  await next.git.worktreeCreateFromBranch(at.repoPath, at.repoId, made)
  expect(readFileSync(join(place.worktreePath, 'secrets/key'), 'utf8')).toBe('a')
  // Empty output means that the tracked files are complete and unchanged. The ignored key does not
  // show up here, hence the check before it.
  expect(await repository.git('-C', place.worktreePath, 'status', '--porcelain')).toBe('')
})

test('a clone that was cut off leaves nothing, and no other folder goes with it', async () => {
  const page = await openSettlingGitPage()
  const place = join(page.folder, 'code')
  // Two neighbours of the target `shop`: the hidden folder of the unfinished clone, which must go,
  // and `.shop`, whose name begins the same way but which belongs to somebody else and must stay.
  writeFiles(place, { [`.shop.clone-${crypto.randomUUID()}/.git/HEAD`]: '', '.shop/notes': '' })
  // The record names only the target, so the next back end has to find the hidden folder from
  // that.
  page.root.db.noteBegunWork('clone', 'c', { target: join(place, 'shop') })
  const next = await startAgain(page)
  await until(() => next.db.listBegunWork('clone').length === 0)
  expect(readdirSync(place)).toEqual(['.shop'])
})

test('setup commands that end with the back end are run by the next one, from the one that was stopped', async () => {
  const page = await openTaskPage()
  const { root, repoId } = page
  // Every run of `echo` adds one line break, so the length of a file tells how often its command
  // ran. The second command then waits until `go` exists, which keeps it running when the back end
  // ends.
  const commands = ['echo >> first', 'echo >> second; while [ ! -f go ]; do sleep 0.1; done', 'touch third']
  root.db.setRepoCommands(
    repoId,
    commands.map((command, at) => ({ id: String(at), name: '', command, trigger: 'copy-created' })),
  )
  const { place } = await page.prepare('set up')
  const at = (name: string) => join(place.worktreePath, name)
  // The shell makes the file before it writes the line.
  await until(() => existsSync(at('second')) && readFileSync(at('second'), 'utf8') !== '')
  await startAgain(page)
  // Written only after the restart, so the first run of the second command could not have finished
  // before it.
  writeFiles(place.worktreePath, { go: '' })
  await until(() => existsSync(at('third')))
  // The first command ran once and is not repeated. The second was stopped in the middle and ran
  // again from its beginning, which gives two line breaks.
  expect(['first', 'second'].map((name) => readFileSync(at(name), 'utf8'))).toEqual(['\n', '\n\n'])
})

test.each([
  { stage: 'while git writes its files', isHalfWritten: true },
  { stage: 'before what lay only in the former one is back', isHalfWritten: false },
])(
  'a worktree that is being made again when the back end is killed, $stage, is whole after the next start',
  async ({ isHalfWritten }) => {
    const page = await openTaskPage()
    const { root, app, at, repository, prepare } = page
    await repository.commit({ '.gitignore': '*.env\n' })
    const { taskId, place } = await prepare('topic')
    const { worktreePath: path, branch, worktreeId } = place
    // Ignored through the `.gitignore` above, so a fresh checkout does not contain it. It can only
    // come back from what was kept of the former worktree.
    writeFiles(path, { 'my.env': 'KEY=a' })
    await app.archiveTask(taskId, { deleteWorktrees: true })
    // The clean-up must be over before the worktree is made again by hand, or it could remove the
    // new one.
    await until(() => !existsSync(path) && root.db.listBegunWork('clean-up').length === 0)
    await app.unarchiveTask(taskId)
    // This and the record below rebuild the moment of the interruption: git has made the worktree
    // again, but `my.env` is not back and the work is still noted as begun.
    await repository.git('worktree', 'add', '--quiet', path, branch!)
    root.db.noteBegunWork('worktree-return', `worktree-return ${worktreeId}`, { repoId: at.repoId, path, branch })
    // Without its index and one tracked file, and locked as `initializing`, the worktree looks as
    // it does while `git worktree add` is still at work.
    if (isHalfWritten) {
      const entry = await repository.git('-C', path, 'rev-parse', '--absolute-git-dir')
      for (const file of [join(entry, 'index'), join(path, 'README.md')]) rmSync(file)
      writeFiles(entry, { locked: 'initializing' })
    }
    const next = await startAgain(page)
    await until(() => existsSync(join(path, 'my.env')))
    // The lock has to name the task again; in the half-written case that means replacing the one
    // git left.
    await until(async () => (await page.locks()).some((lock) => lock.includes(taskId)))
    expect(await repository.git('-C', path, 'status', '--porcelain')).toBe('')
    expect(next.db.listBegunWork('worktree-return')).toEqual([])
  },
)

test.each([
  {
    kind: 'acp',
    hang: ({ launching }: BackendRoot) => vi.spyOn(launching.programs, 'ready').mockImplementation(never),
    // Tells when the back end may be ended. An `acp` prompt can be seen among the pending ones of
    // its session; for a terminal the test waits until the launch has reached the hung call.
    isKept: ({ db }: BackendRoot, id: string) => db.getSessionPendingPrompts(id).length > 0,
  },
  {
    kind: 'terminal',
    hang: ({ launching }: BackendRoot) => vi.spyOn(launching, 'prepareAgent').mockImplementation(never),
    isKept: ({ launching }: BackendRoot) => vi.mocked(launching.prepareAgent).mock.calls.length > 0,
  },
])(
  'a prompt that ends with the back end before its agent ($kind) is awake goes on with the next start',
  async (road) => {
    const page = await openTaskPage()
    const { root, app, agent, prepare } = page
    const { command } = agent
    const args = [...agent.args, ...(road.kind === 'terminal' ? ['--terminal'] : [])]
    const program = { id: 'woken', name: 'Woken', command, args, env: {}, kind: road.kind }
    await app.setSetting(customAgentsKey, JSON.stringify([program]))
    // The log belongs to the scripted agent, not to a back end, so it shows what was heard before
    // and after the restart.
    const linesWith = (word: string) => agent.log().filter(({ kind, text }) => kind === 'line' && text.includes(word))
    const { taskId } = await prepare('Doors', { adapterId: 'custom:woken', prompt: 'say one' })
    await until(() => linesWith('say one').length > 0)
    const { id } = root.db.getSessionsForTask(taskId)[0]!
    // The agent is stopped so that the second prompt has to wake it. The call is hung only after
    // this, since the first prompt needed a working start.
    await root.agent.stopSession(id)
    road.hang(root)
    root.agent.sendPrompt(id, { text: 'say two' }).catch(() => {})
    await until(() => road.isKept(root, id))

    const next = await startAgain(page)
    await until(() => linesWith('say two').length > 0 && next.db.listBegunWork('prompt').length === 0)
    // Exactly one line: the prompt was neither lost nor handed over by both back ends.
    expect(linesWith('say two')).toHaveLength(1)
  },
)

test('a session whose agent was still starting when the back end ended goes on with its first prompt', async () => {
  const page = await openTaskPage()
  const { root, agent, prepare } = page
  const { place, taskId } = await prepare('Doors')
  // Hung only after the task is prepared, so that it is this session's start that stops half-way.
  vi.spyOn(root.launching.programs, 'ready').mockImplementation(never)
  // The test picks the id itself, because `startSession` does not return and the session must be
  // found meanwhile.
  const sessionId = crypto.randomUUID()
  const request = { adapterId, taskId, sessionId, worktreePath: place.worktreePath, initialPrompt: 'say hinges' }
  root.agent.startSession(request).catch(() => {})
  await until(() => root.db.getSessionPendingPrompts(sessionId).length > 0)

  const next = await startAgain(page)
  const heard = () => agent.log().filter(({ kind, text }) => kind === 'line' && text.includes('say hinges'))
  await until(() => heard().length > 0 && next.db.listBegunWork('prompt').length === 0)
  expect(heard()).toHaveLength(1)
})

test('an agent that waits until others are done when the back end ends waits for them in the next one too', async () => {
  const page = await openTaskPage()
  const { root, folder, prepare } = page
  const { place, taskId } = await prepare('Doors')
  // The prompts carry a session as their origin, not a person, and so these agents fall under the
  // limit for unattended ones.
  const initialPromptOrigin = { kind: 'session', sessionId: crypto.randomUUID(), via: 'session_start' } as const
  function start(name: string): string {
    const sessionId = crypto.randomUUID()
    // Each helper keeps its turn until a file with its name appears, which lets the test decide
    // when a place becomes free.
    const initialPrompt = promptOf({ do: 'wait-for-file', path: join(folder, name) })
    const request = { sessionId, adapterId, taskId, worktreePath: place.worktreePath, initialPrompt }
    root.agent.startSession({ ...request, initialPromptOrigin }).catch(() => {})
    return sessionId
  }
  const countRunning = ({ agent }: BackendRoot) =>
    agent.listTaskSessions(taskId).filter(({ state }) => state === 'running').length
  Array.from({ length: maxUnattendedAgents }, (_, at) => start(`helper ${at}`))
  await until(() => countRunning(root) === maxUnattendedAgents)
  const last = start('last')
  // A session that waits for its place has `turn` as its first obstacle.
  const isInLine = ({ agent }: BackendRoot) => agent.findSessionRecord(last)?.launchObstacles?.[0]?.fact === 'turn'
  await until(() => isInLine(root))

  const next = await startAgain(page)
  await until(() => isInLine(next))
  // The places are taken by the same helpers as before, so the last one still waits: the restart
  // must neither let it past the limit nor drop it.
  expect(countRunning(next)).toBe(maxUnattendedAgents)
  // Ends the turn of one helper. Its place is then free, and the one in line starts to run.
  writeFiles(folder, { 'helper 0': '' })
  await until(() => next.agent.findSessionRecord(last)?.state === 'running')
})

test('a program that waits for a keyring when the back end ends gets its first prompt from the next one', async () => {
  const page = await openTaskPage()
  const { root, agent, prepare } = page
  const { place, taskId } = await prepare('Doors')
  const own = { id: 'a', name: 'Own', command: agent.command, args: [...agent.args, '--terminal'], kind: 'terminal' }
  const locked = Buffer.concat([Buffer.of(1), Buffer.alloc(60)]).toString('base64')
  // With sealed variables in its settings the program cannot be started yet, and the session shows
  // launch obstacles instead.
  root.db.setSetting(customAgentsKey, JSON.stringify([{ ...own, env: { KEY: locked }, envSealed: true }]))
  const sessionId = crypto.randomUUID()
  const request = { adapterId, taskId, sessionId, worktreePath: place.worktreePath, initialPrompt: 'say hinges' }
  root.agent.startSession(request).catch(() => {})
  await until(() => root.agent.findSessionRecord(sessionId)?.launchObstacles)

  const next = await startAgain(page)
  // The same program without sealed variables: nothing has to be unlocked any more, so the waiting
  // first prompt can go out.
  next.db.setSetting(customAgentsKey, JSON.stringify([{ ...own, env: {} }]))
  const heard = () => agent.log().filter(({ kind, text }) => kind === 'line' && text.includes('say hinges'))
  await until(() => heard().length > 0 && next.db.listBegunWork('prompt').length === 0)
  expect(heard()).toHaveLength(1)
})

test('a clean-up that ends with the back end is finished by the next one, unless the task was taken back', async () => {
  const page = await openTaskPage()
  const { root, prepare, repository } = page
  const [kept, archived, deleted] = await Promise.all(['kept', 'archived', 'deleted'].map((name) => prepare(name)))
  // The worktrees are gone then, and git has forgotten whose branches they were.
  const reached = vi.spyOn(root.branchInventory, 'deleteLocalBranch').mockImplementation(never)
  // This spy only counts and lets the real call through. It shows how many clean-ups have actually
  // got under way.
  const inspected = vi.spyOn(root.git, 'worktreeInspectDeletion')
  const all = { deleteWorktrees: true, deleteBranches: true, confirmed: true }
  await root.tasks.archiveTask(archived!.taskId, all)
  // The first clean-up now hangs at its branch. The two that are asked for next are noted as begun
  // but wait behind it.
  await until(() => reached.mock.calls.length === 1)
  void root.tasks.deleteTasks([deleted!.taskId], all)
  void root.tasks.archiveTask(kept!.taskId, all)
  await until(() => root.db.listBegunWork('clean-up').length === 3)
  // Taking the task back while its clean-up is still waiting must cancel it, also for the next
  // back end.
  await root.tasks.unarchiveTask(kept!.taskId)
  // One inspection for three recorded clean-ups: the worktrees of the other two have not been
  // touched yet.
  expect(inspected).toHaveBeenCalledOnce()

  const next = await startAgain(page)
  await until(() => next.db.listBegunWork('clean-up').length === 0)
  // Only the branch of the task that was taken back is left beside `main`. The archived one's
  // branch is deleted although its worktree had already gone before the restart.
  expect((await repository.git('branch', '--format=%(refname:short)')).split('\n')).toEqual(['kept', 'main'])
  expect([kept, archived, deleted].map((task) => existsSync(task!.place.worktreePath))).toEqual([true, false, false])
})

test('a deletion that ends with the back end while the agents are ended is finished by the next one', async () => {
  const page = await openTaskPage()
  const { root, prepare, prompts } = page
  const { taskId, place, task } = await prepare('doomed', { adapterId, prompt: 'Work' })
  await prompts(1)
  // Ending the agents comes before the rest of the deletion, so the task, its folder and its
  // worktree are all still there when the back end ends.
  const reached = vi.spyOn(root.agent, 'deleteSession').mockImplementation(never)
  void root.tasks.deleteTasks([taskId], { deleteWorktrees: true, confirmed: true })
  await until(() => reached.mock.calls.length > 0)

  const next = await startAgain(page)
  await until(() => next.db.getTaskSummary(taskId) === undefined && !existsSync(place.worktreePath))
  // The task's row goes before its folder and the record of the work are sure to be gone, hence
  // the second wait.
  await until(() => !existsSync(task.folderPath!) && next.db.listBegunWork('deletion').length === 0)
  expect(next.db.getSessionsForTask(taskId)).toEqual([])
})

test.each([
  {
    stage: 'while its files are copied',
    hang: ({ taskAttachments }: BackendRoot) => vi.spyOn(taskAttachments, 'store'),
  },
  { stage: 'while its worktrees are made', hang: ({ tasks }: BackendRoot) => vi.spyOn(tasks, 'createTaskWorktree') },
])('a shared task whose import ends with the back end $stage is there once, and whole', async ({ hang }) => {
  using service = await startDraftsService()
  // Restoring the spies does not undo a stubbed variable, so the next back end reaches the same
  // drafts service.
  vi.stubEnv('ORVANE_DRAFTS_URL', service.url)
  const { patch, sha256 } = encodeTaskSharePatch({
    version: 1,
    capturedAt: '2026-01-05T10:00:00.000Z',
    task: { name: 'Cart', prompt: 'Round it' },
    notes: [],
    links: [],
    repositories: [{ key: 'k', name: 'shop', remoteUrl: null, branch: 'cart' }],
    files: [{ name: 'log.txt', mimeType: 'text/plain', sizeBytes: 3, base64: 'bG9n' }],
    conversations: [],
  })
  service.drafts.set('d', { owner: 'ada', access: 'public', patch, isPublished: true })
  const page = await openSettlingGitPage()
  const { root, repoId, repository } = page
  // The shared task names the branch `cart`, and the mapping by key `k` below leads to this
  // repository, so the branch has to exist in it.
  await repository.git('branch', 'cart')
  const request = {
    reference: {
      draftId: 'd',
      changesetId: 'c',
      patchId: 'p',
      sha256,
      organizationId: null,
      access: 'public' as const,
    },
    repoMappings: [{ key: 'k', repoId }],
  }
  const reached = hang(root).mockImplementation(never)
  root.taskSharing.importSharedTask(request).catch(() => {})
  await until(() => reached.mock.calls.length > 0)
  // The unfinished import already shows as a task, which is why a repeated one could leave two.
  expect(root.db.listTaskSummaries()).toHaveLength(1)

  const next = await startAgain(page)
  // The user asks for the same import again. What the first attempt left must be dealt with as
  // well, so the count is taken only when no deletion and no import is noted as begun.
  const { task } = await next.taskSharing.importSharedTask(request)
  const begun = () => [...next.db.listBegunWork('deletion'), ...next.db.listBegunWork('import')]
  await until(() => begun().length === 0)
  expect(next.db.listTaskSummaries()).toMatchObject([{ id: task.id, worktreeEntries: [{ repoId, branch: 'cart' }] }])
})

test('a repository whose removal ends with the back end while the agents are ended leaves with the next one', async () => {
  const page = await openTaskPage()
  const { root, app, at, prepare, locks, repository } = page
  await prepare('Work')
  // Hung while the sessions are being ended, before the repository has left the database.
  const reached = vi.spyOn(root.agent, 'removeRepositorySessions').mockImplementation(never)
  app.removeRepo(at.repoId).catch(() => {})
  await until(() => reached.mock.calls.length > 0)

  const next = await startAgain(page)
  await until(() => next.db.listBegunWork('repository-removal').length === 0)
  expect([next.db.getRepos(), await locks()]).toEqual([[], []])
  // The repository itself and the worktree of the task: only the locks are taken off, the folder
  // stays on disk.
  expect((await repository.git('worktree', 'list')).split('\n')).toHaveLength(2)
})

test('a worktree whose approved deletion ends with the back end also leaves its task', async () => {
  const page = await openTaskPage()
  const { root, prepare } = page
  const { taskId, place } = await prepare('old')
  const { worktreeId, worktreePath } = place
  const remove = root.git.worktreeDelete
  // The real deletion runs to its end, but its caller never hears of it. The back end thus ends
  // after the folder is gone and before the task has lost its entry.
  const reached = vi.spyOn(root.git, 'worktreeDelete').mockImplementation(async (...args) => {
    await remove(...args)
    return never()
  })
  const asked = { worktreeId, deleteBranch: false, confirmed: true }
  void createPlacesPort(root).worktreeDelete(asked, { taskIds: new Set([taskId]) })
  // The call is counted before the folder is deleted, so the folder has to be waited for too.
  await until(() => reached.mock.calls.length > 0 && !existsSync(worktreePath))

  const next = await startAgain(page)
  await until(() => next.db.listBegunWork('clean-up').length === 0)
  expect([next.db.getTaskWorktreeEntries(taskId), existsSync(worktreePath)]).toEqual([[], false])
})

test('a clean-up that is begun before the cut-off ones go on is made once', async () => {
  const { root, prepare, record } = await openTaskPage()
  const { taskId, place } = await prepare('dirty')
  // An uncommitted file, and no `confirmed` below, make the clean-up fail with a notice, and the
  // notices can be counted.
  writeFiles(place.worktreePath, { 'draft.txt': 'work' })
  const notices = record('task-cleanup-failed')
  const deleted = root.tasks.deleteTasks([taskId], { deleteWorktrees: true })
  await until(() => root.db.listBegunWork('clean-up').length > 0)
  // The clean-up is already recorded as begun but still running in this back end. Going on with
  // cut-off work must not take it for one that an earlier back end left, or a second notice would
  // come.
  await Promise.all([deleted, root.tasks.resumeCutOff()])
  expect(notices).toHaveLength(1)
})
