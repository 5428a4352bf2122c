/*
 * Drives the palette in a browser page against faked requests and checks what a person sees and
 * sets off by typing, pasting, clicking or pressing keys. Each test opens its own window with a
 * text and overrides just the answers it is about; the rest come from shared defaults.
 * Expectations on the page retry until they hold, so a check for absence means something only once
 * another sign shows that the rows have arrived. The store of waiting sessions and the plan notes
 * live outside the window, which is why tests that fill them empty them again.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { FileSearchAnswer } from '#common/git/file-search.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { TranscriptSearchPage } from '#common/transcript-search/records.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import remoteSections from '#ui/remote/settings/settings-remote-environments.sections.ts'
import { writePlanNotes } from '#ui/session/plan/plan-notes.ts'
import { jumpRequests, type JumpRequest } from '#ui/session/transcript/stream/jump-requests.ts'
import voiceSections from '#ui/settings/voice/settings-voice.sections.ts'
import { waiting } from '#ui/shell/attention/waiting.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import GoToPalette from './go-to-palette.flow.tsx'

/**
 * Kept apart from the hit because a jump to the message is expected to carry this very anchor.
 */
const anchor = { kind: 'acp', logId: 'log', rowId: 7, seq: 7 } as const
/**
 * The default answer of the conversation search: one hit in a session without a task, with
 * indexing finished. The control characters enclose the matched word, and the row is looked up as
 * plain "Where is the zebra?", so they must not show up in its name.
 */
const found: TranscriptSearchPage = {
  status: 'ok',
  sessions: [
    {
      sessionId: 'chat',
      taskId: null,
      adapterId: 'one',
      hitCount: 1,
      hits: [{ role: 'user', snippet: 'Where is the \u0001zebra\u0002?', at: null, anchor }],
    },
  ],
  nextCursor: null,
  progress: { available: true, activated: true, backfill: { running: false, sessionsDone: 1, sessionsTotal: 1 } },
}

const attic: ConnectionConfig = { id: 'c1', name: 'Attic', type: 'ssh', sshHost: 'attic.example' }

/**
 * What a test replaces in the faked backend. Entries in app and agent are laid over defaults,
 * whereas provider and git are passed on as they are and start empty.
 */
interface PaletteWindow {
  app?: FakeRequests['app']
  agent?: FakeRequests['agent']
  provider?: FakeRequests['provider']
  git?: FakeRequests['git']
  isRemote?: boolean
}

/**
 * Opens the palette in the place of the dashboard page, with the text already typed. The window
 * counts as connected to Attic unless isRemote is false. The returned mocks tell whether the
 * palette closed or the connection was given up, and the query client lets a test have changed
 * answers fetched again.
 */
async function openPalette(
  typed: string,
  { app = {}, agent = {}, provider = {}, git = {}, isRemote = true }: PaletteWindow = {},
) {
  const disconnect = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  const close = vi.fn<() => void>()
  const { queryClient } = await openTestWindow({
    pages: {
      dashboard: () => <GoToPalette mode="tasks" typed={typed} onClose={close} />,
      'settings-voice': () => 'Voice',
      'settings-remote-environments': () => 'Remote environments',
    },
    sections: {
      './settings-voice.sections.ts': { default: voiceSections },
      './settings-remote-environments.sections.ts': { default: remoteSections },
    },
    client: {
      agent: {
        // These defaults come before the spread of agent, so a test that names the same request
        // wins.
        listSessions: async () => [],
        transcriptSearchOpened: async () => found.progress,
        transcriptSearchStatus: async () => found.progress,
        searchTranscripts: async () => found,
        ...agent,
      },
      app: { listTasks: async () => [], ...app },
      provider,
      git,
    },
    ...(isRemote && {
      native: {
        bindingKind: 'remote',
        remote: {
          getState: async () => ({ phase: 'connected', config: attic, rtt: 1 }),
          onStateChanged: () => () => {},
          // Attic is missing here although the first test expects it in the list: the connection
          // state above brings it in.
          listSwitchTargets: async () => [{ id: 'c2', name: 'Laboratory', type: 'ssh', focusWindowId: null }],
          disconnect,
        },
      },
    }),
  })
  return { close, disconnect, queryClient }
}

