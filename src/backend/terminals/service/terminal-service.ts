import { invalidRequest } from '#common/server/coded-error.ts'
import type { TrackUsage } from '#contract/usage-events.ts'
import type { TerminalViewOwner } from '#contract/desktop-channels/terminal-traffic.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { AttachmentContent } from '#backend/storage/attachments/attachment-files.ts'
import type { ListedProcess } from '#common/orbiter/frames.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { BusyTerminal, ListedTerminal, TerminalBusyProbe, TerminalProtocolInfo } from '#common/terminal/calls.ts'
import { parseTerminalColours, terminalColoursKey } from '#common/terminal/colours.ts'
import type { ProgramStatusRecord, ProgramStatusSummary } from '#common/terminal/program-status.ts'
import type { ReplayCursor, TerminalViewBinding, TerminalViewRef } from '#common/terminal/views.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import type { OrbiterLifecycle } from '../orbiter-host/orbiter-lifecycle.ts'
import type { AgentTerminalRecovery } from '../pty/stored-record.ts'
import { createTerminalAttachments } from './attachments.ts'
import { createTerminalClosing, type TerminalClosing } from './closing.ts'
import { createExitScreens } from './exit-screens.ts'
import { createJobLookup, probeBusy } from './foreground/busy-probe.ts'
import { createForegroundReader } from './foreground/foreground-watcher.ts'
import { watchShellReturn } from './foreground/shell-return.ts'
import { createHostedTerminals } from './hosted-terminals.ts'
import type { LiveTerminal } from './live-terminal.ts'
import { createLiveTerminals } from './live-terminals.ts'
import { type LocalTerminalProcesses, createLocalTerminals, type LocalTerminals } from './local-terminals.ts'
import { createPersistentShells, isPersistentShell, type RecoveredCommandTerminal } from './persistent-shells.ts'
import { shellNameOf } from './shell-quoting.ts'
import { createTerminalStarting, type TerminalStarting } from './start-terminal.ts'
import type { FolderSources } from './terminal-folder.ts'
import { createTerminalText, type TerminalText } from './terminal-text.ts'
import { createOutputSinks, createViewChannel, type ViewChannel } from './view-channel.ts'

/**
 * Owns all terminals: people's shells, commands of tasks, agent programs, and programs that other services run. It
 * starts them, shows them to pages, stores their last screens, and ends them.
 */
