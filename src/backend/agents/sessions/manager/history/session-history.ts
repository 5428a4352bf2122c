import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { isTextOrNull } from '#common/json/checks.ts'
import type {
  SequencedUpdate,
  SessionHistoryAround,
  SessionHistoryEarlier,
  SessionHistoryPage,
  SessionHistorySince,
} from '#common/session/stream.ts'
import { takeOverTerminalTurns } from '../records/terminal-turns.ts'
import { appendClosingEntry, closingEntryFor } from './closing-entry.ts'
import type { HistoryRoom } from './history-room.ts'
import { withInventedEnd } from './pages/invented-end.ts'
import { readPage, readSubagentPage, type HistoryRequest, type PageOptions } from './pages/log-pages.ts'
import { StoredLogMovedError, type PagedLog } from './pages/paged-log.ts'
import {
  readOutsideTranscript,
  readStoredTranscript,
  readTranscriptToItsBeginning,
  tryToProveAccount,
} from './transcript-history.ts'

const defaultBudgetBytes = 1_048_576

/**
 * Reads the history. With a budget, the answer is a page of at most that size; without one it is everything, or
 * everything since.
 */
export function getSessionHistory(
  room: HistoryRoom,
  id: string,
  since?: SessionHistorySince,
  options: { budgetBytes?: number } = {},
): Promise<SessionHistoryPage> {
  const request = { since: Number.isFinite(since?.sinceSeq) ? since : undefined }
  return readHistory(room, id, request, validBudget(options.budgetBytes))
}

/** Reads the page that ends with a row. */
export function getSessionHistoryEarlier(
  room: HistoryRoom,
  id: string,
  before: SessionHistoryEarlier,
): Promise<SessionHistoryPage> {
  const request = { earlier: Number.isFinite(before.beforeSeq) ? before : undefined }
  return readHistory(room, id, request, validBudget(before.budgetBytes) ?? defaultBudgetBytes)
}

/** Reads the page around a stored row, or the one after a row. Any other request is answered with the latest page. */
export function getSessionHistoryAround(
  room: HistoryRoom,
  id: string,
  { around, later, budgetBytes }: { around?: SessionHistoryAround; later?: SessionHistoryAround; budgetBytes?: number },
): Promise<SessionHistoryPage> {
  const request: HistoryRequest = {}
  if (around && 'rowId' in around && Number.isSafeInteger(around.rowId) && isTextOrNull(around.logId)) {
    request.around = around
  }
  if (later && 'afterSeq' in later && Number.isFinite(later.afterSeq)) request.later = later
  const budget = budgetBytes ?? around?.budgetBytes ?? later?.budgetBytes
  return readHistory(room, id, request, validBudget(budget) ?? defaultBudgetBytes)
}

/** Reads what the subagent of a tool call did, as much of the end as the budget allows. */
export async function getSubagentHistory(
  room: HistoryRoom,
  id: string,
  toolCallId: string,
  before?: SessionHistoryEarlier,
  options: { budgetBytes?: number } = {},
): Promise<SessionHistoryPage> {
  const { live, storedLogs } = room
  await storedLogs.prepare(id)
  const budgetBytes = validBudget(options.budgetBytes) ?? validBudget(before?.budgetBytes) ?? defaultBudgetBytes
  const chat = live.acp.get(id)
  const log = (chat && openLiveLog(room, chat)) ?? openStoredLog(room, id)
  if (!log) return noHistory
  const cursor = Number.isFinite(before?.beforeSeq) ? before : undefined
  return readSubagentPage(log, toolCallId, cursor, pageOptions(room, id, budgetBytes))
}

/** Reads all of a transcript, of which the usual read gives only the end. */
export async function readWholeTranscript(room: HistoryRoom, id: string): Promise<SessionHistoryPage> {
  const usual = await getSessionHistory(room, id)
  if (!usual.transcriptTruncated) return usual
  return (await readTranscriptToItsBeginning(room, id)) ?? getSessionHistory(room, id)
}

const validBudget = (bytes: number | undefined) =>
  typeof bytes === 'number' && Number.isFinite(bytes) && bytes > 0 ? bytes : undefined

const noHistory: SessionHistoryPage = { epoch: null, lastSeq: 0, updates: [] }

