/*
 * Tests the update code at two levels. Tables check the pure functions: what counts as a download
 * report, the row with its button, and the consequence of a restart. The other tests open a window
 * with a fake updater, play the application by calling the listeners that the window registered,
 * and then look at the top bar and the toasts.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type {
  HostUpdater,
  RestartPhase,
  UpdateDownloadProgress,
  UpdateStatus,
} from '#contract/desktop-channels/updates.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { isUpdateDownloadProgress } from './download-progress.ts'
import { describeRestartConsequence } from './running-work.ts'
import { updateRowModel, type CheckPhase } from './update-row.ts'
import { noteUpdaterOperation, reportUpdaterError } from './updater-error.ts'
import updatesHost from './updates.host.tsx'
import updatesTopBar from './updates.top-bar.tsx'

/**
 * One byte of two, which the progress bar has to show as 50 percent further down.
 */
const bytes = { transferred: 1, total: 2, bytesPerSecond: null }
const download: UpdateDownloadProgress = { version: '2', phase: 'downloading', progress: bytes }

// An unknown phase, a negative total and an infinite rate are refused. The last object lacks
// `version`, which has to be there even if it is null.
test.each([
  [download, true],
  [{ ...download, version: null, progress: null }, true],
  [{ ...download, phase: 'resting' }, false],
  [{ ...download, progress: { ...bytes, total: -1 } }, false],
  [{ ...download, progress: { ...bytes, bytesPerSecond: Infinity } }, false],
  [{ phase: 'verifying', progress: null }, false],
  [null, false],
])('%j is a report of a download: %s', (value, isValid) => expect(isUpdateDownloadProgress(value)).toBe(isValid))

const enabled = (label: string) => ({ busy: false, label, disabled: false })
const disabled = (label: string) => ({ busy: false, label, disabled: true })
// The columns are restart phase, ready, downloading and check, then the expected row,
// `readyIsLatest` and button. The first row pins that a running check makes the button busy though
// the row speaks of the restart; the fourth, that a download wins over a running check and
// disables the button instead.
test.each<[RestartPhase, boolean, boolean, CheckPhase, string, boolean, unknown]>([
  ['waiting', true, false, 'checking', 'waiting', false, { busy: true }],
  ['installing', true, false, 'idle', 'restarting', false, disabled('checkAgain')],
  ['idle', true, false, 'ready-is-latest', 'ready', true, enabled('checkAgain')],
  ['idle', false, true, 'checking', 'downloading', false, disabled('checkForUpdates')],
  ['idle', false, false, 'ready-is-latest', 'up-to-date', false, enabled('checkForUpdates')],
  ['idle', false, false, 'found', 'found', false, enabled('checkForUpdates')],
  ['idle', false, false, 'checking', 'checking', false, { busy: true }],
])('restart %s, ready %s, downloading %s, check %s', (restart, isReady, isLoading, check, row, readyIsLatest, button) =>
  expect(updateRowModel(restart, isReady, isLoading ? download : null, check)).toEqual({ row, readyIsLatest, button }),
)

/** An application whose updater does what the test says. */
async function openUpdatedWindow(updater: HostUpdater = {}, client?: Parameters<typeof openTestWindow>[0]['client']) {
  // Keyed by the short names given below, not by the updater's own. A name holds one listener, so
  // when an effect runs again the newest takes the place of the last.
  const listeners: Record<string, ((...details: never[]) => void) | undefined> = {}
  const listen = (name: string) => (listener: (...details: never[]) => void) => {
    listeners[name] = listener
    return () => {}
  }
  // The base for `say`, which starts from it at each call. Nothing said earlier is kept: `say({})`
  // takes a download away again, and a version has to be repeated.
  const status: UpdateStatus = {
    version: null,
    downloaded: false,
    requiresAdminInstall: false,
    download: null,
    restart: { phase: 'idle', activeToolCalls: 0 },
  }
  await openTestWindow({
    ...(client && { client }),
    hosts: [updatesHost],
    topBar: [updatesTopBar],
    native: {
      updater: {
        // The window may ask for this while the test already speaks; an answer that comes after a
        // said status is ignored.
        getStatus: async () => status,
        onStatusChanged: listen('status'),
        onUpdateAvailable: listen('found'),
        onUpdateNotAvailable: listen('none'),
        onError: listen('error'),
        ...updater,
      },
    },
  })
  return {
    // The `!` relies on the window having registered its listeners by the time it is open;
    // otherwise the call throws.
    say: (changes: Partial<UpdateStatus>) => listeners.status!({ ...status, ...changes } as never),
    announce: (name: string, ...details: unknown[]) => listeners[name]!(...(details as never[])),
  }
}

