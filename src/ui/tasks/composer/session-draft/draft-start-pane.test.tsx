/*
 * Renders DraftStartPane in a browser window over a faked backend client and drives it by keyboard
 * and clicks. Tests hand openPane the backend methods that matter to them, some as promises that
 * they settle themselves, and so decide what the pane knows when Enter is pressed. The outcome is
 * read from the calls to startSession, from the page and from taskDrafts. That draft store
 * outlives a single test, so a test that reused another's draft id could meet its leftovers. A
 * draft that must exist beforehand is written before the pane opens.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { defaultAgentKeys } from '#common/agents/selection/starting-agent.ts'
import type { WorktreeRecreateAnswer } from '#common/git/worktrees.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { LaunchedPlace } from '#common/tasks/launch.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import { settings } from '#contract/settings/values.ts'
import { agentConfigOf } from '#ui/session/data/agent-config.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { continuationDraftPreview } from '#ui/tasks/page/entry/new-session-draft.ts'
import { parsePreviewId } from '#ui/work/tasks/preview-ids.ts'
import { defaultStrategyValue } from '../repo/strategy-value.ts'
import { DraftStartPane } from './draft-start-pane.tsx'
import { taskPromptDraft } from './task-prompt-draft.ts'

/**
 * A partial record cast to the full type: a pane that begins to read another field of it gets
 * undefined here, without a type error.
 */
const ada = { id: 'custom:ada', name: 'Ada', enabled: true, installed: true } as AgentListEntry
const bob = { ...ada, id: 'custom:bob', name: 'Bob' }

const task = { id: 'quick', name: 'Cart', prompt: '', folderPath: '/tasks/cart', issueLinks: [], prLinks: [] }

/**
 * The defaults describe a task with no places and no sessions, and Ada as the one agent. The
 * overrides are spread after them, so a test replaces single methods and keeps the rest. The
 * connection is left out altogether when none is given, rather than passed as undefined.
 */
function openPane(
  draftId: string,
  requests: Partial<BackendClient['agent']>,
  places: Partial<BackendClient['app']> = {},
  git: Partial<BackendClient['git']> = {},
  connection?: BackendClient['connection'],
) {
  return openTestWindow({
    pages: { dashboard: () => <DraftStartPane taskId={task.id} draftId={draftId} active onLanded={() => {}} /> },
    client: {
      app: {
        listTasks: async () => [task as unknown as TaskSummary],
        listTaskResources: async () => [],
        listTaskDrafts: async () => [],
        getRepos: async () => [],
        ...places,
      },
      agent: {
        listAdapters: async () => [ada],
        listClaudeAccounts: async () => [],
        listSessions: async () => [],
        ...requests,
      },
      git,
      ...(connection && { connection }),
    },
  })
}

// Follows one prompt through waiting, starting, failing and a second failure, while a next prompt
// is being written beside it.
test('a prompt that is sent before its agent is known goes as soon as it is, and whoever writes on is left alone when it fails', async () => {
  // Held open so that the pane cannot know its agent yet: the first Enter has to be remembered and
  // not dropped.
  const agents = Promise.withResolvers<AgentListEntry[]>()
  const refusal = Promise.withResolvers<never>()
  // Each call gets the same promise. Once it is rejected below, the second start near the end of
  // the test fails too, with no further setup.
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockReturnValue(refusal.promise)
  await openPane('draft', { listAdapters: () => agents.promise, startSession })
  const [first, next] = ['First message', 'Prompt'].map((name) => page.getByRole('textbox', { name, exact: true }))
  await expect.element(first!).toHaveFocus()
  await userEvent.keyboard('Mend it{Enter}')
  await expect.element(next!).toHaveFocus()
  await userEvent.keyboard('And te')
  agents.resolve([ada])
  // An array has to match in length as well, so this waits for exactly one call. Its prompt is
  // what stood there at Enter, without the words typed since.
  await vi.waitFor(() => expect(startSession.mock.calls).toMatchObject([[{ initialPrompt: 'Mend it' }]]))

  refusal.reject(new Error('The disk is full.'))
  await expect.element(page.getByText('The disk is full.')).toBeVisible()
  // The typing goes on in the middle of a word, with no click in between: it lands in the next
  // prompt only if the failure has left the focus alone.
  await userEvent.keyboard('st it')
  await expect.element(next!).toHaveTextContent('And test it')
  await page.getByRole('button', { name: 'Edit' }).click()
  await expect.element(first!).toHaveFocus()
  // The anchored pattern demands the whole text. A plain string would match a part of it and miss
  // words of the next prompt that had ended up here.
  await expect.element(first!).toHaveTextContent(/^Mend it$/)
  // While the first prompt is edited, the next one is set aside as a list item and keeps its text.
  await expect.element(page.getByRole('listitem')).toHaveTextContent('And test it')

  // Sends the first prompt again. The two swap places: the next prompt is in the editor, and the
  // first is the list item that was not sent.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('listitem')).toHaveTextContent(/Not sent.*Mend it/)
  // On another device.
  taskPromptDraft({ taskId: 'quick', draftId: 'draft' }).clear()
  // With the first prompt emptied from outside the pane, nothing is left to show as unsent, so its
  // editor has to come back.
  await expect.element(first!).toBeVisible()
})

