/*
 * Draws the limit bar in a real browser with fake agent and app calls, and checks what a person
 * sees and can press. A table of session records runs once per theme and covers the states of the
 * bar, while two longer tests follow commands through to the calls they cause. The tests share one
 * fixed clock, so times such as 1:00 PM come out the same on each run. `drawBar` builds the view
 * for every test, and a test replaces just the agent calls that it wants to watch.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { UsageResult } from '#common/agents/usage.ts'
import type { SessionRecord } from '#common/session/record.ts'
import '#ui/shell/theme/base.css'
import { SessionPaneContext, type SessionPane } from '../session-pane.ts'
import { renderView, sessionOf } from '../testing/test-view.tsx'
import { SessionLimitBar } from './session-limit-bar.tsx'

/**
 * Local time, 10:00 on 4 March, because the bar prints local times. `releaseAt` is three hours
 * later, which is the "1:00 PM" in the expected texts.
 */
const now = new Date(2026, 2, 4, 10).getTime()
const limitAt = now - 60_000
const releaseAt = now + 3 * 3_600_000

/**
 * Only `custom:one` has accounts here. The history mode is shared unless a test says otherwise, so
 * a conversation can move to `home`, whereas the isolated `own` is offered as a new session.
 */
const account = (id: string, more: Partial<ListedAgentAccount> = {}): ListedAgentAccount => ({
  id,
  baseAdapterId: 'custom:one',
  isCli: id === 'cli',
  label: id,
  login: `${id}@example.com`,
  historyMode: 'shared',
  ...more,
})
const agentOf = (id: string, name: string) =>
  ({ id, name, enabled: true, installed: true, supportsMultiAccount: id === 'custom:one' }) as AgentListEntry

/**
 * The part of a session's record that the bar reads after a limit. `more` is spread last, so a
 * step can add `toAccountId` or replace a default.
 */
const outcome = (kind: 'ask' | 'failed' | 'no-room' | 'deferred' | 'moved', more = {}): Partial<SessionRecord> => ({
  limitOutcome: { kind, limitAt, at: limitAt, fromAccountId: null, releaseAt, ...more },
})
const moved = { fromAccountId: null, toAccountId: 'home', trigger: 'automatic', at: limitAt }

/**
 * Each row has one text and one button that must both be visible. The `waiting` row also carries
 * an `ask` outcome and so checks that waiting takes precedence over asking; the `held` row has no
 * outcome at all, so no reset time is known there.
 */
const steps: { name: string; session: Partial<SessionRecord>; says: string; offers: string }[] = [
  { name: 'ask', session: outcome('ask'), says: 'It resets at 1:00 PM', offers: 'Continue on home' },
  { name: 'no-room', session: outcome('no-room'), says: 'Your other accounts', offers: 'Wait' },
  {
    name: 'failed',
    session: outcome('failed', { toAccountId: 'home' }),
    says: "couldn't switch to home",
    offers: 'Continue on home',
  },
  {
    name: 'waiting',
    session: { ...outcome('ask'), limitWaiting: { releaseAt } },
    says: 'The agent continues at 1:00 PM',
    offers: "Don't wait",
  },
  { name: 'held', session: { limitHeld: true }, says: 'Your messages wait', offers: 'Send now' },
  {
    name: 'deferred',
    session: outcome('deferred', { toAccountId: 'home' }),
    says: 'Switching to home soon',
    offers: 'Switch now',
  },
  {
    name: 'switched',
    session: { ...outcome('moved', { toAccountId: 'home' }), accountId: 'home', lastAccountMove: moved },
    says: 'Switched to home',
    offers: 'Limit settings',
  },
]

interface BarOptions {
  session: Partial<SessionRecord>
  agent?: object
  pane?: SessionPane
  mode?: string
}

/**
 * Renders the bar with three accounts of one agent and a second agent to change to. `agent` is
 * spread over the default calls, so a mock given by a test replaces the default of the same name.
 */
function drawBar({ session, agent, pane = {}, mode = 'ask' }: BarOptions) {
  // `setSetting` writes to this map and `getSettings` reads from it, so a mode chosen in the bar
  // is still there when the settings are read again. Values are JSON text, hence `ask` is stored
  // with its quotes. The map is new for each call, so no choice leaks into the next test.
  const settings = new Map([['agents.limitFallback', JSON.stringify(mode)]])
  return renderView({
    session: sessionOf({ taskId: 'task', ...session }),
    agent: {
      listAdapters: async () => [agentOf('custom:one', 'Agent One'), agentOf('custom:two', 'Agent Two')],
      listClaudeAccounts: async () => [
        account('cli', { label: 'CLI', login: 'work@example.com' }),
        account('home'),
        account('own', { historyMode: 'isolated' }),
      ],
      getUsageSnapshot: async (adapterId) => ({ adapterId, snapshot: null, error: null }) as UsageResult,
      ...agent,
    },
    app: {
      getSettings: async () => [...settings].map(([key, value]) => ({ key, value })),
      setSetting: async (key: string, value: string) => void settings.set(key, value),
    },
    draw: (record) => (
      <SessionPaneContext value={pane}>
        <main style={{ display: 'grid', padding: 16 }}>
          <SessionLimitBar session={record} />
        </main>
      </SessionPaneContext>
    ),
  })
}

