/*
 * Renders whole sessions in a browser, from the record and its log to the visible text, and checks
 * what each state says, offers and lets the person do. A table covers the states in both colour
 * modes; the tests after it follow single paths such as sending, queueing, rewinding, stopping and
 * resuming. They share `draw`, which puts the host into a pane context, and `talk`, a finished
 * exchange used as the log. Later changes come in by `change`, by stream frames numbered on from
 * the log, or by the query cache, and the stubs record which calls the view makes.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AuthState } from '#common/account/auth-state.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { LinkResource, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import '#ui/shell/theme/base.css'
import { holdEarlyWords } from '../composer/early-words.ts'
import { buildReviewPrompt } from '../transcript/requests/reviews/review-prompt.ts'
import { afterSessionStreamApplied } from '../transcript/stream/history/live-stream.ts'
import { receiveSessionStreamFrame } from '../transcript/stream/receive-frame.ts'
import { numbered } from '../transcript/stream/testing/test-updates.ts'
import { walkSearchableText } from '../transcript/search/walk-text.ts'
import { setComposerOpened } from '../terminal-mode/delivery/composer-visibility.ts'
import { SessionPaneContext } from './session-pane.ts'
import { SessionViewHost } from './session-view-host.tsx'
import { noSurroundings, renderView, sessionOf } from './testing/test-view.tsx'

/**
 * Just two of the pane's functions are given. The others are missing from the context, so the view
 * doesn't offer what they would do.
 */
const pane = {
  onNewSessionFromSource: vi.fn<(source: SessionRecord) => void>(),
  openArchivedSession: vi.fn<(sessionId: string) => void>(),
}
const draw = (session: SessionRecord) => (
  <SessionPaneContext value={pane}>
    <SessionViewHost {...noSurroundings} session={session} active />
  </SessionPaneContext>
)

/**
 * One complete turn in three updates. Tests that add frames count on this length: the next free
 * number after it is 4.
 */
const talk: SessionUpdate[] = [
  { type: 'user_prompt', text: 'Why does the total stay at 0?', promptId: 'p' },
  {
    type: 'session_update',
    update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'It is never added up.' } },
  },
  { type: 'turn_complete', stopReason: 'end_turn' },
]

/**
 * A fixed moment, from which the times below are derived: `minutesAgo(5)` is 09:55 and
 * `nextMinutes(2)`, by the negative sign, 10:02 of the same day.
 */
const now = Date.parse('2026-03-04T10:00:00Z')
const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString()
const nextMinutes = (minutes: number) => minutesAgo(-minutes)

/**
 * One row of the table. Left out, `log` is `talk`, `offers` is 'Send' and `writes` is true, so a
 * row names just what differs from a session at rest.
 */
interface State {
  name: string
  session: Partial<SessionRecord>
  log?: SessionUpdate[]
  /**
   * Matched as a part of the text, so a row can quote the telling words of a longer sentence.
   */
  says: string
  offers?: string
  /** Whether the person can write. */
  writes?: boolean
}

/**
 * Rows that look alike test what tells them apart. 'failed-turn' and 'full-context' share the code
 * `program_error`, and the message alone makes the second one offer to compact. 'process-gone' has
 * no process and offers a restart, while 'failed-turn' still has one and offers another try.
 */
