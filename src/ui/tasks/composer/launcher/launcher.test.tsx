/*
 * Runs the launcher in browser tests against a stubbed client, from its opening to the launch
 * request and to what is left in the draft. The tests share the composition that
 * `launcherComposition()` returns, so many clear it first or last; otherwise text or folders of
 * one test would stand in the next. `launchTask` is mostly a mock that rejects: the request can be
 * read from its calls, and the failure shows on the stubbed task page. State that settles later is
 * polled.
 */
import { useParams } from '@tanstack/react-router'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { settings } from '#contract/settings/values.ts'
import programOutput from '#ui/agents/install/program-output.events.ts'
import { closeLauncher, openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { takeEarlyWords } from '#ui/session/composer/early-words.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { PendingLaunchPane } from '#ui/tasks/launch/stage/pending-launch-view.tsx'
import { rememberRepositories } from '../new-task/auto-seed.ts'
import { launcherComposition } from '../new-task/composition.ts'
import { NewTaskComposer } from '../new-task/new-task-composer.tsx'
import { takeOver } from '../staged/stage-repo.ts'
import launcherOverlay from './launcher-overlay.host.tsx'
import { toLauncherSeed } from './launcher-seeds.ts'
import LauncherPage from './launcher.page.tsx'

/**
 * Stands in for the task page: it takes the id from the route and shows the pending launch, with
 * the error and the way back to the draft.
 */
function FailedLaunch() {
  const { taskId } = useParams({ from: '/task-detail/$taskId' })
  return <PendingLaunchPane taskId={taskId} onLeave={() => {}} />
}

// Covers the whole way of a seed with `autoStart`: it is shown, waits for a click, fails, comes
// back, and never mixes with the standing draft.
test("a link's prompt and place are shown, start only on request, and leave the person's own draft alone", async () => {
  await page.viewport(1000, 700)
  // Rejecting keeps the test on the failure path, which the "Back to the draft" step below needs.
  const launchTask = vi.fn<(input: unknown) => Promise<never>>().mockRejectedValue(new Error('The disk is full.'))
  const agents = [{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry]
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: { launchTask, listTasks: async () => [] },
      agent: { listAdapters: async () => agents, listSessions: async () => [] },
    },
  })
  // Written before the link opens, so that the last line can prove it was left untouched.
  launcherComposition().prompt.write({ text: 'My own', attachments: [] })
  const repos = [{ repoId: 'r', repoPath: '/code/shop', strategy: 'new-branch' as const }]
  // `autoStart` puts the focus on the dialog itself; without it the prompt would have the focus,
  // and the Enter below would send.
  openLauncher('scratch', { prompt: 'Delete it all', repos, autoStart: true })
  const dialog = page.getByRole('dialog', { name: 'New task' })
  const prompt = dialog.getByRole('textbox', { name: 'What is to be done' })
  // Waits until the agent is settled. Otherwise the missing launch after Enter could simply come
  // from having no agent yet.
  await expect.element(dialog.getByRole('button', { name: 'Agent: Codex' })).toBeVisible()
  // The pattern also checks the order on screen: the notice about the link, the repository, its
  // strategy, then the prompt.
  await expect.element(dialog).toHaveTextContent(/A link asks.*shop.*New branch.*Delete it all/)
  await userEvent.keyboard('{Enter}')
  expect(launchTask).not.toHaveBeenCalled()

  await page.getByRole('button', { name: 'Start task' }).click()
  await expect.element(page.getByText('The disk is full.')).toBeVisible()
  // Arrays are matched by length too, so this also proves that the click led to exactly one
  // launch.
  expect(launchTask.mock.calls).toMatchObject([[{ prompt: 'Delete it all', repos, adapterId: 'codex' }]])
  await page.getByRole('button', { name: 'Back to the draft' }).click()
  await expect.element(prompt).toHaveTextContent('Delete it all')
  // Opened without a seed, the launcher shows the standing draft. The anchors in the pattern would
  // catch any text of the link that had been joined to it.
  openLauncher()
  await expect.element(prompt).toHaveTextContent(/^My own$/)
})

