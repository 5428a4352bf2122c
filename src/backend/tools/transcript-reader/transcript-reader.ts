/*
 * Reads one page of another session's conversation, choosing the path by the kind of cursor. A
 * search hit in the log opens a page around that row, a hit in a file or a file-window cursor
 * opens a part of a transcript file, and the rest is read from the session's history. Log reads
 * load and project messages first, cutting them at the caller's branch point where one applies,
 * and only then look up positions. File reads may move on through neighbouring parts until one has
 * messages. Histories and windows pass through caches made once per reader, which carry the
 * messages already projected for each detail level.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { TranscriptAnchor } from '#common/transcript-search/records.ts'
import type { TranscriptSearch } from '#backend/storage/search/transcript-search.ts'
import type { BranchPoint } from '#backend/storage/tables/session-source-excerpts.ts'
import { parseFileWindowCursor, parseSearchHitCursor, type FileWindowCursor, type WindowPlace } from './cursors.ts'
import { createFileWindowCache, fileWindowCursorMinters, type LoadedWindow } from './file-windows.ts'
import { createHistoryCache, type LoadedHistory, type ReadHistory } from './history-cache.ts'
import {
  assertReadable,
  branchChanged,
  foreignCursor,
  hitBeyondBranchPoint,
  hitGone,
  hitNotOpenable,
  sessionReference,
  staleWindow,
  unknownSession,
} from './messages.ts'
import { acpPendingRequests, hookPendingRequest, type PendingRequestView } from './pending-requests.ts'
import { transcriptPrefixFingerprint } from '#backend/agents/sessions/messages/prefix-fingerprint.ts'
import type { DetailLevel, PageSeed, ProjectedMessage, TranscriptPage, TranscriptPages } from './transcript-pages.ts'

/** Where a match of the search is to be found now. */
export type StoredRowPlace =
  | { kind: 'placed'; seq: number; epoch: string }
  | { kind: 'gone' | 'running-unnamed' | 'unnamed' | 'out-of-step' }

export interface TranscriptReaderOptions {
  pages: TranscriptPages
  search: Pick<TranscriptSearch, 'readFileWindow' | 'probeFileWindow'>
  lookupSession: (sessionId: string) => { label?: string; adapterName: string; adapterId?: string } | null
  getSessionHistory: ReadHistory
  getCallerSourceLink: (callerSessionId: string) => BranchPoint | undefined
  /**
   * The row is looked up afresh when a hit is opened, and an answer of undefined counts as gone.
   */
  resolveStoredRow: (
    sessionId: string,
    anchor: Extract<TranscriptAnchor, { kind: 'acp' }>,
  ) => Promise<StoredRowPlace | undefined> | StoredRowPlace | undefined
  getSessionRecord: (sessionId: string) => SessionRecord | undefined
}

export interface ReadPageOptions {
  detail?: DetailLevel
  cursor?: string
  limit?: number
  /**
   * Whether a session that branched off also sees what was said after that. Otherwise it sees only what was said
   * before.
   */
  beyondBranchPoint?: boolean
}

/**
 * A session counts as empty only when it has neither messages nor pending requests. A page may
 * therefore hold pending requests alone.
 */
export type TranscriptReadResult =
  | { kind: 'page'; agentId: string; page: TranscriptPage }
  | { kind: 'empty'; sessionId: string; label: string; agentId: string; detail: DetailLevel }

/** Reads the conversations of other sessions for agents, page by page. */
export interface TranscriptReader {
  /** Reads one page. It fails with a `ToolError` that tells the agent what to do instead. */
  readTranscriptPage(
    session: string,
    options: ReadPageOptions,
    caller: { sessionId: string },
  ): Promise<TranscriptReadResult>
}

/** What is known while one page is read. */
interface Request extends Required<Pick<ReadPageOptions, 'detail' | 'beyondBranchPoint'>> {
  sessionId: string
  label: string
  adapterName: string
  /**
   * The adapter id from the session lookup, or an empty string when the lookup gives none.
   */
  agentId: string
  /** The name of the session in messages. */
  reference: string
  callerSessionId: string
  limit: number | undefined
}

/**
 * The history in it stays whole even when the messages are cut at a branch point, so indexes and
 * totals must be taken from the messages.
 */
interface LoadedMessages extends LoadedHistory {
  messages: readonly ProjectedMessage[]
  /** The last log entry that the caller may see. */
  branchPoint?: number
}

