/*
 * Turns the transcripts that agent programs write into pages of session history. Each reader finds
 * the source for a session, reads it through the transcript port and adds the closing entry;
 * undefined means that the caller must go on to its next source or keep the usual page. Reading to
 * the beginning also proves whose conversation it is and repeats that check around its waits,
 * because the account or the conversation can change meanwhile.
 */
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { SessionHistoryPage } from '#common/session/stream.ts'
import type { TranscriptRead, TranscriptSource, TranscriptFiles } from '../ports/transcript-files.ts'
import { proveAccount, storedTranscriptOf } from '../records/stored-conversation.ts'
import { isUnconfirmedImport } from '../records/stored-record.ts'
import { appendClosingEntry, closingEntryFor } from './closing-entry.ts'
import type { HistoryRoom } from './history-room.ts'
import { captureSourceIdentity, isPlatformSessionId, transcriptSourceOf } from './transcript-source.ts'

/** Reads a conversation that runs outside of Orvane. */
export async function readOutsideTranscript(room: HistoryRoom, id: string): Promise<SessionHistoryPage | undefined> {
  const { db, launching, observed, transcripts } = room
  const outside = observed.getSessionByOrvaneId(id)
  const adapter = outside && launching.getAdapterMap().get(outside.adapterId)
  if (!outside || !adapter?.externalTranscripts) return undefined
  const { adapterId, platformSessionId, cwd, accountId, transcriptPath, retainedConversationScope } = outside
  const row = db.getSessionMetadata(id)
  // A stored row may describe another conversation than the one observed; its resume source is
  // passed on only if adapter and handle both match.
  const isOfRow = row?.adapterId === adapterId && row.resumeHandle === platformSessionId
  const read = await transcripts.read({
    adapterId,
    platformSessionId,
    cwd,
    accountId,
    transcriptPath,
    ...(isOfRow && { resumeSource: row.resumeSource }),
    ...(adapter.conversationStore && { conversationScope: retainedConversationScope }),
  })
  return toPage(room, id, read)
}

/**
 * Reads the transcript of a session that has no log of its own: one that was taken over from an agent program, or runs
 * in a terminal.
 */
export async function readStoredTranscript(room: HistoryRoom, id: string): Promise<SessionHistoryPage | undefined> {
  const { db, launching, live, logger, transcripts } = room
  const row = db.getSessionMetadata(id)
  const terminal = live.terminal.get(id)
  // A single stored update is enough to turn the transcript down: the caller then answers from the
  // session's own log. So does a terminal that is attached and not errored.
  if (!row || (terminal && terminal.state !== 'errored') || db.hasSessionUpdates(id)) return undefined
  const terminalOwned = row.strategy === 'terminal' || row.terminalId !== undefined
  // A terminal session is held back while its fork is pending. Any other one qualifies only as an
  // unconfirmed import that isn't live.
  if (terminalOwned ? row.forkPending : live.has(id) || !isUnconfirmedImport(row)) return undefined
  const { adapterId, accountId, conversationScope, resumeHandle, worktreePath: cwd } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  if (!isPlatformSessionId(resumeHandle) || !adapter?.externalTranscripts) return undefined
  const currentScope = launching.accounts.conversationScope(adapterId, accountId)
  // A row without a scope counts as a mismatch too. The answer is a page and not undefined, so the
  // caller stops here and can show that the history is unreadable.
  if (adapter.conversationStore && (!conversationScope || conversationScope !== currentScope)) {
    return { epoch: null, lastSeq: 0, updates: [], transcriptStatus: 'unreadable' }
  }
  const read = await transcripts.read(storedTranscriptOf(row, resumeHandle))
  const { transcriptStatus: status } = read
  // Only logged: the page is still built and carries the status.
  if (status !== 'ok') {
    const place = { cwd, accountId, resumeHandle }
    logger.info('transcript file history unavailable', { sessionId: id, adapterId, status, terminalOwned, ...place })
  }
  return toPage(room, id, read)
}

/**
 * Reads a transcript to its beginning. Undefined when that gives no more than the usual page, or when the session went
 * on to another conversation.
 */