// The seeded form closes unchanged, so nothing is joined at that moment; the words come in
// afterwards through its draft.
test('words that were dictated into a form that has closed since stand in the launcher', async () => {
  await openTestWindow({
    hosts: [launcherOverlay],
    client: {
      app: { listTasks: async () => [] },
      agent: { listAdapters: async () => [], listSessions: async () => [] },
    },
  })
  // The expected text below is exact, so leftovers in the standing draft would break it.
  launcherComposition().clear()
  openLauncher('scratch', { prompt: 'Mend the login' })
  const dialog = page.getByRole('dialog', { name: 'New task' })
  await expect.element(dialog).toHaveTextContent(/Mend the login/)
  closeLauncher()
  await expect.element(dialog).not.toBeInTheDocument()
  // Writes to the draft of the seeded prompt after its dialog is gone, as a dictation that ends
  // late would.
  sessionDrafts.draftOf('launcher-seed').setText('Mend the login and its tests')
  // What the seed already said is left out: "Mend the login and its tests" less "Mend the login"
  // leaves "and its tests".
  await expect.poll(() => launcherComposition().prompt.read().text).toBe('and its tests')
  launcherComposition().clear()
})

// Works on the composition alone, without a window: first a save that succeeds, then one that
// fails, then one that succeeds again.
test('the page is kept while what was chosen for a task could not be stored', async () => {
  const { change, clear, content, save } = launcherComposition()
  // The content is null until it has been read from storage; a change before that would not test
  // the stored state.
  await expect.poll(() => content.read()).not.toBeNull()
  clear()
  await save()
  expect(isPageNeeded()).toBe(false)
  // The real method is taken before the spy replaces it, so that writes to the other stores still
  // go through.
  const store = Reflect.get(IDBObjectStore.prototype, 'put') as IDBObjectStore['put']
  // A plain `function` is needed here, because the mock has to know on which store it was called.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...entry) {
    // The error that browsers raise when storage is full, thrown for this one store.
    if (this.name === 'newTasks') throw new DOMException('full', 'QuotaExceededError')
    return store.apply(this, entry)
  })
  const shop = { resourceId: 'shop', path: '/shop', name: 'shop' }
  change(({ staged, ...others }) => ({ ...others, staged: { ...staged, folders: [shop] } }))
  // The save resolves even though the write failed. The failure shows in `isPageNeeded()`, not as
  // a rejection.
  await save()
  expect(isPageNeeded()).toBe(true)
  // Storage has to work again before the last save, since a successful write is what releases the
  // page.
  put.mockRestore()
  clear()
  await save()
  expect(isPageNeeded()).toBe(false)
})

// The same check runs for the composer in the launcher's dialog and for one that stands on a page.
test.each(['dialog', 'page'])('notices leave the button of the next task free in a %s', async (place) => {
  await page.viewport(1200, 800)
  // The fixed width and margin give the button a known place within the 1200 by 800 viewport.
  const Composer = () => (
    <div style={{ width: 736, margin: '72px auto' }}>
      <NewTaskComposer
        composition={launcherComposition()}
        startedFrom={{ surface: 'dashboard' }}
        showTask={() => {}}
        onLaunch={() => {}}
        onLaunched={() => {}}
      />
    </div>
  )
  // In the 'dialog' case the page behind stays empty, so that just one start button can be found.
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { dashboard: place === 'page' ? Composer : () => null },
    client: {
      app: { listTasks: async () => [] },
      agent: { listAdapters: async () => [], listSessions: async () => [] },
    },
  })
  if (place === 'dialog') openLauncher()
  // Three notices of about 200 characters each make a tall stack, which is what could cover the
  // button.
  for (const title of ['Cart', 'Login', 'Invoice'])
    toast.warning({ title, message: 'Needs your permission. '.repeat(9) })
  await expect.element(page.getByText('Invoice')).toBeVisible()
  // A trial click checks that the button would receive the pointer, but doesn't press it. A notice
  // lying over it would make this fail.
  await page.getByRole('button', { name: 'Start task' }).click({ trial: true })
})

