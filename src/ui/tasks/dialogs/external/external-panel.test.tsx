/*
 * Checks that the panel shows the error of a failed search for stored conversations rather than
 * its text for an empty list.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { settings } from '#contract/settings/values.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ExternalSessionsPanel } from './external-panel.tsx'

test('conversations that could not be read are not called none', async () => {
  const props = { active: true, live: 0, backLabel: 'Back', folders: ['/shop'], isPending: false }
  await openTestWindow({
    pages: { dashboard: () => <ExternalSessionsPanel {...props} onBack={() => {}} onPick={() => {}} /> },
    client: {
      app: { getSettings: async () => [{ key: settings['agents.external-sessions'].key, value: 'true' }] },
      agent: {
        // The running sessions load well and are empty, so no row is drawn and the panel has to
        // choose between the error and the text for none.
        listSessions: async () => [],
        listAdapters: async () => [],
        listDiscoveredSessions: () => Promise.reject(new Error('The disk sleeps')),
      },
    },
  })
  await expect.element(page.getByText('The disk sleeps')).toBeVisible()
})
