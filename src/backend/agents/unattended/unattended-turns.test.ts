/*
 * Tests how turns and the queue share a single place, against a test database. The first test
 * holds the place with one session and frees it in four ways; the second replaces the turns object
 * while a session is still running.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { createUnattendedQueue } from './unattended-queue.ts'
import { createUnattendedTurns } from './unattended-turns.ts'

function openTurns() {
  const { database: db, ...stored } = openTestDatabase()
  const queue = createUnattendedQueue({ background: new AbortController().signal, maxAgents: 1 })
  const waiting = new Set<string>()
  // Each call builds new turns on the same database and queue, as a restart would find the stored
  // notes.
  const open = () => createUnattendedTurns({ db, queue, waitsForItems: (id) => waiting.has(id), turnGraceMs: 60_000 })
  const turns = open()
  onTestFinished(() => {
    turns.dispose()
    stored[Symbol.dispose]()
  })
  return { turns, queue, waiting, open }
}

test.each([
  {
    when: 'it waits for that one',
    free: ({ waiting, queue }: ReturnType<typeof openTurns>) => (waiting.add('starter'), queue.look()),
  },
  {
    when: 'it asks a person',
    free: ({ turns }: ReturnType<typeof openTurns>) => turns.stateChanged('starter', 'waiting'),
  },
  { when: 'a person goes on with it', free: ({ turns }: ReturnType<typeof openTurns>) => turns.letGo('starter') },
  {
    when: 'its turn is over',
    free: ({ turns }: ReturnType<typeof openTurns>) => turns.stateChanged('starter', 'unread'),
  },
])('an agent makes room for the one that it has started when $when', ({ free }) => {
  const opened = openTurns()
  const { turns } = opened
  turns.follow('starter')
  turns.stateChanged('starter', 'running')
  // The callback asks again whenever it is called. The queue calls it synchronously from `look`,
  // so the result can be checked right after `free`.
  const onTurn = vi.fn<() => boolean>((): boolean => turns.begin('helper', 'prompt', onTurn))
  expect([turns.begin('helper', 'prompt', onTurn), turns.waitsFor('helper')]).toEqual([false, expect.any(String)])
  free(opened)
  expect(onTurn).toHaveReturnedWith(true)
  expect(turns.waitsFor('helper')).toBeUndefined()
})

test('an agent that outlives the back end keeps its place', () => {
  const { turns, open } = openTurns()
  turns.follow('one')
  turns.stateChanged('one', 'running')
  // Disposing ends the counting but leaves the stored note. The next turns object follows the
  // session from that note, and its fresh grace period keeps the only place taken.
  turns.dispose()
  const next = open()
  onTestFinished(() => next.dispose())
  expect(next.begin('other', 'prompt', () => {})).toBe(false)
})