const states: State[] = [
  { name: 'new', session: { state: 'initialized' }, log: [], says: 'What should the agent work on?' },
  { name: 'working', session: { state: 'running' }, says: 'Working…', offers: 'Stop' },
  {
    name: 'refused',
    session: { state: 'running', retrying: { kind: 'overloaded', attempt: 2, nextRetryAt: now + 60_000 } },
    says: 'Agent One is overloaded',
    offers: 'Stop',
  },
  {
    name: 'asleep',
    session: { state: 'disconnected', sleptAt: minutesAgo(130) },
    says: 'Asleep for 2 hours',
    offers: 'Resume',
  },
  {
    name: 'stopped',
    session: { state: 'terminated', stoppedAt: minutesAgo(5) },
    says: 'Stopped 5 minutes ago',
    offers: 'Resume',
    writes: false,
  },
  {
    name: 'process-gone',
    session: { state: 'errored', process: null, lastError: { code: 'process_gone', message: 'Exited' } },
    says: 'Agent One ended unexpectedly',
    offers: 'Restart',
  },
  {
    name: 'missing',
    session: { state: 'errored', lastError: { code: 'binary_missing', message: 'ENOENT' } },
    says: "Agent One can't be found on this computer",
    offers: 'Restart',
    writes: false,
  },
  {
    name: 'no-protocol',
    session: { state: 'errored', lastError: { code: 'spawn_failed', message: 'Agent exited\n\nUsage: one [FILE]' } },
    says: 'Usage: one [FILE]',
    offers: 'Restart',
    writes: false,
  },
  {
    name: 'removed-agent',
    session: {
      state: 'errored',
      adapterId: 'custom:one',
      adapterName: 'custom:one',
      lastError: { code: 'spawn_failed', message: 'Unknown adapter: custom:one' },
    },
    says: 'choose “New session from this”',
    offers: 'Restart',
    writes: false,
  },
  {
    name: 'orbiter',
    session: {
      state: 'errored',
      lastError: {
        code: 'orbiter_start_failed',
        message: 'x',
        orbiter: { stage: 'spawn', code: 'E', cause: 'disk-full', platform: 'linux', arch: 'x64', appVersion: '1' },
      },
    },
    says: 'the disk is full',
    offers: 'Copy diagnostics',
    writes: false,
  },
  {
    name: 'lost-conversation',
    session: { state: 'errored', lastError: { code: 'resume_not_found', message: 'x' } },
    says: "This conversation can't be continued",
    offers: 'Start new session',
    writes: false,
  },
  {
    name: 'retrying',
    session: {
      state: 'errored',
      lastError: { code: 'overloaded', message: 'x' },
      turnRetry: { phase: 'pending', attempt: 2, maxAttempts: 8, nextRetryAt: nextMinutes(2), kind: 'overloaded' },
    },
    says: 'Attempt 2 of 8',
    offers: 'Retry now',
  },
  {
    name: 'retried',
    session: {
      state: 'errored',
      lastError: { code: 'overloaded', message: 'x' },
      turnRetryEnded: { reason: 'exhausted', tries: 8, at: minutesAgo(1), failure: 'overloaded' },
    },
    says: 'Stopped after 8 attempts',
    offers: 'Keep retrying',
  },
  {
    name: 'failed-turn',
    session: { state: 'errored', process: { pid: 1 }, lastError: { code: 'program_error', message: 'Out of memory' } },
    says: 'Out of memory',
    offers: 'Try again',
  },
  {
    name: 'full-context',
    session: {
      state: 'errored',
      process: { pid: 1 },
      lastError: { code: 'program_error', message: 'Prompt is too long' },
    },
    says: 'Compact it, or start a new session.',
    offers: 'Compact the conversation',
  },
  {
    name: 'unconfirmed',
    session: { strategy: 'terminal', terminalId: 'gone', activityUnconfirmed: true },
    says: 'Orvane missed an activity update',
    offers: 'No signals',
    writes: false,
  },
  {
    name: 'paused-reports',
    session: { inboxWakePausedAt: minutesAgo(3), inboxNews: 2, readsInbox: true },
    says: 'Reports no longer wake Agent One',
    offers: 'Read now',
  },
  { name: 'cancelled', session: { lastStopReason: 'cancelled' }, says: 'Cancelled' },
]

// Layout, scrolling and screenshots depend on the size of the window, so each test starts with the
// same one.
beforeEach(() => page.viewport(900, 640))

// Runs the 18 states twice, which makes 36 tests. The mode is part of the test's name and of the
// screenshot's, so the second round doesn't overwrite the first.
for (const mode of ['light', 'dark']) {
  test.each(states)(
    `$name, in ${mode}`,
    async ({ name, session, log = talk, says, offers = 'Send', writes = true }) => {
      // The texts tell ages, and a busy machine takes minutes for this file.
      vi.setSystemTime(now)
      // Registered right after the clock is set, so the real time comes back even when a check
      // below fails, and the next test doesn't inherit the fixed one.
      onTestFinished(() => void vi.useRealTimers())
      document.documentElement.className = mode
      // The agent has to know a command named `compact` for the state with a full context to offer
      // it.
      const getSessionCommands = async () => ({ commands: [{ name: 'compact', description: 'Sums it up' }] })
      await renderView({ session: sessionOf(session), log, agent: { getSessionCommands }, draw })
      await expect.element(page.getByText(says, { exact: false }).first()).toBeVisible()
      await expect.element(page.getByRole('button', { name: offers }).first()).toBeVisible()
      // Reads the page once, without waiting. That is enough for an absent composer too, because
      // the two checks above have already waited for the view of this state.
      expect(page.getByRole('textbox', { name: 'Prompt' }).elements()).toHaveLength(writes ? 1 : 0)
      await page.screenshot({ path: `../../../../.cache/screenshots/view-${name}-${mode}.png` })
    },
  )
}

