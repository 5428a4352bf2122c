/*
 * Checks the way back to a lost host on two levels. Two tables go through the pure decisions,
 * which state a pending reconnect gives and whether the settings are offered. Two window tests
 * then mount the real hosts and flows over a fake native bridge: one follows a lost window through
 * connecting, a passphrase, a failure and leaving, the other watches the cover during a connect
 * and its cancel button.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { SshPromptNotice } from '#common/remote/ssh-prompt.ts'
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { HostRemote } from '#contract/desktop-channels/page-prompts.ts'
import pendingReconnect from '#ui/shell/hosts/pending-reconnect.host.tsx'
import sshPrompt from '#ui/shell/hosts/ssh-prompt.host.tsx'
import { createChannel, openTestWindow } from '#ui/shell/testing/test-window.tsx'
import indicator from '../indicator/remote-indicator.top-bar.tsx'
import SshPromptDialog from '../prompts/ssh-prompt.flow.tsx'
import connecting from './connecting.host.tsx'
import { connectFlowGate, connectFlowState, type ConnectFlowInputs } from './connect-flow.ts'
import PendingReconnectScreen from './pending-reconnect.flow.tsx'

/**
 * The only saved host; a case with another configId therefore stands for a host that was removed.
 */
const attic: ConnectionConfig = { id: 'c1', name: 'Attic', type: 'ssh', sshHost: 'attic' }
const at = { configId: 'c1', postConnectRoute: '#/dashboard' }
const button = (name: string) => page.getByRole('button', { name, exact: true })

// Each case is laid over `at`, so an empty one means a saved host without cause or detail. The
// second case has a cause as well, and shows that a removed host outweighs it. Blanks as detail
// count as none.
test.each<[Partial<PendingReconnect>, string]>([
  [{ configId: 'gone' }, 'dangling'],
  [{ configId: 'gone', name: 'Cellar', cause: 'update' }, 'unsaved'],
  [{ cause: 'launch', detail: '  ' }, 'launch-no-detail'],
  [{ cause: 'launch', detail: 'refused' }, 'launch'],
  [{ cause: 'stopped' }, 'stopped'],
  [{}, 'reconnect'],
])('%j asks for the screen "%s"', (pending, expected) =>
  expect(connectFlowState({ ...at, ...pending }, { saved: [attic] })).toBe(expected),
)

// The fifth and sixth case share a state that offers nothing by itself: there the latest failure
// decides alone. 'Connection refused' may be down to the settings, an aborted operation is not.
test.each<[Partial<ConnectFlowInputs>, boolean]>([
  [{ state: 'page-load' }, true],
  [{ state: 'reconnect' }, false],
  [{ state: 'reconnect', detail: 'Connection refused' }, true],
  [{ state: 'launch', detail: 'SSH_PROMPT_TIMEOUT' }, false],
  [{ state: 'stopped', latestFailure: 'Connection refused' }, true],
  [{ state: 'stopped', latestFailure: 'This operation was aborted' }, false],
  [{ state: 'launch', cancelledHere: true }, false],
])('the settings of the host are offered for %j: %s', (given, expected) => {
  const idle = {
    targetResolved: true,
    passwordOpen: false,
    cancelledHere: false,
    latestFailure: undefined,
    detail: undefined,
  }
  // The given case is spread last, so it can replace the state and every idle value.
  expect(connectFlowGate({ ...idle, state: 'reconnect', ...given })).toBe(expected)
})

