/*
 * Runs the usage counts against a test database in two states, before and after the settings are
 * stored. The session and desktop app lists are fixed stubs, so changes between the two calls come
 * from the database alone.
 */
import { expect, test } from 'vitest'
import { providerListCacheKey } from '../accounts/active-organisation.ts'
import { collectUsageCounts } from './usage-counts.ts'
import { openTestBackend } from '../testing/test-backend.ts'

test('usage counts tell what is connected only where a list is known', () => {
  const { db } = openTestBackend().root
  const count = () => collectUsageCounts({ db, listSessions: () => [1, 2], installedDesktopApps: () => [] })
  // With no provider list stored, the integrations are null, meaning unknown, and not an empty
  // list.
  expect(count()).toMatchObject({ activeSessionCount: 2, customActionCount: 0, connectedIntegrations: null })
  // Azure is connected without a connections array, so it counts as an integration with 0
  // connections; x is not connected and appears only in the connection counts.
  const providers = [
    { id: 'github', connected: true, connections: [{}, {}] },
    { id: 'azure', connected: true },
    { id: 'x' },
  ]
  db.setSetting(providerListCacheKey, JSON.stringify({ providers, credentialScope: 'local' }))
  db.setSetting('actions', JSON.stringify({ custom: [{}], overrides: { 'default-plan': {} } }))
  // The 5 includes the one custom action, which leaves four presets. An override changes an
  // existing action and is not added to that total.
  expect(count()).toMatchObject({
    actionCount: 5,
    overriddenActionCount: 1,
    connectedIntegrations: ['azure', 'github'],
    integrationCount: 2,
    integrationConnections: { github: 2, azure: 0, x: 0 },
  })
})