test('the reason of a failure that the agent has said itself stands there once', async () => {
  const message = 'Out of memory'
  const said = { type: 'text', text: `Error: ${message}` } as const
  // The same reason reaches the view three ways: in the agent's own words, as an error in the log,
  // and as `lastError` of the session.
  const log: SessionUpdate[] = [
    { type: 'user_prompt', text: 'Go on', promptId: 'p' },
    { type: 'session_update', update: { sessionUpdate: 'agent_message_chunk', content: said } },
    { type: 'error', message },
  ]
  const lastError = { code: 'program_error', message }
  await renderView({ session: sessionOf({ state: 'errored', process: { pid: 1 }, lastError }), log, draw })
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  // The text is matched as a part, so the agent's 'Error: Out of memory' counts as well. One match
  // therefore means that neither the log's error nor the session's repeats it. The button above
  // shows that the failure has been drawn by then.
  await expect.poll(() => page.getByText(message).elements()).toHaveLength(1)
})

test('an agent in a terminal that may have no hooks says why it is followed by its output alone', async () => {
  const hookRefusal = 'Orvane follows Agent One by its output alone: its managed settings allow no further hooks.'
  await renderView({ session: sessionOf({ strategy: 'terminal', terminalId: 'gone', hookRefusal }), log: talk, draw })
  await userEvent.click(page.getByRole('button', { name: 'No signals' }))
  await expect.element(page.getByText(hookRefusal)).toBeVisible()
  // Where the settings allow no hooks, a repair could achieve nothing, so it must not be offered.
  // The reason is visible at this point, so the place where the button would stand is open.
  expect(page.getByRole('button', { name: 'Repair hooks' }).elements()).toEqual([])
})

test('what was typed while an agent started in a terminal stands below that, and the person writes on there', async () => {
  // Has to run before the first key: nothing is rendered yet that could take the words. The
  // session below has the same task id, 'task', and by it gets them.
  holdEarlyWords('task')
  await userEvent.keyboard('and the')
  await renderView({ session: sessionOf({ strategy: 'terminal', terminalId: 'gone', taskId: 'task' }), draw })
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  await expect.element(composer).toHaveFocus()
  // Typed without a click into the composer. The words land behind the earlier ones only if the
  // composer has the focus and the cursor stands at the end.
  await userEvent.keyboard(' shelves')
  // Anchored at both ends, so a lost, doubled or misplaced word fails the test.
  await expect.element(composer).toHaveTextContent(/^and the shelves$/)
})

test('who writes while they read further up is taken to the end of the conversation', async () => {
  // 40 turns of three updates make 120, far more than the window can show, so there is something
  // to scroll.
  const log = Array.from({ length: 40 }, () => talk).flat()
  const sendPrompt = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  await renderView({ session: sessionOf(), log, agent: { sendPrompt }, draw })
  const conversation = page.getByRole('region', { name: 'Conversation' }).element()
  const end = page.getByRole('button', { name: 'Scroll to bottom' })
  await expect.element(page.getByText('It is never added up.').last()).toBeVisible()
  // A negative `y` turns the wheel upwards. The button for the way down then appears, and its
  // disappearance after sending shows that the end has been reached.
  await userEvent.wheel(conversation, { delta: { y: -2000 } })
  await expect.element(end).toBeVisible()
  await userEvent.type(page.getByRole('textbox', { name: 'Prompt' }), 'And now?{Enter}')
  await expect.element(end).not.toBeInTheDocument()
})

