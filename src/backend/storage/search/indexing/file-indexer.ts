import { rm } from 'node:fs/promises'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MessagePort } from 'node:worker_threads'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { isRecent } from '#common/schedules/recent.ts'
import type { ResumeSource } from '#common/session/record.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SearchedSession, SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { isLineCopy } from '#backend/storage/conversations/line-copies.ts'
import type {
  ConversationChange,
  ConversationReader,
  ConversationRef,
} from '#backend/storage/conversations/conversation-reader.ts'
import type { FileReadRequest } from '../documents/transcript-slice.ts'
import type { FileSource, TranscriptIndexReads } from '../index/index-reads.ts'
import type { TerminalConversation } from '../transcript-search.ts'
import type { SearchWorker } from '../worker/worker-client.ts'
import { inSlices } from './in-slices.ts'
import type { SessionIndexer } from './session-indexer.ts'

/** Finds the transcript files of one agent program. */
export interface TranscriptLocator {
  /** The path of a conversation's transcript, or nothing when there is none. */
  locate(
    platformSessionId: string,
    worktreePath: string,
    accountId: string | null,
    resumeSource?: ResumeSource,
  ): Promise<string | null | undefined> | string | null | undefined
}

/** The reader of conversations, and a way by which the worker reaches it. */
export interface ConversationReading {
  reader: ConversationReader
  connect(): MessagePort
}

export interface FileIndexerOptions {
  conversations: ConversationReading
  worker: SearchWorker
  reads: () => TranscriptIndexReads
  database: Pick<AppDatabase, 'getSessionMetadata' | 'listSearchTerminalSessions'>
  /** Finds the locator for an agent program; undefined for one whose transcripts can't be read. */
  findLocator: (adapterId: string) => TranscriptLocator | undefined
  /** The transcript that is being followed for a session's conversation, if any. */
  tailedPath: (sessionId: string, platformSessionId: string) => string | undefined
  logger: ScopedLogger
  now?: () => number
}

/** Indexes the transcript files of agent programs that run in terminals. */
export interface FileIndexer extends SessionIndexer {
  /** To be called when a session runs another conversation from now on. */
  bind(conversation: TerminalConversation, options: { newProcess: boolean }): Promise<void>
  /** To be called as soon as a turn has ended, because the end of the file then marks the end of the turn. */
  turnEnded(sessionId: string): Promise<void>
  processEnded(sessionId: string): Promise<void>
}

/** What was noted about a session since the back end started. */
interface FollowedSession {
  /** Identifies the conversation that was bound last. */
  boundKey?: string
  /** The transcript's size when the agent's last turn ended. */
  turnEnd?: { platformSessionId: string; size: number }
  /** The transcript's size, once known, when the agent's process ended. */
  processEnd?: { size?: number }
}

interface TerminalSession {
  id: string
  conversation: TerminalConversation
}

interface PlannedRead {
  request: FileReadRequest
  mtimeMs: number
  /** Whether something was added, or what was left for later is complete now. */
  hasNews: boolean
  /** Whether what was read before is no longer there. */
  isRewritten: boolean
}

type ReadAnswer = 'ok' | 'changed' | 'gone'

const retryFailedAfterMs = 30 * 60_000
const candidatesAtOnce = 8

