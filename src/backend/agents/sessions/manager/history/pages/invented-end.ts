import { abandonmentOf } from '#backend/agents/sessions/tracking/request-marks.ts'
import type { TurnClosedUpdate } from '#common/session/updates.ts'
import { closedEpoch, endsLike } from '../closing-entry.ts'
import { openRequestsAt } from './open-entries.ts'
import type { PagedLog } from './paged-log.ts'

/**
 * Adds an end to a log whose session can't end by itself any more: settles its open requests, and the turn that it was
 * in.
 */
export function withInventedEnd(log: PagedLog, closing: TurnClosedUpdate): PagedLog {
  const count = log.index.rows.length
  const [last] = count > 0 ? log.read([count]) : []
  if (!last) return log
  const isClosed = endsLike(last.update, closing)
  const settled = openRequestsAt(log, count).map(({ request }) => abandonmentOf(request!))
  const updates = [...settled, ...(isClosed ? [] : [closing])]
  if (updates.length === 0) return log
  const epoch = `${log.epoch}~${count}`
  return {
    ...log,
    epoch: isClosed ? epoch : closedEpoch(epoch, closing),
    tail: updates.map((update, place) => ({ seq: count + place + 1, update, at: null })),
  }
}