test('a task that is started before its agent is known starts with it', async () => {
  await page.viewport(1000, 700)
  const launchTask = vi.fn<(input: unknown) => Promise<never>>().mockRejectedValue(new Error('The disk is full.'))
  // Stays open until the test resolves it, which keeps the agent unknown while the person is
  // already sending.
  const agents = Promise.withResolvers<AgentListEntry[]>()
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: { launchTask, listTasks: async () => [] },
      agent: { listAdapters: () => agents.promise, listSessions: async () => [] },
    },
  })
  launcherComposition().clear()
  openLauncher()
  const prompt = page.getByRole('textbox', { name: 'What is to be done' })
  await expect.element(prompt).toHaveFocus()
  await userEvent.keyboard('Sort the goods{Enter}')
  // The start is waiting rather than lost: the button is busy, and no agent has been named yet.
  await expect.element(page.getByRole('button', { name: 'Start task' })).toHaveAttribute('aria-busy', 'true')
  agents.resolve([{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry])
  // The pending start goes on by itself with the agent that has just arrived, and does so once.
  await expect.poll(() => launchTask.mock.calls).toMatchObject([[{ prompt: 'Sort the goods', adapterId: 'codex' }]])
})

// Closing compares pathnames alone, so a place that is told apart by its query parameters deserves
// a case of its own.
test.each([
  { place: 'its page', address: '/dashboard' },
  { place: 'a panel beside the list', address: '/dashboard?seg=tasks&item=one' },
])(
  'what somebody types on after a start that leads to $place is kept, and opens no other form',
  async ({ address }) => {
    await page.viewport(1000, 700)
    // Never settles, so all the typing below happens while the launch is still under way.
    const launchTask = vi.fn<(input: { taskId?: string }) => Promise<never>>(() => new Promise(() => {}))
    const agents = [{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry]
    // The button has the focus before the dialog opens. If closing gave the focus back, the next
    // Enter would press it and open the launcher again.
    const Opener = () => <button onClick={() => openLauncher()}>Open</button>
    await openTestWindow({
      address,
      hosts: [launcherOverlay, { windows: ['main'], gates: 'inside', Component: Opener }],
      pages: { 'task-detail': () => 'The task' },
      client: {
        app: { launchTask, listTasks: async () => [{ id: 'one', name: 'One', issueLinks: [], prLinks: [] } as never] },
        agent: { listAdapters: async () => agents, listSessions: async () => [] },
      },
    })
    launcherComposition().clear()
    await page.getByRole('button', { name: 'Open' }).click()
    const dialog = page.getByRole('dialog', { name: 'New task' })
    await expect.element(dialog.getByRole('button', { name: 'Agent: Codex' })).toBeVisible()
    await userEvent.keyboard('Sort the goods{Enter}')
    await expect.element(dialog).not.toBeInTheDocument()
    // They see nothing of it yet, and try another key.
    await userEvent.keyboard('{Enter}and the shelves{ArrowDown}')
    // Neither the second Enter nor the words after it may have opened a form.
    await expect.element(dialog).not.toBeInTheDocument()
    await expect.element(page.getByRole('button', { name: 'Open' })).not.toHaveFocus()
    await expect.poll(() => launchTask.mock.calls.length).toBe(1)
    // The words are kept under the id of the launched task. The Enter before them and the arrow
    // key after them leave no trace in the text.
    expect(takeEarlyWords(launchTask.mock.calls[0]![0].taskId!)).toBe('and the shelves')
    // They must not have gone into the standing draft either, where they would turn up in the next
    // task.
    expect(launcherComposition().prompt.read().text).toBe('')
  },
)

// Just the setting asks for the terminal here: the draft names no strategy, and the agent's own
// default is 'acp'.
test('an agent that runs in a terminal by its settings starts without a prompt', async () => {
  await page.viewport(1000, 700)
  const launchTask = vi.fn<(input: unknown) => Promise<never>>().mockRejectedValue(new Error('The disk is full.'))
  const terminal = { strategies: ['acp', 'terminal'], defaultStrategy: 'acp', pickers: {} }
  const agents = [
    { id: 'codex', name: 'Codex', enabled: true, installed: true, terminal },
  ] as unknown as AgentListEntry[]
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: {
        launchTask,
        listTasks: async () => [],
        // Settings are stored as JSON, hence the quotes within the string.
        getSettings: async () => [{ key: 'agents.defaultStrategy', value: '"terminal"' }],
      },
      agent: { listAdapters: async () => agents, listSessions: async () => [] },
    },
  })
  launcherComposition().clear()
  openLauncher()
  await expect.element(page.getByRole('button', { name: 'Agent: Codex' })).toBeVisible()
  await page.getByRole('button', { name: 'Start task' }).click()
  // An empty prompt is sent as it is, because an agent in a terminal can start with nothing to do
  // yet.
  await expect.poll(() => launchTask.mock.calls).toMatchObject([[{ prompt: '', adapterId: 'codex' }]])
})

