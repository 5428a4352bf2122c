/*
 * Mounts one or a few host components at a time in a test window and drives them from outside.
 * Channels stand in for the events of the desktop bridge: a channel's on is handed over as the
 * subscription, and its send plays the other side. The outcome is read in two places, from what
 * the page shows and from the calls that the mocked answer functions received. Many steps depend
 * on their order, since a later event must meet the state that an earlier one left.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PendingReconnect } from '#contract/desktop-channels/host-bridge.ts'
import type { ConnectionPrompt } from '#contract/desktop-channels/page-prompts.ts'
import browserRequests from '#ui/session/browser/agent-browser.host.tsx'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import hookHealth from '#ui/session/status/hook-health.host.tsx'
import pendingLaunches from '#ui/tasks/launch/launches.host.tsx'
import { createChannel, openTestWindow } from '#ui/shell/testing/test-window.tsx'
import directoryPicker from './directory-picker.provider.tsx'
import hostPrompt from './host-prompt.host.tsx'
import pendingReconnect from './pending-reconnect.host.tsx'
import sshPrompt from './ssh-prompt.host.tsx'
import stopAgents, { confirmStopAgents } from './stop-agents.host.tsx'
import { useHookHealthNotice } from './use-hook-health-notice.ts'

/**
 * Matches the whole text, so that a short title such as 'one' isn't found inside a longer
 * sentence.
 */
const shown = (text: string) => expect.element(page.getByText(text, { exact: true })).toBeVisible()
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('questions of the host are asked in turn, also behind a closed gate, and a withdrawn one takes no other along', async () => {
  const [requests, dismissals] = [createChannel<unknown>(), createChannel<string>()]
  // The host withdraws each request as soon as it is answered.
  const respond = vi.fn<(id: string, index: number) => void>((id) => dismissals.send(id))
  // The failing auth state keeps the window at its gate for the whole test, so the questions have
  // to appear without the pages behind it.
  await openTestWindow({
    hosts: [hostPrompt],
    client: { app: { getAuthState: () => Promise.reject(new Error('No answer')) } },
    native: { prompt: { onRequest: requests.on, onDismiss: dismissals.on, respond } },
  })
  await shown('No answer')
  // This request carries no message. It must not take a turn: 'one' is the first question shown
  // although it was sent later, and 'odd' is missing from the calls at the end.
  requests.send({ id: 'odd', title: 'odd', buttons: ['Only'], cancelId: 0 })
  for (const id of ['one', 'two', 'three'])
    requests.send({ id, title: id, message: '', buttons: ['No', 'Yes'], cancelId: 0 })
  await shown('one')
  // Withdraws a question that is still waiting, while 'one' is open. The open one has to stay, and
  // 'two' has to follow it.
  dismissals.send('three')
  await button('Yes').click()
  await shown('two')
  // Escape stands for the cancel button, so the answer is the cancelId of the request, here 0. No
  // dialog may follow, since 'three' is already gone.
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // Answers are indexes into buttons: 'Yes' is the second of ['No', 'Yes'] and gives 1, Escape
  // gives 0. The withdrawn question is answered by nobody.
  expect(respond.mock.calls).toEqual([
    ['one', 1],
    ['two', 0],
  ])
})

