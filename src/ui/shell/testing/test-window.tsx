/*
 * Renders the app's routes in a browser test, with a fake client and an in-memory history. The
 * pages, slots and flows a test passes are reshaped into maps from file path to module, gathered
 * in one page context and rendered beneath the flows context. The `__native` stub is set before
 * any of this, so that code reading it during setup or rendering finds the test's bridge.
 * `createChannel` stands apart: its `on` can serve as a member of such a bridge, while the test
 * calls `send` to play the host.
 */
import { QueryClient } from '@tanstack/react-query'
import { createMemoryHistory, RouterProvider } from '@tanstack/react-router'
import type { ComponentType } from 'react'
import { onTestFinished, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { AuthState } from '#common/account/auth-state.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'
import type { PageContext } from '#ui/foundation/routes/page-context.ts'
import { createPageDirectory } from '#ui/foundation/routes/page-directory.ts'
import type { PageName } from '#ui/foundation/routes/page-names.ts'
import type { SettingsPageEntry } from '#ui/foundation/settings/settings-registry.ts'
import { collectSlots, type HostSlot, type ProviderSlot, type TopBarSlot } from '#ui/foundation/slots/slots.ts'
// oxlint-disable-next-line no-restricted-imports -- the real routes are what is tested
import { createPageRouter } from '#ui/routes.tsx'
// oxlint-disable-next-line no-restricted-imports -- as the page's start passes it
import { dashboardPlaces } from '#ui/dashboard/page/dashboard-places.ts'
import { collectFlows, FlowsContext, type FlowProps } from '../frame/flows.ts'
import '../theme/base.css'

export const withoutAccounts: AuthState = { authenticated: false, credentialRejected: false, serviceConfigured: false }

interface TestWindowOptions {
  address?: string
  pages?: Partial<Record<PageName, ComponentType>>
  flows?: { [Name in keyof FlowProps]?: ComponentType<FlowProps[Name]> }
  topBar?: TopBarSlot[]
  hosts?: HostSlot[]
  providers?: ProviderSlot[]
  client?: Parameters<typeof fakeClient>[0]
  native?: HostBridge
  /** The sections by file name, as `settings-voice.sections.ts`. */
  sections?: Record<string, { default: SettingsPageEntry }>
}

/**
 * Two slots become `./slot-0.tsx` and `./slot-1.tsx`, each an already loaded module. An omitted
 * list gives an empty map.
 */
const asFiles = <Slot,>(slots: Slot[] = []) =>
  Object.fromEntries(slots.map((slot, index) => [`./slot-${index}.tsx`, { default: slot }]))

/**
 * Unlike `asFiles`, this wraps each component in a loader, as a lazy import would be: `{
 * dashboard: X }` becomes `./dashboard.tsx`, whose function resolves to `{ default: X }`.
 */
const asLazyFiles = <Component,>(components: Record<string, Component>) =>
  Object.fromEntries(
    Object.entries(components).map(([name, component]) => [`./${name}.tsx`, async () => ({ default: component })]),
  )

/** The real routes and root layout around the pages, slots and flows that a test names. */
export async function openTestWindow({
  address = '/dashboard',
  pages,
  flows = {},
  client,
  native,
  sections = {},
  ...slots
}: TestWindowOptions) {
  vi.stubGlobal('__native', native)
  // This restores every stubbed global, including those that the test stubbed itself. The hook
  // needs a running test, so the window cannot be opened at module level.
  onTestFinished(() => void vi.unstubAllGlobals())
  const context = {
    client: fakeClient({
      events: createEventHub().events,
      ...client,
      app: {
        // These defaults give way one by one to the test's own `client.app`, which is spread after
        // them. `app` itself follows `...client`, or a test that overrides one method would lose
        // the others.
        getSettings: async () => [],
        getAuthState: async () => withoutAccounts,
        track: async () => {},
        ...client?.app,
      },
    }),
    queryClient: new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: Infinity } } }),
    appVersion: '1',
    outsideApps: null,
    pages: createPageDirectory({
      pages: asLazyFiles<ComponentType>({ dashboard: () => 'Dashboard', ...pages }),
      searches: { './dashboard.ts': { default: (raw) => raw } },
      sections,
    }),
    slots: collectSlots({
      topBar: asFiles(slots.topBar),
      hosts: asFiles(slots.hosts),
      providers: asFiles(slots.providers),
    }),
    dashboard: dashboardPlaces,
  } satisfies PageContext
  const router = createPageRouter(context, createMemoryHistory({ initialEntries: [address] }))
  const screen = await render(
    <FlowsContext value={collectFlows(asLazyFiles(flows))}>
      <RouterProvider router={router} />
    </FlowsContext>,
  )
  return { router, screen, queryClient: context.queryClient }
}

/** A member of the bridge that pages subscribe to, and the way to send on it. */
export function createChannel<Value>() {
  // Being a set, it calls a function that subscribed twice only once per value, and the first
  // unsubscribe ends both subscriptions.
  const listeners = new Set<(value: Value) => void>()
  return {
    on: (listener: (value: Value) => void) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    send: (value: Value) => listeners.forEach((listener) => listener(value)),
  }
}