test('the machines are listed before anything is typed, and the window goes to the one that is chosen', async () => {
  const { close, disconnect } = await openPalette('')
  const machines = page.getByRole('group', { name: 'Machines' })
  await expect.element(machines.getByRole('option', { name: 'Attic' })).toHaveTextContent(/Connected/)
  await expect.element(machines.getByRole('option', { name: 'Laboratory' })).toBeVisible()
  await page.screenshot({ path: '../../../.cache/screenshots/palette-machines.png' })
  // The window is bound to a remote machine, so going to this computer means disconnecting from
  // it.
  await machines.getByRole('option', { name: 'This computer' }).click()
  expect(close).toHaveBeenCalledOnce()
  // Polled because the request may go out later than the palette closes.
  await expect.poll(() => disconnect.mock.calls.length).toBe(1)
})

// None of the typed words occurs in the name of its page, so a match on names alone would find
// nothing.
test.each([
  ['microphone', 'Voice'],
  ['transcribe', 'Voice'],
  ['ssh', 'Remote environments'],
])('by “%s”, the page “%s” of the settings is found', async (typed, name) => {
  await openPalette(typed)
  await expect.element(page.getByRole('option', { name })).toBeVisible()
})

test('whoever clicks for another list writes on in the search', async () => {
  await openPalette('')
  // The three steps spell one word: "axl", then "e" after the click on a row, then "s" after the
  // click on a mode. "axles" comes out only if each click returns the focus to the field with the
  // caret at the end and nothing selected.
  await userEvent.fill(page.getByRole('combobox'), 'axl')
  await page.getByRole('option', { name: 'Search files' }).click()
  await userEvent.keyboard('e')
  await page.getByRole('radio', { name: 'Commands' }).click()
  await userEvent.keyboard('s')
  await expect.element(page.getByRole('combobox')).toHaveValue('axles')
})

test('an issue is found that stands on a later page of the person’s issues', async () => {
  const emptyPage = { warnings: [], page: { currentPage: 1, itemsPerPage: 1 }, hasMore: false }
  // Serves one issue a page, and hasMore holds for pages 1 and 2. Boat 3 stands on page 3, so it
  // turns up only if the list is followed to its end.
  const listAllIssues = async ({ page: number = 1 } = {}) => {
    const issue = { id: `I${number}`, identifier: `${number}`, title: `Boat ${number}`, assignees: [], labels: [] }
    const url = `https://github.com/ada/shop/issues/${number}`
    return {
      ...emptyPage,
      page: { currentPage: number, itemsPerPage: 1 },
      hasMore: number < 3,
      issues: [{ providerId: 'github', issue: { ...issue, url, state: 'open' } }],
    }
  }
  await openPalette('boat', {
    isRemote: false,
    provider: {
      listAllIssues,
      listAllPullRequests: async () => ({ ...emptyPage, pullRequests: [] }),
      getProviderVisibility: async () => ({ instanceId: 'a', generation: 1, revision: 1, status: 'ready', hidden: {} }),
      listProviders: async () => [{ id: 'github', name: 'GitHub', connected: true }],
    } as object,
  })
  await expect.element(page.getByRole('option', { name: 'Boat 3' })).toBeVisible()
})

test('a row that is being pressed becomes no other one when the tasks change', async () => {
  const listed = (...names: string[]) =>
    names.map((name) => ({
      id: name,
      name,
      status: 'active',
      prompt: '',
      updatedAt: '2026-01-01',
      issueLinks: [],
      prLinks: [],
      worktreeEntries: [],
    })) as unknown as TaskSummary[]
  // Read by the faked listTasks at each call, so a new value takes effect with the next fetch.
  let tasks = listed('Boat 1', 'Boat 2', 'Boat 3')
  const { close, queryClient } = await openPalette('boa', { app: { listTasks: async () => tasks } })
  await page.getByRole('combobox', { name: 'Go to' }).fill('boat')
  // Holds on to the element itself, as a press that began before the change would. A locator would
  // search again at the click and miss the point.
  const pressed = page.getByRole('option', { name: 'Boat 2' }).element() as HTMLElement
  // Boat 4 takes the place of Boat 2. If rows were reused by position, the element held above
  // would now open Boat 4.
  tasks = listed('Boat 1', 'Boat 4', 'Boat 3')
  await queryClient.invalidateQueries()
  // The new list has to be on screen before the click, or the old row would rightly answer it.
  await expect.element(page.getByRole('option', { name: 'Boat 4' })).toBeVisible()
  pressed.click()
  expect(close).not.toHaveBeenCalled()
})

