import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AdapterUpdateStatus } from '#common/agents/installs.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import agentUpdates from './agent-updates.top-bar.tsx'
import { agentUpdateState } from './agent-update-state.ts'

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
  const first = Promise.withResolvers<{ exitCode: number }>()
  const upgradeAdapter = vi.fn<(id: string) => Promise<{ exitCode: number }>>(() => first.promise)
  await openTestWindow({
    topBar: [agentUpdates],
    client: {
      agent: {
        listAdapterUpdates: async () => [statusOf('one'), statusOf('two')],
        listAdapters: async () => ['one', 'two'].map((id) => ({ id, name: `Agent ${id}`, enabled: true })),
        upgradeAdapter,
      } as never,
    },
  })
  await page.getByRole('button', { name: 'Updates for Agent one and Agent two' }).click()
  const card = page.getByRole('dialog', { name: 'Agent updates' })
  await expect.element(card.getByText('2 agents have newer versions')).toBeVisible()
  await card.getByRole('button', { name: 'Update' }).click()
  await expect.element(card.getByRole('heading', { name: 'Updating agents' })).toBeVisible()
  expect(upgradeAdapter.mock.calls).toEqual([['one']])
  first.resolve({ exitCode: 0 })
  await vi.waitFor(() => expect(upgradeAdapter.mock.calls).toEqual([['one'], ['two']]))
})