export function createTranscriptIndexer(options: FileIndexerOptions): FileIndexer {
  const { conversations, worker, reads, database, findLocator, tailedPath, logger, now = Date.now } = options
  const { reader } = conversations
  const followed = new Map<string, FollowedSession>()
  /** Sources whose transcript was looked for in vain since the back end started. */
  const pendingSources = new Set<number>()
  /** The complete read of a session that is in progress. It continues where it yielded. */
  let wholeJob: { isCurrent: () => boolean; sources: FileSource[]; next: number } | null = null

  function follow(sessionId: string): FollowedSession {
    const session = followed.get(sessionId) ?? {}
    followed.set(sessionId, session)
    return session
  }

  function findSession(sessionId: string): TerminalSession | undefined {
    const metadata = database.getSessionMetadata(sessionId)
    return metadata && toTerminalSession(metadata)
  }

  const isHeldBy = ({ conversation }: TerminalSession, source: FileSource) => keyOf(conversation) === keyOf(source)

  const findCurrentSource = (session: TerminalSession) =>
    reads()
      .listFileSources(session.id)
      .find((source) => isHeldBy(session, source))

  /** Whether nobody will add anything to the file. */
  function isFinished(session: TerminalSession, source: FileSource, size: number): boolean {
    const { boundKey, processEnd } = followed.get(session.id) ?? {}
    if (boundKey === undefined || !isHeldBy(session, source)) return true
    return processEnd?.size !== undefined && size <= processEnd.size
  }

  /** The file's size at the end of the last turn, if the index hasn't read that far. */
  function findTurnEnd(session: TerminalSession, source: FileSource, from: number): number | undefined {
    const turnEnd = followed.get(session.id)?.turnEnd
    const isOfSource = isHeldBy(session, source) && turnEnd?.platformSessionId === source.platformSessionId
    return isOfSource && turnEnd.size > from ? turnEnd.size : undefined
  }

  async function hasChanged(source: FileSource, path: string): Promise<boolean> {
    const [found] = await reader.listChanges([refOf(source, path)])
    return isNews(source, found)
  }

  /** Answers which of these sessions have a conversation that has changed since it was read. */
  async function findChanged(sessionIds: string[]): Promise<Set<string>> {
    const read: { sessionId: string; source: FileSource; path: string }[] = []
    for await (const sessionId of inSlices(sessionIds)) {
      for (const source of reads().listFileSources(sessionId)) {
        if (source.status === 'ok' && source.path) read.push({ sessionId, source, path: source.path })
      }
    }
    const found = await reader.listChanges(read.map(({ source, path }) => refOf(source, path)))
    return new Set(read.flatMap(({ sessionId, source }, index) => (isNews(source, found[index]) ? [sessionId] : [])))
  }

  const mayRetry = ({ indexedAt }: FileSource) => !isRecent(indexedAt ?? 0, retryFailedAfterMs, now())

  /** Plans what to read of a conversation; null when it doesn't exist. */
  async function planRead(
    session: TerminalSession,
    source: FileSource,
    path: string,
    from: number,
  ): Promise<PlannedRead | null> {
    const conversation = refOf(source, path)
    const found = await reader.look(conversation, from)
    if (!found) return null
    const { size, changedAt: mtimeMs } = found
    const toEnd = isFinished(session, source, size)
    const turnEndedAt = findTurnEnd(session, source, from)
    const isUnchanged = source.status === 'ok' && size === source.size && mtimeMs === source.mtimeMs
    const hasNews = !isUnchanged || (from < found.settled && (toEnd || turnEndedAt !== undefined))
    const headHash = from > 0 ? source.headHash : null
    return {
      request: {
        sessionId: session.id,
        conversation,
        from,
        size,
        headHash,
        toEnd,
        closesTrailingLine: toEnd,
        turnEndedAt,
      },
      mtimeMs,
      hasNews,
      // A read checks the beginning itself.
      isRewritten: size < from || (!hasNews && from > 0 && found.digest !== headHash),
    }
  }

  async function readAndCommit(
    session: TerminalSession,
    source: FileSource,
    { request, mtimeMs }: PlannedRead,
    { whole, isCurrent }: { whole: boolean; isCurrent: () => boolean },
  ): Promise<ReadAnswer> {
    const { from, size, turnEndedAt } = request
    const { path } = request.conversation
    const read = () => worker.query('file-read', { ...request, reader: conversations.connect() }, isCurrent)
    // Another conversation may have ended the thread that reads.
    const { outcome, readId } = await read().catch(read)
    if (outcome.kind === 'missing') return 'ok'
    if (outcome.kind === 'changed' && isCurrent()) return 'changed'
    if (outcome.kind !== 'read') return 'gone'
    if (!isCurrent() || reads().isTombstoned(session.id)) {
      await worker.query('release', { readId })
      return 'gone'
    }
    const { headHash, indexedTo } = outcome
    const committed = await worker.run('file-commit', {
      sessionId: session.id,
      sourceId: source.id,
      docs: { readId },
      patch: { path, size, mtimeMs, headHash, indexedTo, status: 'ok' },
      ...(whole ? { mode: 'whole', from: null } : { mode: 'append', from }),
    })
    if (!committed) return whole && isCurrent() ? 'changed' : 'gone'
    if (source.path && source.path !== path && isLineCopy(source.path)) await rm(source.path, { force: true })
    pendingSources.delete(source.id)
    const known = follow(session.id)
    if (known.turnEnd?.size === turnEndedAt) delete known.turnEnd
    return 'ok'
  }

  /** Finds the path of a conversation. When there is none, the source gets a note and the answer is null. */
  async function locate({ id }: TerminalSession, source: FileSource): Promise<string | null> {
    const { adapterId, platformSessionId, accountId, path } = source
    const metadata = database.getSessionMetadata(id)
    if (!metadata) return null
    const locator = findLocator(adapterId)
    if (!locator) {
      await noteFailure(source, 'The transcripts of this agent cannot be read')
      return null
    }
    const isResumed = metadata.resumeHandle === platformSessionId
    const resumeSource = isResumed ? metadata.resumeSource : undefined
    const found = await locator.locate(platformSessionId, metadata.worktreePath, accountId, resumeSource)
    if (!found && !path) await noteNotFound(source)
    return found ?? null
  }

  async function noteNotFound(source: FileSource) {
    pendingSources.add(source.id)
    if (source.status === 'pending') return
    await worker.run('file-save', { sourceId: source.id, patch: { status: 'pending' } })
  }

  const noteFailure = (source: FileSource, message: string) =>
    worker.run('source-failed', { of: { sourceId: source.id }, message })

  async function noteUnread(sessionId: string, source: FileSource, err: unknown) {
    logger.warn('transcript search file not read', { sessionId, err })
    await noteFailure(source, errorMessage(err))
  }

  async function readTail(session: TerminalSession, source: FileSource, isCurrent: () => boolean): Promise<ReadAnswer> {
    if (source.status === 'error' && !mayRetry(source)) return 'ok'
    if (source.status === 'pending') pendingSources.add(source.id)
    const isReadOut = source.status === 'ok' && source.indexedTo === source.size
    if (source.path && isReadOut && !isHeldBy(session, source) && !(await hasChanged(source, source.path))) {
      return isCurrent() ? 'ok' : 'gone'
    }

    const path = await locate(session, source)
    if (!isCurrent()) return 'gone'
    if (!path) return 'ok'
    if (source.path && source.path !== path) return 'changed'

    const planned = await planRead(session, source, path, source.indexedTo ?? 0)
    if (!isCurrent()) return 'gone'
    if (!planned) return 'ok'
    if (planned.isRewritten) return 'changed'
    if (!planned.hasNews) return 'ok'
    return readAndCommit(session, source, planned, { whole: false, isCurrent })
  }

  async function readWhole(
    session: TerminalSession,
    source: FileSource,
    isCurrent: () => boolean,
  ): Promise<ReadAnswer> {
    const path = await locate(session, source)
    const planned = path ? await planRead(session, source, path, 0) : null
    if (!isCurrent()) return 'gone'
    if (!planned) return 'ok'
    return readAndCommit(session, source, planned, { whole: true, isCurrent })
  }

  /** Reads one source. A failure is noted on the source, so that the others are still read. */
  async function attempt(
    read: typeof readTail,
    session: TerminalSession,
    source: FileSource,
    isCurrent: () => boolean,
  ): Promise<ReadAnswer> {
    try {
      return await read(session, source, isCurrent)
    } catch (err) {
      if (!isCurrent()) return 'gone'
      await noteUnread(session.id, source, err)
      return 'ok'
    }
  }

  async function isSourceCurrent(session: TerminalSession, source: FileSource): Promise<boolean> {
    if (pendingSources.has(source.id)) return true
    if (source.status === 'error') return !mayRetry(source)
    if (source.status !== 'ok' || !source.path) return false
    const planned = await planRead(session, source, source.path, source.indexedTo ?? 0)
    return !planned?.hasNews && !planned?.isRewritten
  }

  async function isSessionCurrent(session: TerminalSession): Promise<boolean> {
    const sources = reads().listFileSources(session.id)
    for (const source of sources) if (!(await isSourceCurrent(session, source))) return false
    return sources.length > 0
  }

  /** The size of the transcript of the session's conversation. */
  async function measureTranscript(session: TerminalSession): Promise<number | undefined> {
    const { adapterId, platformSessionId } = session.conversation
    const source = findCurrentSource(session)
    const known = source?.path ?? tailedPath(session.id, platformSessionId)
    // The first turn may be over before anybody has looked for the file.
    const path = known ?? (source && (await locate(session, source)))
    return path ? (await reader.look({ adapterId, conversationId: platformSessionId, path }))?.size : undefined
  }

  return {
    async bind(conversation, { newProcess }) {
      const { sessionId } = conversation
      const session = follow(sessionId)
      const key = keyOf(conversation)
      const hasChanged = session.boundKey !== key
      if (hasChanged || newProcess) delete session.processEnd
      if (!hasChanged || reads().isTombstoned(sessionId)) return
      delete session.turnEnd
      session.boundKey = key
      try {
        await worker.run('file-bind', { keys: [conversation], boundAt: now() })
      } catch (err) {
        if (session.boundKey === key) delete session.boundKey
        logger.warn('transcript search conversation not bound', { sessionId, err })
      }
    },
    async turnEnded(sessionId) {
      const session = findSession(sessionId)
      const size = session && (await measureTranscript(session))
      if (size === undefined) return
      follow(sessionId).turnEnd = { platformSessionId: session!.conversation.platformSessionId, size }
    },
    async processEnded(sessionId) {
      const end: FollowedSession['processEnd'] = {}
      follow(sessionId).processEnd = end
      await worker.settled()
      if (reads().isTombstoned(sessionId)) {
        if (follow(sessionId).processEnd === end) followed.delete(sessionId)
        return
      }
      const session = findSession(sessionId)
      if (session) end.size = await measureTranscript(session)
    },

    async indexTail(sessionId, isCurrent) {
      await worker.settled()
      const session = isCurrent() ? findSession(sessionId) : undefined
      if (!session) return 'gone'
      for (const source of reads().listFileSources(sessionId)) {
        const answer = await attempt(readTail, session, source, isCurrent)
        if (answer !== 'ok') return answer === 'changed' ? 'whole-needed' : 'gone'
      }
      return 'done'
    },
    async indexWhole(sessionId, isCurrent, shouldYield) {
      const session = isCurrent() ? findSession(sessionId) : undefined
      if (!session) return 'gone'
      if (wholeJob?.isCurrent !== isCurrent) {
        await worker.settled()
        wholeJob = { isCurrent, sources: reads().listFileSources(sessionId), next: 0 }
      }
      const job = wholeJob
      while (job.next < job.sources.length) {
        const answer = await attempt(readWhole, session, job.sources[job.next]!, isCurrent)
        if (answer === 'gone') return 'gone'
        // It changed while it was read, and is read again.
        if (answer === 'changed') return 'yield'
        job.next += 1
        if (job.next < job.sources.length && shouldYield()) return 'yield'
      }
      return 'done'
    },
    recordFailure: (sessionId, message) => worker.run('source-failed', { of: { sessionId }, message }),

    async listCandidates(since = 0) {
      await worker.settled()
      const stored = database.listSearchTerminalSessions()
      // A conversation also goes on where nobody tells: outside, or while the back end is closed.
      const changed = await findChanged(stored.map(({ id }) => id))
      const sessions = stored.flatMap((row) => {
        const session = toTerminalSession(row)
        const activeAt = changed.has(row.id) ? now() : Date.parse(row.lastActiveAt) || 0
        return session && activeAt >= since ? [{ ...session, activeAt }] : []
      })
      const unbound: TerminalConversation[] = []
      for await (const session of inSlices(sessions)) {
        if (!findCurrentSource(session)) unbound.push(session.conversation)
      }
      if (unbound.length > 0) await worker.run('file-bind', { keys: unbound, boundAt: now() })
      const answers = await mapSettledWithConcurrency(sessions, candidatesAtOnce, async (session) => {
        await nextTurn()
        return isSessionCurrent(session)
      })
      return sessions.map(({ id, activeAt }, index) => {
        const answer = answers[index]
        return { sessionId: id, activeAt, current: answer?.status === 'fulfilled' && answer.value }
      })
    },
    incompleteSessionIds: () => reads().incompleteSessionIds('file'),
    async isCurrent(sessionId) {
      const session = findSession(sessionId)
      return !session || isSessionCurrent(session)
    },
  }
}

/** Picks what the indexer needs of a session; undefined while its agent has no conversation. */
function toTerminalSession(stored: SearchedSession | SessionMetadata): TerminalSession | undefined {
  const { id, adapterId, accountId, resumeHandle } = stored
  const platformSessionId = stored.platformSessionId || resumeHandle
  if (!platformSessionId) return undefined
  return { id, conversation: { sessionId: id, adapterId, platformSessionId, accountId } }
}

/**
 * Whether a conversation has changed since it was read. One that was deleted counts as unchanged, so that its messages
 * stay.
 */
const isNews = ({ size, mtimeMs }: FileSource, found: ConversationChange | null | undefined): boolean =>
  found != null && (found.size !== size || found.changedAt !== mtimeMs)

const keyOf = ({ adapterId, platformSessionId, accountId }: Omit<TerminalConversation, 'sessionId'>) =>
  JSON.stringify([adapterId, platformSessionId, accountId ?? ''])

const refOf = ({ adapterId, platformSessionId: conversationId }: FileSource, path: string): ConversationRef => ({
  adapterId,
  conversationId,
  path,
})