// The connection of the window is 'own' in each case, so configId decides whether a prompt belongs
// to it. That matters for a remote page only: 'other' is taken by a local page and declined by a
// remote one.
test.each([
  { name: 'a local page takes any SSH prompt', bindingKind: 'local', configId: 'other', hasDialog: true, taken: true },
  {
    name: 'a remote page takes those of its own connection',
    bindingKind: 'remote',
    configId: 'own',
    hasDialog: true,
    taken: true,
  },
  {
    name: "a remote page never asks for another machine's secret",
    bindingKind: 'remote',
    configId: 'other',
    hasDialog: true,
    taken: false,
  },
  {
    name: 'a prompt without a dialog is declined',
    bindingKind: 'local',
    configId: 'own',
    hasDialog: false,
    taken: false,
  },
] as const)('$name', async ({ bindingKind, configId, hasDialog, taken }) => {
  const prompts = createChannel<ConnectionPrompt>()
  // Both mocks return undefined instead of a promise, which the hook copes with because it wraps
  // the result in Promise.resolve.
  const [ackSshPrompt, answerSshPrompt] = [vi.fn<() => Promise<void>>(), vi.fn<() => Promise<void>>()]
  await openTestWindow({
    hosts: [sshPrompt],
    flows: hasDialog ? { 'ssh-prompt': ({ onReply }) => <button onClick={() => onReply('secret')}>Send</button> } : {},
    native: {
      bindingKind,
      remote: { connection: { configId: 'own' }, onSshPrompt: prompts.on, ackSshPrompt, answerSshPrompt },
    },
  })
  await shown('Dashboard')
  prompts.send({ id: 'p', configId })
  // The same id arrives twice. The queue keeps one entry for it, so a single reply has to make the
  // button disappear; a second entry would show the dialog again.
  prompts.send({ id: 'p', configId })
  // The acknowledgement leaves from within the listener and doesn't wait for a render, so it can
  // be checked without polling.
  expect(ackSshPrompt).toHaveBeenCalledWith('p', taken)
  if (taken) await button('Send').click()
  await expect.element(button('Send')).not.toBeInTheDocument()
  // A declined prompt is acknowledged with false, but never answered.
  expect(answerSshPrompt.mock.calls).toEqual(taken ? [['p', 'secret']] : [])
})

test('a pending reconnect is followed while it is shown, and not taken up again afterwards', async () => {
  const changes = createChannel<PendingReconnect | undefined>()
  const pending = (name: string) => ({ configId: 'c', postConnectRoute: '/', name })
  // The peek returns its value directly and not as a promise, which the host accepts as well.
  await openTestWindow({
    hosts: [pendingReconnect],
    flows: { 'pending-reconnect': ({ pending }) => <p>{pending.name}</p> },
    native: { window: { peekPendingReconnect: () => pending('first'), onPendingReconnectChanged: changes.on } },
  })
  await shown('first')
  changes.send(pending('second'))
  await shown('second')
  // Ends the reconnect. From then on the state is the string 'none', which later changes leave
  // alone, so 'third' must not bring the screen back.
  changes.send(undefined)
  changes.send(pending('third'))
  await expect.element(page.getByText(/second|third/)).not.toBeInTheDocument()
})

test('a second question or folder picker answers the first with no', async () => {
  // Collects the promises in the order of the clicks, so that each answer can be matched to its
  // question.
  const picks: Promise<unknown>[] = []
  function Dashboard() {
    const picker = useDirectoryPicker()
    return <button onClick={() => picks.push(picker.pick())}>Open</button>
  }
  await openTestWindow({
    pages: { dashboard: Dashboard },
    hosts: [stopAgents],
    providers: [directoryPicker],
    flows: {
      'directory-picker': ({ onPick }) => (
        <button style={{ position: 'fixed', top: 200 }} onClick={() => onPick('/shop')}>
          Pick
        </button>
      ),
    },
  })
  // The second 'Open' comes while the first pick is unanswered and settles it with undefined.
  // 'Pick' then answers the second one with '/shop'.
  for (const name of ['Open', 'Open', 'Pick']) await button(name).click()
  expect(await Promise.all(picks)).toEqual([undefined, '/shop'])

  // Both questions are asked in the same turn, before anything is drawn. The second call settles
  // the first with false, so the dialog shows the count of 3 and not of 1.
  const answers = [confirmStopAgents({ kind: 'stop', count: 1 }), confirmStopAgents({ kind: 'shut-down', count: 3 })]
  await shown('3 agents are still running. Their conversations are kept.')
  await button('Shut down').click()
  expect(await Promise.all(answers)).toEqual([false, true])
})