beforeEach(async () => {
  // Without fake timers this replaces the date alone. Real timers go on running, which the waiting
  // assertions and the interface depend on.
  vi.setSystemTime(now)
  // Gives the real date back even when the test fails.
  onTestFinished(() => void vi.useRealTimers())
  // Needed before each test, because the table tests leave the window at 420 by 360.
  await page.viewport(820, 260)
})

// Seven steps in two themes make fourteen tests, with a wide and a narrow screenshot each. The
// assertions run at the wide size; the narrow size is only photographed.
for (const theme of ['light', 'dark']) {
  test.each(steps)(`the step $name, in ${theme}`, async ({ name, session, says, offers }) => {
    document.documentElement.className = theme
    await drawBar({ session })
    await expect.element(page.getByText(says, { exact: false })).toBeVisible()
    await expect.element(page.getByRole('button', { name: offers })).toBeVisible()
    await page.screenshot({ path: `../../../../../.cache/screenshots/limit-${name}-${theme}.png` })
    await page.viewport(420, 360)
    await page.screenshot({ path: `../../../../../.cache/screenshots/limit-${name}-${theme}-narrow.png` })
  })
}

// Follows a move that would stop background work: the first click must only open the question, and
// the call may go out after the confirmation.
test('moves the conversation only after a word with whoever would lose running work', async () => {
  const continueSessionAs = vi.fn<(...move: unknown[]) => Promise<unknown>>()
  // The count of 2 comes back in the notice "2 waiting messages are being sent" below.
  continueSessionAs.mockResolvedValue({ sessionId: '', releasedHeldPrompts: 2, resumedWork: true })
  const work = { ...outcome('ask'), backgroundTasks: [{ taskId: 't', description: 'Tests' }] }
  await drawBar({ session: work, agent: { continueSessionAs } })
  await userEvent.click(page.getByRole('button', { name: 'Continue on home' }))
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('background work stops')
  // Checked while the dialog is open. A check at the end alone would not notice a call that was
  // made too early.
  expect(continueSessionAs).not.toHaveBeenCalled()
  await userEvent.click(page.getByRole('button', { name: 'Stop and continue' }))
  await expect.element(page.getByText('2 waiting messages are being sent')).toBeVisible()
  // `stopLiveWork` is true here although the button's own command carries false; the confirmation
  // is what turns it.
  expect(continueSessionAs).toHaveBeenCalledExactlyOnceWith(expect.any(String), 'home', {
    stopLiveWork: true,
    resumeWork: true,
    trigger: 'limit',
  })
})

// Uses one rendered bar from start to end, so the order matters: each part starts from the state
// that the one before has left, and dismissing comes last because it removes the bar.
test('every other way on does what it says', async () => {
  const answers = {
    continueSessionAfterReset: vi.fn<() => Promise<unknown>>().mockResolvedValue({ queued: false }),
  }
  const onNewSessionFromSource = vi.fn<NonNullable<SessionPane['onNewSessionFromSource']>>()
  await drawBar({ session: outcome('ask'), agent: answers, pane: { onNewSessionFromSource } })

  await userEvent.click(page.getByRole('button', { name: 'More ways to go on' }))
  await page.screenshot({ path: '../../../../../.cache/screenshots/limit-menu.png' })
  // `home` is the best option and already has its own button, so the menu begins with the isolated
  // account `own`.
  const items = page.getByRole('menuitem')
  await expect.element(items.first()).toHaveTextContent('own keeps its own history')
  await userEvent.click(page.getByRole('menuitem', { name: 'New session with Agent Two' }))
  expect(onNewSessionFromSource).toHaveBeenCalledWith(expect.anything(), {
    adapterId: 'custom:two',
    accountId: null,
    strategy: 'acp',
  })

  // Names match by substring and without regard to case unless `exact` is set, so a longer name
  // containing "wait" would match too.
  await userEvent.click(page.getByRole('button', { name: 'Wait', exact: true }))
  // Nothing was queued, so nothing may look as if it were.
  await expect.element(page.getByText('No reset is known')).toBeVisible()

  // Answering the hint saves the mode `wait` and replaces the hint's buttons with a line that
  // links to the settings. The pressed button is gone then, so focus must land on that link for
  // keyboard users.
  await userEvent.click(page.getByRole('button', { name: 'continue by itself after the reset' }))
  const settings = page.getByRole('button', { name: 'limit settings' })
  await expect.element(settings).toHaveFocus()
  await userEvent.click(settings)
  // Shows that the answer to the hint has reached the stored setting, since the bar was drawn with
  // the mode `ask`.
  await expect.element(page.getByRole('radio', { name: 'Wait and continue' })).toBeChecked()
  await page.screenshot({ path: '../../../../../.cache/screenshots/limit-settings.png' })
  await userEvent.keyboard('{Escape}')

  // By keyboard: in a window as low as this one, the notice of the refused wait lies over the bar.
  page.getByRole('region', { name: 'Usage limit' }).getByRole('button', { name: 'Dismiss' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('region', { name: 'Usage limit' })).not.toBeInTheDocument()
})
