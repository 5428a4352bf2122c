/*
 * Decides which sessions have a reader on their agent's transcript, and passes on what those
 * readers find. One map holds at most one entry for each session id, and attaching replaces the
 * entry that was there. Terminal feeds begin with `start` and end with `stop`, chat feeds follow
 * the changes of their records, and outside feeds last while a preview is watched. Updates go out
 * as backend events, checkpoints and prompt cache samples go to the database, and other findings
 * reach the callbacks. Once the manager is disposed, no feed can be attached.
 */
import type { RateLimitReading } from '#common/agents/usage.ts'
import type { CacheLifetime, PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy, type SessionState } from '#common/session/state.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { accountSlotOf } from '#backend/agents/launch/accounts.ts'
import type { ConversationReader } from '#backend/agents/conversations/told-record.ts'
import type { TranscriptFeeds } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import type { TranscriptFiles } from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TranscriptKey } from '#backend/storage/tables/transcript-files.ts'
import type { ExternalSession } from '#backend/agents/terminal/hooks/external/external-session.ts'
import { likelyLifetime } from '../folds/prompt-cache-fold.ts'
import type { FeedOptions, FeedPhase, WatchKind } from './feed-options.ts'
import { ExternalTranscriptFeed } from './transcript-feed.ts'

/** Keeps one feed for each session that has a transcript to follow. */
export interface TranscriptFeedManager extends TranscriptFeeds {
  /** Follows changes of chats. A chat's feed reads only what its agent doesn't tell over the protocol. */
  onChatChanged: (record: SessionRecord) => void
  /** Ends the feeds of chats whose agents no longer run. No other event tells of a chat that is deleted or archived. */
  onSessionsChanged: (records: readonly SessionRecord[]) => void
  /** Follows changes of conversations that run outside. They have a feed only while a page shows them. */
  onOutsideChanged(session: ExternalSession): void
  /**
   * Ends the feed of an outside conversation. A terminal or chat feed under the same id is left
   * alone.
   */
  stopOutside(sessionId: string): void
  /**
   * The latest reading of a session's prompt cache, with a likely lifetime filled in when the
   * reading itself has none.
   */
  promptCacheOf(record: SessionRecord): PromptCacheReading | undefined
  dispose(): void
}

export interface FeedManagerOptions {
  reader: ConversationReader
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  files: Pick<TranscriptFiles, 'locate'>
  /** Keeps the transcript of a session in a terminal. */
  keepTranscript: (sessionId: string, conversation: TranscriptKey, path: string) => void
  lookUpTitle: (conversation: Conversation) => Promise<string | null>
  watchKind: (sessionId: string) => WatchKind
  outside: { getSessionByOrvaneId(id: string): ExternalSession | undefined; publish(session: ExternalSession): void }
  announceSession: (sessionId: string) => void
  onChatRateLimits: (conversation: Conversation, windows: RateLimitReading[], at: number | undefined) => void
}

export interface Conversation {
  sessionId: string
  adapterId: string
  conversationId: string
  cwd: string
  accountId: string | null
}

/**
 * What is followed for one session. A change of conversation or account gets a new entry and a new
 * feed, not an update of this one.
 */
interface Followed extends Conversation {
  kind: 'terminal' | 'chat' | 'outside'
  feed: ExternalTranscriptFeed
  /**
   * Set when the process has ended. The entry stays, so its feed and title can still be asked for,
   * but `holds` no longer matches it and the next `start` attaches anew.
   */
  ended?: true
  /** Called for a session in a terminal. */
  onProcessEnded?: () => void
  /** Read for a chat. */
  promptCache?: PromptCacheReading
}

const phaseOf = (state: SessionState): FeedPhase =>
  state === 'terminated' ? 'terminated' : isBusy(state) ? 'running' : 'idle'