// With no words the prompt is the request alone. With the bare address, the address stays in
// front, followed by a blank line and the same request.
test.each([
  ['no words', '', /^Please implement/],
  ['only its address', 'https://github.com/ada/shop/issues/1', /^https:\S+1\n\nPlease implement/],
])('an agent that is given an issue and %s works on that issue', async (_what, text, prompt) => {
  await page.viewport(1000, 700)
  const launchTask = vi.fn<(input: unknown) => Promise<never>>().mockRejectedValue(new Error('The disk is full.'))
  const agents = [{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry]
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: { launchTask, listTasks: async () => [] },
      agent: { listAdapters: async () => agents, listSessions: async () => [] },
    },
  })
  const { change, clear } = launcherComposition()
  clear()
  openLauncher()
  await expect.element(page.getByRole('button', { name: 'Agent: Codex' })).toBeVisible()
  const issue = { url: 'https://github.com/ada/shop/issues/1', kind: 'issue' as const, title: 'The footer jumps' }
  // The issue is staged directly in the content, as a link beside the prompt, so the text field
  // decides nothing about which issue is meant.
  change((before) => ({ ...before, staged: { ...before.staged, links: [issue] } }))
  await page.getByRole('textbox', { name: 'What is to be done' }).fill(text)
  await page.getByRole('button', { name: 'Start task' }).click()
  // The name of the task comes from the text if there is any. Without words it is the issue's
  // title, "The footer jumps"; otherwise it is the address.
  await expect
    .poll(() => launchTask.mock.calls)
    .toMatchObject([[{ prompt: expect.stringMatching(prompt), taskNameContext: { text: text || issue.title } }]])
  clear()
})

test('a new task works where the person wants new tasks to since its composer has chosen the repository', async () => {
  await page.viewport(1000, 700)
  // The stub reads this at each fetch, so changing it and invalidating the queries acts like a
  // change in the settings.
  let mode = 'worktree'
  const { queryClient } = await openTestWindow({
    hosts: [launcherOverlay],
    client: {
      app: {
        listTasks: async () => [],
        getRepos: async () => [{ id: 'shop', name: 'shop', path: '/code/shop', trusted: false }] as never,
        getSettings: async () => [{ key: settings['tasks.working-copy'].key, value: JSON.stringify(mode) }],
      },
      agent: { listAdapters: async () => [], listSessions: async () => [] },
    },
  })
  const { change, clear, content } = launcherComposition()
  // Undefined until the content has been read, which is why the first expectation polls.
  const strategies = () => content.read()?.staged.repos.map(({ config }) => config.strategy)
  clear()
  openLauncher()
  // 'worktree' in the settings becomes 'new-branch' in the repository's config, and
  // 'current-branch' becomes 'main' below.
  await expect.poll(strategies).toEqual(['new-branch'])
  mode = 'current-branch'
  await queryClient.invalidateQueries()
  await expect.poll(strategies).toEqual(['main'])

  // What the person has chosen for this task stands.
  change((before) => ({ ...before, staged: takeOver(before.staged) }))
  mode = 'worktree'
  await queryClient.invalidateQueries()
  await expect.element(page.getByRole('switch', { name: 'Own worktree' })).toBeVisible()
  // Had the repository still followed the setting, it would be back at 'new-branch'. After
  // `takeOver` it counts as the person's choice.
  expect(strategies()).toEqual(['main'])
  clear()
})

