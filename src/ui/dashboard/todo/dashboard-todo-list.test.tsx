import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import { agentConfigOf } from '#ui/session/data/agent-config.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import { noLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import agentsSections from '#ui/settings/agents/settings-agents.sections.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import type { OpenPanels } from '../page/use-open-panels.ts'
import { DashboardTodoList } from './dashboard-todo-list.tsx'
import type { TodoScope } from './todo-scope.ts'

type Provider = BackendClient['provider']

/**
 * The base of the listing answers. Each test lays its own items over it, and hasMore is false
 * unless a test says otherwise.
 */
const emptyPage = { warnings: [], page: { currentPage: 1, itemsPerPage: 30 }, hasMore: false }
const issue = {
  id: 'I1',
  identifier: '1',
  title: 'The wheels fall off',
  url: 'https://github.com/ada/shop/issues/1',
  assignees: [],
  labels: [],
  state: 'open',
}

const pullRequest = { state: 'open', repoOwner: 'ada', repoName: 'shop', reviewers: [], author: null }
/**
 * The fields that differ from one pull request to the next. Together with pullRequest they make a
 * whole one.
 */
const numbered = (number: number) => ({
  id: `P${number}`,
  number,
  title: `Paint cart ${number}`,
  url: `https://github.com/ada/shop/pull/${number}`,
})

/**
 * Just the person's own items, with no repository chosen. Tests about everybody's items change the
 * scope.
 */
const ownItems: TodoScope = { scope: 'related', repos: [], windowDays: 30 }

interface TodoListProps {
  q?: string
  scope?: TodoScope
  onScopeChange?: (changes: Partial<TodoScope>) => void
}

function TodoList({ q = '', scope = ownItems, onScopeChange = () => {} }: TodoListProps) {
  // Kept as state and not in a ref, because the list needs another render once the element it
  // scrolls in exists.
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  return (
    <div ref={setScroller} style={{ height: 500, overflow: 'auto' }}>
      <DashboardTodoList
        scroller={scroller}
        view={{ search: { q }, groupBy: 'none', sort: 'updated' }}
        onViewChange={() => {}}
        scope={scope}
        onScopeChange={onScopeChange}
        panels={{ open: [], pinned: [], active: null } as unknown as OpenPanels}
      />
    </div>
  )
}

/**
 * Has no listAllIssues, so each test has to bring its own.
 */
const provider = {
  listAllPullRequests: async () => ({ ...emptyPage, pullRequests: [] }),
  getProviderVisibility: async () => ({ instanceId: 'a', generation: 1, revision: 1, status: 'ready', hidden: {} }),
  listProviders: async () => [{ id: 'github', name: 'GitHub', connected: true }] as never,
} satisfies Partial<Provider>

test('a further page that a host refuses is asked for again only when the person wants it', async () => {
  // The first page says that there is more, and every other page is refused.
  const listAllIssues = vi.fn<(request: { page?: number }) => Promise<unknown>>(async ({ page: number }) => {
    if (number !== 1) throw new Error('Not now')
    return { ...emptyPage, hasMore: true, issues: [{ providerId: 'github', issue }] }
  })
  await openTestWindow({
    pages: { dashboard: TodoList },
    client: {
      provider: {
        listAllIssues: listAllIssues as unknown as Provider['listAllIssues'],
        ...provider,
      },
      app: { listTasks: async () => [] },
    },
  })
  const more = page.getByRole('button', { name: 'Show more' })
  await expect.element(more).toBeVisible()
  // Page one and the refused page after it make two calls. The button stands there because the
  // second one failed.
  expect(listAllIssues).toHaveBeenCalledTimes(2)
  await more.click()
  await expect.poll(() => listAllIssues.mock.calls.length).toBe(3)
  // The button can be pressed again only when the third request has ended. Counting before that
  // could miss a repeat that nobody asked for.
  await expect.element(more).toBeEnabled()
  expect(listAllIssues).toHaveBeenCalledTimes(3)
})

test('the repositories stay while the choice of one is read, so that another can be chosen', async () => {
  const listedRepos = ['shop', 'barn'].map((name) => ({
    key: `ada/${name}`,
    repo: `ada/${name}`,
    providerId: 'github',
  }))
  const list = { ...emptyPage, skippedRepos: [], cappedRepos: [], pendingRepos: [], listedRepos }
  // Holds back the answer for a chosen repository, so the test can look at the list while the
  // choice is being read.
  const ofShop = Promise.withResolvers<never>()
  // Without a chosen repository the answer comes at once and names both repositories. With one it
  // waits for ofShop.
  const listRepoIssues = async ({ includeRepos = [] }: { includeRepos?: string[] } = {}) =>
    includeRepos.length > 0 ? ofShop.promise : ({ ...list, issues: [] } as never)
  function ListOfAll() {
    // The scope is real state here, so that a choice in the menu comes back to the list as its new
    // scope.
    const [scope, setScope] = useState<TodoScope>({ scope: 'everything', repos: [], windowDays: 30 })
    return <TodoList scope={scope} onScopeChange={(changes) => setScope({ ...scope, ...changes })} />
  }
  await openTestWindow({
    pages: { dashboard: ListOfAll },
    client: {
      provider: {
        ...provider,
        listAllIssues: async () => ({ ...emptyPage, issues: [] }),
        listRepoIssues,
        // Names no repositories, so the two in the menu can only come from the issues.
        listRepoPullRequests: async () => ({ ...list, pullRequests: [], listedRepos: [] }) as never,
      },
      app: { listTasks: async () => [] },
    },
  })
  await page.getByRole('button', { name: /^Whose/ }).click()
  await page.getByRole('button', { name: /^Repositories/ }).click()
  await page.getByRole('option', { name: 'ada/shop' }).click()
  await expect.element(page.getByRole('option', { name: 'ada/shop' })).toBeChecked()
  // The answer for the shop is still open here, yet the barn must stay in the menu.
  await expect.element(page.getByRole('option', { name: 'ada/barn' })).toBeVisible()
  const nothing = page.getByText(/^Nothing /)
  // That nothing is open may be said only when the answer is there, not while it is awaited.
  await expect.element(nothing).not.toBeInTheDocument()
  ofShop.resolve({ ...list, issues: [] } as never)
  await expect.element(nothing).toHaveTextContent('Nothing open in the chosen repositories')
})

