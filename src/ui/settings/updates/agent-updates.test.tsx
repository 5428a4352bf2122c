/*
 * Checks what is said when no agent has an update to offer. All agents may be called up to date
 * only if both versions are known for each one that can be checked at all.
 */
import { expect, test } from 'vitest'
import type { AdapterUpdateStatus } from '#common/agents/installs.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AgentUpdates } from './agent-updates.tsx'

/**
 * An installed agent at its newest version, unless the facts say otherwise.
 */
const status = (facts: Partial<AdapterUpdateStatus>): AdapterUpdateStatus => ({
  adapterId: 'codex',
  installedVersion: '1.0.0',
  latestVersion: '1.0.0',
  upgradeSupported: true,
  upgrading: false,
  updateAvailable: false,
  noticePending: false,
  ...facts,
})
/**
 * Spread after the defaults, this takes away both versions, so in the cases below only the reason
 * differs.
 */
const unknown = { installedVersion: null, latestVersion: null, upgradeSupported: false }
const absent = status({ adapterId: 'other', ...unknown, reason: 'not-installed' })
const own = status({ adapterId: 'own', ...unknown, reason: 'install-method-unsupported' })

test.each([
  { name: 'all versions are known', read: async () => [status({}), absent], text: 'All agents are up to date.' },
  {
    name: 'the newest version is unknown, as without a network',
    // No reason is given here, so the agent counts as checked, and its missing version rules out
    // the better sentence.
    read: async () => [status({ latestVersion: null }), absent],
    text: 'No updates were found, but not every agent could be checked.',
  },
  {
    name: 'an agent of their own has no updates to look for',
    // The reason takes the second agent out of the check, so its missing versions don't matter.
    read: async () => [status({}), own],
    text: 'All agents are up to date.',
  },
  {
    name: 'an installed version could not be read',
    // This reason doesn't take the agent out, so its missing versions count.
    read: async () => [status({}), status({ ...unknown, reason: 'installed-version-unknown' })],
    text: 'No updates were found, but not every agent could be checked.',
  },
  { name: 'nothing could be read', read: () => Promise.reject(new Error('Out of reach')), text: 'Out of reach' },
])('what is said of the agents when $name', async ({ read, text }) => {
  const { screen } = await openTestWindow({
    pages: { dashboard: AgentUpdates },
    client: { agent: { listAdapterUpdates: read, listAdapters: async () => [] } },
  })
  await expect.element(screen.getByText(text)).toBeVisible()
})