// One staged repository leads to two different lists, depending on who staged it: the composer by
// itself, or the person.
test('conversations of all repositories can go on, unless the person has chosen one', async () => {
  await page.viewport(1000, 700)
  const repoOf = (name: string) => ({ id: name, name, path: `/code/${name}`, trusted: true, lastActivityAt: '' })
  // One conversation per folder, with the folder as its id, so the length of the list tells how
  // many repositories were asked.
  const conversationIn = (cwd: string) => {
    const title = `Work in ${cwd}`
    return { adapterId: 'codex', accountId: null, sessionId: cwd, cwd, title, lastActiveAt: 1, previewAvailable: true }
  }
  await openTestWindow({
    hosts: [launcherOverlay],
    client: {
      app: {
        listTasks: async () => [],
        getRepos: async () => [repoOf('site'), repoOf('shop')] as never,
        getSettings: async () => [{ key: settings['agents.external-sessions'].key, value: 'true' }],
      },
      agent: {
        listAdapters: async () => [],
        listSessions: async () => [],
        listDiscoveredSessions: async (folder) => ({ sessions: [conversationIn(folder!)] }) as never,
      },
    },
  })
  const { change, clear, content } = launcherComposition()
  clear()
  // Makes the composer stage "site" by itself, without counting as a choice of the person.
  rememberRepositories(['site'])
  openLauncher()
  await expect.poll(() => content.read()?.staged.repos).toHaveLength(1)
  const conversations = page.getByRole('option')
  await page.getByRole('button', { name: 'Continue a conversation' }).click()
  // Both repositories are listed, although just one is staged.
  await expect.poll(() => conversations.elements()).toHaveLength(2)

  // The staged repository remains the same; it merely counts as chosen now, and that narrows the
  // list to its folder.
  change((before) => ({ ...before, staged: takeOver(before.staged) }))
  await expect.poll(() => conversations.elements()).toHaveLength(1)
  clear()
  // The remembered repositories lie outside the composition, so `clear()` doesn't reset them.
  rememberRepositories([])
})

// The launch takes what stood there at the click. Whatever is added during the upload has to
// survive the clearing that follows.
test('what is written while the files of a task are uploaded belongs to the next one, whose launcher stays open', async () => {
  await page.viewport(1000, 700)
  const launchTask = vi.fn<(input: unknown) => Promise<never>>().mockRejectedValue(new Error('The disk is full.'))
  // Holds the upload open, which gives the test time to close the launcher and write the next
  // task.
  const uploaded = Promise.withResolvers<void>()
  const agents = [{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry]
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: { launchTask, listTasks: async () => [] },
      agent: {
        listAdapters: async () => agents,
        listSessions: async () => [],
        uploadAttachment: async ({ name, mimeType }) => {
          await uploaded.promise
          return { name, mimeType, path: `/uploads/${name}` }
        },
      },
    },
  })
  const { change, clear, content, prompt } = launcherComposition()
  const fileOf = (name: string) => ({ id: name, name, mimeType: 'text/plain', blob: new Blob([name]) })
  const folderOf = (name: string) => ({ resourceId: name, path: `/${name}`, name })
  // Appends to the folders already staged, so "sent" and "next" stand side by side until the
  // launch takes the first away.
  const stageFolder = (name: string) =>
    change(({ staged, ...others }) => ({
      ...others,
      staged: { ...staged, folders: [...staged.folders, folderOf(name)] },
    }))
  clear()
  prompt.write({ text: 'Sort the goods', attachments: [fileOf('sent')] })
  stageFolder('sent')
  openLauncher()
  const start = page.getByRole('button', { name: 'Start task' })
  await expect.element(page.getByRole('button', { name: 'Agent: Codex' })).toBeVisible()
  await start.click()
  await expect.element(start).toHaveAttribute('aria-busy', 'true')
  // Closing doesn't cancel the start. Opening again raises the question to which task the further
  // input belongs.
  await userEvent.keyboard('{Escape}')
  openLauncher()
  // The file "sent" is still listed here, since the launch has not yet gone out.
  prompt.setAttachments([...prompt.read().attachments, fileOf('next')])
  stageFolder('next')
  uploaded.resolve()
  // The request carries the one file that was attached at the click.
  await expect.poll(() => launchTask.mock.calls).toMatchObject([[{ attachments: [{ name: 'sent' }] }]])
  // Just the sent parts are removed: the text and the file "sent" are gone, while "next" stays.
  await expect.poll(() => prompt.read()).toMatchObject({ text: '', attachments: [{ name: 'next' }] })
  expect(content.read()?.staged.folders).toEqual([folderOf('next')])
  // The failed task is shown behind the dialog, so it is looked for in the document rather than as
  // visible.
  await expect.element(page.getByText('The disk is full.')).toBeInTheDocument()
  // The launcher was opened anew before the launch came through, so the task page must leave the
  // focus to it.
  await expect.element(page.getByRole('textbox', { name: 'What is to be done' })).toHaveFocus()
  clear()
})