export function createTranscriptReader(options: TranscriptReaderOptions): TranscriptReader {
  const { pages, search, lookupSession, getCallerSourceLink, resolveStoredRow, getSessionRecord } = options
  const loadHistory = createHistoryCache(options.getSessionHistory)
  const loadFileWindow = createFileWindowCache(search)

  async function loadMessages(request: Request): Promise<LoadedMessages> {
    const { sessionId, detail, reference, callerSessionId, beyondBranchPoint } = request
    const loaded = await loadHistory(sessionId)
    const { history } = loaded
    const link = beyondBranchPoint ? undefined : getCallerSourceLink(callerSessionId)
    // The cut applies only when the session being read is the one the caller branched from. A link
    // to some other session changes nothing here.
    if (link?.sessionId === sessionId) {
      const branchPoint = link.sourceLastSeq
      // The entry at the branch point is still shared: with a branch point of 40, entry 40 stays
      // and 41 goes.
      const shared = history.updates.filter(({ seq }) => seq <= branchPoint)
      // Sequence numbers alone do not show that the shared part is still the same, so its
      // fingerprint must match the one kept with the link.
      if (transcriptPrefixFingerprint(shared) !== link.sourcePrefixFingerprint) throw branchChanged(reference)
      // Projected anew on each read and kept out of the projections map. That map is keyed by
      // detail alone, so a cut list stored there would be served to callers who may see the whole
      // log.
      return { ...loaded, messages: projectLog(shared, detail), branchPoint }
    }
    return { ...loaded, messages: projectOnce(history, detail, projectLog) }
  }

  // In raw detail, long messages are split before anything counts or indexes them, so positions in
  // a log page refer to the pieces.
  const projectLog: TranscriptPages['projectMessages'] = (updates, detail) => {
    const messages = pages.projectMessages(updates, detail)
    return detail === 'raw' ? pages.splitLongMessages(messages) : messages
  }

  // Projects on the first request for a detail level and answers from the map afterwards. The map
  // must belong to these very updates, since its key says nothing about them.
  function projectOnce(
    {
      projections,
      updates,
    }: { projections: Map<DetailLevel, ProjectedMessage[]>; updates: readonly SequencedUpdate[] },
    detail: DetailLevel,
    project: TranscriptPages['projectMessages'],
  ): ProjectedMessage[] {
    const known = projections.get(detail) ?? project(updates, detail)
    projections.set(detail, known)
    return known
  }

  // Joins requests found in the log with the one that the session record may hold, which comes
  // last.
  function listPending(sessionId: string, updates: readonly SequencedUpdate[]): PendingRequestView[] {
    const record = getSessionRecord(sessionId)
    const raised = record && hookPendingRequest(record)
    return [...acpPendingRequests(updates), ...(raised ? [raised] : [])]
  }

  const pageInput = ({ sessionId, label, adapterName, detail, limit }: Request, pending: PendingRequestView[]) => ({
    sessionId,
    label,
    adapterName,
    detail,
    pending,
    ...(limit !== undefined && { limit }),
  })

  async function readLog(request: Request, cursor: string | undefined): Promise<TranscriptReadResult> {
    const { sessionId, label, agentId, detail, reference } = request
    const { history, messages, transcriptStatus, transcriptTruncated } = await loadMessages(request)
    const pending = listPending(sessionId, history.updates)
    // An unanswered request is worth a page even without messages. With neither, the transcript
    // status gets its chance to raise an error before the session is reported as empty.
    if (messages.length === 0 && pending.length === 0) {
      assertReadable(reference, transcriptStatus)
      return { kind: 'empty', sessionId, label, agentId, detail }
    }
    // The cursor is handed on unparsed, because by now it is known to be neither a search hit nor
    // a file window.
    const page = pages.transcriptPageFromCursor({
      ...pageInput(request, pending),
      epoch: history.epoch ?? '',
      messages,
      ...(cursor !== undefined && { cursor }),
      ...(transcriptTruncated !== undefined && { transcriptTruncated }),
    })
    return { kind: 'page', agentId, page }
  }

  async function openLogHit(
    request: Request,
    anchor: Extract<TranscriptAnchor, { kind: 'acp' }>,
  ): Promise<TranscriptReadResult> {
    const { sessionId, agentId, detail, reference } = request
    const place = (await resolveStoredRow(sessionId, anchor)) ?? { kind: 'gone' }
    if (place.kind === 'gone') throw hitGone(reference)
    if (place.kind !== 'placed') throw hitNotOpenable(place.kind, reference)
    // A row that now sits elsewhere no longer matches its hit: one found at 15 for an anchor at 12
    // is treated as gone.
    if (place.seq !== anchor.seq) throw hitGone(reference)

    const { history, messages, branchPoint, transcriptStatus } = await loadMessages(request)
    if (messages.length === 0) assertReadable(reference, transcriptStatus)
    // The row was resolved before the history was loaded, so the two may come from different
    // epochs, and then the row's number cannot be looked up in these messages.
    if (place.epoch !== history.epoch) throw hitGone(reference)
    // Must come before the index lookup. With a branch point of 40 and a hit at 55, the lookup in
    // the cut list would quietly settle on the last shared message.
    if (branchPoint !== undefined && place.seq > branchPoint) throw hitBeyondBranchPoint(reference)
    const index = indexOfMessageAt(messages, place.seq)
    if (index < 0) throw hitGone(reference)

    const epoch = place.epoch
    const page = pages.buildTranscriptPage(
      pageInput(request, listPending(sessionId, history.updates)),
      messages,
      { index, grow: 'around' },
      pages.mintPageCursors({ sessionId, epoch, detail, total: messages.length }),
    )
    return { kind: 'page', agentId, page }
  }

  // Serves both search hits, which bring only a place, and window cursors, which may also bring an
  // identity, an epoch and a position to go on from.
  async function openFileWindow(
    request: Request,
    { window: place, identity, ...cursor }: Pick<FileWindowCursor, 'window' | 'identity'> & Partial<FileWindowCursor>,
  ): Promise<TranscriptReadResult> {
    const { sessionId, agentId, detail } = request
    let loaded = await loadFileWindow(sessionId, place, identity && { identity })
    let messages = messagesOf(loaded, detail)
    // A part without any message would look like the end of the conversation.
    for (let next = nextPlace(loaded); cursor.step && messages.length === 0 && next; next = nextPlace(loaded)) {
      // Moves on in the direction of the part just loaded, until one has messages or no neighbour
      // is left. The identity is not passed on, as it was given with the first place only.
      loaded = await loadFileWindow(sessionId, next)
      messages = messagesOf(loaded, detail)
    }
    const { window } = loaded
    // Compared with the part that was loaded last, after any moves. Search hits carry no epoch and
    // skip this.
    if ('epoch' in cursor && cursor.epoch !== window.history.epoch) throw staleWindow()
    // The log part of the pending requests is looked up in an empty list here, so only a request
    // from the session record can appear.
    const page = pages.buildTranscriptPage(
      { ...pageInput(request, listPending(sessionId, [])), loadedWindowOnly: true },
      messages,
      seedOf(cursor, loaded, messages),
      fileWindowCursorMinters(sessionId, loaded, messages),
    )
    return { kind: 'page', agentId, page }
  }

  const messagesOf = ({ projections, window: { history } }: LoadedWindow, detail: DetailLevel) =>
    projectOnce({ projections, updates: history.updates }, detail, pages.projectMessages)

  return {
    async readTranscriptPage(session, { cursor, limit, detail = 'clean', beyondBranchPoint = false }, caller) {
      const sessionId = pages.readSessionId(session)
      const found = sessionId === undefined ? null : lookupSession(sessionId)
      // A reference that cannot be read as an id and an id that no session has end in the same
      // error.
      if (sessionId === undefined || !found) throw unknownSession(session)
      const { label = '', adapterName, adapterId: agentId = '' } = found
      const reference = sessionReference(sessionId, label)
      const callerSessionId = caller.sessionId
      const names = { sessionId, label, adapterName, agentId, reference }
      const request: Request = { ...names, callerSessionId, detail, limit, beyondBranchPoint }

      const hit = cursor === undefined ? undefined : parseSearchHitCursor(cursor)
      const window = cursor === undefined || hit ? undefined : parseFileWindowCursor(cursor)
      // Without a hit or a window the request is compared with itself, so this check concerns
      // those two kinds of cursor only.
      if ((hit ?? window ?? request).sessionId !== sessionId) throw foreignCursor()
      if (hit?.anchor.kind === 'acp') return openLogHit(request, hit.anchor)
      if (hit?.anchor.kind === 'file') {
        const { fileId, offset } = hit.anchor
        // With no step, before or after, the page is seeded from the anchor of the loaded window.
        return openFileWindow(request, { window: { fileId, offset, direction: 'around' } })
      }
      return window ? openFileWindow(request, window) : readLog(request, cursor)
    },
  }
}

