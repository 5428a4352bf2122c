/*
 * Opens app links in a test window and checks where they lead: to a route, a toast, a dialog or
 * the seed of the launcher. What a link resolves to is scripted as a list of answers, so the tests
 * cover what happens after the resolution and not the resolution itself. The launcher state is
 * shared by the page and is reset before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { DeepLinkResolution } from '#common/links/deep-link.ts'
import type { SessionTaskResult } from '#common/tasks/launch.ts'
import { closeLauncher, readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import { openAppLink } from '#ui/foundation/links/open-app-link.ts'
import { keepToasts } from '../testing/lasting-toasts.ts'
import { openTestWindow } from '../testing/test-window.tsx'
import deepLinks from './deep-links.host.tsx'
import desktopLinks from './desktop-links.host.tsx'
import importSharedTask from './import-shared-task.host.tsx'

beforeEach(() => {
  keepToasts()
  closeLauncher()
})

const issue = 'https://github.com/acme/shop/issues/7'

/**
 * Opens a window with the link host and the scripted answers. The second argument replaces or adds
 * members of the app client.
 */
const open = (answers: DeepLinkResolution[], app: object = {}) =>
  openTestWindow({
    hosts: [deepLinks],
    pages: { 'task-detail': () => 'Task', 'settings-appearance': () => 'Appearance' },
    sections: {
      './settings-appearance.sections.ts': {
        default: { sections: [{ id: 'appearance', titleKey: 'settings.page.appearance' }] },
      },
    },
    flows: { 'linked-session': ({ session }) => `Run ${session.prompt} in ${session.worktreePath}?` },
    client: {
      agent: { listAdapters: async () => [] },
      provider: { listProviders: async () => [] },
      app: {
        // Each lookup takes the next answer off the caller's own array, so the order of the list
        // matters, and one lookup too many is rejected.
        resolveDeepLink: async () => answers.shift() ?? Promise.reject(new Error('No answer.')),
        getRepos: async () => [{ id: 'r', path: '/shop' }] as never,
        listTasks: async () => [],
        ...app,
      },
    },
  })

test('a link that came before the window was ready is followed', async () => {
  // Opened before any window exists. The link has to wait in the page value until the host mounts
  // and takes it.
  openAppLink('orvane://note/n?section=s')
  const { router } = await open([
    { target: 'note-open', note: { status: 'known', noteId: 'n', taskId: 't' }, section: 's' },
  ])
  await expect.poll(() => router.latestLocation.href).toBe('/task-detail/t?note=n&section=s')
  // The only answer is used up by now, so both settings links have to reach their page without
  // one. The first names a single setting, which becomes the hash; the second names the page by
  // its title, and leaves no hash.
  openAppLink('orvane://settings/appearance.mode')
  await expect.poll(() => router.latestLocation.href).toBe('/settings/appearance#setting-appearance.mode')
  openAppLink('orvane://settings/Appearance')
  await expect.poll(() => router.latestLocation.href).toBe('/settings/appearance')
})

test('an item without a task offers to start one, in a new worktree', async () => {
  const link = { kind: 'issue', url: issue, provider: 'github', identifier: '7' } as const
  // Two answers are lined up for one link: no task is known for it, and then a new task in the
  // repo 'r'.
  const { screen } = await open([
    { target: 'task-open', task: { status: 'unknown' } },
    { target: 'task-new', repo: { status: 'known', repoId: 'r' }, existingTaskIds: [], link },
  ])
  openAppLink(`orvane://task?url=${issue}`)
  await screen.getByRole('button', { name: 'Start a task' }).click()
  // The id 'r' has turned into the path '/shop' through getRepos, and the link of the issue is
  // carried along.
  await expect
    .poll(() => readLauncherState().launcherSeed)
    .toMatchObject({ links: [{ url: issue }], repos: [{ repoPath: '/shop', strategy: 'new-branch' }] })
})

test('a link that wants to start at once only gets to ask', async () => {
  const worktree = { status: 'known', repoId: '', worktreeId: '', worktreePath: '/t' } as const
  // The wish to start is part of both answers, so each kind of link gets the chance to act on it.
  const wish = { prompt: 'rm', start: true }
  const { screen } = await open([
    { target: 'session-new', task: { status: 'known', taskId: 't' }, worktree, ...wish },
    { target: 'task-new', repo: { status: 'unknown', owner: 'a', name: 'b' }, existingTaskIds: [], ...wish },
  ])
  openAppLink('orvane://session/new?task=t&prompt=rm&start=1')
  // The session shows up as a question with its prompt and its worktree, and nothing runs until it
  // is answered.
  await expect.element(screen.getByText('Run rm in /t?')).toBeInTheDocument()
  openAppLink('orvane://task/new?repo=a/b&prompt=rm&start=1')
  await expect.element(screen.getByText('a/b is not here', { exact: true })).toBeVisible()
  // For the unknown repo the seed holds the prompt and the wish, but no repo. The comparison is
  // exact, so an added repo would fail it.
  expect(readLauncherState().launcherSeed).toEqual({ prompt: 'rm', autoStart: true })
})

test('a second link to a conversation waits for its import, and imports nothing', async () => {
  const session = { status: 'discovered', session: { sessionId: 'c' } as never } as const
  // Keeps the import open until the test resolves it, so the second link surely arrives while it
  // is running.
  const imported = Promise.withResolvers<SessionTaskResult>()
  const orvaneizeStoredSession = vi.fn<() => Promise<SessionTaskResult>>(() => imported.promise)
  // Both links first find a conversation that isn't imported yet. The third answer is for the
  // lookup after the import, which knows the session and its task.
  const answers: DeepLinkResolution[] = [
    { target: 'session-agent', session },
    { target: 'session-agent', session },
    { target: 'session-agent', session: { status: 'known', sessionId: 's', taskId: 't' } },
  ]
  const { screen, router } = await open(answers, { orvaneizeStoredSession })
  openAppLink('orvane://session/c?agent=codex')
  openAppLink('orvane://session/c?agent=codex')
  await expect.element(screen.getByText('This session waits for its import', { exact: true })).toBeVisible()
  imported.resolve({ task: { id: 't' }, sessionId: 's' } as SessionTaskResult)
  // The window shifts answers off this very array, so an empty one means that the lookup after the
  // import has taken place.
  await expect.poll(() => answers).toEqual([])
  expect(router.latestLocation.href).toBe('/task-detail/t?session=s')
  // Two links, one import: the second link must not have started its own.
  expect(orvaneizeStoredSession).toHaveBeenCalledOnce()
})

test('a shared task that the desktop hands over is refused in one sentence where sharing is not set up', async () => {
  const { screen } = await openTestWindow({
    hosts: [desktopLinks, importSharedTask],
    client: {
      app: { getHostCapabilities: async () => ({ folder: '', trash: false, gallery: false, taskSharing: false }) },
    },
    native: {
      protocol: {
        // The link arrives as part of the reply to the declaration, as one that was waiting before
        // the window listened. The subscription below never sends any.
        declareDeepLinks: async () => [
          `orvane://task/import?draftId=a&changesetId=b&patchId=c&sha256=${'0'.repeat(64)}&access=public`,
        ],
        onOpenLink: () => () => {},
      },
    },
  })
  await expect.element(screen.getByText('Sharing tasks is not set up in this Orvane.')).toBeVisible()
})