test('whoever starts a session with a double-click can write on at once', async () => {
  // A start that never settles keeps the pane busy for the whole test, so the second click meets a
  // start under way.
  await openPane('double', { startSession: () => Promise.withResolvers<never>().promise })
  await page.getByRole('textbox', { name: 'First message' }).fill('Mend it')
  await page.getByRole('button', { name: 'Start session' }).dblClick()
  // Nothing is focused explicitly: the keys go wherever the double-click has left the focus.
  await userEvent.keyboard('And test it')
  await expect.element(page.getByRole('textbox', { name: 'Prompt', exact: true })).toHaveTextContent('And test it')
})

// Both cases have an empty list of sessions. The task's own record alone tells them apart, by
// notStarted.
test.each([
  { when: 'has had a session that is archived now', more: {}, text: '' },
  { when: 'has had no session yet', more: { notStarted: true }, text: 'Mend the cart' },
])('the prompt that a new session begins with when its task $when: "$text"', async ({ more, text }) => {
  // The empty id stands for the task's own draft, the one kind that is filled with the task's
  // prompt.
  const ref = { taskId: task.id, draftId: '' }
  const listTasks = async () => [{ ...task, prompt: 'Mend the cart', ...more } as unknown as TaskSummary]
  const { queryClient } = await openPane(ref.draftId, { listTaskSessions: async () => [] }, { listTasks })
  await expect.element(page.getByRole('textbox', { name: 'First message' })).toBeVisible()
  // The first case expects an empty text, which is also what the draft begins with. Without
  // waiting for the queries, it would pass before the pane had a chance to fill in anything.
  await expect.poll(() => queryClient.isFetching()).toBe(0)
  await taskDrafts.ensure(ref)
  await expect.poll(() => taskPromptDraft(ref).read().text).toBe(text)
})

// Between Enter and the start, the draft may change on another device. What is sent is the text as
// it was at Enter, and the addition must not be lost with it.
test('what is added elsewhere to a prompt that waits for its agent stays in the draft', async () => {
  const agents = Promise.withResolvers<AgentListEntry[]>()
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockResolvedValue({ sessionId: 'any' })
  const ref = { taskId: 'quick', draftId: 'shared' }
  await openPane(ref.draftId, { listAdapters: () => agents.promise, startSession })
  await expect.element(page.getByRole('textbox', { name: 'First message' })).toHaveFocus()
  await userEvent.keyboard('Mend it{Enter}')
  // Shows that the prompt is already waiting. Changing the draft before that would only test an
  // ordinary edit.
  await expect.element(page.getByRole('listitem')).toHaveTextContent(/Sending.*Mend it/)
  taskPromptDraft(ref).setText('Mend it today')
  agents.resolve([ada])
  await vi.waitFor(() => expect(startSession.mock.calls).toMatchObject([[{ initialPrompt: 'Mend it' }]]))
  // The request itself carries the session's id, so the draft can be matched to that start without
  // the backend's answer.
  const { sessionId } = startSession.mock.lastCall![0]
  expect(taskDrafts.keepUnsent(ref, sessionId!)).toBe(true)
})

