/*
 * Runs the sign-in dialog in a browser page against a fake backend client, and checks what the
 * person sees and which calls the backend gets. `openDialog` mounts the dialog with its providers
 * and returns the success spy together with a `restart` that changes the identity. Backend events
 * go through an event hub that a test can share with the fake client, so that the test itself
 * decides when a flow gets its link, ends or reconnects. The last test leaves the dialog out and
 * calls the terminal watcher directly, under fake timers.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import type { AuthMethodDescriptor } from '#common/agents/auth-methods.ts'
import { CodedError, encodeErrorText } from '#common/server/coded-error.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { TooltipProvider } from '#ui/components/primitives/tooltip/tooltip-provider.tsx'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { fakeClient, type FakeRequests } from '#ui/foundation/client/testing/fake-client.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import '#ui/shell/theme/base.css'
import { SignInDialog } from './sign-in-dialog.tsx'
import { watchSignInTerminalExit } from '#ui/agents/sign-in/terminal-watch.ts'

/**
 * `as const` keeps `type` and `flow` as literals, which the descriptor type needs. Other tests
 * spread this object and override those two fields to get a different flow.
 */
const byCode = { id: 'code', name: 'Subscription', description: null, type: 'terminal', flow: 'remote-code' } as const
/**
 * One secret and one plain variable, neither optional, so that the form test can tell a stored
 * secret from a value that is filled in.
 */
const byKey = {
  id: 'key',
  name: 'API key',
  description: 'From the console of your account',
  type: 'env_var',
  editable: true,
  link: 'https://example.test/keys',
  vars: [
    { name: 'KEY', label: 'Key', description: null, secret: true, optional: false },
    { name: 'REGION', label: 'Region', description: null, secret: false, optional: false },
  ],
} satisfies AuthMethodDescriptor

/**
 * `agent` is spread after the default method list, so a test can replace any agent call. A test
 * that emits events must pass its own hub, because the default one can't be reached from outside.
 */
async function openDialog(
  methods: AuthMethodDescriptor[],
  agent: FakeRequests['agent'] = {},
  { events } = createEventHub(),
  adapterId = 'one',
) {
  const onAuthenticated = vi.fn<() => void>()
  const client = fakeClient({
    events,
    app: { getConnectionRole: async () => 'owner' },
    agent: { getAdapterAuthMethods: async () => methods, ...agent },
  })
  const queryClient = createPageQueryClient()
  // The clients are made once, outside this function, so a second draw keeps the cache and differs
  // in `identity` alone.
  const draw = (identity: string) => (
    <QueryClientProvider client={queryClient}>
      <BackendClientProvider value={client}>
        <TooltipProvider>
          <SignInDialog
            open
            identity={identity}
            attemptScope="s"
            adapterId={adapterId}
            adapterName="Agent One"
            accountId={null}
            onClose={() => {}}
            onAuthenticated={onAuthenticated}
          />
          <ToastHost />
        </TooltipProvider>
      </BackendClientProvider>
    </QueryClientProvider>
  )
  const screen = await render(draw('1'))
  // The new identity is fixed at '2', so only the first `restart` of a test starts the sign-in
  // again.
  return { onAuthenticated, restart: () => screen.rerender(draw('2')) }
}

