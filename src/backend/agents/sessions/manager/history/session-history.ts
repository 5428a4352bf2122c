import type {
  SessionHistoryAround,
  SessionHistoryEarlier,
  SessionHistoryPage,
  SessionHistorySince,
} from '#common/session/stream.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export async function getSessionHistory(
  { db, live }: ManagerContext,
  id: string,
  since?: SessionHistorySince,
  _options?: { budgetBytes?: number },
): Promise<SessionHistoryPage> {
  const chat = live.acp.get(id)
  const stored = () => {
    const log = db.getSessionUpdates(id).map(({ update, at }, index) => ({ seq: index + 1, update, at }))
    return { epoch: db.getSessionUpdateLogId(id) ?? id, lastSeq: log.length, log }
  }
  const { epoch, lastSeq, log } = chat ? chat.updates.snapshot() : stored()
  const sinceSeq = since?.epoch === epoch ? since.sinceSeq : 0
  return { epoch, lastSeq, updates: log.slice(sinceSeq), baseSeq: sinceSeq }
}

export async function getSessionHistoryEarlier(
  _context: ManagerContext,
  _id: string,
  _before: SessionHistoryEarlier,
): Promise<SessionHistoryPage> {
  return unfinished('getSessionHistoryEarlier')
}

export async function getSessionHistoryAround(
  _context: ManagerContext,
  _id: string,
  _request: { around?: SessionHistoryAround; later?: SessionHistoryAround; budgetBytes?: number },
): Promise<SessionHistoryPage> {
  return unfinished('getSessionHistoryAround')
}

export async function getSubagentHistory(
  _context: ManagerContext,
  _id: string,
  _toolCallId: string,
  _before?: SessionHistoryEarlier,
  _options?: { budgetBytes?: number },
): Promise<SessionHistoryPage> {
  return unfinished('getSubagentHistory')
}

/** Where the usual read gives only the end. */
export async function readWholeTranscript(_context: ManagerContext, _id: string): Promise<SessionHistoryPage> {
  return unfinished('readWholeTranscript')
}
