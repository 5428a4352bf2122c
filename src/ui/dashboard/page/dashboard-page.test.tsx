/*
 * Tests the hooks and actions of the dashboard in a test window with a real router and a client
 * made of stubs. Small components take the place of the page: they call the hooks and draw just
 * the text that a test looks for. Some also hand what a hook returns to a variable outside, so
 * that the test can act between two renders. Most checks poll, because navigation and drawing
 * finish after the calls that start them.
 */
import { useSearch } from '@tanstack/react-router'
import { expect, test, vi } from 'vitest'
import type { DashboardView } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { openLauncher, readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import windowContext from '#ui/shell/window/window-context.host.tsx'
import { useDashboardTabs, useTabActions, type TabActions } from '../tabs/use-dashboard-tabs.ts'
import { revealTaskOnDashboard } from './reveal-task.ts'
import { useDashboardPage } from './use-dashboard-page.ts'
import { useOpenPanels, type OpenPanels } from './use-open-panels.ts'

test('a tab that changes while a person leaves and comes back is in the address again', async () => {
  const view = (q: string) => ({ id: 'a', type: 'tasks', name: 'A', state: { q } }) as unknown as DashboardView
  // Draws only the words of the search, so the text on the screen tells which state the page has.
  const Dashboard = () => useDashboardPage(useSearch({ from: '/dashboard' })).search.q
  const { router, queryClient, screen } = await openTestWindow({
    address: '/dashboard?tab=a&seg=tasks&q=old',
    pages: { dashboard: Dashboard },
    client: { app: { listDashboardViews: async () => [view('old')] } },
  })
  await expect.element(screen.getByText('old')).toBeVisible()
  // A page whose code is still being loaded.
  Object.assign(router.routesByPath['/task-detail/$taskId']!.options, { beforeLoad: () => new Promise(() => {}) })
  // Not awaited, as this navigation never ends. The address is already that of the task while the
  // dashboard is still drawn.
  void router.navigate({ to: '/task-detail/$taskId', params: { taskId: '1' } })
  await expect.poll(() => router.latestLocation.pathname).toBe('/task-detail/1')
  // The tab changes in this gap, when the page can't put the new words into its own address.
  queryClient.setQueryData(queryKeys.dashboardViews(), [view('new')])
  await expect.element(screen.getByText('new')).toBeVisible()
  // The history entry still says "old", so the page has to write the new words into the address
  // after the return.
  router.history.back()
  await expect.poll(() => router.latestLocation.search).toMatchObject({ q: 'new' })
})

test('what a person does before the page is drawn anew adds to what they did before', async () => {
  let page: ReturnType<typeof useDashboardPage> | undefined
  let panels: OpenPanels | undefined
  const Dashboard = () => {
    page = useDashboardPage(useSearch({ from: '/dashboard' }))
    panels = useOpenPanels(page)
    return panels.open.join()
  }
  const view = { id: 'a', type: 'tasks', name: 'A', state: {} } as unknown as DashboardView
  const { router, screen } = await openTestWindow({
    address: '/dashboard?tab=a&seg=tasks&item=one',
    pages: { dashboard: Dashboard },
    client: {
      app: {
        listDashboardViews: async () => [view],
        listTasks: async () => ['one', 'two', 'three'].map((id) => ({ id }) as never),
      },
    },
  })
  await expect.element(screen.getByText('one')).toBeVisible()
  // Four calls in one turn, all on the objects of the same render, so each must build on the one
  // before. The open panels go from one to one,two, then to one,two,three, and closing one leaves
  // two,three. The change of q in between must not be lost either.
  panels!.toggle('two')
  page!.change({ q: 'cart' })
  panels!.toggle('three')
  panels!.toggle('one')
  await expect.element(screen.getByText('two,three')).toBeVisible()
  expect(router.latestLocation.search).toMatchObject({ q: 'cart', items: ['two', 'three'], item: 'three' })
})

test('tabs of two kinds that are asked for at once both come, and the latter is shown', async () => {
  const first: DashboardView = { id: 'a', type: 'tasks', name: 'A', state: {}, icon: null }
  let actions: TabActions | undefined
  const Dashboard = () => {
    const tabs = useDashboardTabs() ?? []
    actions = useTabActions(tabs)
    return tabs.map(({ id }) => id).join()
  }
  const { router, screen } = await openTestWindow({
    address: '/dashboard?tab=a&seg=tasks',
    pages: { dashboard: Dashboard },
    client: {
      app: {
        listDashboardViews: async () => [first],
        // The id is made from the kind, so that the list and the address tell which tab has come.
        createDashboardView: async ({ type }) => ({ ...first, id: `new ${type}`, type }),
      },
    },
  })
  // Exact, because "a" would otherwise match any text that contains the letter.
  await expect.element(screen.getByText('a', { exact: true })).toBeVisible()
  actions!.add('tasks')
  // The same kind asked for again while its tab is still being made adds no second one: "new
  // tasks" stands once in the list.
  actions!.add('tasks')
  actions!.add('todo')
  await expect.element(screen.getByText('a,new tasks,new todo')).toBeVisible()
  // The tab asked for last is the one shown, whichever of the two is made first.
  await expect.poll(() => router.latestLocation.search).toMatchObject({ tab: 'new todo' })
})

test('a row that is asked for does not stay under the form for a new task', async () => {
  const { router } = await openTestWindow({ address: '/dashboard?seg=tasks' })
  openLauncher()
  // The launcher state is read right after this call without polling, so the form must close
  // within the call itself.
  revealTaskOnDashboard(router, 'one')
  expect(readLauncherState().launcherOpen).toBe(false)
})

test('the window is named after what the dashboard shows', async () => {
  const tabs = ['tasks', 'todo'].map((type) => ({ id: type, type, name: type, state: {} }) as unknown as DashboardView)
  const Dashboard = () => {
    useOpenPanels(useDashboardPage(useSearch({ from: '/dashboard' })))
    return null
  }
  const reportContext = vi.fn<(context: unknown) => void>()
  const { router } = await openTestWindow({
    pages: { dashboard: Dashboard },
    flows: { 'settings-overlay': () => null },
    hosts: [windowContext],
    native: { window: { reportContext } },
    client: {
      app: {
        listDashboardViews: async () => tabs,
        listTasks: async () => ['one', 'two'].map((id) => ({ id, name: `Task ${id}` }) as never),
      },
      agent: { listSessions: async () => [] },
    },
  })
  // One window visits these in turn. Neighbouring steps expect different contexts, so a report
  // left from the step before can't pass for the new one. In the first, two panels are open: one
  // gives the title, and the other is counted as additional.
  for (const [href, context] of [
    [
      '/dashboard?tab=tasks&seg=tasks&item=one&items=["one","two"]',
      { kind: 'preview', title: 'Task one', additional: 1 },
    ],
    ['/dashboard?tab=todo&seg=todo', { kind: 'dashboard', segment: 'todo' }],
    ['/dashboard?tab=tasks&seg=tasks', { kind: 'dashboard', segment: 'tasks' }],
  ] as const) {
    await router.navigate({ href })
    await expect.poll(() => reportContext.mock.lastCall).toEqual([context])
  }
  // The settings open while the dashboard was the last place reported, and their page must take
  // over the name of the window.
  await openSettingsPlace(router, { href: '/settings/voice' })
  await expect.poll(() => reportContext.mock.lastCall).toEqual([{ kind: 'settings', page: 'voice' }])
})