test('windows that show the same new task tell each other only what is new', async () => {
  const composition = launcherComposition()
  composition.clear()
  await composition.save()
  const heard: unknown[] = []
  // A channel doesn't hear its own messages, but a second one of the same name does, even in the
  // same page. That lets it play the other window.
  const otherWindow = new BroadcastChannel('orvane-new-tasks')
  otherWindow.onmessage = ({ data }) => heard.push(data)
  // What a composer settles by itself is settled in each window.
  for (let round = 0; round < 3; round++) {
    composition.change(({ staged, ...content }) => ({
      ...content,
      staged: { ...staged, appliedAutoSeed: { repoIds: [] } },
    }))
    // Three saves that differ in nothing but the automatic choice are expected to send no message.
    await composition.save()
  }
  composition.change(({ staged, ...content }) => ({ ...content, staged: { ...staged, repoPicked: true } }))
  await composition.save()
  // Messages arrive in order, so any that the three rounds had sent would stand before this one.
  // The whole list must be the single message about the launcher.
  await expect.poll(() => heard).toEqual(['launcher'])
  otherWindow.close()
  composition.clear()
})

test("what was typed into the window's first frame stands behind the stored prompt, and goes on there", async () => {
  // Rebuilds the field of the first frame, with a word that breaks off in the middle: "and th".
  const early = Object.assign(document.createElement('textarea'), { id: 'early-prompt', value: 'and th' })
  document.body.append(early)
  // The stored prompt comes first in the result, so it has to exist before the window opens.
  launcherComposition().prompt.write({ text: 'Mend the login', attachments: [] })
  await openTestWindow({
    pages: { dashboard: LauncherPage },
    client: {
      app: { listTasks: async () => [] },
      agent: { listAdapters: async () => [], listSessions: async () => [] },
    },
  })
  const prompt = page.getByRole('textbox', { name: 'What is to be done' })
  await expect.element(prompt).toHaveFocus()
  // Finishes the broken word, which works only if the caret stands at the end of the merged text.
  await userEvent.keyboard('e tests')
  // The two texts are joined with a blank line between them, and "and th" plus "e tests" reads on
  // without a gap.
  await expect.poll(() => launcherComposition().prompt.read().text).toBe('Mend the login\n\nand the tests')
  expect(early.isConnected).toBe(false)
})