test('a window that lost its host connects again, answers what that asks, and says why it failed', async () => {
  await page.viewport(900, 640)
  const prompts = createChannel<SshPromptNotice>()
  const dismissals = createChannel<string>()
  // Held open by the test, so the window stays in its connecting view while the passphrase is
  // asked, and fails only when told to.
  const answer = Promise.withResolvers<void>()
  const openTargetHere = vi.fn<NonNullable<HostRemote['openTargetHere']>>(() => answer.promise)
  const answerSshPrompt = vi.fn<NonNullable<HostRemote['answerSshPrompt']>>(async () => {})
  const Task = () => 'A task of the attic'
  await openTestWindow({
    address: '/task-detail/t1',
    pages: { 'task-detail': Task },
    topBar: [indicator],
    hosts: [pendingReconnect, sshPrompt, connecting],
    flows: { 'pending-reconnect': PendingReconnectScreen, 'ssh-prompt': SshPromptDialog },
    native: {
      bindingKind: 'local',
      window: { peekPendingReconnect: () => at },
      remote: {
        getSaved: async () => [attic],
        openTargetHere,
        onSshPrompt: prompts.on as never,
        onSshPromptDismiss: dismissals.on,
        ackSshPrompt: async () => {},
        answerSshPrompt,
      },
    },
  })
  await expect.element(page.getByRole('heading', { name: 'The connection to Attic is lost' })).toBeVisible()
  // Nothing is clicked first: Enter works only because the connect button takes the focus by
  // itself.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('heading', { name: 'Connecting to Attic' })).toBeVisible()
  // The route of the pending reconnect must travel with the request, and so must the leave to ask,
  // without which the prompt below would have no ground.
  expect(openTargetHere.mock.calls).toEqual([[attic, undefined, '#/dashboard', { mayAsk: true }]])

  prompts.send({
    id: 'p1',
    kind: 'passphrase',
    connectionName: 'Attic',
    keyPath: '/home/ada/.ssh/a-folder-with-a-long-name/another-one/id_ed25519',
    origin: 'ssh',
    canSkipKey: true,
    canRemember: true,
    expiresAt: Date.now() + 20_000,
  })
  const field = page.getByLabelText('Passphrase', { exact: true })
  // The recovery screen lies below with a focused button of its own, so the dialog has to take the
  // focus over.
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('x'.repeat(3))
  // 4097 characters are too many for an answer; the button must refuse them before anything is
  // sent.
  await field.fill('x'.repeat(4097))
  await expect.element(button('Continue')).toBeDisabled()
  await field.fill('secret')
  await userEvent.keyboard('{Enter}')
  // The prompt allows remembering, yet nobody chose it, so the answer says false. That there is
  // just one call also shows that the overlong text was not sent.
  expect(answerSshPrompt.mock.calls).toEqual([['p1', { type: 'submit', value: 'secret', remember: false }]])

  // The raw text of SSH is turned into a sentence for the person, and the alert is checked for
  // that sentence.
  answer.reject(new Error('ssh: connect to host attic port 22: Connection refused'))
  await expect.element(page.getByRole('alert')).toHaveTextContent(/does not answer/)
  await button('Work on this computer').click()
  await expect.element(page.getByText('Dashboard')).toBeVisible()
})

test('a window that is about to show a host is covered, and a cancelled connect stays busy', async () => {
  await page.viewport(390, 640)
  const cancelConnect = vi.fn<() => Promise<boolean>>(async () => true)
  const progress = { windowId: 1, configId: 'c1', name: 'Attic', progress: { stage: 'starting' } } as const
  await openTestWindow({
    hosts: [connecting],
    native: { remote: { cancelConnect, getConnectProgress: async () => progress, onConnectProgress: () => () => {} } },
  })
  await expect.element(page.getByRole('heading', { name: 'Connecting to Attic' })).toBeVisible()
  // An inert ancestor keeps focus and clicks away from the page under the cover, which stays
  // mounted.
  expect(page.getByText('Dashboard').element().closest('[inert]')).not.toBeNull()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Cancel')).toHaveAttribute('aria-busy', 'true')
  // cancelConnect has answered true by now, but the connect itself hasn't ended. The second Enter
  // must not ask for the same cancel again.
  await userEvent.keyboard('{Enter}')
  expect(cancelConnect).toHaveBeenCalledOnce()
})