/** The message that holds a log entry: the last one that began at it or before it. */
const indexOfMessageAt = (messages: readonly ProjectedMessage[], seq: number): number =>
  messages.findLastIndex((message) => message.seq <= seq)

/**
 * Only a backward read goes to the earlier part; both "after" and "around" continue with the later
 * one. Null means that there is no further part that way.
 */
function nextPlace({ place: { direction }, window: { earlier, later } }: LoadedWindow): WindowPlace | null {
  if (direction === 'before') return earlier && { fileId: earlier.fileId, offset: earlier.beforeOffset, direction }
  return later && { fileId: later.fileId, offset: later.afterOffset, direction: 'after' }
}

/**
 * Picks the message to start from and the way to grow. For messages at 3, 7 and 9, before 7 gives
 * index 0, after 7 gives index 2, and after 9 gives 3, one past the end.
 */
function seedOf(
  cursor: Partial<FileWindowCursor>,
  loaded: LoadedWindow,
  messages: readonly ProjectedMessage[],
): PageSeed {
  const last = messages.length - 1
  if ('before' in cursor) return { index: messages.findLastIndex(({ seq }) => seq < cursor.before!), grow: 'older' }
  if ('after' in cursor) {
    const index = messages.findIndex(({ seq }) => seq > cursor.after!)
    return { index: index < 0 ? last + 1 : index, grow: 'newer' }
  }
  if (!cursor.step) {
    const { anchorSeq } = loaded.window
    // Without an anchor the last message is taken. The lower bound of 0 covers an empty list and
    // an anchor that lies before the first message.
    return { index: Math.max(0, anchorSeq === null ? last : indexOfMessageAt(messages, anchorSeq)), grow: 'around' }
  }
  // A step enters a neighbouring part from the side it came from: at its end when going back, at
  // its start when going forward.
  return loaded.place.direction === 'before' ? { index: last, grow: 'older' } : { index: 0, grow: 'newer' }
}