// Both repositories are named "shop" and have no custom name, so the parent folder is what tells
// them apart. The task's worktree points to the second one, hence "new/shop".
test('a task says which of two repositories of the same name it works in', async () => {
  const repos = ['/old/shop', '/new/shop'].map((path) => ({ id: path, path, name: 'shop', customName: null }))
  const task = { id: 'boat', name: 'Mend the boat', status: 'active', prompt: '', updatedAt: '2026-01-01' }
  const places = { issueLinks: [], prLinks: [], worktreeEntries: [{ repoId: '/new/shop', branch: 'boat' }] }
  await openPalette('boat', {
    app: { listTasks: async () => [{ ...task, ...places }], getRepos: async () => repos } as object,
  })
  await expect.element(page.getByRole('option', { name: 'Mend the boat' })).toHaveTextContent('new/shop')
})

// The issue has three spellings: its bare address, the one with "leaking-hull" in the task's link
// and the one with "a-newer-title" that is pasted. They must share a key for the task to count as
// linked, which is what leaves out the row that starts another.
test('no second task is offered for a pasted issue, however its task spells the address', async () => {
  const url = 'https://linear.app/acme/issue/ENG-5'
  const issue = { id: 'I5', identifier: 'ENG-5', title: 'Leaking hull', assignees: [], labels: [], url, state: 'open' }
  const task = {
    id: 'boat',
    name: 'Mend the boat',
    status: 'active',
    prompt: '',
    updatedAt: '2026-01-01',
    issueLinks: [{ providerId: 'linear', url: `${url}/leaking-hull`, identifier: 'ENG-5' }],
    prLinks: [],
    worktreeEntries: [],
  } as unknown as TaskSummary
  await openPalette(`${url}/a-newer-title`, {
    isRemote: false,
    app: { listTasks: async () => [task] },
    provider: {
      getIssue: async () => issue,
      getProviderVisibility: async () => ({ instanceId: 'a', generation: 1, revision: 1, status: 'ready', hidden: {} }),
      listProviders: async () => [{ id: 'linear', name: 'Linear', connected: true, connections: [] }],
    } as object,
  })
  // The two rows that must be there are awaited first. An empty list would pass the last check as
  // well.
  await expect.element(page.getByRole('option', { name: 'Leaking hull' })).toBeVisible()
  await expect.element(page.getByRole('option', { name: 'Mend the boat' })).toBeVisible()
  await expect.element(page.getByRole('option', { name: 'Start a task' })).not.toBeInTheDocument()
})

test('a task that starts from a pasted issue begins in its repository', async () => {
  const url = 'https://github.com/ada/shop/issues/5'
  const repo = { repoOwner: 'ada', repoName: 'shop' }
  const issue = { id: 'I5', identifier: '5', title: 'Leaking hull', assignees: [], url, ...repo }
  // The owner and repository name of this remote equal those of the issue, which is how the issue
  // can be tied to the local folder /shop.
  const origin = { name: 'origin', url: 'https://github.com/ada/shop.git', host: 'github.com', owner: 'ada' }
  const remotes = [{ ...origin, repoName: 'shop' }]
  await openPalette(url, {
    isRemote: false,
    app: { getRepos: async () => [{ id: 'r', path: '/shop', name: 'shop', trusted: true }] as never },
    git: {
      listCatalogRemotes: async () => [{ repoId: 'r', repoPath: '/shop', remotes, failed: false }],
    },
    provider: {
      getIssue: async () => issue,
      getProviderVisibility: async () => ({ instanceId: 'a', generation: 1, revision: 1, status: 'ready', hidden: {} }),
      listProviders: async () => [{ id: 'github', name: 'GitHub', connected: true, connections: [] }],
    } as object,
  })
  await page.getByRole('option', { name: 'Start a task' }).click()
  // The choice is read from the launcher's state, not from the page, and polled because it may be
  // written after the click.
  await expect
    .poll(() => readLauncherState().launcherSeed)
    .toMatchObject({ links: [{ url }], repos: [{ repoPath: '/shop', strategy: 'new-branch' }] })
})

