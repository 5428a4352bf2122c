/*
 * Checks what pages are told of sessions, from two sides. The first test feeds the projection
 * hand-made lookups, so it needs no manager. The others open a test manager, write rows or start
 * scripted agents, and read the records back through the manager's own methods or the database.
 * Each test opens its own manager, so no rows carry over between them.
 */
import { expect, test } from 'vitest'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import { noInbox } from '../testing/quiet-ports.ts'
import { openTestManager, scripted } from '../testing/test-manager.ts'
import { refuseResumeOnlyPrompt } from './resume-only.ts'
import { createSessionProjection, type SessionProjectionLookups } from './session-projection.ts'
import { nothingObserved } from '../testing/quiet-ports.ts'

const at = '2026-01-01T00:00:00.000Z'
/**
 * The least that these tests store for a session. It names no `lastState`, so tests that need one
 * add it.
 */
const row = { adapterId: scripted, createdAt: at, lastActiveAt: at, worktreePath: '/' }
const retry = { phase: 'pending', attempt: 1, maxAttempts: 3, nextRetryAt: at } as const
const ended = { reason: 'stopped', tries: 2, at } as const

test('a record tells of the retry that is to come, or else of the last one that ended', () => {
  // Both retry lookups answer at once, which real sessions need not do, to show that the pending
  // one wins.
  const lookups: SessionProjectionLookups = {
    uiOffer: () => undefined,
    authRecovered: () => false,
    launchObstacles: () => undefined,
    stampWindDown: (record) => ({ ...record, stopping: true }),
    turnRetry: () => retry,
    turnRetryEnded: () => ended,
    unseen: () => true,
    liveTouchedWorktrees: () => ['w'],
    getAdapterMap: () => new Map(),
    inbox: noInbox,
    approvals: { awaitingApprovalOf: () => undefined },
    limitHeld: () => false,
    limitWaiting: () => undefined,
    limitOutcome: () => undefined,
  }
  const context = { resumeCopy: { selectable: false, switchable: false }, heldLimitContinues: () => new Map() }
  const base = { id: 's' } as SessionRecord
  const live = createSessionProjection(lookups).compose(base, { ...context, live: true })
  expect(live).toMatchObject({ turnRetry: retry, unseen: true, stopping: true, touchedWorktreeIds: ['w'] })
  expect(live).not.toHaveProperty('turnRetryEnded')
  // With no pending retry, the same lookups let the ended one through.
  const rested = createSessionProjection({ ...lookups, turnRetry: () => undefined })
  expect(rested.compose(base, { ...context, live: true })).toMatchObject({ turnRetryEnded: ended })

  // A stored record takes its ended retry from the row, not from the lookup. The expected value
  // has no `phase`, because the projection strips it.
  const stored = { turnRetry: { phase: 'ended', ...ended }, touchedWorktreeIds: [] } as never
  const record = rested.compose(base, { ...context, row: stored })
  expect(record.turnRetryEnded).toEqual(ended)
  // The lookup still answers true for `unseen`, but only live records get that mark.
  expect(record).not.toHaveProperty('unseen')
})

test('lists show each session once, and none of archived tasks', async () => {
  const outside = { id: 'outside', external: true } as SessionRecord
  // `both` is observed outside and also has a row below, so it could be listed twice. The fake
  // records have no state, which is how the expectations tell the outside version from the stored
  // one.
  const observed = { ...nothingObserved, listSessions: () => [outside, { ...outside, id: 'both' }] }
  const { manager, context, db, folder } = openTestManager({ options: { observed } })
  const task = db.createTask({ name: 'Task', prompt: '' })
  for (const id of ['ended', 'stopped', 'both']) db.saveSessionMetadata({ ...row, id })
  // The second save under the same id replaces the state of the first, so `stopped` is listed
  // once, as `terminated`.
  db.saveSessionMetadata({ ...row, id: 'stopped', lastState: 'terminated' })
  db.saveSessionMetadata({ ...row, id: 'archived', archived: true })
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder, taskId: task.id })
  const list = () => manager.listSessions().map(({ id, state }) => [id, state])
  const others = [
    ['ended', 'disconnected'],
    ['stopped', 'terminated'],
    ['outside', undefined],
    ['both', undefined],
  ]
  // The order is part of the check: live sessions first, then stored rows, then those outside.
  // `both` appears only among the last, with an undefined state.
  expect(list()).toEqual([[sessionId, 'initialized'], ...others])
  expect(manager.listTaskSessions(task.id).map(({ id }) => id)).toEqual([sessionId])
  // Only the event is sent and the task's row is left alone, so the list must follow what the
  // event says.
  context.events.emit('task-rows-changed', [{ id: task.id, status: 'archived' } as TaskSummary])
  expect(list()).toEqual(others)
  // A lookup by id doesn't ask about the task, so the live session is still found although no list
  // shows it. An archived row is not found either way.
  expect([manager.findSessionRecord(sessionId)?.id, manager.findSessionRecord('archived')]).toEqual([
    sessionId,
    undefined,
  ])
})