test('who stays where they read while an agent answers still sees what they have just sent', async () => {
  const session = sessionOf()
  const log = Array.from({ length: 40 }, () => talk).flat()
  // Plays the back end: the prompt enters the log only after some frames, when the view has
  // finished its own scrolling. It can use `queryClient`, declared further down, because it runs
  // only after `renderView` has returned.
  const sendPrompt = async () => {
    // The conversation has come to its end by then.
    for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame)
    // Nine paragraphs make the message tall, so it needs room of its own below the old end.
    const update: SessionUpdate = { type: 'user_prompt', text: 'And now?\n\n'.repeat(9), promptId: 'now' }
    // The log has 120 updates, so this one is number 121.
    const frame = numbered([update], log.length + 1)[0]!
    receiveSessionStreamFrame(queryClient, { sessionId: session.id, epoch: 'log', ...frame })
    afterSessionStreamApplied(queryClient, session.id, false)
  }
  // Values of settings are JSON in a string, which is why the word `reader` has a second pair of
  // quotes.
  const { queryClient } = await renderView({
    session,
    log,
    agent: { sendPrompt },
    app: { getSettings: async () => [{ key: 'transcript.autoscroll', value: '"reader"' }] },
    draw,
  })
  await expect.element(page.getByText('It is never added up.').last()).toBeVisible()
  await userEvent.type(page.getByRole('textbox', { name: 'Prompt' }), 'And now?{Enter}')
  await expect.element(page.getByText('And now?').last()).toBeInViewport()
})

test('comments that wait for the next prompt can be seen, taken out, and go with it', async () => {
  const session = sessionOf({ taskId: 'task' })
  // `delivery` ties both comments to this session as attached, which is what makes them wait at
  // its composer.
  const shared = {
    taskId: 'task',
    kind: 'comment',
    path: 'src/total.ts',
    startLine: 3,
    endLine: 4,
    scope: 'working',
    quoted: ['let sum = 0'],
    replies: [],
    sends: [],
    delivery: { state: 'attached', sessionId: session.id },
  }
  // The first comment belongs to a file and finds its repository by `homeKey`, which equals the id
  // of the worktree 'task:shop'. The second one hangs on a note, and its shown name is the title
  // that `getTaskContext` gives for 'n'.
  const items = [
    { ...shared, id: 'a', homeKey: 'task:shop', body: 'Never added up' },
    { ...shared, id: 'b', body: 'Says too little', path: 'note:n', note: { noteId: 'n', version: 1 } },
  ]
  const worktrees = ['shop', 'site'].map((name) => ({ kind: 'worktree', id: `task:${name}`, repo: { id: name, name } }))
  const sendPrompt = vi.fn<(...prompt: unknown[]) => Promise<void>>().mockResolvedValue(undefined)
  // Answers without changing `items`, so the list still names both comments after the removal.
  // That is why the prompt at the end is expected to carry 'a' and 'b'.
  const detachReviewItems = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  const app = {
    listReviewItems: async () => items as unknown as ReviewItem[],
    listTaskResources: async () => worktrees as unknown as WorktreeResource[],
    resolveNoteTask: async () => ({ status: 'known', taskId: 'task' }) as const,
    getTaskContext: async () => ({ items: [{ id: 'n', title: 'How totals work' }] }) as never,
    detachReviewItems,
  }
  await renderView({ session, agent: { sendPrompt }, app, draw })
  const comments = page.getByRole('list', { name: '2 comments' })
  await expect.element(comments).toHaveTextContent('shop/src/total.ts, lines 3 to 4')
  await expect.element(comments).toHaveTextContent('How totals work, lines 3 to 4')
  await comments.getByRole('button', { name: 'Remove from queue' }).last().click()
  expect(detachReviewItems).toHaveBeenCalledWith('task', ['b'])
  // `exact` keeps other buttons out whose names merely contain the word.
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect.element(comments).not.toBeInTheDocument()
  // The stub is called with positions, not names: the second argument is the prompt's text and the
  // fifth the ids of its comments.
  const [, prompt, , , reviewItemIds] = sendPrompt.mock.lastCall!
  expect(prompt).toContain('Never added up')
  expect(reviewItemIds).toEqual(['a', 'b'])
})

