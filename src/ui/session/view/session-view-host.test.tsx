/*
 * Mounts SessionViewHost in a real browser with stubbed back-end functions and checks what a
 * person sees, hears announced and sends. The first tests take over or copy a conversation from
 * outside through a fake `adoptExternalSession`; the later ones open a subagent's pane from a tool
 * call in the log. `renderView` takes the session, its log, the stubs and a `draw`, and afterwards
 * the tests move things on by `change` or by further stream frames. Such a frame must carry the
 * session's id and the epoch 'log', and continue the numbers of the log.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import '#ui/shell/theme/base.css'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { receiveSessionStreamFrame } from '#ui/session/transcript/stream/receive-frame.ts'
import { numbered } from '#ui/session/transcript/stream/testing/test-updates.ts'
import type { TaskScope } from './external/move-conversation.ts'
import { SessionViewHost } from './session-view-host.tsx'
import { noSurroundings, renderView, sessionOf } from './testing/test-view.tsx'

/**
 * Polls, because the text comes with a later render. The match is on the whole text of one status
 * region, not on a part of it, and an empty `text` asks for a region that says nothing.
 */
const announced = (text: string) =>
  expect
    .poll(() => [...document.querySelectorAll('[role="status"]')].map((region) => region.textContent))
    .toContain(text)

const outside = () => sessionOf({ external: true, state: 'running' })
type Adopt = BackendClient['agent']['adoptExternalSession']
/**
 * The worktree 'stored' and the repository 'r' differ from what `resolve` returns in the copy
 * test, so that test can tell which of the two places was used.
 */
const taskScope: TaskScope = { openSession() {}, taskId: 't', worktreeId: 'stored', repoId: 'r' }

// `continues` decides whether the person presses the button before the record changes, and
// `active` whether the view is in use. An active view announces one of two texts; an inactive one
// stays silent, because the host then stores no announcement.
test.each([
  { name: 'moved here by its person', continues: true, active: true, text: 'The conversation continues here' },
  { name: 'moved here from elsewhere', continues: false, active: true, text: 'The conversation is ready here' },
  { name: 'that nobody looks at', continues: false, active: false, text: '' },
])('an outside conversation $name is announced as "$text"', async ({ continues, active, text }) => {
  const session = outside()
  const adoptExternalSession = vi.fn<Adopt>().mockResolvedValue(session)
  const draw = (record: SessionRecord) => (
    <SessionViewHost {...noSurroundings} session={record} active={active} taskScope={taskScope} />
  )
  const { change } = await renderView({ session, agent: { adoptExternalSession }, draw })
  if (continues) await userEvent.click(page.getByRole('button', { name: 'Continue here' }))
  // The id stays and `external` goes, so the mode turns from 'external' to 'chat'. The host
  // announces just this change; another id would count as another session.
  change({ external: undefined, state: 'idle' })
  // The composer proves that the chat has replaced the watched conversation. Without this wait the
  // silent case would pass at once, as the status region is empty before the change too.
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toBeInTheDocument()
  await announced(text)
})

test('a copy of an outside conversation goes to the place that was made ready for it', async () => {
  const adoptExternalSession = vi.fn<Adopt>().mockResolvedValue(sessionOf({ id: 'copy' }))
  const openSession = vi.fn<(sessionId: string) => void>()
  const onAdopted = vi.fn<(sessionId: string) => void>()
  // `resolve` answers with a place of its own. The call must then carry 'made' and 'r2' instead of
  // the 'stored' and 'r' of the scope, while the task id 't' is kept.
  const scope: TaskScope = { ...taskScope, openSession, resolve: async () => ({ worktreeId: 'made', repoId: 'r2' }) }
  const draw = (session: SessionRecord) => (
    <SessionViewHost {...noSurroundings} session={session} active taskScope={scope} onAdopted={onAdopted} />
  )
  await renderView({ session: outside(), agent: { adoptExternalSession }, draw })
  await userEvent.click(page.getByRole('button', { name: 'Fork' }))
  await vi.waitFor(() => expect(onAdopted).toHaveBeenCalledWith('copy'))
  expect(openSession).toHaveBeenCalledWith('copy')
  expect(adoptExternalSession).toHaveBeenCalledWith(
    expect.objectContaining({ worktreeId: 'made', repoId: 'r2', taskId: 't' }),
  )
})

