/*
 * Wires together everything that follows agent programs from the outside. Hook reports come in at
 * the hook server, which works with the registry of sessions outside of Orvane; changes there
 * drive the transcript feeds, which read through a shared reader and keep copies of what they
 * read. Many of these services need each other or the session manager, so they are tied by
 * callbacks that look up the other side only when called. Building subscribes to events and starts
 * the conversation reader, while the hook server, the take-over and the installer wait for
 * start().
 */
import { join } from 'node:path'
import { once } from '#common/collections/once.ts'
import { isOver } from '#common/session/state.ts'
import type { AgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import type { ExternalSession } from '#backend/agents/terminal/hooks/external/external-session.ts'
import { ExternalSessions } from '#backend/agents/terminal/hooks/external/external-sessions.ts'
import { createHookServer, type HookServer } from '#backend/agents/terminal/hooks/hook-server.ts'
import { createChatNativeHooks } from '#backend/agents/terminal/hooks/native-runs/chat-hooks.ts'
import { updateQmCli } from '#backend/agents/launch/install/qm-update.ts'
import { McpCliInstaller } from '#backend/agents/terminal/hooks/qm/mcp-cli-installer.ts'
import { createSessionFolders } from '#backend/agents/terminal/session-folders.ts'
import { createChildRunRecorder, type ChildRunRecorder } from '#backend/agents/terminal/transcripts/child-runs.ts'
import { createFolderPlaces } from '#backend/agents/terminal/transcripts/discovery/folder-places.ts'
import { createConversationDiscovery } from '#backend/agents/terminal/transcripts/discovery/conversation-discovery.ts'
import { createConversationTakeOver } from '#backend/agents/terminal/transcripts/discovery/take-over.ts'
import { startConversationReading } from '#backend/agents/conversations/conversation-reader.ts'
import { createKeptTranscripts } from '#backend/agents/terminal/transcripts/kept-transcripts.ts'
import { createTranscriptFeedManager } from '#backend/agents/terminal/transcripts/feed/feed-manager.ts'
import { createTranscriptFiles } from '#backend/agents/terminal/transcripts/transcript-files.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import type { ServiceContext } from '../services.ts'
import { createStreamWatchers } from '../sockets/stream-watchers.ts'
import { dataFolderHookTargets } from './hook-targets.ts'

export type Observing = ReturnType<typeof createObserving>

/**
 * Creates the services that learn about agent programs by watching them: from their hooks, their transcripts, and the
 * conversations in their stores. The session manager needs these services, so they ask for it only once it is built.
 */
export function createObserving(
  {
    background,
    dataDir,
    db,
    onRelease,
    started,
    qmBinaryPath,
    qmAlpha = false,
    qmEnv = {},
    ...context
  }: ServiceContext,
  neighbours: {
    events: BackendEventEmitter
    settingsWriter: SettingsWriter
    launching: AgentLaunching
    manager: () => AgentSessionManager
  },
) {
  const { events, settingsWriter, launching, manager } = neighbours
  const { getAdapterMap, accounts } = launching
  const logger = context.logger.child('hooks')
  const ofTranscripts = { db, events, getAdapterMap, logger: context.logger.child('transcripts') }
  // Without a path to the binary there is no `qm` at all: outside sessions are not restored and no
  // installer is made in start().
  const qm = qmBinaryPath ? { path: qmBinaryPath, alpha: qmAlpha, env: qmEnv } : undefined
  const conversationScope = (adapterId: string, accountId: string | null) =>
    accounts.conversationScope(adapterId, accountId)
  // The part of the manager that the outside sessions and the take-over share. Each method calls
  // manager() when used, since calling it here would be too early.
  const sessions = {
    drives: (sessionId: string) => manager().drives(sessionId),
    announceSessions: () => manager().announceSessions(),
    findSessionRecord: (sessionId: string) => manager().findSessionRecord(sessionId),
    reconnectSession: (sessionId: string) => manager().reconnectSession(sessionId),
  }
  // The callback names `external`, which is declared further down. It may run only after that
  // line, or reading the constant would throw.
  const places = createFolderPlaces(db, (folder) => !background.aborted && external.placeAgain(folder))
  const { placeOf } = places
  events.on('repos-changed', places.forgetNegatives)
  const streamWatchers = createStreamWatchers()
  // Stays true until start() sees the recovery settle. Up to then isRecovering() answers true for
  // every session id.
  let isRecovering = true

  const external: ExternalSessions = new ExternalSessions({
    ...sessions,
    db,
    events,
    logger,
    getAdapterMap,
    placeOf,
    conversationScope,
    // Not awaited, since the proof asks another program. A failure leaves the account unproven and
    // is only logged.
    onCreated: (session) =>
      void proveOutsideAccount(session).catch((err: unknown) => logger.debug('account not proven', { err })),
    onChanged: (session) => feeds.onOutsideChanged(session),
    onGone: (sessionId) => feeds.stopOutside(sessionId),
  })
  const hooks: HookServer = createHookServer({
    dataDir,
    db,
    settingsWriter,
    logger,
    getAdapterMap,
    external,
    qm,
    chats: once(() =>
      manager().ownedHookEvents({
        // The recorder of child runs is itself built from `hooks`, so neither can be given to the
        // other up front. Both are read inside this callback, when the chat handler is first
        // needed.
        liveReceiptRun: (event) => hooks.ownedNativeHooks.liveReceiptRun(event),
        subagentRuns: childRuns,
      }),
    ),
    // An adapter without hooks becomes a bare id here and is dropped by dataFolderHookTargets.
    // With false as the last argument, only agents whose terminals use the folder in the default
    // profile remain. The call also creates the folders that are missing.
    dataFolderTargets() {
      const adapters = [...getAdapterMap().values()].map(({ id, hooks: own }) => ({ id, ...own }))
      return dataFolderHookTargets(adapters, (adapterId) => accounts.configDirOf(adapterId, null), false)
    },
    isRecovering(sessionId) {
      if (isRecovering) return true
      // On a busy machine the first try can fail, and a later one finds it.
      const record = manager().findSessionRecord(sessionId)
      // A chat, an unknown session or a terminal session without a recorded process has nothing to
      // be found again.
      if (record?.strategy !== 'terminal' || record.process === null) return false
      // A session recorded as 'running' that the manager does not drive is still to be found, so
      // this is true; once the manager drives it, it is false. 'spawning' and 'disconnected' count
      // as recovering even when driven.
      return record.state === 'spawning' || record.state === 'disconnected' || !manager().drives(sessionId)
    },
  })
  const childRuns: ChildRunRecorder = createChildRunRecorder({ db, hooks, logger })

  const conversations = startConversationReading({
    file: entryFile('conversations'),
    logger: context.logger.child('transcripts'),
  })
  onRelease(() => conversations.close())
  const { reader } = conversations
  const files = createTranscriptFiles({ ...ofTranscripts, reader, conversationScope })
  const terminalFolders = createSessionFolders(join(dataDir, 'terminal-agents'))
  const kept = createKeptTranscripts({ ...ofTranscripts, folders: terminalFolders })
  // Callers outside get this view, which has the kept copies behind the programs' own files. The
  // discovery and the feeds below work on the plain files.
  const keptFiles = kept.behind(files)
  const discovery = createConversationDiscovery({
    ...ofTranscripts,
    files,
    storesOf: (adapterId) => accounts.storesOf(adapterId),
    // Lets the discovery tell conversations that the hooks already follow from those that merely
    // lie in a store.
    isFollowed: (adapterId, conversationId) => hooks.hasExternalSession(adapterId, conversationId),
  })
  const takeOver = createConversationTakeOver({ ...ofTranscripts, discovery, external, placeOf, sessions })
  const feeds = createTranscriptFeedManager({
    ...ofTranscripts,
    reader,
    files,
    keepTranscript: kept.keep,
    outside: external,
    // Ties the feeds to the same watchers object that is returned below, so what is registered
    // there is seen here.
    watchKind: (sessionId) => streamWatchers.kindOf(sessionId),
    async lookUpTitle({ adapterId, conversationId, cwd: folder, accountId }) {
      return (await discovery.findStoredConversation(adapterId, conversationId, { folder, accountId }))?.title ?? null
    },
    announceSession: (sessionId) => manager().announceSession(sessionId),
    onChatRateLimits: ({ adapterId, accountId }, windows, at) =>
      launching.quotaHolds.ingestObservedRateLimits(adapterId, accountId, windows, at),
  })
  events.on('state-changed', feeds.onChatChanged)
  events.on('sessions-changed', feeds.onSessionsChanged)
  // Child runs of a chat that are still open when the chat is over are closed here. Sessions with
  // another strategy are left alone.
  events.on('state-changed', ({ id, strategy, state }) => {
    if (strategy === 'acp' && isOver(state)) childRuns.closeAll(id)
  })

  /**
   * Finds out under which account a conversation outside of Orvane runs, by asking the program what runs under each.
   */
  async function proveOutsideAccount(session: ExternalSession): Promise<void> {
    const stores = accounts.storesOf(session.adapterId)
    // With fewer than two stores there is nothing to tell apart, so the program is not asked.
    if (session.accountProven || stores.length < 2) return
    const running = await getAdapterMap().get(session.adapterId)?.backgroundAttach?.list(stores)
    const proof = running?.find(({ sessionId }) => sessionId === session.platformSessionId)
    // Asking takes time, in which the back end may have begun to end or the session may have gone.
    // Both are checked again before anything is recorded.
    if (proof && !background.aborted && external.getSessionByOrvaneId(session.id)) external.proveAccount(session, proof)
  }

  /** Keeps the transcripts of imported conversations, which nothing follows yet. */
  async function keepImportedTranscripts(): Promise<void> {
    // Goes through the rows one after another. Each failure is caught by itself, so one transcript
    // that is not found does not keep the rest from being looked up.
    for (const row of db.listSessionsWithoutLog()) {
      const { id: sessionId, resumeHandle: platformSessionId, worktreePath: cwd } = row
      if (background.aborted) return
      // A search for each that its program has deleted would keep the machine busy after every start.
      const transcriptPath = db.getTranscriptPath({ ...row, platformSessionId }) ?? undefined
      await keptFiles
        .locate({ ...row, sessionId, platformSessionId, cwd, transcriptPath })
        .catch((err: unknown) => logger.debug('an imported transcript was not found', { sessionId, err }))
    }
  }

  // The feeds go first, then the hook server; its stop is returned so that the caller can wait for
  // it.
  onRelease(() => {
    feeds.dispose()
    return hooks.stop()
  })

  return {
    hooks,
    feeds,
    files: keptFiles,
    childRuns,
    discovery,
    takeOver,
    external,
    streamWatchers,
    chatHooks: createChatNativeHooks({
      hooks,
      logger,
      conversationScope: (...scope) => accounts.conversationScopeOf(...scope),
    }),

    conversations,
    terminalFolders,
    /** Starts watching. `recovered` settles when the sessions that outlived the last back end were found again. */
    start(recovered: Promise<unknown>): void {
      const endRecovery = () => void (isRecovering = false)
      // A recovery that failed ends the waiting too. Otherwise every session would count as
      // recovering for as long as the back end runs.
      recovered.then(endRecovery, endRecovery)
      if (qm) external.restore()
      if (
        getAdapterMap()
          .values()
          .some((adapter) => adapter.hooks)
      ) {
        // Not awaited: if the server cannot start, this is logged and the rest of the back end
        // goes on without it.
        hooks
          .startHookServer({ atBoot: true })
          .catch((err: unknown) => logger.warn('hook server did not start', { err }))
      }
      void started.then(() => {
        // The back end may have been told to end before it had fully started, and then none of
        // this work should begin.
        if (background.aborted) return
        db.pruneTranscriptFeedCheckpoints()
        void takeOver.reconcileResumeCopies(background)
        void keepImportedTranscripts()
        void updateQmCli(qm, context.logger)
        const installer = qm && new McpCliInstaller({ qm, events, settings: db, logger: context.logger })
        installer?.start()
        // Nothing is awaited between the check for an abort above and this line, so an abort
        // cannot slip in before the listener is there.
        background.addEventListener('abort', () => installer?.shutdown())
      })
    },
  }
}
