/*
 * Runs the local HTTP server that agents' hooks report to, and wires together the parts that act
 * on those reports. A posted event is parsed by its agent's adapter, admitted to a session, chat
 * or outside conversation, and then either answered at once or held for the person. Events that
 * come before their session is found again are kept on disk and replayed when its run rejoins.
 * `server`, `listening` and `endpoint` describe one running server and are reset together, so code
 * that resumes after an await checks them for a stop in between. `acceptedRuns` decides which run
 * may speak for a session.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import { join } from 'node:path'
import type { JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { hookHealthNoticeKey, noticeWithSilentAdapter } from '#common/settings/hook-health-notice.ts'
import type { GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { readOrigin } from '#backend/agents/adapters/hooks/native-hook-event.ts'
import type { OwnedHookEvents } from '#backend/agents/sessions/chat/hooks/owned-hook-events.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import type { ExternalSessions } from './external/external-sessions.ts'
import { createHeldRequests, heldResponseKind } from './held-requests.ts'
import { createHookAdmission, findHookedAdapter, parsePostedEvent } from './hook-admission.ts'
import { createHookRouter, nativeHooksPath, type HookReply, type HookRoutes } from './hook-router.ts'
import { createInboxWaiters } from './inbox-waiters.ts'
import { envelopeCodec } from './native-runs/envelope-codec.ts'
import { NativeHookRunStore } from './native-runs/run-store.ts'
import { HookRegistrar, type DataFolderHookTarget, type HookRepair } from './qm/hook-registrar.ts'
import type { QmTool } from './qm/qm-command.ts'
import { createRelayFiles } from './relay-files.ts'
import type { TerminalHookReceiver, TerminalHooks } from './terminal-hooks.ts'
import { prepareTerminalHooks } from './terminal-launch.ts'

/** Where agent programs report what they do: an HTTP server on the loopback interface. */
export interface HookServer extends TerminalHooks {
  /** Resolves when the server is registered and, unless `atBoot`, the agents' hooks are installed. */
  startHookServer(options?: { atBoot?: boolean }): Promise<void>
  /** Completes when the server listens and the relay is in place. */
  ensureServer(): Promise<void>
  /** Stops the server. Hooks that are held get no answer, and ask the next back end. */
  stop(): Promise<void>
  /**
   * Sets who hears of terminal events. Until it is called, events find no terminal session.
   */
  deliverTo(receiver: TerminalHookReceiver): void
  /**
   * Without an id, repairs the default agents; an id without hooks is refused with
   * HookAdapterUnknownError.
   */
  repair(adapterId?: string): Promise<HookRepair>
  forgetSubagentConversation(adapterId: string, conversationId: string): void
}

/**
 * `chats` and `dataFolderTargets` are functions because they are asked when needed, not when the
 * server is created.
 */
export interface HookServerOptions {
  dataDir: string
  db: AppDatabase
  settingsWriter: Pick<SettingsWriter, 'set'>
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  external: ExternalSessions
  chats: () => OwnedHookEvents
  qm: QmTool | undefined
  dataFolderTargets: () => DataFolderHookTarget[]
  /** Whether the session may have outlived the last back end and is not found again yet. */
  isRecovering: (sessionId: string) => boolean
}

export class HookAdapterUnknownError extends CodedError {
  override name = 'HookAdapterUnknownError'

  constructor(adapterId: string) {
    super('hook_adapter_unknown', `Orvane has no hooks for the agent ${adapterId}.`, { kind: 'not-found' })
  }
}

/**
 * The port is stored so that a restart can take the same one, and programs that still run find the
 * server where it was.
 */
const portKey = 'hooks.port'
const sweepEveryMs = 15_000