// Two ways to lose the backend: the client knows that it is reconnecting, or it believes that it
// is connected and the call fails. The person reads the same message in both.
test.each([
  { name: 'offline', state: 'reconnecting', error: new ConnectionLostError() },
  { name: 'on a dead line', state: 'connected', error: new Error('Orvane did not answer.') },
] as const)('a draft that is not started $name does not count as started', async ({ name, state, error }) => {
  const ref = { taskId: 'quick', draftId: name }
  const fail = () => Promise.reject(error)
  const ignore = () => () => {}
  // The state is fixed and the subscriptions never fire. Each returns a function that does
  // nothing, for the pane to unsubscribe with.
  const connection = { state: () => state, onState: ignore, onServerBuild: ignore }
  await openPane(ref.draftId, { startSession: fail }, { getConnectionRole: fail }, {}, connection)
  await expect.element(page.getByRole('textbox', { name: 'First message' })).toHaveFocus()
  await userEvent.keyboard('Mend it{Enter}')
  await expect.element(page.getByText('Orvane did not answer.')).toBeVisible()
  expect(taskDrafts.local.read(keyOf(ref))).toMatchObject({ text: 'Mend it' })
  // A startedText left in the draft would mark its words as belonging to a start, though no
  // session came of it.
  expect(taskDrafts.local.read(keyOf(ref))).not.toHaveProperty('startedText')
})

// The draft names a repository that the pane cannot look up yet. Starting at once would ignore
// that choice, so the prompt has to wait for the places as well as for the agent.
test('a prompt that is sent before the repositories are read gets the new worktree that it was written for', async () => {
  const repos = Promise.withResolvers<RepoRecord[]>()
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockResolvedValue({ sessionId: 'any' })
  const made = { worktreeId: 'new', worktreePath: '/trees/new' } as LaunchedPlace
  const ref = { taskId: 'quick', draftId: 'worktree' }
  const branchTarget = { repoId: 'shop', value: defaultStrategyValue('worktree') }
  taskDrafts.update(ref, (draft) => ({ ...draft, branchTarget }))
  await openPane(ref.draftId, { startSession }, { getRepos: () => repos.promise, createTaskWorktree: async () => made })
  // The agent is known from here on, which leaves the repositories as the only thing that the
  // prompt waits for.
  await expect.element(page.getByRole('button', { name: /Ada/ })).toBeVisible()
  await userEvent.keyboard('Mend it{Enter}')
  repos.resolve([{ id: 'shop', name: 'shop', path: '/shop', trusted: true } as RepoRecord])
  // The id comes from the answer of createTaskWorktree: the worktree was made first, and the
  // session was then started in it.
  await vi.waitFor(() => expect(startSession.mock.calls).toMatchObject([[{ worktreeId: 'new' }]]))
})

test('the place of a new session is told from its namesake', async () => {
  // The path serves as the id, so the two repositories differ although they share the name "shop".
  const toRepo = (path: string) => ({ id: path, name: 'shop', path, trusted: true }) as RepoRecord
  const repos = ['/old/shop', '/new/shop'].map(toRepo)
  const places = repos.map((repo) => {
    const { id, path } = repo
    return { kind: 'worktree', id: `quick:${id}`, worktreeId: id, path, branch: 'main', base: null, repo, goneAt: null }
  })
  const listTaskResources = async () => places as unknown as TaskResourceRecord[]
  await openPane('namesakes', {}, { getRepos: async () => repos, listTaskResources })
  // Neither worktree is gone and the draft names none, so the first is the default. Its label
  // needs the parent folder, "old/shop", because "shop" alone would fit both.
  await expect.element(page.getByRole('button', { name: 'Works in: old/shop', exact: true })).toBeVisible()
})

