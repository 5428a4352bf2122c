/*
 * Checks the family rules against a test database with two families, a with b and c with d, that
 * touch only through links which must not join them. The first test follows the reach from several
 * starts. The second goes through a whole adoption: preview, adopt, preview the release, drop, and
 * compare the fingerprints.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { reachFamily } from './family-graph.ts'
import { createFamilyPort } from './family.ts'

/**
 * Task a has created task b, and c has created d. Each has one session: session a1 has started b1, and d1 is a fork of
 * a1.
 */
function openFamilies() {
  const test = openTestDatabase()
  const { database: db, sql } = test
  test.addTasks('a', 'b', 'c', 'd')
  test.addSessions('a1', 'b1', 'c1', 'd1', 'panel')
  // The first letter of a session's id names its task, so a1 belongs to a.
  sql(`UPDATE session_metadata SET task_id = substr(id, 1, 1) WHERE id <> 'panel'`)
  sql(`UPDATE session_metadata SET scope = 'panel' WHERE id = 'panel'`)
  // Passing null for the creator makes a loose link, because the default fills in only for
  // undefined.
  const link = (fromId: string, toId: string, kind: string | null, creatorId: string | null = fromId) => ({
    fromId,
    toId,
    kind,
    creatorId,
    reason: null,
    addedBy: 'agent',
    sessionId: null,
  })
  db.taskRelationships.insert(link('a', 'b', null))
  db.taskRelationships.insert(link('c', 'd', null))
  // Would join both families if links without a creator were followed.
  db.taskRelationships.insert(link('a', 'c', 'related', null))
  db.sessionRelationships.insert(link('a1', 'b1', 'delegate'))
  db.sessionRelationships.insert(link('a1', 'd1', 'fork', null))
  db.sessionRelationships.insert(link('panel', 'a1', 'delegate'))
  db.sessionRelationships.insert(link('panel', 'c1', 'delegate'))
  return { ...test, db, family: createFamilyPort(db) }
}

test('a family is what was created from each other; no fork, loose link or assistant joins two', () => {
  using test = openFamilies()
  expect(test.family.resolve('a1')).toMatchObject({
    sessionIds: new Set(['a1', 'b1']),
    taskIds: new Set(['a', 'b']),
    parentSessionId: 'panel',
    childSessionIds: ['b1'],
    reachedCap: false,
  })
  // As a start, the panel session is followed: it leads to a1 and c1, these to a and c, and those
  // to b and d.
  expect(test.family.resolve('panel').taskIds).toEqual(new Set(['a', 'b', 'c', 'd']))
  // The first step adds d. The second finds c, which is new but beyond the cap, so it is left out
  // and reported.
  expect(reachFamily(test.db, [{ kind: 'session', id: 'd1' }], { depthCap: 1 })).toMatchObject({
    taskIds: new Set(['d']),
    reachedCap: true,
  })
})

test('a preview tells what each side gains or loses, and its fingerprint follows the graph', () => {
  using test = openFamilies()
  const { family } = test
  const a = { kind: 'task', id: 'a' } as const
  // From a, the reach grows from a and b to all four tasks. Without a and c, the two tasks
  // concerned, d is the gain; seen from c it is b.
  const asked = family.preview(a, 'c', true)
  expect(asked).toMatchObject({ adopterGains: ['d'], targetGains: ['b'], adopterLoses: [], staysVia: null })
  expect(family.preview({ kind: 'session', id: 'a1' }, 'c', true)).toMatchObject({
    adopterGains: ['d'],
    targetGains: [],
  })
  expect(family.preview(a, 'b', false)).toMatchObject({ adopterLoses: [], staysVia: { edge: 'created-from' } })

  const adoption = family.adopt(a, 'c', 'a1')
  // The way leads from d1 over d, c, a and b to b1.
  expect(family.resolve('d1').sessionIds).toContain('b1')
  // With the adoption in place, adopting again gains nothing, so the effects differ from those
  // asked for.
  expect(family.preview(a, 'c', true).fingerprint).not.toBe(asked.fingerprint)
  expect(family.preview(a, 'c', false)).toMatchObject({ adopterLoses: ['d'], targetLoses: ['b'], staysVia: null })
  family.drop(adoption.id)
  expect(family.preview(a, 'c', true).fingerprint).toBe(asked.fingerprint)
})
