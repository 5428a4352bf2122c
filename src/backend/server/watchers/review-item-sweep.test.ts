/*
 * Checks when the two sweeping steps run, using stubs that count their calls, real events and a
 * real test database. The database is closed before the subscription is stopped, to show that
 * later events then do nothing.
 */
import { expect, test, vi } from 'vitest'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { sweepReviewItemAttachments } from './review-item-sweep.ts'

test('review comments are swept at the start and whenever sessions change, until the database closes', () => {
  using stored = openTestDatabase()
  const { logger } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  // Calls the predicate for a session that does not exist, so that the metadata lookup really runs
  // against the database.
  const sweepRetiredAttachments = vi.fn<(isLive: (id: string) => boolean) => void>((isLive) => void isLive('gone'))
  const followWorktrees = vi.fn<() => void>()
  const stop = sweepReviewItemAttachments(events, stored.database, { sweepRetiredAttachments, followWorktrees }, logger)
  events.emit('sessions-changed', [])
  events.emit('archived-sessions-changed', {})
  // One run at the start and one for each of the two session events.
  expect(sweepRetiredAttachments).toHaveBeenCalledTimes(3)
  events.emit('task-resources-changed', { taskId: 't' })
  // One run at the start and one for the changed task resources; the session events do not add to
  // it.
  expect(followWorktrees).toHaveBeenCalledTimes(2)
  stored.database.close()
  events.emit('sessions-changed', [])
  expect(sweepRetiredAttachments).toHaveBeenCalledTimes(3)
  stop()
})