test('a copy can go on with another account', async () => {
  const adoptExternalSession = vi.fn<Adopt>().mockResolvedValue(sessionOf({ id: 'copy' }))
  // The accounts differ in `historyMode`: 'work' shares its history and can be chosen, 'apart' is
  // isolated and is listed but disabled. The `isCli` account is the one that both main buttons
  // name before a choice.
  const account = { baseAdapterId: 'custom:one', historyMode: 'shared', isCli: false }
  const agent = {
    adoptExternalSession,
    listAdapters: async () => [{ id: 'custom:one', name: 'Agent One', supportsMultiAccount: true } as AgentListEntry],
    listClaudeAccounts: async () =>
      [
        { ...account, id: 'cli', isCli: true, label: '', login: 'anna@example.com' },
        { ...account, id: 'work', label: 'Work', login: 'anna@shop.example' },
        { ...account, id: 'apart', label: 'Apart', login: 'a@b.example', historyMode: 'isolated' },
      ] as ListedAgentAccount[],
    getAdapterAuthStatus: async () => ({ authenticated: true }) as never,
  }
  const draw = (session: SessionRecord) => (
    <SessionViewHost {...noSurroundings} session={session} active taskScope={taskScope} />
  )
  await renderView({ session: outside(), agent, draw })
  await expect.element(page.getByRole('button', { name: 'Continue on anna@example.com' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Fork on anna@example.com' })).toBeVisible()
  // More than one button can match this name, and a locator that matches several elements fails on
  // a click, hence `first()`.
  await userEvent.click(page.getByRole('button', { name: 'Resume as' }).first())
  await expect.element(page.getByRole('menuitem', { name: 'Apart' })).toHaveAttribute('aria-disabled', 'true')
  await page.screenshot({ path: '../../../../.cache/screenshots/external-accounts.png' })
  await userEvent.click(page.getByRole('menuitem', { name: 'Work' }))
  // Choosing another account asks for a copy: the mode is 'fork' and the account's id goes along,
  // although the button speaks of resuming.
  await vi.waitFor(() =>
    expect(adoptExternalSession).toHaveBeenCalledWith(expect.objectContaining({ mode: 'fork', accountId: 'work' })),
  )
})

test('a conversation that could not be moved can be moved once more', async () => {
  const refusal = new CodedError('account_move_refused', 'account_move_refused: raw')
  // Rejects each call, so the second press fails as well. What counts is that the button works
  // again after a refusal and that the request is sent twice. The person reads a sentence for the
  // error's code instead of its raw message.
  const adoptExternalSession = vi.fn<Adopt>().mockRejectedValue(refusal)
  const draw = (session: SessionRecord) => (
    <SessionViewHost {...noSurroundings} session={session} active taskScope={taskScope} />
  )
  await renderView({ session: outside(), agent: { adoptExternalSession }, draw })
  await userEvent.click(page.getByRole('button', { name: 'Continue here' }))
  await expect.element(page.getByText("This account can't take this conversation.")).toBeVisible()
  await userEvent.click(page.getByRole('button', { name: 'Continue here' }))
  await vi.waitFor(() => expect(adoptExternalSession).toHaveBeenCalledTimes(2))
})

/**
 * Both states share the call id 'sub', so a later 'completed' ends the subagent that 'in_progress'
 * started. The title names the pane, and the prompt in `rawInput` is the task shown there.
 */
const subagentCall = (status: 'in_progress' | 'completed'): SessionUpdate => ({
  type: 'session_update',
  update: {
    sessionUpdate: 'tool_call',
    toolCallId: 'sub',
    title: 'Read the cart',
    status,
    rawInput: { prompt: 'What does it do?' },
    _meta: { orvane: { subagent: true, cancellable: true } },
  },
})

const getSubagentHistory = async () => ({ epoch: 'log', lastSeq: 0, updates: [] })

test('the pane of a subagent shows its task, stops it, and gives the focus back', async () => {
  const stopSubagent = vi.fn<BackendClient['agent']['stopSubagent']>().mockResolvedValue({ outcome: 'stopped' })
  const session = sessionOf({ state: 'running' })
  await renderView({
    session,
    log: [{ type: 'user_prompt', text: 'Help', promptId: 'p' }, subagentCall('in_progress')],
    agent: { stopSubagent, getSubagentHistory },
    draw: (record) => <SessionViewHost {...noSurroundings} session={record} active />,
  })
  const chip = page.getByRole('button', { name: 'Open the subagent' })
  // The chip is focused by hand and opened with Enter, so it is the element that must have the
  // focus again after the pane is closed.
  chip.element().focus()
  await userEvent.keyboard('{Enter}')
  const pane = page.getByRole('complementary', { name: 'Read the cart' })
  await expect.element(pane).toHaveFocus()
  await expect.element(pane.getByText('What does it do?')).toBeVisible()

  await userEvent.click(pane.getByRole('button', { name: 'Stop' }))
  // The stub has already answered 'stopped', yet the button keeps waiting, since the log still has
  // the call in progress.
  await expect.element(pane.getByRole('button', { name: 'Stopping…' })).toBeDisabled()
  expect(stopSubagent).toHaveBeenCalledWith(session.id, 'sub', 'Read the cart')
  await userEvent.click(pane.getByRole('button', { name: 'Close' }))
  await expect.element(chip).toHaveFocus()
})

test('what is being written to a subagent stays when its pane closes, and goes to the composer when it ends', async () => {
  const session = sessionOf({ state: 'running' })
  const { queryClient } = await renderView({
    session,
    log: [{ type: 'user_prompt', text: 'Help', promptId: 'p' }, subagentCall('in_progress')],
    agent: {
      getSubagentHistory,
      // This capability belongs to the agent, not to the session; the field for writing to a
      // subagent depends on it.
      listAdapters: async () => [{ id: 'custom:one', supportsSubagentMessages: true } as AgentListEntry],
    },
    draw: (record) => <SessionViewHost {...noSurroundings} session={record} active />,
  })
  const open = page.getByRole('button', { name: 'Open the subagent' })
  await userEvent.click(open)
  const pane = page.getByRole('complementary', { name: 'Read the cart' })
  const field = pane.getByRole('textbox', { name: 'Write to this subagent' })
  await userEvent.fill(field, 'Only the wheels')
  await userEvent.click(pane.getByRole('button', { name: 'Close' }))
  await userEvent.click(open)
  await expect.element(field).toHaveValue('Only the wheels')

  // The log holds two updates, the prompt as 1 and the tool call as 2, so the end of the subagent
  // comes as number 3.
  const update = numbered([subagentCall('completed')], 3)[0]!
  receiveSessionStreamFrame(queryClient, { sessionId: session.id, epoch: 'log', ...update })
  // The field goes with the end of the subagent, but the pane stays open until the person closes
  // it. The unsent words are then expected in the session's own composer.
  await expect.element(field).not.toBeInTheDocument()
  await userEvent.click(pane.getByRole('button', { name: 'Close' }))
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toHaveTextContent('Only the wheels')
})

test('what a person writes to a subagent waits for its agent, and is told of when nobody got it', async () => {
  const sendToSubagent = vi.fn<BackendClient['agent']['sendToSubagent']>().mockResolvedValue()
  // Queued ahead of the default answer: the first call fails as if the connection were lost, and
  // the next one succeeds.
  sendToSubagent.mockRejectedValueOnce(new ConnectionLostError())
  const session = sessionOf({ state: 'running' })
  const { queryClient } = await renderView({
    session,
    log: [{ type: 'user_prompt', text: 'Help', promptId: 'p' }, subagentCall('in_progress')],
    agent: {
      sendToSubagent,
      getSubagentHistory,
      listAdapters: async () => [{ id: 'custom:one', supportsSubagentMessages: true } as AgentListEntry],
    },
    draw: (record) => <SessionViewHost {...noSurroundings} session={record} active />,
  })
  await userEvent.click(page.getByRole('button', { name: 'Open the subagent' }))
  const pane = page.getByRole('complementary', { name: 'Read the cart' })
  await userEvent.fill(pane.getByRole('textbox', { name: 'Write to this subagent' }), 'Only the wheels')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('did not answer')).toBeVisible()
  // Works without typing again only because the failed message is still in the field and the field
  // still has the focus.
  await userEvent.keyboard('{Enter}')
  await expect.element(pane.getByRole('textbox')).toHaveValue('')
  const [, , , text, promptId] = sendToSubagent.mock.calls[0]!
  const once = [session.id, 'sub', 'Read the cart', text, promptId]
  // The repeat must have the same prompt id and text as the first try. Nobody knows whether an
  // unanswered call arrived, so the second one has to stand for the same message and not for a new
  // one.
  expect(sendToSubagent.mock.calls).toEqual([once, once])

  const push = (seq: number, update: SessionUpdate) =>
    receiveSessionStreamFrame(queryClient, { sessionId: session.id, epoch: 'log', ...numbered([update], seq)[0]! })
  const origin = { kind: 'subagent', action: 'message', toolCallId: 'sub', name: 'Read the cart' } as const
  // Carries the id that the view made up when sending, and an `origin` that points to the call
  // 'sub'; so the message appears as queued in this pane. Numbers 3 and 4 follow the two updates
  // of the log.
  push(3, { type: 'prompt_queued', promptId: promptId!, text, origin })
  await expect.element(pane.getByText('Queued')).toHaveTextContent('Queued Only the wheels')
  await page.screenshot({ path: '../../../../.cache/screenshots/subagent-message.png' })
  // The same prompt id takes the queued row away, and the reason 'subagent-gone' puts an alert in
  // its place.
  push(4, { type: 'prompt_dropped', promptId: promptId!, reason: 'subagent-gone' })
  await expect.element(pane.getByRole('alert')).toHaveTextContent('Read the cart didn’t get your message')
  await expect.element(pane.getByText('Queued')).not.toBeInTheDocument()
})