test('a repository that is added is named so that it is told from its namesake', async () => {
  // The list of repositories returns just the first of the two; the second becomes known through
  // the answer to adding it.
  const [known, added] = ['/old/shop', '/new/shop'].map((path) => ({ id: path, path, name: 'shop', customName: null }))
  const succeeded = vi.spyOn(toast, 'success')
  await openPalette(added!.path, {
    app: {
      getRepos: async () => [known],
      // A directory without a container lies outside every known root, so the palette offers to
      // add it.
      locateFile: async () => ({ path: added!.path, kind: 'directory' }),
      addLocationByPath: async () => ({ kind: 'repo', repo: added }),
    } as object,
  })
  // The row names the folder by its last part alone, "shop". The message afterwards has to say
  // more, since a repository of that name exists already.
  await page.getByRole('option', { name: 'Add shop to Orvane' }).click()
  // Compares all calls at once, so a second message would fail the test too.
  await expect.poll(() => succeeded.mock.calls).toEqual([[{ title: 'Added new/shop' }]])
})

test('Enter after a pasted path waits until its own row is there, and opens that one', async () => {
  // Left open to hold the palette in the state where the path is still being looked up.
  const located = Promise.withResolvers<FileLocation>()
  const { close } = await openPalette('/shop/cart.ts', { app: { locateFile: () => located.promise } })
  const highlighted = page.getByRole('option', { selected: true })
  await expect.element(highlighted).toHaveTextContent('Search files')
  await page.getByRole('combobox', { name: 'Go to' }).click()
  // At this moment another row is highlighted. Enter must not run it, which the unchanged
  // highlight on the next line shows.
  await userEvent.keyboard('{Enter}')
  await expect.element(highlighted).toHaveTextContent('Search files')
  located.resolve({ path: '/shop/cart.ts', kind: 'file' } as FileLocation)
  // The path's own row takes over the highlight once the file is located, without any key being
  // pressed.
  await expect.element(highlighted).toHaveTextContent('Open file')
  await userEvent.keyboard('{Enter}')
  // Covers both presses: had the first one opened something, there would be two calls.
  expect(close).toHaveBeenCalledOnce()
})

test('words that were found in a chat are shown where they stand in it', async () => {
  await openPalette('zebra')
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await page.getByRole('option', { name: 'Where is the zebra?' }).click()
  const asked: [string, JumpRequest][] = []
  // push returns the new length, so the comparison makes the callback return true for each request
  // it receives.
  jumpRequests.answer((...request) => asked.push(request) > 0)()
  // The jump carries the session, the anchor of the hit and the words that were searched for.
  expect(asked).toEqual([['chat', { anchor, query: 'zebra' }]])
})

// The default list of sessions is empty, so the heading can't come from a session. It has to be
// found through the taskId of the hit, among tasks that include the archived one.
test('words from an archived task, whose sessions are not listed, are found under its name', async () => {
  const old = { id: 'old', name: 'Count the stripes', status: 'archived', prompt: '', updatedAt: '2026-01-01' }
  const task = { ...old, issueLinks: [], prLinks: [], worktreeEntries: [] } as unknown as TaskSummary
  const sessions = found.sessions.map((session) => ({ ...session, taskId: 'old' }))
  await openPalette('zebra', {
    app: { listTasks: async () => [task] },
    agent: { searchTranscripts: async () => ({ ...found, sessions }) },
  })
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await expect.element(page.getByRole('group', { name: 'Count the stripes' })).toHaveTextContent('Where is the zebra?')
})

