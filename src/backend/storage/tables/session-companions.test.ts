/*
 * Exercises the stored data that surrounds sessions: inbox items, process records, rewound
 * conversations, runs of child agents and paired devices. Each test opens a test database of its
 * own, which `using` disposes of at the end, so no rows pass from one test to the next. The first
 * tests take one kind of data through its life, from being written to being ended or deleted. The
 * last fills many tables at once and compares row counts to see what deleting a session takes
 * along.
 */
import { expect, test } from 'vitest'
import type { NewInboxItem } from './inbox-items.ts'
import { openTestDatabase } from './testing/test-database.ts'

const at = '2026-01-01T00:00:00.000Z'

test('inbox items are read once, and counted by what they are', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const item: NewInboxItem = {
    sessionId: 's',
    kind: 'message',
    fromSessionId: 'a',
    fromTaskId: null,
    payload: { text: 'hi' },
    createdAt: at,
    wake: 1,
  }
  const first = database.insertInboxItem(item)
  // Only `first` has a sender, so the filter by `fromSessionId` below must find it alone.
  const others = ['state', 'approval', 'message'].map(
    (kind) => database.insertInboxItem({ ...item, kind, fromSessionId: null }).id,
  )
  expect(database.listInboxItems('s', { fromSessionId: 'a' })).toEqual([first])
  // Two unread messages match; the limit of 1 must give the older one.
  expect(database.listInboxItems('s', { kinds: ['message'], read: false, limit: 1 })).toEqual([first])
  // `news` is a count of its own and not the rest after approvals, which would be 4 - 1 = 3.
  expect(database.countUnreadInboxItems().get('s')).toEqual({ unread: 4, approvals: 1, news: 2 })
  expect(database.maxUnreadInboxItemId('s')).toBe(others.at(-1))

  expect(database.markInboxItemsRead('s', [first.id, ...others], at)).toEqual({ flipped: 4, approvals: 1, news: 2 })
  // Only items that were still unread count as flipped, so marking the same ones again gives
  // zeros.
  expect(database.markInboxItemsRead('s', others, at)).toEqual({ flipped: 0, approvals: 0, news: 0 })
  expect(database.maxUnreadInboxItemId('s')).toBeUndefined()
  // The number says how many read items stay, not how many go: of the four, the two latest remain,
  // the approval and the last message.
  database.pruneReadInboxItems('s', 2)
  expect(database.listInboxItems('s', { read: true }).map(({ id }) => id)).toEqual(others.slice(-2))
})

test('a process record belongs to the last process with its pid', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const process = { pid: 7, orvanePid: 1, sessionId: 's', adapterId: 'codex', startedAt: at }
  database.recordRunningProcess({ ...process, terminalId: 't', startTicks: 5 })
  // The second record has the same pid but neither `terminalId` nor `startTicks`. Both must become
  // null; if `t` or 5 survived, the new process would be described by facts of the old one.
  database.recordRunningProcess({ ...process, sessionId: 'other', startIdentity: 'linux:1' })
  const unknown = { terminalId: null, bootId: null, startTicks: null }
  expect(database.getAllRunningProcesses()).toEqual([
    { ...process, sessionId: 'other', ...unknown, startIdentity: 'linux:1' },
  ])
  // An empty list deletes nothing, rather than everything.
  database.deleteRunningProcesses([])
  expect(database.getAllRunningProcesses()).toHaveLength(1)
  database.deleteRunningProcess(7)
  expect(database.getAllRunningProcesses()).toEqual([])
})

test('rewound conversations stay known, and come back after their session’s row was replaced', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const { rewoundConversations } = database
  fixture.addSessions('s')
  const entry = { adapterId: 'codex', platformId: 'c', sessionId: 's', rewoundAt: at }
  rewoundConversations.record(entry)
  // Taken before the deletion, which removes the session's entries too. The entries are then put
  // back without the session being added again.
  const snapshot = rewoundConversations.snapshotFor('s')
  database.deleteSessionMetadata('s')
  expect(rewoundConversations.knownKeys()).toEqual([])
  rewoundConversations.restore(snapshot)
  rewoundConversations.restore([])
  expect([snapshot, rewoundConversations.knownKeys()]).toEqual([[entry], [{ adapterId: 'codex', platformId: 'c' }]])
})

test('a child agent’s run is open until it ends, and open again when it starts again', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const run = { sessionId: 's', adapterId: 'codex', conversationId: 'c', startedAt: at }
  const ends = () => database.listSubagentRuns('s').map(({ endedAt }) => endedAt)
  database.startSubagentRun({ ...run, transcriptPath: '/a' })
  database.endSubagentRun('s', 'codex', 'c', '2026-02')
  // The run has ended already, so closing the open ones must leave its end at 2026-02.
  database.endOpenSubagentRuns('s', '2026-03')
  expect(ends()).toEqual(['2026-02'])
  // Starting the same conversation again reopens its one record: the end is cleared, while the
  // transcript path stays `/a` although this start gives none.
  database.startSubagentRun(run)
  expect(database.listSubagentRuns('s')).toEqual([{ ...run, endedAt: null, transcriptPath: '/a' }])
  database.endOpenSubagentRuns('s', '2026-03')
  expect(ends()).toEqual(['2026-03'])
  database.deleteSubagentRun('s', 'codex', 'c')
  expect(ends()).toEqual([])
})