async function readHistory(
  room: HistoryRoom,
  id: string,
  request: HistoryRequest,
  budgetBytes: number | undefined,
): Promise<SessionHistoryPage> {
  const { db, live } = room
  try {
    return await readIndexedHistory(room, id, request, budgetBytes)
  } catch (err) {
    if (!explainUnsaved(err)) throw err
    // Pages need the log's index, which can't be brought up to date while nothing can be saved. The whole log can still be read.
    const snapshot = live.acp.get(id)?.updates.snapshot()
    return wholeLog(
      snapshot ?? { epoch: db.getSessionUpdateLogId(id) ?? 'rows:unindexed', log: readRows(room, id) },
      request.since,
    )
  }
}

const readRows = ({ db }: HistoryRoom, id: string): SequencedUpdate[] =>
  db.getSessionUpdates(id).map(({ update, at }, place) => ({ seq: place + 1, update, at }))

async function readIndexedHistory(
  room: HistoryRoom,
  id: string,
  request: HistoryRequest,
  budgetBytes: number | undefined,
): Promise<SessionHistoryPage> {
  const { db, feeds, live, storedLogs } = room
  const resting = live.has(id) ? undefined : db.getSessionMetadata(id)
  if (resting) await takeOverTerminalTurns(room, resting)
  await storedLogs.prepare(id)
  const row = live.has(id) ? undefined : db.getSessionMetadata(id)
  if (row) await tryToProveAccount(room, row)

  const chat = live.acp.get(id)
  if (chat) {
    const log = budgetBytes === undefined ? undefined : openLiveLog(room, chat)
    return log
      ? readPage(log, request, pageOptions(room, id, budgetBytes))
      : wholeLog(chat.updates.snapshot(), request.since)
  }
  await feeds.settlePreviewStart(id)
  const feed = await feeds.feedOf(id)?.history()
  if (feed) {
    const { transcriptStatus, transcriptTruncated } = feed
    return { ...wholeLog(feed, request.since), transcriptStatus, transcriptTruncated }
  }
  return (
    (await readOutsideTranscript(room, id)) ??
    (await readStoredTranscript(room, id)) ??
    readStoredLog(room, id, request, budgetBytes)
  )
}

function pageOptions({ logger }: HistoryRoom, sessionId: string, budgetBytes = Infinity): PageOptions {
  return {
    budgetBytes,
    onLargeClosure: (closure) =>
      logger.debug('a page of history needs much of what came before', { sessionId, ...closure }),
  }
}

/**
 * Opens the log of a live session. Undefined when its updates differ from the stored rows, so that the stored index
 * doesn't describe them.
 */
function openLiveLog({ storedLogs }: HistoryRoom, chat: AcpAgentSession): PagedLog | undefined {
  const { epoch, lastSeq, log } = chat.updates.snapshot()
  const stored = storedLogs.open(chat.id)
  if (stored.index.rows.length !== lastSeq) return undefined
  return { ...stored, epoch, read: (rows) => rows.map((row) => log[row - 1]!) }
}

/** Opens the stored log of a session; undefined when nothing is stored. */
function openStoredLog(room: HistoryRoom, id: string): PagedLog | undefined {
  const stored = room.storedLogs.open(id)
  if (stored.index.rows.length === 0) return undefined
  const closing = closingEntryFor(room, id)
  return closing ? withInventedEnd(stored, closing) : stored
}

function readStoredLog(
  room: HistoryRoom,
  id: string,
  request: HistoryRequest,
  budgetBytes: number | undefined,
): SessionHistoryPage {
  const { logger, storedLogs } = room
  try {
    const log = openStoredLog(room, id)
    return log ? readPage(log, request, pageOptions(room, id, budgetBytes)) : noHistory
  } catch (err) {
    if (!(err instanceof StoredLogMovedError)) throw err
    logger.warn('a log can only be read as a whole', { sessionId: id, err })
    const log = readRows(room, id)
    const page = wholeLog({ epoch: storedLogs.open(id).epoch, log }, request.since)
    return appendClosingEntry(page, closingEntryFor(room, id))
  }
}

function wholeLog(
  { epoch, log }: { epoch: string | null; log: readonly SequencedUpdate[] },
  since: SessionHistorySince | undefined,
): SessionHistoryPage {
  const sinceSeq = since?.epoch === epoch ? Math.max(0, Math.floor(since.sinceSeq)) : 0
  return { epoch, lastSeq: log.at(-1)?.seq ?? 0, updates: log.filter(({ seq }) => seq > sinceSeq) }
}