// Here there is no task to name the group either, and the label comes from the list of archived
// sessions.
test('words from an archived session without a task are found under its name', async () => {
  const archived = { sessionId: 'chat', label: 'Stripes and more', taskId: null } as ArchivedSession
  await openPalette('zebra', { agent: { listSessions: async () => [], listArchived: async () => [archived] } })
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await expect.element(page.getByRole('group', { name: 'Stripes and more' })).toHaveTextContent('Where is the zebra?')
})

// The first case is an answer that arrives with an empty list and a status of its own, the second
// a rejected request. Both must lead to the same message, as an empty list by itself would look
// like a search without hits.
test.each<[string, () => Promise<typeof found>]>([
  ['the index can’t be opened', async () => ({ ...found, status: 'unavailable', sessions: [] })],
  ['the search fails', () => Promise.reject(new Error('The disk is full'))],
])('nobody is told that no conversation has their words when %s', async (_why, searchTranscripts) => {
  await openPalette('zebra', { agent: { searchTranscripts } })
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await expect.element(page.getByText('The conversations could not be searched.')).toBeVisible()
})

// "CI" is too short as a whole. The second text mixes a long word with one of two characters, and
// the note is due there as well, since part of the text isn't searched for.
test.each(['CI', 'zebra 登录'])('whoever looks for %j reads that short words are not searched for', async (words) => {
  await openPalette(words)
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await expect.element(page.getByText('only words of three letters and more can be searched for')).toBeVisible()
  // That hint belongs to an empty field, and something was typed here.
  await expect.element(page.getByText('Type a word that was said.')).not.toBeInTheDocument()
})

test('nobody is told that no conversation has their words while conversations are still being indexed', async () => {
  // Three of nine are done, so an empty result says nothing yet about the other six.
  const backfill = { running: true, sessionsDone: 3, sessionsTotal: 9 }
  await openPalette('zebra', {
    agent: {
      transcriptSearchStatus: async () => ({ ...found.progress, backfill }),
      searchTranscripts: async () => ({ ...found, sessions: [] }),
    },
  })
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await expect.element(page.getByText('3 of 9 conversations are searched so far.')).toBeVisible()
  await expect.element(page.getByText('No conversation has these words.')).not.toBeInTheDocument()
})

/**
 * A window in which file search has a place to look: one active task whose resources include the
 * folder /attic. The test's own requests are spread last and replace the defaults.
 */
const withAttic = (app: FakeRequests['app']): PaletteWindow => {
  const task = { id: 't', name: 'Boat', status: 'active', prompt: '', updatedAt: '2026-01-01', issueLinks: [] }
  // Hides the connection of the same name above; this one is a folder on disk.
  const attic = { kind: 'folder', bindingState: 'live', onDisk: true, path: '/attic', name: 'Attic' }
  return {
    app: {
      listTasks: async () => [{ ...task, prLinks: [], worktreeEntries: [] } as unknown as TaskSummary],
      listTasksResources: async () => [attic as never],
      warmFileSearch: async () => ({ truncated: false }),
      ...app,
    },
  }
}

// In both cases no match is shown, yet a file with that name may exist: the search either broke
// down or was cut short, as truncated tells.
test.each<[string, string, () => Promise<FileSearchAnswer>]>([
  ['the search fails', 'could not be searched', () => Promise.reject(new Error('The disk is full'))],
  ['there are too many', 'There are more', async () => ({ matches: [], truncated: true, superseded: false })],
])('nobody is told that no file has their name when %s', async (_why, text, searchFiles) => {
  await openPalette('zebra', withAttic({ searchFiles }))
  await page.getByRole('option', { name: 'Search files' }).click()
  await expect.element(page.getByText(text)).toBeVisible()
})