test('a repository that is not trusted yet is asked about, and the session starts in no other place', async () => {
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockResolvedValue({ sessionId: 'any' })
  const made = { worktreeId: 'new', worktreePath: '/trees/new' } as LaunchedPlace
  const data = { locations: [{ kind: 'repo', id: 'shop' }] }
  const refusal = Object.assign(new Error('Not trusted'), { code: 'REPO_UNTRUSTED', data })
  const createTaskWorktree = vi.fn<BackendClient['app']['createTaskWorktree']>().mockResolvedValue(made)
  // The first call is refused and later ones fall back to the resolved value above, so the same
  // request succeeds once trust is given.
  createTaskWorktree.mockRejectedValueOnce(refusal)
  const ref = { taskId: 'quick', draftId: 'untrusted' }
  const branchTarget = { repoId: 'shop', value: defaultStrategyValue('worktree') }
  taskDrafts.update(ref, (draft) => ({ ...draft, branchTarget }))
  const shop = { id: 'shop', name: 'shop', path: '/shop', trusted: false } as RepoRecord
  const trustLocations = vi.fn<BackendClient['app']['trustLocations']>().mockResolvedValue(undefined)
  await openPane(ref.draftId, { startSession }, { getRepos: async () => [shop], createTaskWorktree, trustLocations })
  await expect.element(page.getByRole('button', { name: /Ada/ })).toBeVisible()
  await userEvent.keyboard('Mend it{Enter}')
  await page.getByRole('button', { name: 'Trust and start' }).click()
  // One call in all: the refused attempt ended at the worktree and never went on to start a
  // session somewhere else.
  await vi.waitFor(() => expect(startSession.mock.calls).toMatchObject([[{ worktreeId: 'new' }]]))
  // The locations are those that the refusal carried, passed on unchanged.
  expect(trustLocations.mock.calls).toEqual([[data.locations]])
})

// Here startSession itself refuses, not the making of a worktree, and the refusal lists the
// commands that the branch would run.
test('whoever starts an agent on a stranger’s branch reads whose it is and what would run, before anything does', async () => {
  const wouldRun = [{ file: '.mcp.json', what: 'mcp-servers', commands: ['node evil.js'] }]
  const stranger = { kind: 'fork', id: 'shop', fork: 'github.com/mallory/shop', wouldRun }
  const refusal = Object.assign(new Error('No'), { code: 'REPO_UNTRUSTED', data: { locations: [stranger] } })
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockResolvedValue({ sessionId: 'any' })
  startSession.mockRejectedValueOnce(refusal)
  const trustLocations = vi.fn<BackendClient['app']['trustLocations']>().mockResolvedValue(undefined)
  await openPane('stranger', { startSession }, { trustLocations })
  await expect.element(page.getByRole('button', { name: /Ada/ })).toBeVisible()
  await userEvent.keyboard('Review it{Enter}')
  const question = page.getByRole('alert')
  // The pattern also fixes the order: first whose code it is, then the kind of thing that would
  // run, then the exact command.
  await expect
    .element(question)
    .toHaveTextContent(/Do you trust github.com\/mallory\/shop\?.*MCP servers.*node evil\.js/)
  // Checked before the click, since showing the question must not already grant anything.
  expect(trustLocations).not.toHaveBeenCalled()
  await question.getByRole('button', { name: 'Trust and start' }).click()
  // The refused call counts too: one before the question and one after it.
  await vi.waitFor(() => expect(startSession).toHaveBeenCalledTimes(2))
  expect(trustLocations.mock.calls).toEqual([[[stranger]]])
})

// Both worktrees are gone. The one with a reclaimedAt is made again before the start. The other
// goes straight to startSession, still with its own worktreeId.
test.each([
  { by: 'Orvane', reclaimedAt: 'now', calls: ['recreate', 'start'] },
  { by: 'the person', reclaimedAt: null, calls: ['start'] },
])('a task whose worktree was removed by $by goes on there: $calls', async ({ reclaimedAt, calls }) => {
  // Both fakes write to one list, so the order between two different backend methods can be
  // compared.
  const made: string[] = []
  const startSession = vi.fn<BackendClient['agent']['startSession']>(async () => {
    made.push('start')
    return { sessionId: 'any' } as StartSessionResult
  })
  const recreateWorktree = async () => {
    made.push('recreate')
    return { worktrees: [] } as unknown as WorktreeRecreateAnswer
  }
  const shop = { id: 'shop', name: 'shop', path: '/shop', trusted: true } as RepoRecord
  const removed = {
    kind: 'worktree',
    id: 'quick:cart',
    worktreeId: 'cart',
    path: '/trees/cart',
    branch: 'cart',
    repo: shop,
    goneAt: 'now',
    reclaimedAt,
  }
  const listTaskResources = async () => [removed as unknown as TaskResourceRecord]
  const draftId = `removed by ${reclaimedAt}`
  await openPane(draftId, { startSession }, { getRepos: async () => [shop], listTaskResources }, { recreateWorktree })
  await expect.element(page.getByRole('button', { name: /Ada/ })).toBeVisible()
  await userEvent.keyboard('Mend it{Enter}')
  await vi.waitFor(() => expect(startSession.mock.calls).toMatchObject([[{ worktreeId: 'cart' }]]))
  expect(made).toEqual(calls)
})

