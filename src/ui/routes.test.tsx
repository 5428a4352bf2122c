import { QueryClient } from '@tanstack/react-query'
import { createMemoryHistory, RouterProvider, useParams } from '@tanstack/react-router'
import { useState, type ComponentType } from 'react'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { eventSlots } from './event-slots.ts'
import { createEventHub } from './foundation/client/event-hub.ts'
import { fakeClient } from './foundation/client/testing/fake-client.ts'
import { startEventBridge } from './foundation/events/event-bridge.ts'
import { createPageDirectory } from './foundation/routes/page-directory.ts'
import { usePendingPaneRequest } from './foundation/routes/pane-requests.ts'
import { showTask } from './foundation/routes/show-task.ts'
import { toPlace } from './foundation/routes/to-place.ts'
import { collectSlots, type HostSlot } from './foundation/slots/slots.ts'
import { createPageRouter } from './routes.tsx'
import { dashboardPlaces } from './dashboard/page/dashboard-places.ts'
import dashboardSearch from './dashboard/dashboard.search.ts'

const quietClient = () =>
  fakeClient({
    events: createEventHub().events,
    app: {
      getSettings: async () => [],
      getAuthState: async () => ({ authenticated: false, credentialRejected: false, serviceConfigured: false }),
    },
  })

/**
 * The count lives in component state, so it tells a dashboard that was kept from one that was
 * mounted again: the latter would start at 0.
 */
function Dashboard() {
  const [clicks, setClicks] = useState(0)
  return <button onClick={() => setClicks(clicks + 1)}>Dashboard {clicks}</button>
}

function TaskPage() {
  const { taskId } = useParams({ strict: false })
  const [shown, setShown] = useState('none')
  // Receives the request that showTask leaves for this task's session pane; the session id isn't
  // part of the route's params, so the text changes only if the request arrives.
  usePendingPaneRequest<'session'>(`session:${taskId}`, [], ({ sessionId }) => setShown(sessionId))
  return <p>{`Task ${taskId}, session ${shown}`}</p>
}

async function open(address: string, hosts: Record<string, HostSlot> = {}) {
  // Gets a name when the page's import function is called, not when the directory is created, so
  // it shows what a window really fetched.
  const loaded: string[] = []
  const file = (name: string, Page: ComponentType) => ({
    [`./any/${name}.page.tsx`]: async () => {
      loaded.push(name)
      return { default: Page }
    },
  })
  const pages = createPageDirectory({
    pages: {
      ...file('dashboard', Dashboard),
      ...file('task-detail', TaskPage),
      ...file('settings-voice', () => 'Voice'),
    },
    searches: { './any/dashboard.search.ts': { default: dashboardSearch } },
    sections: {},
  })
  // Builds the keys in the form of file paths, './name.host.tsx', because collectSlots takes the
  // name of a host from its path.
  const hostFiles = Object.fromEntries(
    Object.entries(hosts).map(([name, host]) => [`./${name}.host.tsx`, { default: host }]),
  )
  const slots = collectSlots({ topBar: {}, providers: {}, hosts: hostFiles })
  const client = quietClient()
  const router = createPageRouter(
    {
      client,
      queryClient: new QueryClient(),
      appVersion: '1',
      outsideApps: null,
      pages,
      slots,
      dashboard: dashboardPlaces,
    },
    createMemoryHistory({ initialEntries: [address] }),
  )
  return { router, loaded, screen: await render(<RouterProvider router={router} />) }
}

test.each([
  ['/', '/dashboard'],
  ['/nowhere', '/dashboard'],
  ['/get-started', '/dashboard'],
  ['/settings/account', '/settings/voice'],
  ['/settings', '/settings/voice'],
  ['/session/abc', '/dashboard?session=abc'],
])('%s leads to %s', async (address, expected) => {
  const { router } = await open(address)
  // Polls the resolved location because redirects finish after the first render.
  // '/settings/account' ends at '/settings/voice' since 'settings-voice' is the one settings page
  // that open provides, and '/session/abc' passes its id on as a search text.
  await expect.poll(() => router.state.resolvedLocation?.href).toBe(expected)
})

test('a window loads only the page that it shows, keeps the dashboard, and steps back to where it came from', async () => {
  const { router, screen, loaded } = await open('/task-detail/one')
  await expect.element(screen.getByText('Task one, session none')).toBeVisible()
  expect(loaded).toEqual(['task-detail'])
  await showTask(router, { taskId: 'one', sessionId: 's' })
  await expect.element(screen.getByText('Task one, session s')).toBeVisible()

  await toPlace(router, 'dashboard', { to: '/dashboard' })
  await screen.getByRole('button').click()
  await showTask(router, { taskId: 'one' })
  await expect.element(screen.getByText('Dashboard 1')).not.toBeVisible()
  // Two entries, the task and the dashboard, with the window back on the first. The second
  // showTask stepped back to the task instead of adding a third entry, and the earlier request for
  // session 's' had added none either.
  expect([router.history.length, router.history.location.state.__TSR_index]).toEqual([2, 0])
  await toPlace(router, 'dashboard', { to: '/dashboard' })
  // Still 1 after the round trip: the click has outlived the visit to the task page.
  await expect.element(screen.getByText('Dashboard 1')).toBeVisible()
})

test('a host runs only in its kinds of windows, and its crash stays its own', async () => {
  // React logs errors thrown while rendering, and the crash below is intended, so the log is kept
  // quiet.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const host = (Component: ComponentType, ...windows: HostSlot['windows']): HostSlot => ({
    Component,
    windows,
    gates: 'inside',
  })
  const Broken = () => {
    throw new Error('broken')
  }
  const { screen } = await open('/dashboard', {
    broken: host(Broken, 'main'),
    here: host(() => <p>here</p>, 'main'),
    elsewhere: host(() => <p>elsewhere</p>, 'launcher'),
  })
  await expect.element(screen.getByText('Dashboard 0')).toBeVisible()
  // The crash of the first host must not take the second along, and the launcher's host must be
  // absent altogether, not just hidden. By now the dashboard is visible, so the hosts had their
  // chance to render.
  expect([screen.getByText('here', { exact: true }).query() !== null, screen.getByText('elsewhere').query()]).toEqual([
    true,
    null,
  ])
})

// It reads every page of the product.
test('no two files of this build claim one name or one event', { timeout: 120_000 }, async () => {
  // Importing is the check itself: a clash found while these modules are evaluated rejects the
  // import.
  await expect(Promise.all([import('./pages.ts'), import('./slots.ts')])).resolves.toBeDefined()
  // Returns a function, since toThrow has to make the call itself to catch the error.
  const start = (slots: typeof eventSlots) => () =>
    startEventBridge({ client: quietClient(), queryClient: new QueryClient(), slots })
  expect(start(eventSlots)).not.toThrow()
  // One handler in the list is enough for the clash, because the bridge already handles this event
  // itself.
  expect(start([() => ({ 'settings-changed'() {} })])).toThrow('The event settings-changed has two handlers.')
  expect(() =>
    collectSlots({ topBar: {}, providers: {}, hosts: { './a/x.host.tsx': {}, './b/x.host.tsx': {} } as never }),
  ).toThrow('same name')
})
