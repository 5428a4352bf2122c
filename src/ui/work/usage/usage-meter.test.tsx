/*
 * Renders the usage meter and an account menu over one fake client and one query cache, and
 * follows them through a single test. Usage results go from `emit` through the event bridge to the
 * meter's progress bar, where an older result must not replace a newer one. The menu then has to
 * send a signed-out account to its sign-in and an available one to `onPick`. Unmounting comes
 * last, because it has to end the subscription that the meter began.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { AccountChoice } from '#common/agents/account-switch.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { UsageResult } from '#common/agents/usage.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { pageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import { OpenAttemptContext, type OpenAttemptDialog } from '../agents/attempt-dialog.ts'
import '#ui/shell/theme/base.css'
import { ContinueAsAccountItems } from '../agents/account-items.tsx'
import { AccountUsageMeter } from './usage-meter.tsx'
import usageEvents from './usage.events.ts'

const hourMs = 3_600_000
/**
 * All results share the epoch `e`, so `revision` alone tells which is newer. The window labelled
 * `Opus` is at 100 per cent whatever `usedPct` is, so the tests have to pick out the five-hour bar
 * by name.
 */
const usage = (usedPct: number, revision = 1): UsageResult => ({
  adapterId: 'one',
  error: null,
  epoch: 'e',
  revision,
  snapshot: {
    adapterId: 'one',
    fetchedAt: Date.now(),
    windows: [
      { kind: '5h', usedPct, resetAt: Date.now() + 2 * hourMs, durationMs: 5 * hourMs },
      { kind: '7d', usedPct: 30, resetAt: Date.now() + 90 * hourMs, durationMs: 168 * hourMs },
      { kind: '7d', label: 'Opus', usedPct: 100, resetAt: Date.now() + 90 * hourMs, durationMs: 168 * hourMs },
    ],
    extraUsage: { usedCredits: 12.5, monthlyLimit: 50 },
  },
})
/**
 * The current account is addressed by null and the others by their name, as the menu's rows
 * expect. The cast stands in for the account fields that this test doesn't need.
 */
const row = (name: string, state: AccountChoice['state'], color?: string) => ({
  accountId: state === 'current' ? null : name,
  state,
  account: { id: name, label: name, login: `${name}@example.com`, ...(color && { color }) } as ListedAgentAccount,
})

test('a meter follows what the back end announces, and a signed-out account leads to its sign-in', async () => {
  // The client carries `events`, on which the bridge listens, while the test plays the back end
  // through `emit`.
  const { events, emit } = createEventHub()
  const subscribe = vi.fn<(adapterId: string, callerId: string, accountId?: string | null) => Promise<void>>()
  const unsubscribe = vi.fn<(adapterId: string, callerId: string, accountId?: string | null) => Promise<void>>()
  const client = fakeClient({
    events,
    getCallerId: async () => 'me',
    app: { getSettings: async () => [] },
    agent: {
      listAdapters: async () => [{ id: 'one', supportsUsage: true } as AgentListEntry],
      getUsageSnapshot: async () => usage(40),
      // Only ada is signed out, in agreement with the `no-login` state of her row below.
      getAdapterAuthStatus: async (_adapterId, accountId) => ({ authenticated: accountId !== 'ada', identity: null }),
      subscribeUsage: subscribe.mockResolvedValue(undefined),
      unsubscribeUsage: unsubscribe.mockResolvedValue(undefined),
    },
  })
  // The bridge and the rendered components must share this client. With two of them, an announced
  // result would never reach the meter.
  const queryClient = createPageQueryClient()
  startEventBridge({ client, queryClient, slots: [usageEvents], visibility: pageVisibility })
  const [onPick, openSignIn] = [vi.fn<(row: unknown) => void>(), vi.fn<OpenAttemptDialog>()]
  const screen = await render(
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <TooltipProvider>
          <AccountUsageMeter adapterId="one" accountId={null} accountName="robin@example.com" />
          <OpenAttemptContext value={openSignIn}>
            <DropdownMenu>
              <DropdownMenuTrigger>Accounts</DropdownMenuTrigger>
              <DropdownMenuContent>
                <ContinueAsAccountItems
                  session={{ id: 's', adapterId: 'one', adapterName: 'Agent One' }}
                  rows={[row('robin', 'current', '#3a7'), row('ada', 'no-login'), row('grace', 'available')]}
                  parts={{ Item: DropdownMenuItem, Label: DropdownMenuLabel }}
                  title="Continue as"
                  onPick={onPick}
                />
              </DropdownMenuContent>
            </DropdownMenu>
          </OpenAttemptContext>
        </TooltipProvider>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await page.getByRole('button', { name: 'Usage of robin@example.com' }).click()
  // The bar's label also holds the percentage, as in "5 hours, 40%", so the pattern matches just
  // its beginning and stays valid when the value changes.
  const fiveHours = page.getByRole('progressbar', { name: /^5 hours/ })
  // Waits until the first read has landed. After that, another value can only come from an
  // announcement.
  await expect.element(fiveHours).toHaveAttribute('aria-valuenow', '40')
  // The two results arrive in the wrong order: revision 3 with 55 per cent, then revision 2 with
  // 50. The bar has to show 55, so the late revision 2 must be dropped.
  emit('agent-usage-updated', { adapterId: 'one', accountId: null, result: usage(55, 3) })
  emit('agent-usage-updated', { adapterId: 'one', accountId: null, result: usage(50, 2) })
  await expect.element(fiveHours).toHaveAttribute('aria-valuenow', '55')
  // `me` is the answer of `getCallerId`, and null is the account id given to the meter. The
  // subscription is made asynchronously, hence the wait.
  await vi.waitFor(() => expect(subscribe).toHaveBeenCalledWith('one', 'me', null))

  await page.getByRole('button', { name: 'Accounts' }).click()
  // The menu has to stay open after this click, since grace is picked below without opening it
  // again.
  await page.getByRole('menuitem', { name: /ada/ }).click()
  expect(openSignIn.mock.lastCall?.[0]).toMatchObject({ prompt: { adapterName: 'Agent One' }, accountId: 'ada' })
  await page.getByRole('menuitem', { name: /grace/ }).click()
  // One call for two clicks: ada's went to the sign-in and never reached `onPick`.
  expect(onPick).toHaveBeenCalledTimes(1)
  // Unmounts by hand instead of leaving it to the clean-up after the test, because the
  // unsubscription is itself under test.
  await screen.unmount()
  await vi.waitFor(() => expect(unsubscribe).toHaveBeenCalledWith('one', 'me', null))
})
