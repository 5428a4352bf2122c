/*
 * Saves, replaces, clears and lists uncertain prompts over HTTP, for a session that exists only as
 * a database row, and at last looks into the data folder itself.
 */
import { readdirSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openAgentPage } from './testing/test-agent-page.ts'

test('a prompt that may not have arrived is kept until a page lets go of it, or its session goes', async () => {
  const { ask, request, root, folder } = await openAgentPage()
  const at = '2026-01-01T00:00:00.000Z'
  root.db.saveSessionMetadata({ id: 's', adapterId: 'custom:a', createdAt: at, lastActiveAt: at, worktreePath: folder })
  const path = '/agent/terminal-submission-recovery'
  const save = (attemptId: string, replacesAttemptId?: string) =>
    ask(path, { sessionId: 's', attempt: { attemptId, text: 'Fix it', outcome: 'uncertain' }, replacesAttemptId })
  const list = () => ask<{ attemptId: string }[]>(`${path}?sessionId=s`)

  await save('one')
  // Names `one` as replaced, so the list holds `two` in its stead, followed by `three`.
  await save('two', 'one')
  await save('three')
  expect(await list()).toEqual(
    ['two', 'three'].map((attemptId) => ({ attemptId, text: 'Fix it', outcome: 'uncertain' })),
  )
  // Lacks a text and an outcome, so the schema refuses it and the list doesn't change.
  expect(await request(path, { sessionId: 's', attempt: { attemptId: 'x' } })).toMatchObject({ status: 400 })
  await request(path, { sessionId: 's', attemptId: 'two' }, 'DELETE')
  expect(await list()).toMatchObject([{ attemptId: 'three' }])
  await request('/agent/session', { sessionId: 's' }, 'DELETE')
  // `three` was still kept before the session was deleted, so its file must have gone with the
  // session.
  expect(readdirSync(`${folder}/data/terminal-submissions`)).toEqual([])
}, 60_000)
