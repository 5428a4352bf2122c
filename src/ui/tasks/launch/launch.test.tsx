/*
 * Checks what becomes of a launch when requests, answers or whole pages get lost: no second task,
 * no lost words, no step shown for ever. A fake back end fails in a given order, and the launch
 * functions, the event slot, the kept launches and the views run against it. The pending-launch
 * store, the early words and the browser's storage outlive a single test, so launches that go
 * through them have ids of their own, and drafts are emptied first where a test reads them.
 */
import { QueryClient } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { CodedError } from '#common/server/coded-error.ts'
import type { LaunchTaskInput, LaunchTaskResult } from '#common/tasks/launch.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { createDraftsTable } from '#ui/foundation/drafts/drafts-database.ts'
import { fakeClient, type FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import { holdEarlyWords, takeEarlyWords } from '#ui/session/composer/early-words.ts'
import { noLaunchOverrides, restoreLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { rememberPendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { readStoredLaunchChoice, rememberLaunchChoice } from '#ui/agents/settings/stored-launch-choice.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { keepInLauncher, launcherComposition } from '../composer/new-task/composition.ts'
import { forgetLaunch, recoverKeptLaunches } from './kept-launches.ts'
import type { LaunchDeps } from '#ui/work/launch/launch-deps.ts'
import { launchOnce } from './launch-once.ts'
import { tasksBeingNamed } from './launch-progress.ts'
import { launchTaskWithRetry } from '#ui/work/launch/launch-task.ts'
import followLaunches from './launch.events.ts'
import launches from './launches.host.tsx'
import { pendingLaunchStore } from './pending-launches.ts'
import { PendingLaunchPane } from './stage/pending-launch-view.tsx'
import { StartingStagePanel } from './stage/starting-stage-panel.tsx'
import { startComposerLaunch } from './start-launch.ts'

/**
 * Has neither `notStarted` nor `hasLaunchSession`, so `hasHadSession` is true for it and a found
 * launch counts as kept. Tests that need an undecided launch set `hasLaunchSession` themselves.
 */
const taskOf = (id: string) =>
  ({ id, name: 'Cart', updatedAt: '1', createdAt: '1', worktreeEntries: [] as object[] }) as TaskSummary
const lost = () => Promise.reject(new ConnectionLostError())

/** A back end whose answers are lost in the ways that `connection` names, one after another. */
function createBackEnd(connection: ('works' | 'loses the answer' | 'loses the request' | 'refuses')[]) {
  // What the back end really has, also when the caller never heard of it. The tests count these to
  // find a second task.
  const tasks: TaskSummary[] = []
  let isReachable = true
  const app = {
    track: async () => {},
    async launchTask({ taskId = '' }: LaunchTaskInput): Promise<LaunchTaskResult> {
      // Each attempt uses up one entry. Once the list is empty, every further launch works, so an
      // attempt too many shows up as one more task.
      const how = connection.shift() ?? 'works'
      if (how === 'refuses') throw new Error('The disk is full.')
      if (how === 'loses the request') return lost()
      // Stored before the answer gets lost: the task is there, but its caller sees the same error
      // as for a lost request.
      tasks.push(taskOf(taskId))
      if (how === 'loses the answer') return lost()
      return { task: taskOf(taskId), worktrees: [], errors: [], timings: {} }
    },
    // Only this lookup heeds `isReachable`. A launch goes by `connection` alone, even after `cut`.
    getTask: (id: string) => (isReachable ? Promise.resolve(tasks.find((task) => task.id === id) ?? null) : lost()),
    listTasks: async () => tasks,
  }
  return {
    app: fakeClient({ app }).app,
    tasks,
    fake: { app },
    cut: () => (isReachable = false),
    mend: () => (isReachable = true),
  }
}

const input = { taskId: 'new', repos: [], prompt: 'Mend the cart' }

// In the first case the task is stored and then found, so there is no result. In the second, two
// requests vanish and the third attempt makes the one task. A refusal is an answer, so it is not
// tried again: another attempt would have worked and left a task.
test.each([
  { name: 'an answer that is lost', connection: ['loses the answer'] as const, tasks: 1, says: 'found' },
  {
    name: 'lost requests',
    connection: ['loses the request', 'loses the request'] as const,
    tasks: 1,
    says: 'launched',
  },
  { name: 'a refusal', connection: ['refuses'] as const, tasks: 0, says: 'The disk is full.' },
])('$name: there is never a second task', async ({ connection, tasks, says }) => {
  // Copied, as the back end takes the entries out of its list.
  const backEnd = createBackEnd([...connection])
  const deps = { app: backEnd.app, queryClient: new QueryClient(), sleep: async () => {} }
  const outcome = await launchTaskWithRetry(deps, input).then(
    (result) => (result ? 'launched' : 'found'),
    (err: Error) => err.message,
  )
  expect([outcome, backEnd.tasks.length]).toEqual([says, tasks])
})

// Three launches are open when the connection comes back. `running` still has its launch session
// and stays, `ended` is a task without one, and `gone` is no task at all, so both of these are set
// to null.
test('a launch that ended while the connection was lost is not shown for ever', async () => {
  const queryClient = new QueryClient()
  const { events, emit } = createEventHub()
  const running: TaskSummary = { ...taskOf('running'), hasLaunchSession: true }
  const getTask = async (id: string) => [running, taskOf('ended')].find((task) => task.id === id) ?? null
  const client = fakeClient({ events, app: { getTask }, agent: { listSessions: async () => [] } })
  startEventBridge({ client, queryClient, slots: [followLaunches] })
  const ids = ['running', 'ended', 'gone']
  for (const taskId of ids) emit('task-launch-phase', { taskId, phase: 'starting', launchKey: 'k' })
  emit('task-name-generating', { taskId: 'ended', active: true })

  emit('reconnect')
  const shown = () => ids.filter((id) => queryClient.getQueryData(queryKeys.taskLaunchPhase(id)) !== null)
  // The lookups after a reconnect are not awaited by anyone, so the result has to be polled for.
  await vi.waitFor(() => expect(shown()).toEqual(['running']))
  expect(tasksBeingNamed.read()).toEqual(new Set())
})

test('a launch whose answer was lost, and whose task goes again, is a failure', async () => {
  const backEnd = createBackEnd(['loses the answer'])
  const deps = { app: backEnd.app, queryClient: new QueryClient(), sleep: async () => {} }
  const launched = launchOnce(deps, 'review #8', { repos: [] })
  await expect.poll(() => backEnd.tasks.length).toBe(1)
  // Listed with a launch session and without worktrees, the task is neither kept nor gone, so
  // `isFoundLaunchKept` goes on waiting.
  deps.queryClient.setQueryData(queryKeys.tasks(), [{ ...backEnd.tasks[0], hasLaunchSession: true }])
  // The delay lets the task be seen in the list first. Only a task that was listed before counts
  // as gone when it is missing, and then `launchOnce` throws.
  setTimeout(() => deps.queryClient.setQueryData(queryKeys.tasks(), []), 100)
  await expect(launched).rejects.toThrow('could not be prepared')
})

// Four calls with one key. The first stores a task and loses the answer, the second cannot look
// for it, the third finds it, and the fourth starts afresh because finding it has cleared the key.
test('who asks for the same once more after a lost answer gets the task that is there, and then a new one', async () => {
  const backEnd = createBackEnd(['loses the answer'])
  const deps = { app: backEnd.app, queryClient: new QueryClient(), sleep: async () => {} }
  const launch = () => launchOnce(deps, 'review #7', { repos: [], prompt: 'Review it' })
  backEnd.cut()
  // The second press must fail at the lookup: `connection` is used up by then, so a launch would
  // have worked and made another task.
  for (let press = 0; press < 2; press++) await expect(launch()).rejects.toThrow(ConnectionLostError)
  backEnd.mend()
  // `isFoundLaunchKept` judges by the cached list, not by the back end, so the task has to be put
  // there for the third call to end.
  deps.queryClient.setQueryData(queryKeys.tasks(), backEnd.tasks)
  expect(await launch()).toEqual({ taskId: backEnd.tasks[0]!.id, result: undefined })
  expect(backEnd.tasks).toHaveLength(1)
  await launch()
  // Counts ids instead of entries, as a launch sent again under the old id would add an entry but
  // no new id.
  expect(new Set(backEnd.tasks.map(({ id }) => id)).size).toBe(2)
})

/** Clears what earlier tests, also those of other files, have left in the browser. */
async function emptyDraft() {
  for (const { taskId } of await createDraftsTable<{ taskId: string }>('launches').getAll()) await forgetLaunch(taskId)
  const launcher = launcherComposition()
  // The draft and its content have to be there before `clear`, so that the clearing meets what was
  // stored.
  await launcher.prompt.loaded
  await vi.waitFor(() => expect(launcher.content.read()).not.toBeNull())
  launcher.clear()
  await launcher.save()
  return launcher.prompt
}

/**
 * `keep` is what `keepSeed` answers: true when the launcher took the words back, false when it did
 * not and the launch has to stay kept.
 */
function depsFor(app: LaunchDeps['app'], keep = true) {
  const toast = {
    error: vi.fn<LaunchDeps['toast']['error']>(() => ''),
    warning: vi.fn<LaunchDeps['toast']['warning']>(() => ''),
  }
  const queryClient = new QueryClient()
  // Starts as an empty list rather than none, so a test can see the launched task arrive in it.
  queryClient.setQueryData(queryKeys.tasks(), [])
  const client = fakeClient({})
  const keepSeed = vi.fn<LaunchDeps['keepSeed']>(async () => keep)
  const sleep = async () => {}
  return { ...client, app, toast, queryClient, translate: translateToEnglish, keepSeed, sleep }
}

const requestOf = (taskId: string) => ({
  taskId,
  launch: { prompt: 'Mend the cart' },
  repos: [],
  pendingClones: [],
  folders: [],
})
const retry = { kind: 'launcher', seed: { prompt: 'Mend the cart' } } as const

test('while nobody knows whether a launch arrived, it is kept, and looked for before it is sent again', async () => {
  const backEnd = createBackEnd(['loses the answer'])
  // Cut from the start: the launch stores its task, its answer is lost, and the lookup fails as
  // well.
  backEnd.cut()
  const deps = depsFor(backEnd.app)
  holdEarlyWords('unsure')
  await userEvent.keyboard('and the shelves')
  startComposerLaunch(deps, requestOf('unsure'), 'Cart', retry)
  await expect.poll(() => deps.toast.error.mock.calls.length).toBe(1)
  const kept = createDraftsTable<{ seed: object }>('launches')
  await expect
    .poll(async () => (await kept.get('unsure'))?.seed)
    .toEqual({ prompt: 'Mend the cart\n\nand the shelves' })
  expect(pendingLaunchStore.get('unsure')?.phase).toMatchObject({ kind: 'failed', cancelled: false })
  // The task may exist, so its words must not go back to the launcher, where they could be sent a
  // second time.
  expect(deps.keepSeed).not.toHaveBeenCalled()

  // Still cut off, so this try only brings a second error. Had it launched without looking, the
  // back end would hold two tasks.
  pendingLaunchStore.get('unsure')!.relaunch()
  await expect.poll(() => deps.toast.error.mock.calls.length).toBe(2)
  backEnd.mend()
  // Now the lookup finds the task. The pending entry goes, with one task made and nothing handed
  // back.
  pendingLaunchStore.get('unsure')!.relaunch()
  await expect.poll(() => pendingLaunchStore.get('unsure')).toBeUndefined()
  expect([backEnd.tasks.length, deps.keepSeed.mock.calls.length]).toEqual([1, 0])
})

test('what somebody has typed on while a launch failed goes back to the launcher with its prompt', async () => {
  const deps = depsFor(createBackEnd(['refuses']).app)
  holdEarlyWords('failing')
  await userEvent.keyboard('and the shelves')
  // From here on, typing belongs to `next`. The failure of the first launch must neither take
  // these words nor end their hold.
  holdEarlyWords('next')
  startComposerLaunch(deps, requestOf('failing'), 'Cart', retry)
  await expect.poll(() => deps.keepSeed.mock.calls).toEqual([[{ prompt: 'Mend the cart\n\nand the shelves' }]])
  await userEvent.keyboard('then')
  expect(takeEarlyWords('next')).toBe('then')
})

test('the next task is offered what this one starts with, and no older settings of its agent', async () => {
  const agent = { ...noLaunchOverrides, adapterIdOverride: 'one', accountId: 'work' }
  const preset = { presetId: 'careful', mcpServers: { mail: false } }
  // An older choice with a `modeId`. It must not turn up in what is read after the launches below,
  // which pick no mode.
  rememberLaunchChoice({ ...agent, modeId: 'wild' })
  const launch = (taskId: string, picks: object) => {
    const request = requestOf(taskId)
    const agentPick = { adapterId: 'one', accountId: 'work' }
    const asked = { ...request, launch: { ...request.launch, ...picks }, agentPick }
    startComposerLaunch(depsFor(createBackEnd([]).app), asked, 'Cart', retry)
    // Read without waiting: the pipeline remembers the choice before its first `await`, so it is
    // there as soon as the launch has been started.
    return restoreLaunchOverrides(readStoredLaunchChoice(), [{ id: 'one' }])
  }
  expect(launch('plain', {})).toEqual(agent)
  const overrides = { mcpServers: preset.mcpServers }
  expect(launch('preset', { overrides, preset: { id: 'careful', applied: overrides } })).toEqual({
    ...agent,
    ...preset,
  })
  // Lets both launches finish, so that none is still running when the test ends.
  await expect
    .poll(() => [pendingLaunchStore.get('plain'), pendingLaunchStore.get('preset')])
    .toEqual([undefined, undefined])
})

test('a launch whose page has gone comes back as a draft with all its words, unless something newer was written', async () => {
  const draft = await emptyDraft()
  const backEnd = createBackEnd([])
  // This launch is refused and `keepSeed` answers false, so its words stay among the kept
  // launches. Recovery asks the other back end, which has no such task.
  const deps = depsFor(createBackEnd(['refuses']).app, false)
  holdEarlyWords('gone')
  await userEvent.keyboard('and the shelves')
  startComposerLaunch(deps, requestOf('gone'), 'Cart', retry)
  await expect.poll(() => deps.toast.error.mock.calls.length).toBe(1)
  // Until then, somebody looks after it.
  const isHeld = async () => (await navigator.locks.query()).held?.some(({ name }) => name?.endsWith('gone'))
  await expect.poll(isHeld).toBe(false)

  draft.setText('Newer')
  const onRecovered = vi.fn<(taskId: string) => void>()
  const recover = () => recoverKeptLaunches({ app: backEnd.app, keepSeed: keepInLauncher, onRecovered })
  // Three recoveries: the first finds newer text and leaves both alone, the second brings the
  // words back and reports the id, and the third finds nothing, as a recovered launch is kept no
  // longer.
  await recover()
  expect(draft.read().text).toBe('Newer')
  draft.clear()
  await recover()
  await expect.poll(() => draft.read().text).toBe('Mend the cart\n\nand the shelves')
  expect(onRecovered.mock.calls).toEqual([['gone']])
  draft.clear()
  await recover()
  expect(draft.read().text).toBe('')
})

test('a view of the launch shows its steps, tells of its failure, and starts it again once its places are trusted', async () => {
  await page.viewport(1000, 800)
  await emptyDraft()
  const refusal = new CodedError('REPO_UNTRUSTED', 'No trust', { data: { locations: [{ kind: 'repo', id: 'r' }] } })
  const answer = Promise.withResolvers<LaunchTaskResult>()
  // The first call is refused for want of trust. The second stays open until `answer` is resolved,
  // which holds the view at its running step long enough to be looked at.
  const launchTask = vi
    .fn<() => Promise<LaunchTaskResult>>()
    .mockRejectedValueOnce(refusal)
    .mockReturnValue(answer.promise)
  const trustLocations = vi.fn<(locations: unknown) => Promise<void>>(async () => {})
  const repo = { id: 'r', name: 'shop', path: '/shop', aliases: [], trusted: false }
  const app = {
    launchTask,
    trustLocations,
    getRepos: async () => [repo],
    listFsResources: async () => [],
    listTasks: async () => [],
  }
  await openTestWindow({
    pages: { dashboard: () => <PendingLaunchPane taskId="shown" onLeave={() => {}} /> },
    hosts: [launches],
    client: { app: app as unknown as FakeRequests['app'] & object },
  })
  // The window and the launch have clients of their own, but both use the same `app` object, so
  // trusting in the view and launching again meet the same mocks.
  const deps = depsFor(fakeClient({ app: app as never }).app)
  startComposerLaunch(
    deps,
    { ...requestOf('shown'), repos: [{ repoId: 'r', repoPath: '/shop', strategy: 'new-branch' }] },
    'Cart',
    retry,
  )
  await expect.element(page.getByText('Do you trust shop?')).toBeVisible()
  // The view asks the question itself, so no toast may tell of the same failure.
  expect(deps.toast.error).not.toHaveBeenCalled()
  await page.getByRole('button', { name: 'Trust and try again' }).click()
  expect(trustLocations.mock.calls).toEqual([[[{ kind: 'repo', id: 'r' }]]])
  await expect
    .element(page.getByRole('listitem').filter({ hasText: 'Prepare the files' }))
    .toHaveAttribute('aria-current', 'step')
  answer.resolve({ task: taskOf('shown'), worktrees: [], errors: [], timings: {} })
  await expect.poll(() => pendingLaunchStore.get('shown')).toBeUndefined()
  expect(deps.queryClient.getQueryData(queryKeys.tasks())).toMatchObject([{ id: 'shown' }])
})

test('a worktree is missed only once the agent starts without it', async () => {
  // The task has no worktree entries, so only this note says that one was to come.
  rememberPendingLaunchInfo('early', { stagesWorktree: true })
  const app = { listTasks: async () => [{ ...taskOf('early'), worktreeEntries: [], issueLinks: [], prLinks: [] }] }
  await openTestWindow({
    pages: {
      // The same task in three panels, one for each phase, so the texts below come in the order
      // none, `preparing`, `starting`.
      dashboard: () =>
        [undefined, 'preparing' as const, 'starting' as const].map((phase) => (
          <StartingStagePanel key={phase ?? ''} taskId="early" phase={phase} />
        )),
    },
    client: { app: app as unknown as FakeRequests['app'] & object },
  })
  await expect.element(page.getByRole('heading', { name: 'Cart' }).first()).toBeVisible()
  const steps = page.getByRole('listitem')
  // The step for the agent is the same in each panel and is left out. What remains is one line per
  // panel, and only the last may miss the worktree.
  await expect
    .poll(() => steps.elements().flatMap(({ textContent }) => (textContent === 'Start the agent' ? [] : textContent)))
    .toEqual(['Prepare the files', 'Prepare the files', 'No worktree could be made'])
})
