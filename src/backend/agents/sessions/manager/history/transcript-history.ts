import type { SessionHistoryPage } from '#common/session/stream.ts'
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { TranscriptRead, TranscriptSource } from '../ports/transcript-files.ts'
import { isUnconfirmedImport } from '../records/stored-record.ts'
import { proveAccount } from '../start/resume-account.ts'
import { appendClosingEntry, closingEntryFor } from './closing-entry.ts'
import { isPlatformSessionId, transcriptSourceOf } from './transcript-source.ts'

/** Sessions whose history only the agent program itself has written. */

/** A conversation that runs outside of Orvane. */
export async function readOutsideTranscript(
  context: ManagerContext,
  id: string,
): Promise<SessionHistoryPage | undefined> {
  const { feeds, launching, observed, transcripts } = context
  const outside = observed.getSessionByOrvaneId(id)
  const adapter = outside && launching.getAdapterMap().get(outside.adapterId)
  if (!outside || !adapter?.externalTranscripts || !transcripts) return undefined
  feeds.noteSnapshotRead(id)
  const { adapterId, platformSessionId, cwd, accountId, transcriptPath, retainedConversationScope } = outside
  const row = context.db.getSessionMetadata(id)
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
  return toPage(context, id, read)
}

/** A session that was taken over from an agent program, or runs in a terminal, and has no log of its own. */
export async function readStoredTranscript(
  context: ManagerContext,
  id: string,
): Promise<SessionHistoryPage | undefined> {
  const { db, launching, live, logger, transcripts } = context
  const row = db.getSessionMetadata(id)
  const terminal = live.terminal.get(id)
  if (!transcripts || !row || (terminal && terminal.state !== 'errored') || db.hasSessionUpdates(id)) return undefined
  const terminalOwned = row.strategy === 'terminal' || row.terminalId !== undefined
  if (terminalOwned ? row.forkPending : live.has(id) || !isUnconfirmedImport(row)) return undefined
  const { adapterId, accountId, conversationScope, resumeHandle, resumeSource, worktreePath: cwd } = row
  const adapter = launching.getAdapterMap().get(adapterId)
  if (!isPlatformSessionId(resumeHandle) || !adapter?.externalTranscripts) return undefined
  const currentScope = launching.accounts.conversationScope(adapterId, accountId)
  if (adapter.conversationStore && (!conversationScope || conversationScope !== currentScope)) {
    return { epoch: null, lastSeq: 0, updates: [], transcriptStatus: 'unreadable' }
  }
  const source = { adapterId, platformSessionId: resumeHandle, cwd, accountId, conversationScope, resumeSource }
  const read = await transcripts.read(source)
  const { transcriptStatus: status } = read
  if (status !== 'ok') {
    const place = { cwd, accountId, resumeHandle }
    logger.info('transcript file history unavailable', { sessionId: id, adapterId, status, terminalOwned, ...place })
  }
  return toPage(context, id, read)
}

/** Undefined when no more can be read than the usual page holds. */
export async function readTranscriptToItsBeginning(
  context: ManagerContext,
  id: string,
): Promise<SessionHistoryPage | undefined> {
  const { db, launching, logger, observed, transcripts } = context
  const outside = observed.getSessionByOrvaneId(id)
  const assertCurrent = outside
    ? await proveOutside(context, id, launching.getAdapterMap().get(outside.adapterId)?.conversationStore !== undefined)
    : await proveStored(context, db.getSessionMetadata(id))
  const source = transcriptSourceOf(context, id)
  if (!transcripts || !source) return undefined
  try {
    const read = await readWhole(transcripts, source, assertCurrent)
    if (read?.transcriptStatus === 'ok') return toPage(context, id, read)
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

async function readWhole(
  transcripts: NonNullable<ManagerContext['transcripts']>,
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

/** A conversation in an account's store is read only while it is known whose it is. */
async function proveOutside(
  { observed, proveConversation }: ManagerContext,
  id: string,
  hasStore: boolean,
): Promise<Check> {
  if (!hasStore) return () => {}
  const proof = await proveConversation?.(id, observed.getSessionByOrvaneId(id)?.platformSessionId ?? '')
  if (!proof) throw new SessionAccountUnknownError()
  proof.assertCurrent()
  return () => proof.assertCurrent()
}

async function proveStored(context: ManagerContext, row: SessionMetadata | undefined): Promise<Check> {
  if (!row) return () => {}
  await tryToProveAccount(context, row)
  const accountOf = () => context.db.getSessionMetadata(row.id)?.accountId
  const accountId = accountOf()
  return () => {
    if (accountOf() !== accountId) throw new SessionAccountUnknownError()
  }
}

/** Nothing is lost when it can't be proven: the history says then that it can't be read. */
export async function tryToProveAccount(context: ManagerContext, row: SessionMetadata): Promise<void> {
  if (!row.accountUnknown || context.db.hasSessionUpdates(row.id)) return
  try {
    await proveAccount(context, row)
  } catch (err) {
    context.logger.debug('account of a conversation not proven', { sessionId: row.id, err })
  }
}

function toPage(context: ManagerContext, id: string, read: TranscriptRead): SessionHistoryPage {
  return appendClosingEntry(pageOfTranscript(read), closingEntryFor(context, id))
}

const pageOfTranscript = ({ log, ...read }: TranscriptRead): SessionHistoryPage => ({
  ...read,
  lastSeq: log.at(-1)?.seq ?? 0,
  updates: log,
})