export async function readTranscriptToItsBeginning(
  room: HistoryRoom,
  id: string,
): Promise<SessionHistoryPage | undefined> {
  const { db, launching, logger, observed, transcripts } = room
  const outside = observed.getSessionByOrvaneId(id)
  // This stands outside the `try`, so an account that can't be proven here fails the whole
  // request. A check that fails later, during the read, is caught below and leads back to the
  // usual page.
  const assertCurrent = outside
    ? await proveOutside(room, id, launching.getAdapterMap().get(outside.adapterId)?.conversationStore !== undefined)
    : await proveStored(room, db.getSessionMetadata(id))
  const source = transcriptSourceOf(room, id)
  if (!source) return undefined
  // Nothing is awaited since the source was taken, so both describe the same state of the session.
  const isSameSource = captureSourceIdentity(room, id)
  try {
    const read = await readWhole(transcripts, source, assertCurrent)
    // On undefined, `readWholeTranscript` reads the usual page anew, which then belongs to the
    // conversation that the session has now.
    if (!isSameSource()) return undefined
    if (read?.transcriptStatus === 'ok') return toPage(room, id, read)
    if (read) {
      const status = read.transcriptStatus
      logger.warn('whole transcript read unavailable; serving the trailing window', { sessionId: id, status })
    }
  } catch (err) {
    const { code } = err as NodeJS.ErrnoException
    logger.warn('whole transcript read failed; serving the trailing window', { sessionId: id, code })
  }
  return undefined
}

/**
 * The check throws when the account is no longer the proven one. It runs again after each wait, so
 * that no path is read and no content handed out on the strength of an outdated proof.
 */
async function readWhole(
  transcripts: TranscriptFiles,
  source: TranscriptSource,
  assertCurrent: () => void,
): Promise<TranscriptRead | undefined> {
  assertCurrent()
  const path = await transcripts.locate(source)
  assertCurrent()
  if (path === undefined) return undefined
  const read = await transcripts.readWhole(source, path)
  assertCurrent()
  return read
}

type Check = () => void

/**
 * Proves the account of a conversation that runs outside. One in an account's store is read only while it is known
 * whose it is.
 */
async function proveOutside(
  { observed, proveConversation }: HistoryRoom,
  id: string,
  hasStore: boolean,
): Promise<Check> {
  if (!hasStore) return () => {}
  const proof = await proveConversation(id, observed.getSessionByOrvaneId(id)?.platformSessionId ?? '')
  if (!proof) throw new SessionAccountUnknownError()
  proof.assertCurrent()
  return () => proof.assertCurrent()
}

async function proveStored(room: HistoryRoom, row: SessionMetadata | undefined): Promise<Check> {
  // Without a row there is no account that could change.
  if (!row) return () => {}
  await tryToProveAccount(room, row)
  const accountOf = () => room.db.getSessionMetadata(row.id)?.accountId
  // Taken after the attempt to prove the account, so that an account found by it is the one to
  // compare with and doesn't count as a change. Each check reads the row afresh, as `row` is only
  // a snapshot.
  const accountId = accountOf()
  return () => {
    if (accountOf() !== accountId) throw new SessionAccountUnknownError()
  }
}

/**
 * Tries to find out the account of a conversation. If that fails, nothing is lost: the history then says that it can't
 * be read.
 */
export async function tryToProveAccount(room: HistoryRoom, row: SessionMetadata): Promise<void> {
  const { db, logger } = room
  // A session with updates of its own is shown from its log, so its transcript's account doesn't
  // matter here.
  if (!row.accountUnknown || db.hasSessionUpdates(row.id)) return
  try {
    await proveAccount(room, row)
  } catch (err) {
    logger.debug('account of a conversation not proven', { sessionId: row.id, err })
  }
}

function toPage(room: HistoryRoom, id: string, read: TranscriptRead): SessionHistoryPage {
  // Comes last because the closing entry follows the transcript's final row: a transcript of one
  // entry becomes a page whose `lastSeq` is 2.
  return appendClosingEntry(pageOfTranscript(read), closingEntryFor(room, id))
}

/**
 * Status and truncation pass through unchanged; an empty log gives a `lastSeq` of 0.
 */
const pageOfTranscript = ({ log, ...read }: TranscriptRead): SessionHistoryPage => ({
  ...read,
  lastSeq: log.at(-1)?.seq ?? 0,
  updates: log,
})