test('the top bar leads from the download to the restart', async () => {
  await page.viewport(1280, 800)
  const install = vi.fn<() => Promise<void>>(async () => {})
  const { say } = await openUpdatedWindow({ install })
  const button = (name: string) => page.getByRole('button', { name })
  say({ download })
  await button(t('update.download.titleDownloading')).click()
  // Stands in the card that the click on the indicator opened.
  await expect.element(page.getByRole('progressbar')).toHaveAttribute('aria-valuenow', '50')
  await page.getByText('Dashboard').click()
  // The download falls back to null here, and `downloaded` alone turns the indicator into the
  // button for the restart.
  say({ version: '2.0.0', downloaded: true })
  await button(t('update.installAndRestart')).click()
  // A waiting restart gives the button another name, so the lookups from here on use that one.
  say({ version: '2.0.0', downloaded: true, restart: { phase: 'waiting', activeToolCalls: 2 } })
  await button(t('update.restart')).hover()
  await expect.element(page.getByText(t('update.waitingHint', { count: 2 }))).toBeVisible()
  await button(t('update.restart')).click()
  // One click came before the restart was waiting and one during it: the button stays usable in
  // that phase and asks the updater again.
  expect(install).toHaveBeenCalledTimes(2)
  // No admin install is required in the base status, so the label is the one for restarting rather
  // than for installing.
  say({ version: '2.0.0', downloaded: true, restart: { phase: 'installing', activeToolCalls: 0 } })
  await expect.element(button(t('update.restarting'))).toHaveAttribute('aria-busy', 'true')
})

test('a download that nobody asked for, and that fails, leaves nothing in the top bar', async () => {
  await page.viewport(1280, 800)
  const { say, announce } = await openUpdatedWindow()
  // Brings `check` to 'found', the state in which a lost download would otherwise be shown as a
  // check.
  announce('found', '2.0.0')
  say({ download })
  const button = page.getByRole('button', { name: t('update.download.titleDownloading') })
  await expect.element(button).toBeVisible()
  // A status without a download, and with no error event beside it, is the whole notice of the
  // failure.
  say({})
  await expect.element(button).not.toBeInTheDocument()
  // If `check` were still 'found', the indicator would have fallen back to this text.
  expect(page.getByText(t('update.checking')).elements()).toEqual([])
})

test('a check says for a moment that there is nothing newer', async () => {
  await page.viewport(1280, 800)
  const { announce } = await openUpdatedWindow()
  // Nothing is downloaded, so this becomes 'up-to-date' and not 'ready-is-latest'.
  announce('none')
  const answer = page.getByText(t('update.upToDate'))
  await expect.element(answer).toBeVisible()
  // The text goes away without a further event, so the poll gets up to 20 seconds to see that.
  await expect.poll(() => answer.elements(), { timeout: 20_000 }).toEqual([])
})

/**
 * Zeros for whatever a row of the table leaves out.
 */
const quiet = { interruptedAgentTurns: 0, orbiterActive: 0, idleAgents: 0, openTerminals: 0, keptTerminals: 0 }
// The first five rows also hold a lesser consequence, which proves the order. In the first, the
// count is that of the 2 interrupted turns, not of the terminal or the 3 idle agents.
test.each([
  [{ interruptedAgentTurns: 2, openTerminals: 1, idleAgents: 3 }, 'stopsAgentsAndTerminals', 2],
  [{ interruptedAgentTurns: 2, orbiterActive: 1 }, 'stopsAgents', 2],
  [{ openTerminals: 1, idleAgents: 3 }, 'closesTerminals', 1],
  [{ idleAgents: 3, orbiterActive: 1 }, 'stopsIdleAgents', 3],
  [{ orbiterActive: 1, keptTerminals: 2 }, 'agentsKeepRunning', 1],
  [{ keptTerminals: 2 }, 'terminalsKeepRunning', 2],
  [{}, 'nothingRunning', 0],
])('of %j, a restart is said to do this: %s', (work, key, count) =>
  expect(describeRestartConsequence({ ...quiet, ...work })).toEqual({ key, count }),
)

test('where agents end with Orvane, the button says how many', async () => {
  await page.viewport(1280, 800)
  // Two of these four count: the first 'running' and the 'idle' one. The third has ended, and the
  // last is external and outlives the restart.
  const sessions = ['running', 'idle', 'terminated', 'running'].map((state, index) => ({
    state,
    external: index === 3,
  }))
  const agent = {
    // With `available` true the number of agents would be 0 whatever the sessions are, and no
    // warning would show.
    getOrbiterAvailability: async () => ({ available: false, reason: 'No room' }),
    listSessions: async () => sessions,
  }
  const { say } = await openUpdatedWindow({}, { agent: agent as never })
  say({ version: '2.0.0', downloaded: true })
  // The pointer may rest where the button has just come.
  await page.getByText('Dashboard').hover()
  await page.getByRole('button', { name: t('update.installAndRestart') }).hover()
  await expect.element(page.getByText(t('updater.agentRestartWarning', { count: 2 }))).toBeVisible()
})

test('a failure is told once, by what failed', async () => {
  const { announce } = await openUpdatedWindow()
  announce('error', 'No network.', 'check')
  // Arrives in the same turn as the first, before the microtask lifts the block, so it is dropped
  // and the title stays that of the check.
  announce('error', 'No network.', 'download')
  await expect.element(page.getByText(t('update.checkFailed'))).toBeVisible()
  expect(page.getByText('No network.').elements()).toHaveLength(1)

  // The waiting above has let the block lift, so the next failure is told again.
  noteUpdaterOperation({ kind: 'install', requiresAdminInstall: true })
  // No kind is passed: both the title and the hint about admin rights come from the operation just
  // noted.
  reportUpdaterError('', t)
  await expect.element(page.getByText(t('update.installFailedAdminHint'))).toBeVisible()
  await expect.element(page.getByText(t('update.installFailed'))).toBeVisible()
  // The noted install was forgotten after the last report, so this one gets the general title.
  reportUpdaterError('Odd.', t)
  await expect.element(page.getByText(t('update.updateFailed'))).toBeVisible()
})