test('a queued prompt that is taken back has its comments beside its words, and not in them as well', async () => {
  const session = sessionOf({ taskId: 'task', state: 'running' })
  const { id: sessionId } = session
  // The entry in `sends` names the session and the prompt 'q'. By it the view can tell that this
  // comment went out with the queued prompt.
  const comment = {
    id: 'a',
    kind: 'comment',
    path: 'src/total.ts',
    startLine: 3,
    endLine: 4,
    scope: 'working',
    quoted: ['let sum = 0'],
    body: 'Never added up',
    replies: [],
    sends: [{ sessionId, promptId: 'q', sentAt: now }],
    resolvedAt: null,
    delivery: { state: 'sent', sessionId },
  } as unknown as ReviewItem
  // Builds the queued text the way it is sent, with the comment written into it. Taking the prompt
  // back has to undo that and leave the words 'Mend it'.
  const { prompt: text } = buildReviewPrompt('Mend it', [comment], session.worktreePath)
  const removeQueuedPrompt = async () => {
    const update: SessionUpdate = { type: 'prompt_dropped', promptId: 'q', reason: 'removed' }
    // `talk` takes the numbers 1 to 3 and the queued prompt 4, so the dropping is `talk.length +
    // 2`, which is 5.
    receiveSessionStreamFrame(queryClient, { sessionId, epoch: 'log', ...numbered([update], talk.length + 2)[0]! })
    afterSessionStreamApplied(queryClient, sessionId, false)
  }
  const { queryClient } = await renderView({
    session,
    log: [...talk, { type: 'prompt_queued', promptId: 'q', text, waitsForTurnEnd: true }],
    agent: { removeQueuedPrompt },
    app: { listReviewItems: async () => [comment] },
    draw,
  })
  await page.getByRole('button', { name: 'Edit' }).click()
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toHaveTextContent(/^Mend it$/)
})

test('numbers and addresses of issues and pull requests lead to them', async () => {
  // The table's second round left 'dark' on the root element, so the mode for the screenshot is
  // set anew.
  document.documentElement.className = 'light'
  // Has four kinds of reference: a number that is linked to the task, one that isn't, a bare
  // address and a Markdown link. Just the unlinked #43 must stay plain text.
  const text =
    'Fixes #42, not #43. It builds on https://github.com/acme/shop/pull/7, see [the plan](https://github.com/acme/shop/issues/8).'
  const log: SessionUpdate[] = [
    { type: 'session_update', update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } } },
    { type: 'turn_complete', stopReason: 'end_turn' },
  ]
  // The number 42 becomes a link because the task has this live resource; its address is taken
  // from there.
  const issue = { kind: 'link', bindingState: 'live', linkKind: 'issue', identifier: '42', provider: 'github' }
  const url = 'https://github.com/acme/shop/issues/42'
  const app = {
    listTaskResources: async () => [{ ...issue, url, scope: null } as LinkResource],
    getAuthState: async () => ({ authenticated: false, serviceConfigured: false }) as AuthState,
  }
  const provider = {
    listProviders: async () => [{ id: 'github', connected: true, connections: [] } as unknown as ProviderSummary],
  }
  await renderView({ session: sessionOf({ taskId: 'task' }), log, app, provider, draw })
  await expect.element(page.getByRole('link', { name: '#42' })).toHaveAttribute('href', url)
  expect(page.getByRole('link', { name: '#43' }).elements()).toEqual([])
  await expect
    .element(page.getByRole('link', { name: 'shop#7' }))
    .toHaveAttribute('href', 'https://github.com/acme/shop/pull/7')
  await expect.element(page.getByRole('link', { name: 'the plan' })).toBeVisible()
  await page.screenshot({ path: '../../../../.cache/screenshots/view-item-links.png' })
  // What is searched and quoted is what the agent wrote.
  let words = ''
  walkSearchableText(page.getByText('It builds on').element(), ({ data }) => void (words += data))
  // The page shows the bare address shortened to `shop#7`, but the search must find it as written.
  // The pattern reduces the Markdown link to its label, 'the plan', as its target isn't part of
  // the words.
  expect(words).toBe(text.replace(/\[(.+)\]\(.+\)/, '$1'))
})

test('a conversation leads to the archived one that it goes on from', async () => {
  const archived = { sessionId: 'before', label: 'First look' } as ArchivedSession
  // `sourceSessionId` equals the id of the archived session, and that is how its label 'First
  // look' gets into the link.
  const session = sessionOf({ taskId: 'task', sourceSessionId: 'before' })
  await renderView({ session, log: talk, agent: { listArchivedForTask: async () => [archived] }, draw })
  await page.getByRole('button', { name: 'Continues from First look (archived). Open session' }).click()
  expect(pane.openArchivedSession).toHaveBeenCalledWith('before')
})

