/*
 * Sends a prompt through the port to a session whose agent is scripted to need a sign-in. The
 * prompt must be pending exactly once, and the answer must call it queued and give the reason in a
 * hint.
 */
import { expect, test } from 'vitest'
import { openTestManager, scripted } from '#backend/agents/sessions/manager/testing/test-manager.ts'
import type { CreationParts } from './creation-parts.ts'
import { createTaskCreationPort } from './task-creation-port.ts'

test('a prompt for a session that cannot start is told to wait, or its sender would send it twice', async () => {
  const { manager, db, folder } = openTestManager({ script: { needsSignIn: true } })
  const at = new Date().toISOString()
  db.saveSessionMetadata({ id: 's', adapterId: scripted, createdAt: at, lastActiveAt: at, worktreePath: folder })
  // The cast allows a port with only the two parts that this test sets up.
  const port = createTaskCreationPort({ db, agent: manager } as unknown as CreationParts)
  const answer = await port.sessionPrompt('caller', 's', { message: 'say hello' })
  expect(db.getSessionPendingPrompts('s')).toMatchObject([{ text: 'say hello' }])
  expect(answer).toMatchObject({ promptDelivery: 'queued', hint: expect.stringContaining('requires authentication') })
})
