/*
 * Runs the approval store on a test database that each test opens for itself and that `using`
 * disposes of at its end. Requests go from pending to running to settled, and grants are found,
 * used and deleted. Raw SQL stands in for rows that the typed methods could not write.
 */
import { expect, test } from 'vitest'
import type { ApprovalGrantRecord } from './approvals.ts'
import { openTestDatabase } from './testing/test-database.ts'

const at = '2026-01-01T00:00:00.000Z'
const request = {
  id: 'a',
  requesterSessionId: 's',
  requesterTaskId: null,
  kind: 'session-rename',
  args: { name: 'x' },
  preconditions: null,
  facts: { kind: 'session-rename' },
  summary: 'Rename it',
  createdAt: at,
} as const

test('a request starts and settles once', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  database.insertApproval(request)
  const stored = { ...request, status: 'pending', reason: null, resolvedAt: null }
  expect(database.listApprovals({ status: 'pending', requesterSessionId: 's' })).toEqual([stored])
  expect(database.listApprovals({ status: 'pending', requesterSessionId: 'other' })).toEqual([])
  // Starting needs the status `pending`, so the second call finds nothing to change.
  expect([database.startApproval('a'), database.startApproval('a')]).toEqual([true, false])
  // The request is already running, so expecting `pending` leaves it untouched.
  expect(database.settleApproval('a', 'cancelled', null, at, 'pending')).toBe(false)
  expect(database.settleApproval('a', 'changed', 'moved', at)).toBe(true)
  expect(database.settleApproval('a', 'approved', null, at)).toBe(false)
  expect(database.getApproval('a')).toEqual({ ...stored, status: 'changed', reason: 'moved', resolvedAt: at })
  // The limit is exclusive and compared as text: `at` is not before itself, while '2026-01-01T…'
  // sorts before '2026-02'.
  expect([database.deleteSettledApprovalsBefore(at), database.deleteSettledApprovalsBefore('2026-02')]).toEqual([0, 1])
})

test('requests and grants that this version does not know are passed over', () => {
  using fixture = openTestDatabase()
  const { database, sql } = fixture
  database.insertApproval(request)
  database.insertApproval({ ...request, id: 'b' })
  database.insertApproval({ ...request, id: 'c' })
  sql(`UPDATE approvals SET kind = 'newer' WHERE id = 'a'`)
  sql(`UPDATE approvals SET facts = '{' WHERE id = 'b'`)
  expect(database.listApprovals({ status: 'pending' }).map(({ id }) => id)).toEqual(['c'])

  database.insertApprovalGrant(grant)
  sql(`UPDATE approval_grants SET severity = 'newer'`)
  expect(database.findApprovalGrant('always', null, 'session-rename')).toBeUndefined()
})

test('a session’s grants end with it', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addSessions('live', 'archived')
  database.setSessionArchived('archived', true)
  database.insertApprovalGrant(grant)
  for (const sessionId of ['live', 'archived', 'gone']) {
    database.insertApprovalGrant({ ...grant, id: sessionId, scope: 'session', sessionId })
  }
  // Goes for `archived` and `gone`; the `always` grant has no session to lose.
  expect(database.deleteArchivedSessionGrants()).toBe(2)
  database.setApprovalGrantSeverity('live', 'destructive')
  database.recordApprovalGrantUse('live', at)
  // Both remaining grants share `createdAt`, so the id decides the order: '0' comes first and is
  // skipped here.
  const [, live] = database.listApprovalGrants()
  expect(live).toMatchObject({ id: 'live', severity: 'destructive', useCount: 1, lastUsedAt: at })
  expect(database.findApprovalGrant('session', 'live', 'session-rename')).toEqual(live)
  expect([database.deleteApprovalGrant('live'), database.deleteApprovalGrant('live')]).toEqual([true, false])
})

/**
 * The tests above can read this constant because their bodies run only after the module has been
 * evaluated.
 */
const grant: ApprovalGrantRecord = {
  id: '0',
  scope: 'always',
  sessionId: null,
  kind: 'session-rename',
  severity: 'normal',
  createdAt: at,
  createdFromApprovalId: 'a',
  createdFromSessionId: 's',
  useCount: 0,
  lastUsedAt: null,
}