test('in an archived task, whose sessions are read with it alone, a conversation still names what it goes on from', async () => {
  const session = sessionOf({ taskId: 'task', sourceSessionId: 'before' })
  // The list of archived sessions is empty here, so the name has to come from the sessions of the
  // task.
  const { queryClient } = await renderView({ session, log: talk, agent: { listArchivedForTask: async () => [] }, draw })
  const source = sessionOf({ id: 'before', taskId: 'task', label: 'First look' })
  // Filled after the first render on purpose: the view must follow this cache entry and not look
  // into it just once.
  queryClient.setQueryData(queryKeys.taskSessions('task'), [source, session])
  await expect.element(page.getByRole('region', { name: 'Conversation' }).getByText('First look')).toBeVisible()
})

test('whoever does not see the conversation hears that the agent asks them something, and that it is done', async () => {
  const { change } = await renderView({ session: sessionOf({ state: 'running' }), log: talk, draw })
  await expect.element(page.getByText('Working…')).toBeVisible()
  // Looks the element up again at each poll, because it may not exist at first; then the result is
  // undefined and the poll goes on.
  const announcer = () => document.querySelector('[data-slot="announcer"]')?.textContent
  change({ state: 'waiting', pendingRequests: [{ kind: 'question' } as ExposedAttention] })
  await expect.poll(announcer).toBe('Agent One: Question')
  // The turn must be seen running again before it ends. The wait in between keeps the two changes
  // from falling into one render, which could swallow the step from running to idle.
  change({ state: 'running' })
  await expect.element(page.getByText('Working…')).toBeVisible()
  change({ state: 'idle' })
  await expect.poll(announcer).toBe('Agent One: Idle')
})

test('a reply that comes while an earlier one is marked as read is marked after it', async () => {
  // Holds the first call open until the test resolves it, so a newer reply can arrive while that
  // call is still under way.
  const first = Promise.withResolvers<void>()
  const markSessionRead = vi.fn<() => Promise<void>>().mockReturnValueOnce(first.promise).mockResolvedValue()
  const session = sessionOf({ unseen: true, lastReceivedAt: minutesAgo(2) })
  const { change } = await renderView({ session, agent: { markSessionRead }, draw })
  await expect.poll(() => markSessionRead.mock.calls.length).toBe(1)
  // The newer time makes the earlier mark outdated, but the second call is expected only after the
  // first has ended.
  change({ lastReceivedAt: minutesAgo(1) })
  first.resolve()
  await expect.poll(() => markSessionRead.mock.calls.length).toBe(2)
  // The back end now reports the session as read. No further call may follow, so the count stays
  // at 2.
  change({ unseen: undefined, lastReceivedAt: minutesAgo(1) })
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toBeVisible()
  expect(markSessionRead).toHaveBeenCalledTimes(2)
})

test('a reply that was seen while the back end was out of reach is marked once it is back', async () => {
  const markSessionRead = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('gone')).mockResolvedValue()
  const session = sessionOf({ unseen: true, lastReceivedAt: minutesAgo(2) })
  const { emit } = await renderView({ session, agent: { markSessionRead }, draw })
  // Waits for the failure itself and not just for the call, since a reconnection before it would
  // have nothing to repeat.
  await expect.poll(() => markSessionRead.mock.settledResults.length).toBe(1)
  emit('reconnect')
  await expect.poll(() => markSessionRead.mock.calls.length).toBe(2)
})

test('a later prompt can be written anew where the agent can go back', async () => {
  // The text serves as the message id too, so the two replies stay separate messages.
  const said = (text: string): SessionUpdate => ({
    type: 'session_update',
    update: { sessionUpdate: 'agent_message_chunk', messageId: text, content: { type: 'text', text } },
  })
  const log: SessionUpdate[] = [
    { type: 'user_prompt', text: 'Find the fault', promptId: 'p1' },
    said('Found.'),
    { type: 'turn_complete', stopReason: 'end_turn' },
    { type: 'user_prompt', text: 'Mend it', promptId: 'p2' },
    said('Mended.'),
    { type: 'turn_complete', stopReason: 'end_turn' },
  ]
  const rewindSession = vi.fn<(id: string, request: unknown) => Promise<void>>().mockResolvedValue(undefined)
  const listAdapters = async () => [{ id: 'custom:one', supportsRewind: true } as AgentListEntry]
  await renderView({ session: sessionOf(), log, agent: { rewindSession, listAdapters }, draw })
  const edit = page.getByRole('button', { name: 'Edit', exact: true })
  await expect.element(edit).toBeInTheDocument()
  // There are two prompts but one button: the first prompt of a conversation can't be written anew
  // here.
  expect(edit.elements()).toHaveLength(1)
  // `force` skips the checks whether the button can be seen and hit; so far it is known only to be
  // in the document.
  await edit.click({ force: true })
  await userEvent.keyboard(' with a test{Enter}')
  // The updates count from 1, so 'Mend it' is number 4 and everything from there on is to be
  // replaced. The typed words were added to the old text, which shows that the editor opened with
  // it.
  await expect.poll(() => rewindSession.mock.lastCall?.[1]).toMatchObject({ beforeSeq: 4, text: 'Mend it with a test' })
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toBeVisible()
})