test('files are found while others are still being read, and the others once they were', async () => {
  // Stays open while the first results are checked, so that reading is still under way then.
  const reading = Promise.withResolvers<{ truncated: boolean }>()
  // Shared with the faked search, which turns it into matches at each call. Pushing a name later
  // changes the next answer, not the one already given.
  const read = ['zebra.md']
  const toMatch = (name: string): FileSearchAnswer['matches'][number] => ({
    sourceId: '/attic',
    kind: 'file',
    relPath: name,
    absPath: `/attic/${name}`,
    score: 1,
    indices: [],
  })
  await openPalette(
    'zebra',
    withAttic({
      warmFileSearch: () => reading.promise,
      // With one name read the answer counts as truncated; with two it is complete.
      searchFiles: async () => ({ matches: read.map(toMatch), truncated: read.length === 1, superseded: false }),
    }),
  )
  await page.getByRole('option', { name: 'Search files' }).click()
  await expect.element(page.getByRole('option', { name: 'zebra.md' })).toBeVisible()
  await expect.element(page.getByText('Loading')).toBeVisible()
  // Added before reading ends, so a search that is repeated at that moment finds both files. The
  // second row shows that the palette does ask again.
  read.push('zebra-two.md')
  reading.resolve({ truncated: false })
  await expect.element(page.getByRole('option', { name: 'zebra-two.md' })).toBeVisible()
  await expect.element(page.getByText('Loading')).not.toBeInTheDocument()
})

test('Enter opens nothing that an earlier text has found', async () => {
  const { close } = await openPalette('zebra', {
    agent: {
      // The answer for "zebra" comes at once, while any other text waits forever. After the "s" is
      // typed, the text is "zebras" and nothing but the old hit could be on screen.
      searchTranscripts: ({ query }) => (query === 'zebra' ? Promise.resolve(found) : new Promise(() => {})),
    },
  })
  await page.getByRole('option', { name: 'Search conversations' }).click()
  await expect.element(page.getByRole('option', { name: 'Where is the zebra?' })).toBeVisible()
  await page.getByRole('combobox', { name: 'Go to' }).click()
  // Enter follows the letter directly, before the list may have noticed the new text.
  await userEvent.keyboard('s{Enter}')
  await expect.element(page.getByRole('listbox', { name: 'Results' })).toHaveAttribute('aria-busy', 'true')
  // Pressed again once the list is known to be busy, so both the moment of change and the wait
  // after it are covered.
  await userEvent.keyboard('{Enter}')
  expect(close).not.toHaveBeenCalled()
})

test('keys and clicks answer only a request that the person has seen', async () => {
  // Collects the request ids in the order they were answered, and is compared as a whole, so an
  // unwanted answer shows up at the next check.
  const answered: string[] = []
  const asking = (...ids: string[]) =>
    ids.map((id) => ({
      id,
      state: 'waiting',
      archived: false,
      adapterName: 'Agent',
      label: id,
      pendingRequests: [
        {
          kind: 'permission',
          requestId: `of ${id}`,
          title: `Run ${id}`,
          options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
        },
      ],
    })) as unknown as SessionRecord[]
  // Read anew by the faked listSessions, so show can swap the sessions under the open palette.
  let sessions = asking('first')
  const { queryClient } = await openPalette('', {
    isRemote: false,
    agent: {
      listSessions: async () => sessions,
      async answerRequest(_, requestId) {
        answered.push(requestId)
        return 'answered'
      },
    },
  })
  // Changes the sessions and the waiting rows together, since the requests come from the one and
  // the rows from the other. It returns when the number of rows fits, so the keys that follow meet
  // the new list.
  async function show(...ids: string[]) {
    sessions = asking(...ids)
    await queryClient.invalidateQueries()
    const rows = ids.map((id) => ({
      taskId: null,
      sessionId: id,
      reason: 'answer' as const,
      title: id,
      word: '',
      detail: '',
    }))
    const count = ids.length
    waiting.set({ count, attention: count, urgent: 'answer', working: 0, rows, askOrvane: null })
    await expect.poll(() => page.getByRole('option').elements().length).toBe(count)
  }
  const allow = () => userEvent.keyboard('{Control>}{Enter}{/Control}')
  await page.getByRole('combobox', { name: 'Go to' }).click()
  await show('first')
  // The new session is put above the highlighted one. The answer must still go to "first": the
  // highlight follows the row and not its position.
  await show('second', 'first')
  await allow()
  expect(answered).toEqual(['of first'])

  // The list runs empty first, so "third" appears without having been picked. The shortcut must do
  // nothing until an arrow key moves to the row.
  await show()
  await show('third')
  await allow()
  expect(answered).toEqual(['of first'])
  await userEvent.keyboard('{ArrowDown}')
  await allow()
  expect(answered).toEqual(['of first', 'of third'])

  // Nor does a click that meets the rows while they change.
  const answers = () => [...document.querySelectorAll('button')].filter(({ textContent }) => textContent === 'Allow')
  // Set up before the rows change, because the observer has to catch the very moment the second
  // button enters the page, sooner than a person could have seen it.
  const pressed = new Promise<number>((resolve) => {
    const changes = new MutationObserver(() => {
      if (answers().length < 2) return
      // Stops watching before it clicks, or changes caused by the clicks could set it off again.
      changes.disconnect()
      for (const answer of answers()) answer.click()
      resolve(answers().length)
    })
    changes.observe(document.body, { childList: true, subtree: true })
  })
  await show('fourth', 'third')
  // Proves that the early clicks met both buttons; without it the test could pass because nothing
  // was clicked.
  expect(await pressed).toBe(2)
  await page.getByRole('button', { name: 'Allow: third', includeHidden: true }).click()
  // One more "of third" than before: the deliberate click counted, and the two early ones left no
  // trace. The faked backend keeps the request waiting, so it can be answered twice.
  await expect.poll(() => answered).toEqual(['of first', 'of third', 'of third'])
  waiting.set(undefined)
})