test('a worktree is free once the stops that are under way have ended', async () => {
  const { manager, folder } = openTestManager()
  const start = () => manager.startSession({ adapterId: scripted, worktreePath: folder, worktreeId: 'w' })
  const [stays, goes] = [await start(), await start()]
  expect(manager.getLiveSessionsForWorktree('w', null)).toHaveLength(2)
  // Not awaited here, so the stop is still under way when the next call asks. That call must wait
  // for it and then name only the session that stays.
  const stopped = manager.stopSession(goes.sessionId)
  const records = await manager.sessionsStillInWorktree('other', folder)
  expect(records.map(({ id }) => id)).toEqual([stays.sessionId])
  // Waits so that the stop can't outlive the test.
  await stopped
})

test('an error about an unknown account ends when the account is known', () => {
  const { manager, db } = openTestManager()
  const lastTerminalError = { code: 'account_unknown', message: 'whose?' } as const
  db.saveSessionMetadata({ ...row, id: 's', accountUnknown: true, lastTerminalError })
  expect(manager.findSessionRecord('s')).toMatchObject({ state: 'errored', lastError: { code: 'account_unknown' } })
  // Only the flag changes, yet the error must vanish from the record and from the row as well.
  db.updateSessionMetadata('s', { accountUnknown: false })
  expect(manager.findSessionRecord('s')).not.toHaveProperty('lastError')
  expect(db.getSessionMetadata('s')).not.toHaveProperty('lastTerminalError')
})

test('a prompt to a session that only resumes by hand is refused in a way that gives it back', () => {
  const { context, db } = openTestManager()
  db.saveSessionMetadata({ ...row, id: 's' })
  // The `stopped` given here is the reason for the log; the wire carries `resume_required`
  // instead.
  const refusal = refuseResumeOnlyPrompt(context, db.getSessionMetadata('s')!, 'stopped')
  expect(refusal.toWire()).toMatchObject({ code: 'prompt_not_sent', data: { reason: 'resume_required' } })
})

test('a session that rests tells how full its context was', async () => {
  const { manager, context, db, folder, settled } = openTestManager()
  const usage = { sessionUpdate: 'usage_update', used: 20, size: 100 } as const
  db.saveSessionMetadata({ ...row, id: 'ended' })
  const agentSaid = (update: object) => ({ type: 'session_update', update }) as SessionUpdate
  // Two reports are stored, with 20 and then 40 used, so the expected 40 shows that the later one
  // counts.
  for (const update of [agentSaid(usage), agentSaid({ ...usage, used: 40 })])
    db.appendSessionUpdate('ended', update, at)
  // The last update is no usage report, so the lookup has to see past it.
  db.appendSessionUpdate('ended', { type: 'turn_complete', stopReason: 'end_turn' }, at)
  expect(manager.findSessionRecord('ended')?.lastUsage).toMatchObject({ used: 40 })

  const initialPrompt = promptOf({ do: 'update', update: usage })
  const { sessionId } = await manager.startSession({ adapterId: scripted, worktreePath: folder, initialPrompt })
  await settled(sessionId, 'unread')
  expect(manager.findSessionRecord(sessionId)).toMatchObject({ usage })
  await context.live.acp.get(sessionId)!.terminate()
  // Once the object is gone, the same id leads to the stored record, where the usage is called
  // `lastUsage` instead of `usage`.
  context.live.acp.delete(sessionId)
  expect(manager.findSessionRecord(sessionId)).toMatchObject({ lastUsage: usage })
})