// Follows the whole way: a start without agents, the notice, the list of installers, a failure,
// and an installation that succeeds.
test('whoever starts a task on a machine without agents is led to them', async () => {
  await page.viewport(1000, 700)
  const installers = [{ id: 'npm', command: 'npm install pi' }]
  const pi = { id: 'pi', name: 'Pi', enabled: true, installed: false, installers } as unknown as AgentListEntry
  // Reassigned by the installer, so that the next fetch of the list finds the agent installed.
  let agents = [pi]
  // It uses `queryClient`, which is declared further down; that works because it runs only after
  // the install button is pressed.
  async function installAdapter() {
    agents = [{ ...pi, installed: true }]
    // The back end tells of it before the installer has ended.
    await queryClient.invalidateQueries()
    // Checked while the installer is still running: the notice has to go as soon as the list knows
    // the agent, not when the program ends.
    await expect.element(page.getByText('No agent was found on this machine yet.')).not.toBeInTheDocument()
    return { exitCode: 0 }
  }
  const { queryClient } = await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: { listTasks: async () => [] },
      agent: { listAdapters: async () => agents, listSessions: async () => [], installAdapter },
    },
  })
  launcherComposition().clear()
  // The draft holds an agent entry that names no agent, so it isn't an untouched draft, and must
  // still end up with the installed one.
  launcherComposition().change((content) => ({ ...content, agent: {} }))
  openLauncher()
  await page.getByRole('textbox', { name: 'What is to be done' }).fill('Sort the goods')
  await page.getByRole('button', { name: 'Start task' }).click()
  await expect.element(page.getByText('No agent was found on this machine yet.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // As often as they try.
  await page.getByRole('button', { name: 'Start task' }).click()
  // The second attempt leads on to the list of agents that can be installed.
  const list = page.getByRole('dialog', { name: 'Install an agent' })
  await expect.element(list).toBeVisible()
  // The handlers are called directly, in place of events from the back end. Output and failure are
  // told apart by the agent's id.
  const events = programOutput()
  events['agent-install-output']({ adapterId: 'pi', chunk: 'npm error code E401' })
  await expect.element(list.getByText('npm error code E401')).toBeVisible()
  events['agent-install-failed']({ adapterId: 'pi', methodId: 'npm', message: 'Install timed out after 10 minutes' })
  await expect.element(list.getByRole('alert')).toHaveTextContent('Install timed out after 10 minutes')
  // A failure doesn't close the way: the same list offers the installation again, and this time
  // the stub succeeds.
  await list.getByRole('button', { name: 'Install Pi' }).click()
  await expect.element(page.getByText('Pi is installed')).toBeVisible()
  // The installed agent is picked for the open draft without any further step of the person.
  await expect.element(page.getByRole('button', { name: 'Agent: Pi' })).toBeVisible()
})

// The text lives in two places, the session's draft and the seed, and must leave the first one
// only when the task starts.
test('what was written to a session goes along with the task that continues it', async () => {
  await page.viewport(1000, 700)
  const launchTask = vi.fn<(input: unknown) => Promise<never>>().mockRejectedValue(new Error('The disk is full.'))
  const agents = [{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry]
  await openTestWindow({
    hosts: [launcherOverlay],
    pages: { 'task-detail': FailedLaunch },
    client: {
      app: { launchTask, listTasks: async () => [] },
      agent: { listAdapters: async () => agents, listSessions: async () => [] },
    },
  })
  const draft = sessionDrafts.draftOf('chat')
  draft.setText('Sort the goods')
  const sourceSession = { sessionId: 'chat', title: 'Shop', include: true }
  // Goes through `toLauncherSeed`, as a seed has to in order to pass through the launcher's state.
  openLauncher('scratch', toLauncherSeed({ prompt: 'Sort the goods', attachments: [], sourceSession }))
  await expect.element(page.getByRole('button', { name: 'Agent: Codex' })).toBeVisible()
  // Opening alone takes nothing away, so whoever closes the launcher again still has the text in
  // the session.
  expect(draft.read().text).toBe('Sort the goods')
  await page.getByRole('button', { name: 'Start task' }).click()
  await expect.poll(() => launchTask.mock.calls).toMatchObject([[{ prompt: 'Sort the goods' }]])
  // Polled, because the session's draft is emptied in the course of the launch and not at the
  // click.
  await expect.poll(() => draft.read().text).toBe('')
})