export function createHookServer(options: HookServerOptions): HookServer {
  const { db, logger, getAdapterMap, external, chats, qm, isRecovering } = options
  const folder = join(options.dataDir, 'hooks')
  const files = createRelayFiles(folder)
  const inbox = createInboxWaiters()
  /** For each session, the run whose status line and waiters are accepted. */
  const acceptedRuns = new Map<string, string>()
  let receiver: TerminalHookReceiver | undefined
  // Set before the port is bound, so it also marks a server that is still starting. `listen`
  // compares it with its own server to notice a stop.
  let server: Server | undefined
  // Shared by all who need the server, so that calls at the same time start one server.
  let listening: Promise<void> | undefined
  let endpoint: { port: number; serverUrl: string; token: string } | undefined
  let sweepTimer: NodeJS.Timeout | undefined
  // True once the relay was staged in this process; later launches skip the work.
  let isRelayStaged = false

  // The receiver is looked up when a caller hangs up, since it is set after this line runs.
  const held = createHeldRequests((sessionId, requestId) => receiver?.heldRequestEnded(sessionId, requestId))
  const runs: NativeHookRunStore = new NativeHookRunStore({
    db,
    logger,
    directory: join(folder, 'runs'),
    codec: envelopeCodec,
    // Read at each call, because the port is unknown until the server listens and is gone after a
    // stop.
    port: () => endpoint?.port,
    relayModuleUrl() {
      stageRelay()
      return files.moduleUrl
    },
    parseEvent(adapterId, { event, hookInput, hostPid }) {
      const adapter = findHookedAdapter(getAdapterMap, adapterId)
      return adapter && parsePostedEvent(adapter, { providerId: adapterId, event, hookInput, pid: hostPid })
    },
    // Events from the run store arrive without an open request behind them, so they can't be held
    // for an answer.
    onEvent(adapterId, event) {
      const adapter = findHookedAdapter(getAdapterMap, adapterId)
      if (adapter) admitHookEvent(adapter, event, { seeded: false, holdable: false, relayed: false })
    },
    onActivity: (report) => receiver?.noteNativeHookActivity(report),
  })
  const { admitHookEvent, hookEventCounts, forgetSubagentConversation } = createHookAdmission({
    runs,
    external,
    chats,
    terminals: () => receiver,
  })
  const registrar = new HookRegistrar({
    qm,
    logger,
    endpoint: () => endpoint,
    // Adapters without a client id contribute nothing: `flatMap` drops the empty array.
    defaultClients: () => [...getAdapterMap().values()].flatMap(({ hooks }) => hooks?.qmClientId ?? []),
    dataFolderTargets: options.dataFolderTargets,
  })

  function stageRelay(): void {
    if (!isRelayStaged) files.stageRelay()
    isRelayStaged = true
  }

  /** The session that sent this; undefined unless it comes from the session's current run. */
  function senderOf({ origin }: JsonRecord): string | undefined {
    const { originId = '', clientRunId } = readOrigin(origin) ?? {}
    // A run id is required, and it must be the session's accepted one. A late report from an
    // earlier run of the same session therefore has no sender.
    return clientRunId && acceptedRuns.get(originId) === clientRunId ? originId : undefined
  }

  const awaitsItsSession = ({ origin }: JsonRecord) => isRecovering(readOrigin(origin)?.originId ?? '')

  // Each path ends in exactly one of three ways: an empty reply, a request to ask again, or a held
  // reply that is finished later.
  function takeHookEvent(posted: JsonRecord, reply: HookReply): void {
    const adapter = findHookedAdapter(getAdapterMap, posted.providerId)
    const event = adapter && parsePostedEvent(adapter, posted)
    // An unknown agent or an event the adapter makes nothing of gets an empty reply, so the hook
    // prints nothing and its agent goes on.
    if (!adapter || !event) return reply.send()
    const relayed = posted.relayed === true
    // A reply can be held just when the hook says that it waits and the adapter knows how to
    // answer it.
    const responses = posted.waits === true ? adapter.hooks?.heldResponses : undefined
    const kind = responses && heldResponseKind(responses, event)
    const runId = relayed ? event.origin?.clientRunId : undefined
    if (runId && !senderOf(posted) && awaitsItsSession(posted)) {
      // Taken now, it would come before the older events that wait for its session.
      if (kind) return reply.askAgainLater()
      // This hook doesn't wait for an answer. Its event is stored under its run and comes back in
      // `replayUndelivered`.
      files.keepUndelivered(runId, posted)
      return reply.send()
    }
    const route = () => {
      const found = admitHookEvent(adapter, event, { seeded: false, holdable: kind !== undefined, relayed })
      // `found` also covers events that were handled without a bound session.
      if (runId && found) files.dropUndelivered(runId)
      else if (runId && event.type !== 'session_end') files.keepUndelivered(runId, posted)
      // A held request needs a session that can answer it; a route that is merely handled gives
      // none, so `hold` returns false and the reply is sent below.
      return found?.kind === 'bound' ? found.sessionId : undefined
    }
    if (kind && 'requestId' in event) {
      // True means the reply is held or was already sent during routing. Sending here as well
      // would end a waiting hook without a decision.
      if (held.hold(event.requestId, { kind, responses, reply }, route)) return
    } else route()
    reply.send()
  }

  const routes: HookRoutes = {
    '/agents/hooks': takeHookEvent,
    '/agents/status-line'(posted, reply) {
      // The sender is checked before the reading is recorded, but the reply is the same either
      // way: the status line never waits on it.
      const sessionId = senderOf(posted)
      const reading = findHookedAdapter(getAdapterMap, posted.providerId)?.hooks?.readStatusLine?.(posted.input)
      if (sessionId && reading) receiver?.recordObservation(sessionId, reading, { statusLine: true })
      reply.send()
    },
    '/agents/inbox-wait'(posted, reply) {
      const sessionId = senderOf(posted)
      if (sessionId) inbox.wait(posted.via === 'extension' ? 'extension' : 'hook', sessionId, reply)
      else if (awaitsItsSession(posted)) reply.askAgainLater()
      else reply.send()
    },
    '/agents/inbox-receipt'(posted, reply) {
      // A receipt from a run that isn't accepted is passed on with an empty session id.
      inbox.noteReceipt(senderOf(posted) ?? '', posted.id, posted.entered === true)
      reply.send()
    },
    // This path is let in without the bearer token, so neither the accepted run nor an adapter is
    // looked up here; the run store gets the posted body as it is.
    [nativeHooksPath]: async (posted, reply) => reply.send(await runs.handleRequest(posted)),
  }

  async function listen(): Promise<void> {
    const stored = db.getSetting(portKey)
    // Both are drawn anew at each start. The token admits callers, and the proof lets them
    // recognise this server in its responses.
    const [token, proof] = [randomBytes(32).toString('hex'), randomBytes(16).toString('hex')]
    // Assigned before the first await, so that `stop` can find a server that is still binding.
    // `unref` keeps it from holding the process open by itself.
    const own = (server = createServer(createHookRouter(routes, { token, proof, logger })).unref())
    const port = await bind(own, parsePort(stored), logger)
    // A stop during the bind has cleared or replaced `server`. Going on would publish an endpoint
    // for a server that nobody owns.
    if (server !== own) return void own.close()
    endpoint = { port, token, serverUrl: `http://127.0.0.1:${port}` }
    hookEventCounts.clear()
    registrar.resetForBoot()
    // Written when the port differs from the stored text, as after a fallback to a free port.
    if (String(port) !== stored) db.setSetting(portKey, String(port))
    // Comes after the bind, because the file must name the port that was really obtained.
    files.writeEndpoint({ port, token, proof })
    sweepTimer = setInterval(sweep, sweepEveryMs).unref()
    logger.info('listening', { serverUrl: endpoint.serverUrl })
  }

  function ensureListening(): Promise<void> {
    listening ??= listen().catch((err: unknown) => {
      // A failed start leaves nothing behind, so the next call tries again instead of getting the
      // same rejected promise.
      server?.close()
      server = listening = endpoint = undefined
      throw err
    })
    return listening
  }

  async function ensureServer(): Promise<void> {
    await ensureListening()
    stageRelay()
  }

  function sweep(): void {
    // Runs from a timer, where a thrown error would have no caller to catch it; the next sweep
    // still comes.
    try {
      external.sweepExternalSessions(Date.now())
    } catch (err) {
      logger.warn('sweep of external sessions failed', { err })
    }
  }

  function replayUndelivered(originRunId: string): void {
    // Taking the events also removes them from what is kept, so a second rejoin of the same run
    // replays nothing.
    for (const posted of files.takeUndelivered(originRunId)) {
      const adapter = findHookedAdapter(getAdapterMap, posted.providerId)
      const event = adapter && parsePostedEvent(adapter, posted)
      // Marked as seeded because they are past events, and not holdable because the hooks that
      // sent them no longer wait.
      if (event) admitHookEvent(adapter, event, { seeded: true, holdable: false, relayed: true })
    }
  }

  return {
    ...inbox.routes,
    ownedNativeHooks: runs,
    ensureServer,
    forgetSubagentConversation,
    async startHookServer({ atBoot = false } = {}) {
      if (server) return
      await ensureListening()
      files.pruneUndelivered(Date.now())
      await registrar.register()
      // The server may have been stopped while the hooks were registered; installing them now
      // would point agents at nothing.
      if (!endpoint) return
      // At boot the install is started without waiting, so it doesn't delay the start; otherwise
      // the caller learns when it is done.
      if (atBoot) registrar.startBootInstall()
      else await registrar.installHooks()
      registrar.startChecks()
    },
    async stop() {
      const own = server
      runs.shutdown()
      if (!own) return
      // Cleared before anything is closed, so that work resuming meanwhile sees the server as
      // gone.
      server = listening = endpoint = undefined
      clearInterval(sweepTimer)
      // Must come before the connections are closed. Each close would otherwise be taken for a
      // caller hanging up, and the session would be told that its request ended.
      held.forgetAll()
      files.removeEndpoint()
      // `close` alone waits for open requests, and held ones can stay open for long; their
      // connections are cut so that the hooks ask the next back end.
      own.close().closeAllConnections()
      await registrar.stop()
    },
    deliverTo: (terminals) => void (receiver = terminals),

    hasAdapter: (adapterId) => getAdapterMap().get(adapterId)?.hooks !== undefined,
    prepareTerminalHooks(request) {
      // Accepted before the launch is prepared, so the new run's first report already counts, and
      // reports of the session's previous run stop counting.
      acceptedRuns.set(request.sessionId, request.originRunId)
      return prepareTerminalHooks({ files, logger, ensureServer }, request)
    },
    rejoinTerminalRun(sessionId, originRunId) {
      // The run is accepted first, so hooks that ask again during or after the replay find their
      // session. A failed replay is logged and doesn't undo this.
      acceptedRuns.set(sessionId, originRunId)
      try {
        replayUndelivered(originRunId)
      } catch (err) {
        logger.warn('undelivered hook events could not be replayed', { sessionId, err })
      }
    },
    // Forgetting the run also shuts out its inbox waiters and receipts, which are checked against
    // the same map.
    revokeStatusLineCredential: (sessionId) => void acceptedRuns.delete(sessionId),
    answerHeldRequest: held.answer,
    retireTerminalPending: held.retire,
    releaseHiddenDialogs: held.releaseHiddenDialogs,
    hasExternalSession: (adapterId, conversationId) =>
      external.getExternalSession(adapterId, conversationId) !== undefined,
    foldContinuedConversation: external.foldContinuedConversation,

    async reportHooksSilent(sessionId, adapterId) {
      if (!endpoint) return
      // Noted before the check, which takes time. If the count has changed afterwards, an event
      // came in meanwhile and the hooks aren't silent: with 3 before and 4 after, nothing is
      // reported.
      const heard = hookEventCounts.get(adapterId)
      const discovery = await registrar.checkDiscovery()
      if (discovery === 'reregistered') {
        return logger.info('hooks silent for a session; discovery re-registered', { sessionId })
      }
      if (discovery === 'inactive' || heard !== hookEventCounts.get(adapterId)) return
      // A notice that can't be written must not hide the warning in the log below.
      try {
        const notice = noticeWithSilentAdapter(db.getSettingParsed(hookHealthNoticeKey), adapterId, Date.now())
        if (notice) options.settingsWriter.set(hookHealthNoticeKey, JSON.stringify(notice))
      } catch (err) {
        logger.warn('hook health notice write failed', { err })
      }
      logger.warn('hooks silent for a session', { sessionId, adapterId, discovery })
    },
    async repair(adapterId) {
      const hooks = adapterId === undefined ? undefined : getAdapterMap().get(adapterId)?.hooks
      if (adapterId !== undefined && !hooks) throw new HookAdapterUnknownError(adapterId)
      const usesRelay = hooks?.nativeHooks !== undefined
      // Calls the files directly instead of the local `stageRelay`, which would skip a relay that
      // is already staged; a repair has to write it again.
      if (isRelayStaged || usesRelay) files.stageRelay()
      isRelayStaged ||= usesRelay
      // An agent that gets its hooks with each launch needs nothing but the relay.
      if (!qm) return { registered: false, hooksInstalled: usesRelay && endpoint !== undefined }
      // An agent that is registered under another client id is repaired under that one; without an
      // agent, `undefined` leaves the choice to the registrar.
      return registrar.repair(adapterId === undefined ? undefined : [hooks?.qmClientId ?? adapterId])
    },
  }
}

