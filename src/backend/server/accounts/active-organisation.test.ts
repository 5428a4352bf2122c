/*
 * Checks the active organisation against a real test database, with a `whoami` that answers from
 * memory. The first test steps build on each other: a choice is stored, lost and cleared, while
 * the announcements are counted. The last part feeds `parseWhoami` with damaged answers.
 */
import { expect, test, vi } from 'vitest'
import { createActiveOrganizationService, parseWhoami, whoamiCacheKey } from './active-organisation.ts'
import { openTestBackend } from '../testing/test-backend.ts'

test('the organisation that was chosen counts while the account belongs to it', async () => {
  const { db, events } = openTestBackend().root
  const [own, other] = [
    { id: 'o1', name: 'Own' },
    { id: 'o2', name: 'Other', role: 'admin' },
  ]
  const whoami = {
    user: { id: 'u', email: 'ada@example.com', name: 'Ada' },
    organization: own,
    otherOrganizations: [other],
  }
  const service = createActiveOrganizationService({
    readCached: () => parseWhoami(db.getSettingParsed(whoamiCacheKey)),
    db,
    events,
    whoami: async () => whoami,
  })
  const announced = vi.fn<(...args: unknown[]) => void>()
  events.on('settings-changed', announced)

  // Nothing is stored yet: `orgId` asks `whoami`, while `readPersisted` has no cache to go by.
  expect([await service.orgId(), service.readPersisted()]).toEqual(['o1', null])
  db.setSetting(whoamiCacheKey, JSON.stringify(whoami))
  // Settings hold JSON text, hence the quotes inside the string.
  db.setSetting('activeOrganizationId', '"o2"')
  expect([await service.read(), service.readPersisted()]).toEqual([other, other])
  expect([await service.resolveScope('o2'), await service.resolveScope('o3')]).toEqual([{ id: 'o2' }, null])
  expect(announced).not.toHaveBeenCalled()

  // Without 'o2' in the list the choice falls back to the account's own organisation, which is
  // stored and announced for the first time.
  expect(service.currentFor({ ...whoami, otherOrganizations: [] })).toEqual(own)
  expect(db.getSetting('activeOrganizationId')).toBe('"o1"')
  service.clearPersistedAuthCaches()
  expect([db.getSetting('activeOrganizationId'), db.getSetting(whoamiCacheKey)]).toEqual(['""', 'null'])
  // The choice is already empty by now, so this second clearing announces nothing and the count
  // stays at two.
  service.clearPersistedAuthCaches()
  expect(announced).toHaveBeenCalledTimes(2)

  expect(parseWhoami({ ...whoami, user: { ...whoami.user, name: 1 } })?.user.name).toBe('')
  // A rule of the wrong type falls back to its default, while the valid one beside it is kept.
  const withRules = { ...own, agentPolicy: { maxPermissionLevel: 'edit', enforceAgents: 'yes' } }
  expect(parseWhoami({ ...whoami, organization: withRules })?.organization?.agentPolicy).toEqual({
    enforceAgents: false,
    agents: {},
    blockCustomAgents: false,
    maxPermissionLevel: 'edit',
  })
  // Each entry breaks one thing: an organisation without a name, one that is only a string, a user
  // without an email, and a missing list.
  for (const broken of [
    { ...whoami, otherOrganizations: [other, { id: 'o4' }] },
    { ...whoami, organization: 'o1' },
    { ...whoami, user: { id: 'u' } },
    { ...whoami, otherOrganizations: undefined },
  ]) {
    expect(parseWhoami(broken)).toBeNull()
  }
})
