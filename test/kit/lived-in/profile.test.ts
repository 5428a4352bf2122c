/*
 * Furnishes a test back end at the default size and compares the sets of statuses and states found
 * in it with the full lists.
 */
import { expect, test } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { furnishProfile } from './profile.ts'

test('a lived-in profile has tasks of every status, and sessions in every state of rest', async () => {
  const { root } = openTestBackend()
  using _profile = await furnishProfile(root)
  const statuses = new Set(root.db.listTaskSummaries().map(({ status }) => status))
  const states = new Set((await root.handlers.agent.listSessions()).map(({ state }) => state))
  const runs = await root.aiTriggers.listAutomationRuns(100, [])
  // Everything is read before the shutdown and compared after it, so a failed expectation leaves
  // no session running. The profile is disposed last, when the scope ends.
  await root.shutdown({ endSessions: true })
  expect(new Set(runs.map(({ status }) => status))).toEqual(new Set(['done', 'failed', 'dismissed', 'expired']))
  expect(statuses).toEqual(new Set(['active', 'on-hold', 'archived']))
  expect(states).toEqual(new Set(['running', 'waiting', 'unread', 'idle', 'errored', 'terminated', 'disconnected']))
})