export interface TerminalService
  extends
    Pick<TerminalStarting, 'startTerminal'>,
    Pick<LocalTerminals, 'spawnPrivatePty' | 'startStandaloneTerminal'>,
    Pick<
      TerminalClosing,
      | 'closeTerminal'
      | 'closeTerminalAndWait'
      | 'closeTerminalsForRepo'
      | 'closeTerminalsForWorktree'
      | 'endTerminalProcess'
      | 'waitForTerminalExit'
    >,
    TerminalText {
  /** The channel over which pages attach views and type. */
  readonly channel: ViewChannel

  listTerminals(): ListedTerminal[]
  /**
   * Makes requests of agents in terminals to the workspace tools wait in their Orbiters. To be called before a restart.
   */
  parkMcpForDrain(): Promise<{ outcome: 'refused' | 'held' | 'unconfirmed' }[]>
  resumeMcpAfterDrain(): Promise<void>
  getProtocol(): TerminalProtocolInfo
  sendInput(terminalId: string, input: string): void
  /** Types keys of a person, which may have to wait for what Orvane types. */
  typeKeys(terminalId: string, keys: string): void
  /** Holds back what people type into an agent's terminal while Orvane types, until the answered function is called. */
  holdKeys(terminalId: string): () => void
  resize(terminalId: string, cols: number, rows: number): void
  stageAttachments(terminalId: string, attachments: readonly PromptAttachment[]): Promise<{ text: string }>
  storeUpload(
    terminalId: string,
    upload: { name: string; mimeType: string; source: AttachmentContent },
  ): Promise<PromptAttachment>
  probeBusy(terminalId: string): Promise<TerminalBusyProbe>
  /** Lists the programs that would end with these terminals. Everybody who ends terminals asks this first. */
  listBusy(isEnding: (terminal: ListedTerminal) => boolean): Promise<BusyTerminal[]>
  /** Whether a program runs in a terminal that would end with the back end. */
  hasBusyTerminals(): boolean
  getProgramStatusRecords(terminalId: string): ProgramStatusRecord[]
  getProgramStatusSummary(terminalId: string): ProgramStatusSummary
  getTerminalPid(terminalId: string): number | null
  /** Calls the listener with all output from now on. */
  onOutput(terminalId: string, listener: (chunk: string) => void): () => void
  /** Changes the data from which the next back end continues an agent's terminal. False when nothing was stored. */
  saveAgentRecovery(terminalId: string, fields: AgentTerminalRecovery): boolean
  /** The program with all that it has started; undefined where only the operating system can tell. */
  readTerminalProcesses(terminalId: string): Promise<ListedProcess[] | undefined>
  closeTerminalIfExited(terminalId: string): Promise<void>
  /** Gives the terminals of a worktree that was moved to its new place. */
  followWorktree(formerWorktreeId: string, worktree: { id: string; path: string }): void

  // Views, each for whoever calls
  renewView(view: TerminalViewRef, owner: TerminalViewOwner): TerminalViewBinding
  resumeProducer(view: TerminalViewRef, nextSeq: number, owner: TerminalViewOwner): void
  setViewAnswering(view: TerminalViewRef, answering: boolean, owner: TerminalViewOwner, cursor?: ReplayCursor): void
  closeView(view: TerminalViewRef, owner: TerminalViewOwner): void
  reconcileAction(request: TerminalActionRequest, owner: TerminalViewOwner): TerminalActionReceipt
  markViewAttached(terminalId: string, owner: TerminalViewOwner): void
  markViewDetached(terminalId: string, owner: TerminalViewOwner): void

  // Life of the back end
  /** Takes over the terminals that outlived the last back end. */
  recover(): Promise<void>
  /** Calls the listener for each such terminal, also for those that were found before. */
  onCommandTerminalRecovered(listener: (terminal: RecoveredCommandTerminal) => void): () => void
  /** Ends the programs that people run in terminals. `endShells` false leaves their shells. @uncalled */
  endUserTerminals(options?: { endShells?: boolean }): Promise<void>
  /** Ends the shells that would outlive the back end. */
  endPersistentForShutdown(): Promise<void>
  /** Detaches from the terminals that outlive the back end, and ends all others. */
  disposeTerminals(): Promise<void>
}

export interface TerminalServiceOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  /** Absent where all terminals end with the back end. */
  orbiters?: OrbiterLifecycle
  /** Identifies the data folder. */
  profileId: string
  places: FolderSources['places']
  localProcesses: LocalTerminalProcesses
  track: TrackUsage | undefined
}

const protocolVersion = 1

