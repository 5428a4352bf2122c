/*
 * Drives the notices about failed background work in two ways. The functions that word a clean-up
 * failure are called directly and their result is compared as data. The hosts are mounted in a
 * test window whose client carries the `events` half of an event hub, and the `emit` half then
 * plays the back end. What reaches the person is read from the rendered page, so those checks wait
 * until the text turns up.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { taskLockReason } from '#common/git/worktree-lock-reason.ts'
import type { CleanupFailure } from '#common/tasks/cleanup.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import credentialRecovery from '#ui/shell/providers/credential-recovery.host.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import cleanupNotices from './cleanup-notices.host.tsx'
import { describeCleanupFailures, describeWorktreeDeleteFailure } from './cleanup-notices.tsx'
import workNotices from './work-notices.host.tsx'

/**
 * Shared by the failures below, so `kept` carries `error: 'busy'` as well. Its expected details
 * speak only of the reasons it was kept, so a `kept` list takes precedence over the error text.
 */
const place = { repoPath: '/code/shop', worktreeId: 'w', worktreeName: 'login', error: 'busy' }
const kept: CleanupFailure = { ...place, stage: 'worktree', kept: ['locked', 'shared'] }
const remote: CleanupFailure = { ...place, stage: 'remote-branch', remoteReason: 'open-pull-request' }

// Each row holds the failures, then the variant, title and detail lines expected of them. The last
// row mixes both outcomes: one real failure is enough to turn the variant from warning to error,
// and its line comes before the kept one although it is second in the input.
test.each<[CleanupFailure[], string, string, string[]]>([
  [[kept], 'warning', 'Kept 1 worktree', ['It is locked and another task uses it']],
  [
    [{ ...kept, kept: ['uncommitted', 'unpushed', 'shared'], keptCounts: { uncommitted: 3, shared: 1 } }],
    'warning',
    'Kept 1 worktree',
    ['It has 3 uncommitted files, it has unpushed commits, and another task uses it'],
  ],
  [
    [{ ...kept, kept: ['uncommitted'], keptCounts: { uncommitted: 1 }, ignoredFiles: ['db.sqlite3'] }],
    'warning',
    'Kept 1 worktree',
    ['It has 1 uncommitted file. Git ignores these, and they are nowhere else: db.sqlite3'],
  ],
  [[remote], 'warning', 'Remote branches were kept', ['Remote branch kept: it has an open pull request']],
  [
    [kept, { ...place, stage: 'worktree' as const }],
    'error',
    'Could not delete 1 worktree, and kept 1',
    ['Busy', 'Kept: it is locked and another task uses it'],
  ],
])('what a clean-up left behind, case %#', (failures, variant, title, details) => {
  // The copied text is the title, the task's name and one line for each detail. The place before a
  // detail joins the last part of `repoPath`, the worktree's name and its id, which gives
  // `shop/login [w]: Busy` for the plain failure.
  const copyPayload = [title, 'Task', ...details.map((detail) => `shop/login [w]: ${detail}`)].join('\n')
  expect(describeCleanupFailures({ taskName: 'Task', failures }, [], t)).toMatchObject({
    variant,
    options: { title, copyPayload },
  })
})

test('a locked worktree offers its task only when the list has it', () => {
  const failure = {
    ...place,
    worktreePath: '/w',
    branch: null,
    code: 'WORKTREE_LOCKED',
    lockReason: taskLockReason('1'),
  }
  const task = { id: '1', name: 'Login' }
  // The id travels inside the lock reason: `taskLockReason('1')` is matched with the task whose id
  // is `1`.
  expect(describeWorktreeDeleteFailure(failure, [task], t).task).toEqual(task)
  // With an empty list the lock still explains the failure, but no task may be offered. `toEqual`
  // takes a missing `task` and an undefined one as the same.
  expect(describeWorktreeDeleteFailure(failure, [], t)).toEqual({ message: expect.stringMatching(/^w is locked/) })
})

test('a dismissed recovery is stored, and a failed clean-up is told', async () => {
  const { events, emit } = createEventHub()
  const setSetting = vi.fn<(key: string, value: string) => Promise<never>>().mockResolvedValue(undefined as never)
  await openTestWindow({
    hosts: [cleanupNotices, credentialRecovery],
    client: {
      events,
      app: { setSetting, dismissNotice: async () => {} },
      provider: { getCredentialRecovery: async () => ({ id: 'r1' }) },
    },
  })
  await expect.element(page.getByText('Provider credentials were reset')).toBeVisible()
  await page.getByRole('button', { name: /dismiss|close/i }).click()
  // The click stores the setting asynchronously, hence the poll. The value is a list of ids
  // written as JSON text, here with `r1` alone.
  await expect.poll(() => setSetting.mock.calls).toEqual([['providers.dismissedCredentialRecoveries', '["r1"]']])
  emit('task-cleanup-failed', { taskName: 'Task', failures: [kept] })
  await expect.element(page.getByText('Kept 1 worktree')).toBeVisible()
})

test('what went wrong after a request was answered is told once, in its own words', async () => {
  const { events, emit } = createEventHub()
  await openTestWindow({ hosts: [workNotices], client: { events } })
  // Colour codes surround the text. The notice must show `no network` without them, which the
  // exact match further down checks.
  const stderr = '\u001B[31mno network\u001B[39m'
  const result = { commandId: 'c', name: 'Install', command: 'npm ci', stdout: '', stderr, durationMs: 1 }
  const run = { repoId: 'r', worktreePath: '/w/login', skipped: 2, invocation: 'onWorktreeCreate' as const }

  // Only the third of these runs may raise a notice: the first ended with code 0, and the second
  // was started by hand.
  emit('commands-executed', { ...run, skipped: 0, results: [{ ...result, exitCode: 0 }] })
  emit('commands-executed', { ...run, invocation: 'manual', results: [{ ...result, name: 'Start', exitCode: 1 }] })
  emit('commands-executed', { ...run, results: [{ ...result, exitCode: 1 }] })
  await expect.element(page.getByText('Install failed in login')).toBeVisible()
  await expect.element(page.getByText('It ended with exit code 1. 2 commands after it did not run.')).toBeVisible()
  await expect.element(page.getByText('no network', { exact: true })).toBeVisible()
  // An absence cannot be waited for. It is checked once the notice of the later run is visible,
  // when the manual run has already been handled.
  expect(page.getByText('Start failed in login').query()).toBeNull()

  emit('pr-branch-diverted', { repoId: 'r', repoPath: '/code/shop', branch: 'fix', divertedTo: 'fix-2' })
  await expect.element(page.getByText('fix was left as it is')).toBeVisible()
  emit('branch-fetch-refused', { repoId: 'r', branch: 'origin/main', reason: 'The remote refused.' })
  await expect.element(page.getByText('Tasks start from what was fetched last. The remote refused.')).toBeVisible()
  emit('task-name-generating', { taskId: 't', active: false, failure: 'The model could not be reached.' })
  await expect.element(page.getByText('The model could not be reached.')).toBeVisible()
  emit('session-archive-failed', { sessionId: 's', message: 'The disk is full' })
  await expect.element(page.getByText('The disk is full')).toBeVisible()
  emit('session-end-unconfirmed', { sessionId: 's', taskId: null, label: 'Mend the cart', pid: 4712 })
  await expect.element(page.getByText(/nothing confirms that process 4712 ended/)).toBeVisible()
  emit('terminal-close-abandoned', { terminalId: 't', taskId: null, label: 'npm start', pid: 4711 })
  await expect.element(page.getByText(/nothing confirms that process 4711 ended/)).toBeVisible()
})