/** Reads a port; anything else gives 0, for which the system chooses one. */
function parsePort(text = ''): number {
  const port = Number.parseInt(text, 10)
  // NaN fails both comparisons and so gives 0 as well: `abc`, -5 and 70000 all do, while 65535 is
  // still accepted.
  return port > 0 && port <= 65_535 ? port : 0
}

async function bind(server: Server, preferredPort: number, logger: ScopedLogger): Promise<number> {
  // `once` rejects when the server emits an error before it listens, which is how a taken port
  // reaches the catch below.
  const listenOn = (port: number) => once(server.listen(port, '127.0.0.1'), 'listening')
  try {
    await listenOn(preferredPort)
  } catch (err) {
    const code = codeOf(err)
    // A second try makes sense just for a particular port that is in use or forbidden. With 0 the
    // system had a free choice already, so its failure is final.
    if (preferredPort === 0 || (code !== 'EADDRINUSE' && code !== 'EACCES')) throw err
    logger.warn('hook server port unavailable, retrying on an ephemeral port', { preferredPort, code })
    await listenOn(0)
  }
  const address = server.address()
  // `address` gives null for a server that isn't listening and a string for a pipe; neither has a
  // port to publish.
  if (!address || typeof address === 'string') throw new Error('Failed to bind hook server')
  return address.port
}
