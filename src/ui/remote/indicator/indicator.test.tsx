/*
 * Drives the machine indicator of the top bar in a browser page, against a host bridge that the
 * tests put together. Each test opens a window with the indicator as its one top bar slot, and
 * `bindingKind` decides whether that window belongs to this computer or to another machine. The
 * remote bridge is a set of defaults plus the few calls that the test is about. Promises settled
 * by hand hold an answer back, so that what is shown before it can be checked as well as what
 * follows.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { WindowConnectionState } from '#common/remote/window-connection-state.ts'
import type { HostChoice, HostProfilesBridge, ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import type { HostRemote } from '#contract/desktop-channels/page-prompts.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { createChannel, openTestWindow } from '#ui/shell/testing/test-window.tsx'
import indicator from './remote-indicator.top-bar.tsx'

const attic: ConnectionConfig = {
  id: 'c1',
  name: 'Attic',
  type: 'ssh',
  sshHost: 'attic.example',
  sshUser: 'ada',
  accent: 'purple',
}
const lab: ConnectionConfig = { id: 'c2', name: 'Laboratory with a rather long name', type: 'ssh', sshHost: 'lab' }
/**
 * The fraction checks the rounding: 23.4 is shown as 23 ms. The two builds are alike up to the
 * plus sign, and the difference after it is enough for the popover to offer an update.
 */
const connected: WindowConnectionState = {
  phase: 'connected',
  config: attic,
  rtt: 23.4,
  buildIds: { daemon: '0.1.0+3f2a9c1b', available: '0.1.0+77b0d2aa' },
}
const nothingRuns = { agent: { listSessions: async () => [] }, terminal: { list: async () => [] } }

/**
 * Spread last, `of` replaces defaults and adds the optional calls. A call left out stays
 * undefined, and the part that needs it is not drawn, such as the cancel button without
 * `cancelConnect`.
 */
function remoteOf(state: WindowConnectionState, of: HostRemote = {}): HostRemote {
  return {
    getState: async () => state,
    // The state stays as `getState` gave it for the whole test; only an empty unsubscribe is
    // handed back.
    onStateChanged: () => () => {},
    getSaved: async () => [attic, lab],
    listSwitchTargets: async () => [{ id: 'c2', name: lab.name, type: 'ssh', focusWindowId: null }],
    ...of,
  }
}
const button = (name: string | RegExp) => page.getByRole('button', { name })

test('a window of another machine names it, and updates its server after asking', async () => {
  await page.viewport(1100, 700)
  const updateServer = vi.fn<NonNullable<HostRemote['updateServer']>>(async () => {})
  const stops = [{ kind: 'terminal', label: 'npm run dev' }] as const
  await openTestWindow({
    topBar: [indicator],
    client: nothingRuns,
    native: {
      bindingKind: 'remote',
      remote: remoteOf(connected, {
        updateServer,
        // The terminal named in the question comes from this answer, as the client itself reports
        // no sessions and no terminals.
        getRestartCost: async () => ({ stops }),
        disconnect: async () => {},
        stopOwnServer: async () => {},
        listPortForwards: async () => [
          { remotePort: 3000, localPort: 3000 },
          { remotePort: 5173, localPort: 40001 },
        ],
        onPortForwardsChanged: () => () => {},
      }),
    },
  })
  await button(/Attic/).click()
  await expect.element(page.getByText('23 ms')).toBeVisible()
  await button('Update server').click()
  await expect.element(page.getByText('npm run dev')).toBeVisible()
  // The search is narrowed to the dialog because the popover's own button bears the same name.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Update server' }).click()
  // One call for two presses: the first press only asks, the second confirms.
  expect(updateServer.mock.calls).toEqual([[attic]])
})

test('who stops a server is never told that nothing is at work before that is known, or while a terminal is open', async () => {
  // Held open, so that the question can be read while the list of terminals is still unknown.
  const terminals = Promise.withResolvers<ListedTerminal[]>()
  await openTestWindow({
    topBar: [indicator],
    client: { ...nothingRuns, terminal: { list: () => terminals.promise } },
    native: { bindingKind: 'remote', remote: remoteOf(connected, { stopOwnServer: async () => {} }) },
  })
  await button(/Attic/).click()
  await button('Stop the server on Attic').click()
  const question = page.getByRole('alertdialog')
  await expect.element(question).toHaveTextContent('What runs on Attic is not known.')
  // One terminal that has not exited is enough to change the answer from unknown to a warning.
  terminals.resolve([{ id: 't', exited: false, persistent: true } as ListedTerminal])
  await expect.element(question).toHaveTextContent('Open terminals there close.')
  await expect.element(question).not.toHaveTextContent('Nothing is at work')
})

