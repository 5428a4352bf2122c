/*
 * Tests the update notice at two levels: the choice of the state as a plain function, and the
 * whole path from the top bar's button to the calls of the back end in a test window. The back end
 * is a stub whose promises the first window test settles by hand, so that each step can be checked
 * while an update is still under way. The second follows a successful update up to the restart of
 * old sessions.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AdapterUpdateStatus, MutationResult } from '#common/agents/installs.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import agentUpdates from './agent-updates.top-bar.tsx'
import { agentUpdateState } from './agent-update-state.ts'

/**
 * A status that by itself leads to a pending notice; each case overrides only what it is about.
 */
const statusOf = (adapterId: string, more: Partial<AdapterUpdateStatus> = {}): AdapterUpdateStatus => ({
  adapterId,
  installedVersion: '1.0',
  latestVersion: '2.0',
  upgradeSupported: true,
  upgrading: false,
  updateAvailable: true,
  noticePending: true,
  ...more,
})

// No ids are passed as running, so the kind comes from the statuses alone. In the case with a
// failure the failed agent stands second in the list, and still decides the kind.
test.each([
  { name: 'nothing is newer', statuses: [statusOf('a', { noticePending: false })], kind: 'none' },
  {
    name: 'a program that only its maker updates',
    statuses: [statusOf('a', { upgradeSupported: false })],
    kind: 'none',
  },
  { name: 'one has failed', statuses: [statusOf('a'), statusOf('b', { reason: 'upgrade-failed' })], kind: 'failed' },
  { name: 'another window updates one', statuses: [statusOf('a', { upgrading: true })], kind: 'updating' },
])('$name: $kind', ({ statuses, kind }) => expect(agentUpdateState(statuses, []).kind).toBe(kind))

test('agents with newer versions are named in the top bar, and updated from there one after another', async () => {
  await page.viewport(1280, 800)
  const first = Promise.withResolvers<MutationResult>()
  const second = Promise.withResolvers<MutationResult>()
  // Only `one` gets the first promise; any other id gets the second, which is enough because the
  // third agent must never be reached.
  const upgradeAdapter = vi.fn<(id: string) => Promise<MutationResult>>((id) => (id === 'one' ? first : second).promise)
  const cancelAdapterMutation = vi.fn<(id: string) => Promise<boolean>>(async () => true)
  await openTestWindow({
    topBar: [agentUpdates],
    client: {
      agent: {
        // The statuses never report `upgrading`, so the updating state below comes from this
        // window's own run.
        listAdapterUpdates: async () => [statusOf('one'), statusOf('two'), statusOf('three')],
        listAdapters: async () => ['one', 'two', 'three'].map((id) => ({ id, name: `Agent ${id}`, enabled: true })),
        upgradeAdapter,
        cancelAdapterMutation,
      } as never,
    },
  })
  await page.getByRole('button', { name: 'Updates for Agent one, Agent two, and Agent three' }).click()
  const card = page.getByRole('dialog', { name: 'Agent updates' })
  await expect.element(card.getByText('3 agents have newer versions')).toBeVisible()
  await card.getByRole('button', { name: 'Update' }).click()
  await expect.element(card.getByRole('heading', { name: 'Updating agents' })).toBeVisible()
  // The second agent must not begin while the first is still under way.
  expect(upgradeAdapter.mock.calls).toEqual([['one']])
  // A failed call is kept for later and doesn't end the run, so the next agent gets its turn.
  first.reject(new Error('The program is in use'))
  await vi.waitFor(() => expect(upgradeAdapter.mock.calls).toEqual([['one'], ['two']]))
  await card.getByRole('button', { name: 'Cancel' }).click()
  // The first agent has already failed, yet it is cancelled too, because the run counts as running
  // with its whole list until it ends.
  expect(cancelAdapterMutation.mock.calls).toEqual([['one'], ['two'], ['three']])
  // This answer breaks off the loop before `three`. Only then is the kept error of `one` thrown
  // and shown, which is why the toast is looked for after it.
  second.resolve({ exitCode: 1, stopped: 'cancelled' })
  await expect.element(page.getByText('The program is in use')).toBeVisible()
  expect(upgradeAdapter).toHaveBeenCalledTimes(2)
})

test('after an update, only sessions that still rest by the time of their restart get another agent', async () => {
  await page.viewport(1280, 800)
  // Stands for a session that went to work without the window's knowledge: the cache still has it
  // as idle, and only the back end refuses.
  const restartSession = vi.fn<(id: string, options: object) => Promise<void>>(async (id) => {
    if (id === 'busy') throw new CodedError('session_busy', 'Busy')
  })
  const sessions = ['rests', 'busy', 'stopped'].map((id) => ({ id, adapterId: 'one', state: 'idle' }))
  const { queryClient } = await openTestWindow({
    topBar: [agentUpdates],
    client: {
      agent: {
        listAdapterUpdates: async () => [statusOf('one')],
        listAdapters: async () => [{ id: 'one', name: 'Agent one', enabled: true }],
        listSessions: async () => sessions,
        // The exit code 0 is what sets off the search for old sessions.
        upgradeAdapter: async () => ({ exitCode: 0 }),
        restartSession,
      } as never,
    },
  })
  await page.getByRole('button', { name: 'Updates for Agent one' }).click()
  // Names match by substring unless told otherwise, and "Update" would also find the top bar's
  // "Updates for Agent one".
  await page.getByRole('button', { name: 'Update', exact: true }).click()
  const restart = page.getByRole('button', { name: 'Restart 3' })
  await expect.element(restart).toBeVisible()
  // Changes the third session after the notice was shown, so its button still says 3 while one of
  // them has ended.
  queryClient.setQueryData(queryKeys.agentSessions(), sessions.with(2, { ...sessions[2]!, state: 'terminated' }))
  await restart.click()
  await expect.element(page.getByText('Those at work are left alone')).toBeVisible()
  // The ended session isn't even asked for, whereas the busy one is asked for and refused.
  expect(restartSession.mock.calls).toEqual(['rests', 'busy'].map((id) => [id, { unlessAtWork: true }]))
})