test("a window answers only its own browser requests, and shows the launcher's tasks", async () => {
  const [requests, navigations] = [createChannel<unknown>(), createChannel<void>()]
  const answerBrowserRequest = vi.fn<() => Promise<void>>(async () => {})
  // 'early' is waiting before the window opens, so it can only be found by the look that the host
  // takes when it mounts.
  const waiting = [{ taskId: 'early' }]
  // Taking the tasks empties the list, as splice(0) returns all entries and removes them. A task
  // is therefore handed over once, however often the host asks.
  vi.stubGlobal('launcher', { consumePending: async () => waiting.splice(0), onNavigate: navigations.on })
  const { router } = await openTestWindow({
    pages: { 'task-detail': () => <p>Task</p> },
    hosts: [browserRequests, pendingLaunches],
    client: {
      getCallerId: async () => 'me',
      events: { onBrowserRequest: requests.on as never },
      app: { answerBrowserRequest } as never,
    },
  })
  await shown('Task')
  // The task has to be in the list before the signal, because the signal carries no task and only
  // makes the host look again.
  waiting.push({ taskId: 'late' })
  navigations.send()
  await expect.poll(() => router.state.location.pathname).toBe('/task-detail/late')

  // The request for 'other' goes first, so a window that answered it would show an extra call. The
  // caller id of this window is 'me', from getCallerId.
  for (const callerId of ['other', 'me']) requests.send({ requestId: `for ${callerId}`, callerId })
  expect(answerBrowserRequest.mock.calls).toMatchObject([['for me', { error: { code: 'failed' } }]])
})

test('only the notice about silent hooks that was shown is acknowledged', async () => {
  // The stored notice has the time 2. Acknowledging 1 finds another time in the store and writes
  // nothing, acknowledging 2 writes the notice back with the flag set.
  let value = JSON.stringify({ observedAt: 2, acknowledged: false })
  const setSetting = vi.fn<(key: string, text: string) => Promise<void>>(async (_key, text) => void (value = text))
  function Dashboard() {
    const { pending, acknowledge } = useHookHealthNotice()
    return pending
      ? [1, 2].map((at) => <button key={at} onClick={() => acknowledge(at)}>{`At ${at}`}</button>)
      : 'Quiet'
  }
  // Settings are read from the variable at each call, so a fetch after the write sees the new
  // text.
  const app = { getSettings: async () => [{ key: 'hooks.healthNotice', value }], setSetting }
  await openTestWindow({ pages: { dashboard: Dashboard }, client: { app } })
  for (const name of ['At 1', 'At 2']) await button(name).click()
  await shown('Quiet')
  // One call in the list proves that the click on 'At 1' stored nothing.
  await expect
    .poll(() => setSetting.mock.calls)
    .toEqual([['hooks.healthNotice', '{"observedAt":2,"acknowledged":true}']])
})

test('agents whose hooks are silent are named until they are repaired', async () => {
  // The notice holds only the id 'a'. The name 'Ada' on the page comes from the list of adapters.
  let value = JSON.stringify({ observedAt: 2, acknowledged: false, adapterIds: ['a'] })
  const setSetting = vi.fn<(key: string, text: string) => Promise<void>>(async (_key, text) => void (value = text))
  const repairHooks = vi.fn<(adapterId: string) => Promise<unknown>>(async () => ({ hooksInstalled: true }))
  await openTestWindow({
    hosts: [hookHealth],
    client: {
      app: {
        getSettings: async () => [{ key: 'hooks.healthNotice', value }],
        setSetting,
        getConnectionRole: async () => 'owner',
        repairHooks,
      } as never,
      agent: { listAdapters: async () => [{ id: 'a', name: 'Ada' }] } as never,
    },
  })
  await shown('No signals from Ada')
  await button('Repair hooks').click()
  await shown('The hooks are in place again, and used from the next start on.')
  await expect.element(page.getByText('No signals from Ada')).not.toBeInTheDocument()
  // The repair is asked for once, for the silent agent, and the stored notice is acknowledged
  // along with it, which is what takes the notice off the page.
  expect([repairHooks.mock.calls, JSON.parse(value)]).toMatchObject([[['a']], { acknowledged: true }])
})