export function createTerminalService(options: TerminalServiceOptions): TerminalService {
  const { db, events, logger, orbiters, profileId, places, track } = options
  const sinks = createOutputSinks()
  const live = createLiveTerminals({ events, receivers: sinks.receivers })
  const { protocol, programs, foreground } = live
  sinks.filter((connectionId, terminalId) => protocol.wantsOutput(connectionId, terminalId))
  const channel = createViewChannel({ live, sinks, logger })

  const readForeground = createForegroundReader()
  // Somebody who closes a terminal waits for this, so it comes without the pause between two regular looks.
  const findJob = createJobLookup(createForegroundReader({ spacingMs: 0 }))
  const attachments = createTerminalAttachments({ db, logger, profileId })
  const exitScreens = createExitScreens({
    db,
    live,
    logger,
    installId: profileId,
    qualifies: (terminal) =>
      isPersistentShell(terminal) && live.isLive(terminal) && terminal.agentGone && !closing.isClosing(terminal.id),
  })

  function noteExit(terminal: LiveTerminal) {
    foreground.exited(terminal.id)
    closing.noteExit(terminal)
    void exitScreens.keepExitedScreen(terminal)
    if (!live.isLive(terminal)) return
    live.announceState(terminal)
    live.ends.tell(terminal.id)
  }

  /** Makes the terminal's name and status follow what its shell runs. */
  function watchUserTerminal(terminal: LiveTerminal) {
    const read = async () => {
      const pid = terminal.getPid()
      return pid === null ? 'unknown' : ((await readForeground?.(pid)) ?? 'unknown')
    }
    if (readForeground) {
      programs.detectPromptReturn(terminal.id, (onShellReturned) =>
        watchShellReturn({ readForeground: read, onShellReturned }),
      )
    }
    foreground.register(terminal.id, {
      ...(readForeground && { read }),
      shellName: shellNameOf(terminal.shell),
      backoff: process.platform === 'darwin',
    })
  }

  const colours = () => parseTerminalColours(db.isClosed() ? undefined : db.getSettingParsed(terminalColoursKey))
  const local = createLocalTerminals({
    live,
    colours,
    logger,
    onExit: noteExit,
    processes: options.localProcesses,
    onKillStalled: (terminal) => closing.settleUnconfirmedClose(terminal),
  })
  const keepExit: typeof exitScreens.keepExitedScreen = async (terminal, exit) => {
    if (isPersistentShell(terminal)) await exitScreens.keepExitedScreen(terminal, exit)
  }
  const hosted = orbiters && createHostedTerminals({ live, colours, orbiters, logger, keepExit, onExit: noteExit })
  const shells =
    orbiters && hosted
      ? createPersistentShells({ db, live, hosted, exitScreens, orbiters, logger, watch: watchUserTerminal })
      : undefined

  const forgetShellOrbiterTerminal = async (terminalId: string) => {
    if (shells) await shells.forgetShellOrbiterTerminal(terminalId)
    else if (!db.isClosed()) db.deleteTerminalMetadata(terminalId)
  }
  const starting = createTerminalStarting({
    db,
    live,
    local,
    logger,
    places,
    track,
    watch: watchUserTerminal,
    forgetShellOrbiterTerminal,
    ...(orbiters && hosted && { orbiters, hosted }),
  })
  const closing = createTerminalClosing({
    keepBeforeStop: (terminal) => exitScreens.keepBeforeStop(terminal),
    db,
    events,
    live,
    logger,
    cancelPendingWork(terminalId) {
      starting.cancelPendingInput(terminalId)
      shells?.cancelReattach(terminalId)
    },
    forget(terminalId) {
      attachments.forget(terminalId)
      return forgetShellOrbiterTerminal(terminalId)
    },
  })
  const text = createTerminalText({ live, exitScreens, readForeground })

  async function endUserTerminals({ endShells = true }: { endShells?: boolean } = {}) {
    const isMeant = (terminal: LiveTerminal) =>
      terminal.agentSessionId === undefined && !terminal.exited && (endShells || !isPersistentShell(terminal))
    await Promise.all(
      live
        .all()
        .filter(isMeant)
        .map(async (terminal) => {
          terminal.stopped = true
          try {
            await terminal.kill('SIGTERM', true)
            if (!terminal.exited) await new Promise<void>((resolve) => live.ends.on(terminal.id, resolve))
          } catch (err) {
            logger.warn('persistent shell stop on shutdown failed', { err, terminalId: terminal.id })
          }
        }),
    )
  }

  async function disposeTerminals() {
    const detachedIds = new Set<string>()
    shells?.dispose()
    const ends = live.all().map(async (terminal) => {
      starting.cancelPendingInput(terminal.id)
      if (terminal instanceof OrbiterPtySession) {
        if (terminal.exited) return
        detachedIds.add(terminal.id)
        await terminal.requestClose('detach')
      } else if (!terminal.exited) await terminal.kill('SIGKILL', true)
    })
    local.killPrivate()
    const settled = Promise.allSettled(ends)
    live.dispose()
    closing.dispose(detachedIds)
    await Promise.all([settled, attachments.dispose(detachedIds.size > 0)])
  }

  const hostedTerminals = () => live.all().filter((terminal) => terminal instanceof OrbiterPtySession)

  return {
    // Callers see of these what the interface names.
    ...starting,
    ...local,
    ...closing,
    ...text,
    channel,
    listTerminals: () => live.list(),
    parkMcpForDrain: async () =>
      (await Promise.all(hostedTerminals().map((each) => each.parkMcpForDrain()))).filter((parked) => parked !== null),
    async resumeMcpAfterDrain() {
      await Promise.all(hostedTerminals().map((each) => each.resumeMcpAfterDrain()))
    },
    getProtocol: () => ({ version: protocolVersion }),
    sendInput: (terminalId, input) => live.get(terminalId).write(input),
    typeKeys(terminalId, keys) {
      const terminal = live.get(terminalId)
      if (terminal instanceof OrbiterPtySession) terminal.typeKeys(keys)
      else terminal.write(keys)
    },
    holdKeys(terminalId) {
      const terminal = live.find(terminalId)
      return terminal instanceof OrbiterPtySession ? terminal.holdKeys() : () => {}
    },
    resize(terminalId, cols, rows) {
      const terminal = live.get(terminalId)
      terminal.resize(cols, rows)
      // An Orbiter's terminal has its size once the Orbiter says so.
      if (!terminal.persistent) live.noteSize(terminal)
    },
    async stageAttachments(terminalId, given) {
      const terminal = live.get(terminalId)
      if (terminal.exited) throw invalidRequest(`Terminal has exited: ${terminalId}`)
      return { text: await attachments.stage(terminal, given) }
    },
    async storeUpload(terminalId, upload) {
      live.get(terminalId)
      return attachments.storeUpload(terminalId, upload)
    },
    probeBusy: (terminalId) => probeBusy(live.get(terminalId), findJob),
    async listBusy(isEnding) {
      const ending = live.list().filter((terminal) => !terminal.exited && isEnding(terminal))
      const found = ending.map(async ({ id: terminalId, label, taskId, worktreeId }): Promise<BusyTerminal[]> => {
        const terminal = live.find(terminalId)
        const { busy, command } = terminal ? await probeBusy(terminal, findJob) : { busy: false, command: null }
        return busy ? [{ terminalId, label, command, taskId, worktreeId }] : []
      })
      return (await Promise.all(found)).flat()
    },
    hasBusyTerminals: () => live.all().some((terminal) => !terminal.persistent && !terminal.exited),
    getProgramStatusRecords: (terminalId) => programs.records(terminalId),
    getProgramStatusSummary: (terminalId) => programs.summary(terminalId),
    getTerminalPid: (terminalId) => live.find(terminalId)?.getPid() ?? null,
    onOutput: (terminalId, listener) => live.output.on(terminalId, listener),
    saveAgentRecovery(terminalId, fields) {
      const terminal = live.find(terminalId)
      return terminal instanceof OrbiterPtySession && terminal.saveRecovery(fields)
    },
    async readTerminalProcesses(terminalId) {
      const terminal = live.find(terminalId)
      return terminal instanceof OrbiterPtySession ? terminal.readProcesses() : undefined
    },
    async closeTerminalIfExited(terminalId) {
      if (live.find(terminalId)?.exited) await closing.closeTerminal(terminalId)
    },
    followWorktree(formerWorktreeId, { id: worktreeId, path: worktreePath }) {
      const moved = live.all().filter((terminal) => terminal.worktreeId === formerWorktreeId)
      for (const terminal of moved) {
        Object.assign(terminal, { worktreeId, worktreePath })
        if (terminal instanceof OrbiterPtySession) terminal.saveRecovery({ worktreeId, worktreePath })
      }
      if (moved.length > 0) live.announceList()
    },

    renewView: (view, owner) => protocol.renewView(view, owner),
    resumeProducer: (view, nextSeq, owner) => protocol.resumeProducer(view, nextSeq, owner),
    setViewAnswering: (view, answering, owner) => protocol.setViewAnswering(view, answering, owner),
    closeView: (view, owner) => protocol.closeView(view, owner),
    reconcileAction: (request, owner) => protocol.reconcileAction(request, owner),
    markViewAttached: (terminalId, { connectionId }) => live.attachPlainView(terminalId, connectionId),
    markViewDetached: (terminalId, { connectionId }) => live.detachPlainView(terminalId, connectionId),

    async recover() {
      await shells?.recover()
      // The terminals of agents come back with their sessions, which may take longer.
      const ofAgents = shells?.listAgentTerminals() ?? []
      await attachments.recoverAttachmentRoot(new Set([...live.all().map(({ id }) => id), ...ofAgents]))
    },
    onCommandTerminalRecovered: (listener) => shells?.onCommandTerminalRecovered(listener) ?? (() => {}),
    endUserTerminals,
    endPersistentForShutdown: () => endUserTerminals(),
    disposeTerminals,
  }
}
