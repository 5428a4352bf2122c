/*
 * Starts a worktree update without waiting for it, and records a status message for the session if
 * the update reports that something moved. The caller gets the handle at once and can abandon it,
 * for example when the launch fails; it is undefined when no update was started.
 */
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { CatchUpRequest } from '../ports/session-places.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

const notes = {
  'before-start': 'Orvane brought the worktree up to date as the agent started, and its files have changed.',
  'before-resume': 'Orvane brought the worktree up to date while the session rested, and its files have changed.',
} as const

/** Brings the session's worktree up to date while its agent starts, and says so when that changed something. */
export function startCatchUp(
  { catchUpWorktree, logger, operations, places, stream }: ReconnectingRoom,
  row: SessionMetadata,
  { fetchIntent }: { fetchIntent: unknown },
  note: CatchUpRequest['note'],
): { abandon(): void } | undefined {
  const { id: sessionId, taskId, repoId, worktreePath } = row
  const catchUp = catchUpWorktree({
    sessionId,
    ...(taskId && { taskId }),
    repoId,
    worktreeId: places.normalizeWorktreeId(repoId, row.worktreeId, worktreePath),
    worktreePath,
    fetchIntent,
    note,
  })
  // Nobody awaits this chain, so a failure is logged here and does not disturb the launch.
  catchUp?.outcome
    .then(({ moved }) => {
      // The outcome can arrive after the session was deleted, and then nothing may be recorded for
      // it.
      if (!moved || operations.isDeleted(sessionId)) return
      stream.recordUpdates(sessionId, [{ type: 'status', state: 'idle', message: notes[note] }])
    })
    .catch((err: unknown) => logger.warn('a worktree was not brought up to date', { sessionId, err }))
  return catchUp
}