test('a shortcut reads the last reply aloud', async () => {
  // The value is JSON and maps the command to a list of key combinations.
  const overrides = { key: 'hotkeys.overrides', value: JSON.stringify({ 'read-last-reply': ['Mod+Alt+R'] }) }
  await renderView({ session: sessionOf(), app: { getSettings: async () => [overrides], track: async () => {} }, draw })
  // Each press before the settings are there goes unheard.
  await expect
    .poll(async () => {
      // The press is repeated with each poll, and modifiers are released each time so that they
      // don't stick. The session has no reply, so the notice about that proves that the command
      // ran.
      await userEvent.keyboard('{Control>}{Alt>}r{/Alt}{/Control}')
      return document.body.textContent
    })
    .toContain('There is no reply to read aloud yet.')
})

test.each(['keyboard', 'mouse'])('whoever stops a turn with the %s can write at once', async (device) => {
  const cancel = vi.fn<() => Promise<void>>().mockResolvedValue(undefined)
  await renderView({ session: sessionOf({ state: 'running' }), log: talk, agent: { cancel }, draw })
  const stop = page.getByRole('button', { name: 'Stop', exact: true })
  await expect.element(stop).toBeVisible()
  if (device === 'mouse') await stop.click()
  else {
    // Makes the keyboard the device used last before the button is focused by script, as it would
    // be for someone who really came by key.
    await userEvent.keyboard('{Tab}')
    ;(stop.element() as HTMLElement).focus()
    await userEvent.keyboard('{Enter}')
  }
  expect(cancel).toHaveBeenCalled()
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).toHaveFocus()
})

test('whoever presses Stop once more, when the turn has just ended, presses nothing else', async () => {
  const { change } = await renderView({ session: sessionOf({ state: 'running' }), log: talk, draw })
  const stop = page.getByRole('button', { name: 'Stop', exact: true })
  await expect.element(stop).toBeVisible()
  // Measured while the button still exists, since its place is needed after it is gone.
  const { x, y, width, height } = stop.element().getBoundingClientRect()
  change({ state: 'idle' })
  await expect.element(stop).not.toBeInTheDocument()
  // Looks at the former centre: a button 40 wide that began at 800 would be probed at 820. Some
  // element has to be there, as a point outside the page would give undefined and not null.
  expect(document.elementFromPoint(x + width / 2, y + height / 2)?.closest('button')).toBeNull()
})

test('whoever is writing while another window stops the session presses no button with the next keys', async () => {
  const reconnectSession = vi.fn<() => Promise<never>>()
  const { change } = await renderView({ session: sessionOf(), log: talk, agent: { reconnectSession }, draw })
  await page.getByRole('textbox', { name: 'Prompt' }).click()
  await userEvent.keyboard('Mend')
  change({ state: 'terminated', stoppedAt: minutesAgo(1) })
  const resume = page.getByRole('button', { name: 'Resume' })
  await expect.element(resume).toBeVisible()
  // The composer is gone by now, so the keys go wherever the focus is. If that had moved to
  // 'Resume', Enter would press it and start the agent.
  await userEvent.keyboard(' the total{Enter}')
  await expect.element(resume).not.toHaveFocus()
  expect(reconnectSession).not.toHaveBeenCalled()
})

test('whoever knows that the earlier process has ended says so, or lets Orvane look again', async () => {
  const asked: string[] = []
  // Makes a stub that notes its name and answers with nothing, so `asked` shows which calls came
  // and in which order.
  const hear = (what: string) => async () => void asked.push(what)
  const lastError = { code: 'orbiter_identity_unknown', message: 'x' }
  await renderView({
    session: sessionOf({ state: 'errored', lastError }),
    log: talk,
    agent: { resumeAnyway: hear('resume anyway') as never, restartSession: hear('restart') as never },
    draw,
  })
  await page.getByRole('button', { name: 'Restart' }).click()
  await vi.waitFor(() => expect(asked).toEqual(['restart']))
  await page.getByRole('button', { name: 'Resume anyway' }).click()
  await vi.waitFor(() => expect(asked).toEqual(['restart', 'resume anyway']))
})