test('a code from the browser signs in; a wrong one says so, and what was started ends with the dialog', async () => {
  // Numbers the starts, so that ids and links tell the attempts apart: 1 is the first, 2 comes
  // from Retry and 3 from the restart.
  let flows = 0
  const submit = vi.fn<(flowId: string, code: string) => Promise<void>>().mockResolvedValue(undefined)
  const cancel = vi.fn<(flowId: string) => Promise<void>>().mockResolvedValue(undefined)
  const hub = createEventHub()
  const { emit } = hub
  const agent: FakeRequests['agent'] = {
    async startAdapterSignIn() {
      const flowId = `flow ${++flows}`
      // The program is faster than the answer to its start.
      emit('adapter-sign-in-url', { flowId, adapterId: 'one', accountId: null, url: `https://example.test/${flows}` })
      // The dialog learns the flow id here, after the event with the link was sent. A link that
      // comes before its id must therefore not be lost.
      return { flowId }
    },
    submitAdapterSignInCode: submit,
    cancelAdapterSignIn: cancel,
  }
  const { onAuthenticated, restart } = await openDialog([byCode], agent, hub)
  const flow = (nth: number) => ({ flowId: `flow ${nth}`, adapterId: 'one', accountId: null })
  await page.getByLabelText('Code from the page').fill('123')
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(submit).toHaveBeenCalledWith('flow 1', '123'))
  emit('adapter-sign-in-complete', { ...flow(1), success: false, reason: 'invalid-code' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('This code is not valid.')

  await page.getByRole('button', { name: 'Retry' }).click()
  await expect.element(page.getByLabelText('Sign-in link')).toHaveValue('https://example.test/2')
  // Flow 1 had already ended with its failure, so Retry has nothing to cancel.
  expect(cancel).not.toHaveBeenCalled()
  await restart()
  await expect.element(page.getByLabelText('Sign-in link')).toHaveValue('https://example.test/3')
  // Flow 2 was still waiting for a code when the identity changed, so it is cancelled. Comparing
  // the whole list of calls also shows that flows 1 and 3 are left alone.
  expect(cancel.mock.calls).toEqual([['flow 2']])
  emit('adapter-sign-in-complete', { ...flow(3), success: true })
  await vi.waitFor(() => expect(onAuthenticated).toHaveBeenCalledTimes(1))
})

test('a sign-in that ended while the connection was lost is noticed when it is back', async () => {
  const hub = createEventHub()
  // The status call below reads this variable each time it runs, so the test can change the answer
  // later.
  let authenticated = false
  const agent: FakeRequests['agent'] = {
    async startAdapterSignIn() {
      hub.emit('adapter-sign-in-url', {
        flowId: 'flow',
        adapterId: 'one',
        accountId: null,
        url: 'https://example.test',
      })
      return { flowId: 'flow' }
    },
    getAdapterAuthStatus: async () => ({ authenticated, identity: null, usageOwner: null }),
  }
  const { onAuthenticated } = await openDialog([{ ...byCode, type: 'agent', flow: 'browser' }], agent, hub)
  await expect.element(page.getByLabelText('Sign-in link')).toBeVisible()
  // No completion event is sent here; the status is the one sign of success. It has to change
  // before the reconnect, or the check that follows could still read false.
  authenticated = true
  hub.emit('reconnect')
  await vi.waitFor(() => expect(onAuthenticated).toHaveBeenCalledOnce())
})

// `opens` lists the addresses that may reach `window.open`, and `codes` says how often the user
// code is on the page. In the last row the mail address is still shown as the link, but nothing is
// opened.
test.each([
  { flow: 'browser', address: 'https://example.test/login', opens: ['https://example.test/login'], codes: 0 },
  { flow: 'copilot-device', address: 'https://github.test/device', opens: ['https://github.test/device'], codes: 1 },
  { flow: 'browser', address: 'mailto:someone@example.test', opens: [], codes: 0 },
])(
  'a sign-in by $flow at $address opens only a page, and ends with the dialog',
  async ({ flow, address, opens, codes }) => {
    // The stub keeps the click from opening a real page and records the address.
    const opened = vi.spyOn(window, 'open').mockReturnValue(null)
    onTestFinished(() => opened.mockRestore())
    // One spy stands for both cancel calls, so the same assertion fits either kind of flow.
    const cancel = vi.fn<(flowId: string) => Promise<void>>().mockResolvedValue(undefined)
    const ofAccount = { flowId: 'flow', adapterId: 'one', accountId: null }
    const hub = createEventHub()
    const agent: FakeRequests['agent'] = {
      async startAdapterSignIn() {
        hub.emit('adapter-sign-in-url', { ...ofAccount, url: address })
        return { flowId: 'flow' }
      },
      startCopilotDeviceAuth: async () => ({
        flowId: 'flow',
        verificationUrl: address,
        userCode: 'ABCD-1234',
        expiresIn: 900,
      }),
      cancelAdapterSignIn: cancel,
      cancelCopilotDeviceAuth: cancel,
    }
    const { restart } = await openDialog([{ ...byCode, type: 'agent', flow }], agent, hub)
    await expect.element(page.getByLabelText('Sign-in link')).toHaveValue(address)
    // `all()` gives an empty list when there is no such button, so the loop passes both for a
    // missing button and for one that opens nothing.
    for (const button of page.getByRole('button', { name: 'Open sign-in page' }).all()) await button.click()
    expect(opened.mock.calls.map(([url]) => url)).toEqual(opens)
    expect(page.getByText('ABCD-1234').all()).toHaveLength(codes)
    await restart()
    await vi.waitFor(() => expect(cancel.mock.calls).toEqual([['flow']]))
  },
)

test('a form opens with what was entered last, keeps a stored secret, and says why it was refused', async () => {
  // The first call is refused and later ones succeed, so one form goes through both outcomes.
  const authenticate = vi
    .fn<NonNullable<NonNullable<FakeRequests['agent']>['authenticateAdapter']>>()
    .mockRejectedValueOnce(new Error('No such region\n\nregion "x" is unknown'))
    .mockResolvedValue({ requestId: 'r' })
  const { onAuthenticated } = await openDialog([byCode, byKey], {
    // The secret is reported by name alone. The form knows that KEY is stored, but has no value to
    // show for it.
    getAdapterAuthFormValues: async () => ({ values: { REGION: 'x' }, storedSecrets: ['KEY'] }),
    authenticateAdapter: authenticate,
  })
  await page.getByRole('button', { name: /API key/ }).click()
  await expect.element(page.getByLabelText('Region')).toHaveValue('x')
  await page.getByRole('button', { name: 'Sign in' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('No such region')
  await page.getByLabelText('Region').fill('y')
  await page.getByRole('button', { name: 'Sign in' }).click()
  await vi.waitFor(() => expect(onAuthenticated).toHaveBeenCalledTimes(1))
  // KEY was left untouched, so it is missing from the values sent; REGION goes out as 'y' instead
  // of the stored 'x'. The last argument is the account, null here.
  expect(authenticate.mock.calls.at(-1)).toEqual(['one', 'key', { REGION: 'y' }, null])
})

test("on another machine, the login of the person's own computer signs in once they agree", async () => {
  // The code is encoded into the message text, so that a plain `Error` can carry it.
  const refusal = (code: string) => new Error(encodeErrorText(new CodedError(code, 'No')))
  const importCodexLogin = vi
    .fn<(options: object) => Promise<void>>()
    .mockRejectedValueOnce(refusal('declined'))
    .mockRejectedValueOnce(refusal('remote-cache-newer'))
    .mockResolvedValue(undefined)
  // The dialog's code finds the desktop bridge as a global, so it has to be in place before the
  // dialog is drawn.
  vi.stubGlobal('__native', { bindingKind: 'remote', remote: { importCodexLogin } })
  onTestFinished(() => void vi.unstubAllGlobals())
  // A single method would open at once. The desktop login offered for this adapter makes the
  // dialog show the choice, which the first click needs.
  const { onAuthenticated } = await openDialog([byKey], {}, createEventHub(), 'codex')
  await page.getByRole('button', { name: /Sign-in of your computer/ }).click()
  await page.getByRole('button', { name: 'Use my sign-in' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Your sign-in was not shared.')
  await page.getByRole('button', { name: 'Use my sign-in' }).click()
  await page.getByRole('button', { name: 'Replace it' }).click()
  await vi.waitFor(() => expect(onAuthenticated).toHaveBeenCalledTimes(1))
  // The first click is declined, the second meets a newer login on the remote side, and 'Replace
  // it' repeats the call with force. Nothing is overwritten before the person agrees.
  expect(importCodexLogin.mock.calls).toEqual([
    [{ forceOverwrite: false }],
    [{ forceOverwrite: false }],
    [{ forceOverwrite: true }],
  ])
})

// The list either still holds the terminal as exited, and the watcher passes that entry on, or no
// longer holds it, and the watcher passes null.
test.each([
  { name: 'that has ended', listed: [{ id: 't', exited: true }], hears: { id: 't', exited: true } },
  { name: 'that is gone', listed: [], hears: null },
])('after a lost connection, a sign-in terminal $name is reported once', async ({ listed, hears }) => {
  // Must come before the watcher starts, so that timers it sets are fake and can be run out below.
  vi.useFakeTimers()
  const { events, emit } = createEventHub()
  const onExit = vi.fn<(exited: unknown) => void>()
  const terminal = { list: async () => listed as ListedTerminal[] }
  watchSignInTerminalExit(fakeClient({ events, terminal }), 't', onExit)
  // Two reconnects in a row give two occasions to notice the same end, yet one report is expected.
  emit('reconnect')
  emit('reconnect')
  await vi.runAllTimersAsync()
  // Real timers return before the assertions, so a failing assertion doesn't leave fake ones to
  // later tests.
  vi.useRealTimers()
  expect(onExit).toHaveBeenCalledTimes(1)
  expect(onExit.mock.calls[0]![0]).toEqual(hears)
})
