import { expect, test, vi } from 'vitest'
import { openTestBackend } from '../testing/test-backend.ts'
import { sweepReviewItemAttachments } from './review-item-sweep.ts'

test('review comments are swept at the start and whenever sessions change, until the database closes', async () => {
  const { root } = openTestBackend()
  const sweepRetiredAttachments = vi.fn<(isLive: (id: string) => boolean) => void>((isLive) => void isLive('gone'))
  const stop = sweepReviewItemAttachments(root.events, root.db, { sweepRetiredAttachments }, root.logger)
  root.events.emit('sessions-changed', [])
  root.events.emit('archived-sessions-changed', {})
  expect(sweepRetiredAttachments).toHaveBeenCalledTimes(3)
  root.db.close()
  root.events.emit('sessions-changed', [])
  expect(sweepRetiredAttachments).toHaveBeenCalledTimes(3)
  stop()
})