test('a window of this computer goes to a host, and says why that failed', async () => {
  await page.viewport(1100, 700)
  const progress = createChannel<unknown>()
  // Stays pending until the test rejects it, which keeps the window connecting in between.
  const answer = Promise.withResolvers<void>()
  const openTargetHere = vi.fn<NonNullable<HostRemote['openTargetHere']>>(() => answer.promise)
  const { queryClient } = await openTestWindow({
    topBar: [indicator],
    client: nothingRuns,
    native: {
      bindingKind: 'local',
      remote: remoteOf(
        { phase: 'disconnected', rtt: null },
        {
          openTargetHere,
          cancelConnect: async () => true,
          getConnectProgress: async () => null,
          onConnectProgress: progress.on as never,
        },
      ),
    },
  })
  // The page's own defaults replace those of the test's query client, so that cached state is kept
  // here as it is in the application.
  queryClient.setDefaultOptions(createPageQueryClient().getDefaultOptions())
  // Installed before the connect begins, so that timers set from then on can be jumped over. With
  // `shouldAdvanceTime` the clock also moves with real time, without which code that waits on a
  // timer would stand still.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  await button(/This computer/).click()
  await button(/Laboratory/).click()
  // Choosing a host has closed the popover, so it is opened again to see the progress.
  await button(/This computer/).click()
  progress.send({ windowId: 1, configId: 'c2', progress: { stage: 'uploading', bytesDone: 30, bytesTotal: 100 } })
  // 30 of 100 bytes give the 30%. The top bar's button can show the same step, hence the search
  // inside the popover.
  await expect.element(page.getByLabelText('Machines').getByText('Copying the server… 30%')).toBeVisible()
  // Closed by hand, so that the alert below can only be seen if the failure opens the popover
  // itself.
  await userEvent.keyboard('{Escape}')
  progress.send({ windowId: 1, progress: null })
  answer.reject(new Error('ssh: connect to host lab port 22: Connection refused'))
  // The person may come back to the window only now.
  await vi.advanceTimersByTimeAsync(60_000)
  // A minute has gone by on the fake clock, and the failure must still be there to be told.
  vi.useRealTimers()
  await expect.element(page.getByRole('alert')).toHaveTextContent(/Unable to connect to Laboratory.*does not answer/)
  await userEvent.keyboard('{Escape}')
})

test('a profile goes on with one that another computer has begun on a host', async () => {
  await page.viewport(900, 700)
  const begun = { id: 'farfarfarf', name: 'Thesis', color: null, lastConnectedAt: Date.now(), serverAccountEmail: null }
  const choice: HostChoice = {
    hostId: 'h1',
    machine: 'Attic',
    profiles: [begun, { ...begun, id: 'otherother', name: null, lastConnectedAt: null }],
  }
  const own = { id: 'aaaaaaaaaa', name: 'Studies', color: null, tint: false, folderName: 'studies', copiedFrom: null }
  const state: ProfilesSnapshot = {
    current: own.id,
    defaultProfile: { name: null, color: null, tint: false },
    entries: [{ ...own, createdAt: 1, lastUsedAt: 2 }],
    running: [own.id],
    serverCleanups: [],
    hostProfiles: [{ id: 'h1', seenAt: 1, ...choice }],
  }
  const useHostProfile = vi.fn<NonNullable<HostProfilesBridge['useHostProfile']>>()
  // The first try fails and the second succeeds, so the dialog has to stay usable after an error.
  useHostProfile.mockRejectedValueOnce(new Error('It still runs')).mockResolvedValueOnce()
  await openTestWindow({
    topBar: [indicator],
    client: nothingRuns,
    native: {
      bindingKind: 'local',
      remote: remoteOf({ phase: 'disconnected', rtt: null }),
      profiles: { state: async () => state, hostChoice: async (id) => (id === 'c1' ? choice : null), useHostProfile },
    },
  })
  await button(/This computer/).click()
  await button('Go on with a profile from there…').click()
  // The profile whose name is null is found by the general words that take the place of a name.
  await page.getByRole('radio', { name: 'Profile without a name' }).click()
  await button('Use profile').click()
  await expect.element(page.getByText('It still runs')).toBeVisible()
  await page.getByRole('radio', { name: 'Thesis' }).click()
  await button('Use profile').click()
  await expect.element(page.getByRole('dialog', { name: 'Use a profile of Attic' })).not.toBeInTheDocument()
  // Both tries are recorded in order, each with this window's profile, the host and the profile
  // picked there.
  expect(useHostProfile.mock.calls).toEqual([
    [own.id, 'h1', 'otherother'],
    [own.id, 'h1', begun.id],
  ])
})

test('a host that can’t be reached for a window of its own is told of, though the list is closed by then', async () => {
  await page.viewport(1100, 700)
  const answer = Promise.withResolvers<void>()
  const openTargetWindow = vi.fn<NonNullable<HostRemote['openTargetWindow']>>(() => answer.promise)
  await openTestWindow({
    topBar: [indicator],
    client: nothingRuns,
    native: { bindingKind: 'local', remote: remoteOf({ phase: 'disconnected', rtt: null }, { openTargetWindow }) },
  })
  await button(/This computer/).click()
  // With Control held, the press asks for a window of its own, so `openTargetWindow` is called and
  // not `openTargetHere`.
  await button(/Laboratory/).click({ modifiers: ['Control'] })
  // Waits until the list has gone while the answer is still pending; only then does the rejection
  // show that the message needs no open popover.
  await expect.element(button(/Laboratory/)).not.toBeInTheDocument()
  answer.reject(new Error('ssh: connect to host lab port 22: Connection refused'))
  await expect.element(page.getByText(/Unable to connect to Laboratory/)).toBeVisible()
})