test('a paired device is let in until it is revoked', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  const session = { role: 'client', userId: null, label: 'Phone', userAgent: null, ipAddress: null, issuedAt: at }
  for (const [sessionId, role] of [
    ['phone', 'client'],
    ['tablet', 'client'],
    ['desk', 'owner'],
  ] as const) {
    const times = { expiresAt: '2027', lastConnectedAt: null, revokedAt: null }
    database.insertRemoteSession({ sessionId, ...session, ...times, role })
  }
  const phone = database.getRemoteSession('phone')!
  // A taken id is refused, even for a copy that differs only in its role, so a client can't become
  // an owner by being inserted again.
  expect(() => database.insertRemoteSession({ ...phone, role: 'owner' })).toThrow('exists already')
  // The second call answers false and must not move the time: the list below still shows `at` for
  // the phone, not 2030.
  expect([database.revokeRemoteSession('phone', at), database.revokeRemoteSession('phone', '2030')]).toEqual([
    true,
    false,
  ])
  // Only the tablet is left to revoke, because the phone is revoked already and the desk is an
  // owner.
  expect(database.revokeClientRemoteSessions('2028')).toBe(1)
  database.recordRemoteSessionConnection('desk', at, '2027')
  // The rows come as desk, tablet, phone, the reverse of the order in which they were added.
  expect(database.listRemoteSessions().map(({ revokedAt, lastConnectedAt }) => [revokedAt, lastConnectedAt])).toEqual([
    [null, at],
    ['2028', null],
    [at, null],
  ])
})

test('a deleted session takes everything that is its own, and nothing else', () => {
  using fixture = openTestDatabase()
  const { database } = fixture
  fixture.addTasks('task')
  fixture.addSessions('starter', 'gone', 'other')
  // Both sessions get the same rows, so each table should lose exactly one when `gone` is deleted.
  // They share a task but have different repositories, which lets the first deletion go by
  // repository and the second by task.
  for (const [index, id] of ['gone', 'other'].entries()) {
    database.updateSessionMetadata(id, { taskId: 'task', repoId: id })
    database.appendSessionUpdate(id, { type: 'turn_complete', stopReason: 'end_turn' }, at)
    database.replaceSessionPendingPrompts(id, [{ promptId: 'p', position: 0, text: 'x' }])
    database.recordInboxWakeEvent(id, 'arrived')
    database.setSessionSourceExcerpt(id, 'starter', { text: 'x', messageCount: 1, omittedCount: 0 })
    database.rewoundConversations.record({ adapterId: 'a', platformId: id, sessionId: id, rewoundAt: at })
    database.startSubagentRun({ sessionId: id, adapterId: 'a', conversationId: 'c', startedAt: at })
    const sender = { fromSessionId: 'starter', fromTaskId: null, payload: null, createdAt: at }
    database.insertInboxItem({ sessionId: id, kind: 'message', ...sender, wake: 0 })
    // The relationship is recorded under `starter`, yet it must go when the session at its other
    // end is deleted.
    const link = { fromId: 'starter', toId: id, kind: 'delegate', reason: null, creatorId: 'starter' }
    database.sessionRelationships.insert({ ...link, addedBy: 'agent', sessionId: 'starter' })
    database.familyAdoptions.add({ kind: 'session', id }, 'task', id)
    database.recordRunningProcess({ pid: index + 1, orvanePid: 9, sessionId: id, adapterId: 'a', startedAt: at })
  }
  const before = fixture.countRows()
  expect(database.deleteSessionsForRepo('gone')).toBe(1)
  // Despite its name, this holds how many rows each table lost.
  const kept = Object.entries(fixture.countRows()).map(([table, rows]) => [table, before[table]! - rows])

  // The process may still run: its record stays until somebody has seen to it.
  const unchanged = ['tasks', 'running_processes']
  // Going through the tables in `before` also catches one that was emptied entirely, as
  // `countRows` lists only tables with rows. A table that the loop above doesn't fill is not
  // checked.
  expect(kept).toEqual(Object.keys(before).map((table) => [table, unchanged.includes(table) ? 0 : 1]))
  expect(database.getSessionSourceExcerpt('other', 'starter')).toEqual({ text: 'x', messageCount: 1, omittedCount: 0 })
  expect(database.getSessionStarter('other')?.sessionId).toBe('starter')

  // One session is deleted, `other`; `starter` was never given the task and has to be deleted by
  // its id.
  expect(database.deleteSessionsForTask('task')).toBe(1)
  database.deleteSessionMetadata('starter')
  expect(Object.keys(fixture.countRows())).toEqual(unchanged)
})