// The draft stays empty here, because the words come from the action. A retry that read only the
// draft would have nothing to send.
test('an action whose start has failed is what is tried again', async () => {
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockRejectedValue(new Error('The disk is full.'))
  await openPane('action', { startSession })
  await page.getByRole('button', { name: 'More ways to send' }).click()
  await page.getByRole('menuitem', { name: 'Plan' }).click()
  await page.getByRole('button', { name: 'Try again' }).click()
  await vi.waitFor(() => expect(startSession).toHaveBeenCalledTimes(2))
  const [first, second] = startSession.mock.calls.map(([{ initialPrompt }]) => initialPrompt)
  // The second entry is compared with the first itself, so the retry has to repeat the prompt to
  // the letter and not merely mention a plan.
  expect([first, second]).toEqual([expect.stringContaining('plan'), first])
})

// The draft holds Ada and the action names Bob. Bob wins while Ada is merely what the draft holds,
// and Ada wins once agentChosen says that the person picked her.
test.each([
  { name: 'the agent that it names', picked: {}, expected: bob },
  { name: 'the one that was picked for the session', picked: { agentChosen: true }, expected: ada },
] as const)('an action starts $name, and so does another try', async ({ picked, expected }) => {
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockRejectedValue(new Error('The disk is full.'))
  const ref = { taskId: 'quick', draftId: `action for ${expected.name}` }
  taskDrafts.update(ref, (draft) => ({ ...draft, agent: { adapterId: ada.id, accountId: null }, ...picked }))
  const agentConfig = agentConfigOf({ ...noLaunchOverrides, adapterIdOverride: bob.id })
  const actions = { custom: [], overrides: { 'default-plan': { agentConfig } } }
  await openPane(
    ref.draftId,
    { listAdapters: async () => [ada, bob], startSession },
    { getSettings: async () => [{ key: actionsSettingKey, value: JSON.stringify(actions) }] },
  )
  await page.getByRole('button', { name: 'More ways to send' }).click()
  await page.getByRole('menuitem', { name: 'Plan' }).click()
  await expect.element(page.getByText(`Failed to start ${expected.name}.`)).toBeVisible()
  await page.getByRole('button', { name: 'Try again' }).click()
  await vi.waitFor(() => expect(startSession).toHaveBeenCalledTimes(2))
  // Two equal ids show that the retry works out the same agent again and does not fall back to the
  // picker's.
  expect(startSession.mock.calls.map(([{ adapterId }]) => adapterId)).toEqual([expected.id, expected.id])
})

test('a session that goes on with a chosen agent keeps it, whichever one sessions start with by default', async () => {
  const startSession = vi.fn<BackendClient['agent']['startSession']>().mockResolvedValue({ sessionId: 'any' })
  const source = { id: 'source', label: 'Cart', adapterId: ada.id, accountId: null, worktreeId: '' } as SessionRecord
  const preview = parsePreviewId(continuationDraftPreview('quick', source, { adapterId: bob.id, accountId: null }))
  const byDefault = { ...noLaunchOverrides, adapterIdOverride: ada.id }
  // The stored default is Ada and the preview was made with Bob, so a pane that let the default
  // win would be caught.
  const stored = { [settings['tasks.starting-agent'].key]: 'default', [defaultAgentKeys.tasks]: byDefault }
  await openPane(
    (preview as { draftId: string }).draftId,
    { listAdapters: async () => [ada, bob], startSession },
    { getSettings: async () => Object.entries(stored).map(([key, value]) => ({ key, value: JSON.stringify(value) })) },
  )
  // Nothing is typed: the pane lets an empty prompt go when its draft includes a source session.
  await page.getByRole('button', { name: 'Start session' }).click()
  await vi.waitFor(() => expect(startSession.mock.calls).toMatchObject([[{ adapterId: bob.id }]]))
})