/**
 * Its ids match the session in the tests below. `goneAt` says that the folder is missing, and
 * `reclaimedAt` that it was cleaned up; the last row of the table sets the latter to null for a
 * folder that somebody else removed.
 */
const goneWorktree = {
  kind: 'worktree',
  worktreeId: 'tree',
  repo: { id: 'shop' },
  path: '/trees/cart',
  branch: 'cart',
  goneAt: minutesAgo(4),
  reclaimedAt: minutesAgo(4),
} as WorktreeResource

// `calls` is an ordered list: the task is brought back first, then the folder, and the agent last,
// as it needs both. Steps that aren't needed are missing, such as 'task' where the task is still
// active.
test.each([
  {
    what: 'its archived task',
    status: 'archived',
    state: 'terminated',
    resources: [],
    says: 'The session was stopped when its task was archived.',
    calls: ['task', 'agent'],
  },
  {
    what: 'its archived task and worktree',
    status: 'archived',
    state: 'terminated',
    resources: [goneWorktree],
    says: 'The worktree was removed when the task was archived.',
    calls: ['task', 'worktree', 'agent'],
  },
  {
    what: 'the worktree that was cleaned up',
    status: 'active',
    state: 'disconnected',
    resources: [goneWorktree],
    says: 'The worktree of this session was cleaned up.',
    calls: ['worktree', 'agent'],
  },
  {
    what: 'the worktree that somebody has removed',
    status: 'active',
    state: 'disconnected',
    resources: [{ ...goneWorktree, reclaimedAt: null }],
    says: "This session's folder isn't there.",
    offers: 'Make folder again',
    calls: ['worktree', 'agent'],
  },
] as const)('an agent that goes on brings back $what', async (given) => {
  const { status, state, resources, says, calls } = given
  const task = { id: 'task', status, updatedAt: '' } as TaskSummary
  const made: string[] = []
  // Notes the step before answering. Bringing back the task returns it as active, as the view goes
  // on with that answer; the other steps return an empty object.
  const make = (what: string) => async () => {
    made.push(what)
    return (what === 'task' ? { ...task, status: 'active' } : {}) as never
  }
  await renderView({
    session: sessionOf({
      taskId: 'task',
      repoId: 'shop',
      worktreeId: 'tree',
      state,
      stoppedAt: minutesAgo(5),
    }),
    agent: { reconnectSession: make('agent') },
    app: {
      listTasks: async () => [task],
      unarchiveTask: make('task'),
      listTaskResources: async () => [...resources],
      getRepos: async () => [{ id: 'shop', path: '/shop' } as RepoRecord],
    },
    git: { recreateWorktree: make('worktree') },
    draw,
  })
  await expect.element(page.getByText(says)).toBeVisible()
  // A prompt could not wake it there.
  await expect.element(page.getByRole('textbox', { name: 'Prompt' })).not.toBeInTheDocument()
  // Just one row has `offers`; the others are resumed with the usual button.
  await page.getByRole('button', { name: 'offers' in given ? given.offers : 'Resume' }).click()
  await expect.poll(() => made).toEqual(calls)
})

test('a prompt that waits for the terminal is in sight while the folder of the session is gone', async () => {
  const session = sessionOf({
    strategy: 'terminal',
    state: 'disconnected',
    taskId: 'task',
    repoId: 'shop',
    worktreeId: 'tree',
    terminalPromptDelivery: { deliveryId: 'one', promptPreview: 'Round the total up' } as never,
  })
  // Set before rendering, so the terminal's composer counts as open from the first render on.
  setComposerOpened(session.id, true)
  await renderView({
    session,
    app: {
      listTasks: async () => [
        { id: 'task', status: 'active', updatedAt: '', issueLinks: [], prLinks: [] } as unknown as TaskSummary,
      ],
      listTaskResources: async () => [goneWorktree],
      getRepos: async () => [{ id: 'shop', path: '/shop' } as RepoRecord],
    },
    draw,
  })
  await expect.element(page.getByText('The worktree of this session was cleaned up.')).toBeVisible()
  // The notice about the folder must not push the waiting prompt out of the view, so both are
  // checked in the same state.
  await expect.element(page.getByText('Round the total up')).toBeVisible()
})