export function createTranscriptFeedManager(options: FeedManagerOptions): TranscriptFeedManager {
  const { db, events, logger, getAdapterMap, files, outside, reader, announceSession } = options
  const followed = new Map<string, Followed>()
  /** Feeds that are stopped, but still read what their program wrote last. */
  const ending = new Set<ExternalTranscriptFeed>()
  /** The lifetime of the prompt cache, by account slot. */
  const lifetimes = new Map<string, CacheLifetime | undefined>()
  // Keeps late calls from attaching feeds, and late lookups from saving paths, after `dispose`.
  let isDisposed = false

  const announceReset = (sessionId: string) => void events.emit('session-reset', { sessionId, reason: 'reconnect' })
  // Leaves chats out: their feeds read statistics only, so they must not answer for a session's
  // title, feed or continuation.
  const showing = (sessionId: string) =>
    followed.get(sessionId)?.kind === 'chat' ? undefined : followed.get(sessionId)

  function detach(sessionId: string): void {
    followed.get(sessionId)?.feed.dispose()
    followed.delete(sessionId)
  }

  // Replaces the session's feed. The old one goes even when the adapter has no transcripts and
  // nothing takes its place, so callers must look the entry up afterwards. `own` is spread last
  // and overrides the defaults.
  function attach(
    kind: Followed['kind'],
    conversation: Conversation,
    own: Partial<FeedOptions> & { phase: FeedPhase },
  ) {
    const { sessionId, adapterId, conversationId: platformSessionId, cwd, accountId } = conversation
    const transcripts = getAdapterMap().get(adapterId)?.externalTranscripts
    detach(sessionId)
    if (!transcripts || isDisposed) return
    const key = { adapterId, platformSessionId, accountId }
    const feed = new ExternalTranscriptFeed({
      reader,
      sessionId,
      adapterId,
      platformSessionId,
      transcripts,
      logger,
      async locate() {
        const row = db.getSessionMetadata(sessionId)
        // The stored source belongs to the conversation that the row resumes. If the session has
        // moved on to another one, it would point at the wrong transcript.
        const resumeSource = row?.resumeHandle === platformSessionId ? row.resumeSource : undefined
        const path = await files.locate({ ...key, cwd, resumeSource })
        // The wait above may outlast the manager, hence the second look at `isDisposed`.
        if (path && kind === 'terminal' && !isDisposed) db.saveTranscriptPath(key, path)
        return path
      },
      lookUpTitle: () => options.lookUpTitle(conversation),
      checkpoints: {
        load: () => db.getTranscriptFeedCheckpoint(key),
        save(checkpoint) {
          db.saveTranscriptFeedCheckpoint(key, checkpoint)
          if (kind === 'terminal') options.keepTranscript(sessionId, key, checkpoint.filePath)
        },
      },
      stream: {
        emit: (update, stamp) => void events.emit('session-update', { sessionId, update, ...stamp }),
        reset: () => announceReset(sessionId),
        watchKind: () => options.watchKind(sessionId),
      },
      // New samples can change the likely lifetime, so the remembered one is dropped and worked
      // out again when it is next needed.
      onPromptCacheObservations(observations) {
        db.recordPromptCacheObservations({ adapterId, accountId }, observations)
        lifetimes.delete(accountSlotOf(adapterId, accountId))
      },
      statsOnly: kind === 'chat',
      continuationsBeforeAttach: 'current',
      ...own,
    })
    // Registered before the first read is scheduled, because the callback for a chat's prompt
    // cache relies on finding the entry.
    followed.set(sessionId, { sessionId, adapterId, conversationId: platformSessionId, cwd, accountId, kind, feed })
    feed.schedule(0)
  }

  // The entry, if it already follows this very conversation under the same kind and account and
  // its process has not ended. Otherwise a new feed is needed.
  function holds(kind: Followed['kind'], { sessionId, conversationId, accountId }: Conversation): Followed | undefined {
    const entry = followed.get(sessionId)
    const isSame = entry?.kind === kind && entry.conversationId === conversationId && entry.accountId === accountId
    return isSame && !entry.ended ? entry : undefined
  }

  function stopOutside(sessionId: string): void {
    if (followed.get(sessionId)?.kind === 'outside') detach(sessionId)
  }

  function lifetimeOf({ adapterId, accountId }: SessionRecord): CacheLifetime | undefined {
    const slot = accountSlotOf(adapterId, accountId)
    // Asks `has` and not `get`, because undefined is a valid result too: an account without a
    // likely lifetime is not looked up on each call.
    if (!lifetimes.has(slot)) lifetimes.set(slot, likelyLifetime(db.listPromptCacheSamples({ adapterId, accountId })))
    return lifetimes.get(slot)
  }

  return {
    stopOutside,
    start({ phase: state, callbacks: { onProcessEnded, ...reports }, continuationsBeforeAttach, ...conversation }) {
      const phase = phaseOf(state)
      const known = holds('terminal', conversation)
      // Nothing has to be read again for the same conversation, so the feed just learns the new
      // phase and pages get no reset.
      if (known) return known.feed.setPhase(phase)
      attach('terminal', conversation, { ...reports, phase, continuationsBeforeAttach })
      const entry = followed.get(conversation.sessionId)
      // `attach` adds nothing for an adapter without transcripts, and then there is no reset
      // either.
      if (!entry) return
      entry.onProcessEnded = onProcessEnded
      // Whatever pages have read of the session until now came from elsewhere.
      announceReset(conversation.sessionId)
    },
    stop(sessionId) {
      const entry = followed.get(sessionId)
      if (entry?.kind !== 'terminal') return
      const { feed } = entry
      // Taken out of the map before the last read is done, so that a new `start` for this session
      // can't dispose the feed while it settles. `ending` keeps it within reach of `dispose`.
      followed.delete(sessionId)
      ending.add(feed)
      void feed.settled().then(() => {
        feed.dispose()
        ending.delete(feed)
      })
    },
    poke(sessionId, state, transcriptPath) {
      const entry = showing(sessionId)
      if (!entry || entry.ended) return
      entry.feed.setPhase(phaseOf(state))
      entry.feed.poke(transcriptPath)
    },
    endProcess(sessionId) {
      const entry = showing(sessionId)
      if (!entry) return
      entry.ended = true
      void entry.feed.endProcess()
      entry.onProcessEnded?.()
    },
    // Answers for the conversation that is followed now, once its path and baseline are known. A
    // baseline of 0 is valid, hence the comparison with undefined.
    continuationSource(sessionId, conversationId) {
      const entry = showing(sessionId)
      const { transcriptPath: path, continuationBaseline: startOffset } = entry?.feed ?? {}
      return entry?.conversationId === conversationId && path && startOffset !== undefined
        ? { path, startOffset }
        : undefined
    },
    readTitle: async (sessionId) => (await showing(sessionId)?.feed.readTitle()) ?? { title: null, available: false },
    isOutsidePreview: (sessionId) => followed.get(sessionId)?.kind === 'outside',
    feedOf: (sessionId) => showing(sessionId)?.feed,
    feedPlatformIdOf: (sessionId) => showing(sessionId)?.conversationId,

    // Starts the feed of an outside conversation for a page that shows it. A session that is
    // followed already, in whatever way, is left as it is.
    async settlePreviewStart(sessionId) {
      const session = followed.has(sessionId) ? undefined : outside.getSessionByOrvaneId(sessionId)
      if (!session) return
      const { adapterId, platformSessionId: conversationId, cwd, accountId, transcriptPath } = session
      // Changes the session object in place and then publishes it, so later callbacks build on the
      // facts of earlier ones.
      const show = (facts: Partial<ExternalSession>) => outside.publish(Object.assign(session, facts))
      attach(
        'outside',
        { sessionId, adapterId, conversationId, cwd, accountId },
        {
          phase: phaseOf(session.state),
          transcriptPath,
          onObservation: (observation) => show({ observed: { ...session.observed, ...observation } }),
          onPromptCache: (promptCache) => show({ promptCache }),
          onUnwatched: () => stopOutside(sessionId),
        },
      )
    },
    onOutsideChanged({ id, state, transcriptPath }) {
      const entry = followed.get(id)
      if (entry?.kind !== 'outside') return
      if (state === 'terminated') void entry.feed.endProcess()
      else entry.feed.setPhase(phaseOf(state))
      // Also poked after the end of the process, since the event may bring a transcript path.
      entry.feed.poke(transcriptPath)
    },

    onChatChanged({
      id: sessionId,
      adapterId,
      conversationId,
      worktreePath: cwd,
      accountId,
      state,
      strategy,
      process,
    }) {
      // Taken before `attach` replaces the entry, because the old reading is needed at the end.
      const before = followed.get(sessionId)
      const isLive = strategy === 'acp' && state !== 'terminated' && state !== 'disconnected' && process !== null
      // A chat that is not live loses its feed, but a terminal or outside feed under this id is
      // not touched.
      if (!isLive || !conversationId) return before?.kind === 'chat' ? detach(sessionId) : undefined
      const conversation = { sessionId, adapterId, conversationId, cwd, accountId }
      const phase = phaseOf(state)
      if (holds('chat', conversation)) return before?.feed.setPhase(phase)
      const { observePromptCache, observe, translateLine } = getAdapterMap().get(adapterId)?.externalTranscripts ?? {}
      // A chat's feed exists for its observations, so without a line translator and at least one
      // observer there is nothing to read.
      if (!translateLine || !(observePromptCache ?? observe)) return
      attach('chat', conversation, {
        phase,
        onPromptCache(promptCache) {
          Object.assign(followed.get(sessionId)!, { promptCache })
          announceSession(sessionId)
        },
        onObservation({ rateLimits, rateLimitsObservedAt }) {
          if (rateLimits) options.onChatRateLimits(conversation, rateLimits, rateLimitsObservedAt)
        },
      })
      // The record that is being announced still holds the other conversation's reading.
      if (before?.promptCache) queueMicrotask(() => announceSession(sessionId))
    },
    // Chats missing from the records count as not running, which covers deleted ones. A Map may
    // lose entries while it is iterated.
    onSessionsChanged(records) {
      const running = new Set(records.filter(({ process }) => process !== null).map(({ id }) => id))
      for (const { sessionId, kind } of followed.values())
        if (kind === 'chat' && !running.has(sessionId)) detach(sessionId)
    },
    promptCacheOf(record) {
      // The feed's reading comes before the one in the record. A lifetime is estimated only when a
      // last request is known and the reading has none: with a lifetime present, it is returned
      // unchanged.
      const reading = followed.get(record.id)?.promptCache ?? record.promptCache
      if (!reading?.lastRequest || reading.lifetime) return reading
      const lifetime = lifetimeOf(record)
      return lifetime ? { ...reading, lifetime } : reading
    },

    dispose() {
      // Set first, so that nothing called while the feeds are torn down can attach a new one.
      isDisposed = true
      for (const sessionId of followed.keys()) detach(sessionId)
      for (const feed of ending) feed.dispose()
    },
  }
}