test('a plan with changes that its agent does not know is approved in its session alone', async () => {
  const asker = {
    id: 'planner',
    state: 'waiting',
    adapterName: 'Agent',
    pendingRequests: [
      {
        kind: 'permission',
        requestId: 'r',
        title: 'Approve Plan',
        toolKind: 'switch_mode',
        options: [{ optionId: 'yes', name: 'Yes', kind: 'allow_once' }],
      },
    ],
  } as unknown as SessionRecord
  await openPalette('', { isRemote: false, agent: { listSessions: async () => [asker] } })
  const row = { taskId: null, sessionId: 'planner', reason: 'answer', title: 'Planner', word: '', detail: '' } as const
  waiting.set({ count: 1, attention: 1, urgent: 'answer', working: 0, rows: [row], askOrvane: null })
  const allow = page.getByText('Allow').first()
  // Allow has to be there first, or its absence further down would prove nothing.
  await expect.element(allow).toBeInTheDocument()
  // The edited text differs from the presented one. From then on the palette must not offer to
  // approve the plan, as that would pass over the person's changes.
  writePlanNotes('planner', { presented: 'Count once', edited: 'Count twice', comments: [] })
  await expect.element(allow).not.toBeInTheDocument()
  // The notes are stored per session outside the window and would otherwise outlast the test.
  writePlanNotes('planner', undefined)
  waiting.set(undefined)
})

// In both cases the request itself succeeds, and just the returned status tells that nothing was
// approved. The message has to follow that status.
test.each([
  { status: 'changed', said: /^Not carried out/ },
  { status: 'expired', said: 'It is no longer waiting' },
] as const)('an approval that is $status is not announced as approved', async ({ status, said }) => {
  const approval = {
    id: 'a',
    status: 'pending',
    kind: 'session-rename',
    facts: { kind: 'session-rename', sessionId: 's2', sessionName: 'Old', newName: 'New' },
    requesterSessionId: 'asker',
  } as PendingApproval
  await openPalette('', {
    isRemote: false,
    agent: {
      listSessions: async () => [{ id: 'asker', label: 'Asker' } as SessionRecord],
      listPendingApprovals: async () => [approval],
      resolveApproval: async () => ({ status }),
    },
  })
  const row = { taskId: null, sessionId: 'asker', reason: 'answer', title: 'Asker', word: '', detail: '' } as const
  waiting.set({ count: 1, attention: 1, urgent: 'answer', working: 0, rows: [row], askOrvane: null })
  // The shortcut acts on the highlighted row, so that has to be the right one before the keys are
  // pressed.
  await expect.element(page.getByRole('option', { selected: true })).toHaveTextContent('Asker')
  await page.getByRole('combobox', { name: 'Go to' }).click()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(page.getByText(said)).toBeInTheDocument()
  waiting.set(undefined)
})