test("the person's own items say that everybody's are still to come", async () => {
  const list = { ...emptyPage, skippedRepos: [], cappedRepos: [], pendingRepos: [], listedRepos: [] }
  // Holds back everybody's issues, while the person's own come at once.
  const slow = Promise.withResolvers<never>()
  await openTestWindow({
    pages: { dashboard: () => <TodoList scope={{ ...ownItems, scope: 'everything' }} /> },
    client: {
      provider: {
        ...provider,
        listAllIssues: async () => ({ ...emptyPage, issues: [{ providerId: 'github', issue }] }) as never,
        listRepoIssues: () => slow.promise,
        listRepoPullRequests: async () => ({ ...list, pullRequests: [] }) as never,
      },
      app: { listTasks: async () => [] },
    },
  })
  await expect.element(page.getByText(issue.title)).toBeVisible()
  const more = page.getByText('Reading more…')
  // The person's own issue is visible by now, and the note tells that the list isn't complete.
  await expect.element(more).toBeVisible()
  // Even an empty answer ends the waiting, so the note has to go.
  slow.resolve({ ...list, issues: [] } as never)
  await expect.element(more).not.toBeInTheDocument()
})

test('a search finds the pull requests of the last page too', async () => {
  // Four pages with one pull request each, and hasMore is true for pages one to three. 'Paint cart
  // 4' is only on the last page, so the search finds it only if every page is read.
  const listAllPullRequests = async ({ page: currentPage = 1 } = {}) => ({
    ...emptyPage,
    page: { currentPage, itemsPerPage: 1 },
    hasMore: currentPage < 4,
    pullRequests: [{ providerId: 'github', pullRequest: { ...pullRequest, ...numbered(currentPage) } }],
  })
  await openTestWindow({
    pages: { dashboard: () => <TodoList q="cart 4" /> },
    client: {
      provider: {
        ...provider,
        listAllPullRequests: listAllPullRequests as unknown as Provider['listAllPullRequests'],
        listAllIssues: async () => ({ ...emptyPage, issues: [] }),
      },
      app: { listTasks: async () => [] },
    },
  })
  await expect.element(page.getByText('Paint cart 4')).toBeVisible()
})

test('a task that no agent could work on leads to where agents are set up', async () => {
  // The list of adapters is empty, so no agent can be chosen. The settings page and its section
  // are given too, because the way there must lead to a page that exists.
  const { router } = await openTestWindow({
    pages: { dashboard: TodoList, 'settings-agents': () => 'Agents' },
    sections: { './settings-agents.sections.ts': { default: agentsSections } },
    client: {
      provider: {
        ...provider,
        listAllIssues: async () => ({ ...emptyPage, issues: [{ providerId: 'github', issue }] }) as never,
      },
      app: { listTasks: async () => [] },
      agent: { listAdapters: async () => [], listSessions: async () => [] },
    },
  })
  await page.getByRole('button', { name: 'Implement' }).click()
  await page.getByRole('button', { name: 'Manage agents' }).click()
  // Polled, because the address changes only some time after the press.
  await expect.poll(() => router.state.location.pathname).toBe('/settings/agents')
})

test('an action whose repository has to be asked for brings its agent into the form', async () => {
  // Both agents could be used. The action names bob, the second one, so simply taking the first in
  // the list would fail the test.
  const [ada, bob] = ['ada', 'bob'].map((name) => ({ id: `custom:${name}`, name, enabled: true, installed: true }))
  const agentConfig = agentConfigOf({ ...noLaunchOverrides, adapterIdOverride: bob!.id })
  // Gives the built-in action its own agent, in the form in which the settings keep it.
  const actions = { custom: [], overrides: { 'default-implement': { agentConfig } } }
  await openTestWindow({
    pages: { dashboard: TodoList },
    client: {
      provider: {
        ...provider,
        listAllIssues: async () => ({ ...emptyPage, issues: [{ providerId: 'github', issue }] }) as never,
      },
      app: {
        listTasks: async () => [],
        // No repository is known, so the action can't start at once and has to open the form.
        getRepos: async () => [],
        getSettings: async () => [{ key: actionsSettingKey, value: JSON.stringify(actions) }],
      },
      agent: { listAdapters: async () => [ada, bob] as never, listSessions: async () => [] },
    },
  })
  await page.getByRole('button', { name: 'Implement' }).click()
  // agentChosen has to be true as well, which marks the agent as a choice already made. Other
  // fields of the seed don't matter here.
  const seed = { agent: { adapterIdOverride: bob!.id }, agentChosen: true }
  await expect.poll(() => readLauncherState().launcherSeed).toMatchObject(seed)
})
