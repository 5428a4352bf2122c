/*
 * Brings shells back after a restart of the back end and clears away what is left of those that
 * can't return. `recover` enters stored shells in `live` and `waiting`, restores ended ones with
 * their last screen, then has `reattachAll` connect those that wait. A shell leaves `waiting` once
 * it is connected, given up, cancelled or of unknown identity; after a failure that may pass, it
 * stays for the next timed round. Sessions can be replaced under the same id, so code after an
 * `await` must check that its object is still the live one.
 */
import { wasDeleted } from '#backend/foundation/files/is-gone.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ExitedTerminalRecord, TerminalMetadata } from '#backend/storage/tables/terminals.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import { OrbiterHostError } from '../orbiter-host/errors.ts'
import type { OrbiterLifecycle } from '../orbiter-host/orbiter-lifecycle.ts'
import { isStopped } from '../orbiter-host/recovery-marks.ts'
import { parseTerminalRecord, type PersistedTerminalRecord } from '../pty/stored-record.ts'
import { ExitedTerminalSession } from './exited-terminal.ts'
import type { ExitScreens } from './exit-screens.ts'
import type { HostedTerminals } from './hosted-terminals.ts'
import type { LiveTerminal } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'

/** A terminal from before this back end that runs, or ran, one of a task's commands. */
export interface RecoveredCommandTerminal {
  terminalId: string
  taskId: string
  worktreeId: string
  repoId: string
  worktreePath: string
  commandId: string
  commandLine: string
  label: string
  createdAt: string
  running: boolean
}

/** Shells that outlive the back end, each in an Orbiter of its own. */
export interface PersistentShells {
  /**
   * Looks for the shells of the last back end, and for the last screens of exited ones. Completes after the first
   * attempt for each.
   */
  recover(): Promise<void>
  /** Calls the listener for each such terminal, also for those that were found before. */
  onCommandTerminalRecovered(listener: (terminal: RecoveredCommandTerminal) => void): () => void
  /** The terminals of agents in Orbiters. They are managed by the agents' sessions. */
  listAgentTerminals(): ReadonlySet<string>
  /** Deletes all that is left of a shell whose Orbiter was stopped. */
  forgetShellOrbiterTerminal(terminalId: string): Promise<void>
  /** Stops looking for a terminal's Orbiter. */
  cancelReattach(terminalId: string): void
  dispose(): void
}

export interface PersistentShellsOptions {
  db: AppDatabase
  live: LiveTerminals
  hosted: HostedTerminals
  exitScreens: ExitScreens
  orbiters: OrbiterLifecycle
  logger: ScopedLogger
  /** Makes the terminal's name and program status follow what its shell runs. */
  watch: (terminal: LiveTerminal) => void
  retryMs?: number
}

const concurrentReattaches = 4
const defaultRetryMs = 5000

/**
 * The class alone doesn't decide it, because an Orbiter session can have another kind of owner.
 */
export const isPersistentShell = (terminal: LiveTerminal): terminal is OrbiterPtySession =>
  terminal instanceof OrbiterPtySession && terminal.owner.kind === 'terminal'

export function createPersistentShells(options: PersistentShellsOptions): PersistentShells {
  const { db, live, hosted, exitScreens, orbiters, logger, watch, retryMs = defaultRetryMs } = options
  /** The shells that wait to be reattached, by terminal. */
  const waiting = new Map<string, OrbiterPtySession>()
  // Kept so that a listener added after `recover` still hears of earlier finds.
  const recovered: RecoveredCommandTerminal[] = []
  const listeners = new Set<(terminal: RecoveredCommandTerminal) => void>()
  let retryTimer: NodeJS.Timeout | undefined
  let isDisposed = false

  function adoptPersistentShell(record: PersistedTerminalRecord): OrbiterPtySession {
    // The record's own `kind` is dropped, since the terminal's kind is stored as `terminalKind`. A
    // record with neither `terminalKind` nor `incarnation` and the id `t1` becomes a `user`
    // terminal with incarnation `t1`.
    const { kind: _, terminalId, terminalKind, incarnation = terminalId, ...stored } = record
    const identity = { id: terminalId, incarnation, kind: terminalKind ?? 'user' }
    const terminal = hosted.create({ ...stored, ...identity, attachExisting: true })
    // Entered before it is connected, so the terminal is in the list while its Orbiter is still
    // being looked for.
    live.enter(terminal)
    if (terminal.kind === 'user') watch(terminal)
    waiting.set(terminalId, terminal)
    return terminal
  }

  const readRecord = (terminalId: string) => parseTerminalRecord(db.getOrbiterSession(terminalId)?.recovery.state)

  /** Tries to connect to a shell's Orbiter. Answers whether to try again later. */
  async function reattachPersistentShell(terminal: OrbiterPtySession): Promise<boolean> {
    const { id: terminalId } = terminal
    // A function and not a value, because the answer can change during each wait below: the
    // terminal may be closed, replaced or exited, or the back end may shut down.
    const isOver = () => isDisposed || !live.isLive(terminal) || terminal.closing || terminal.exited
    if (isOver()) return false
    try {
      const outcome = await orbiters.retireIfDead(terminalId)
      if (isOver()) return false
      if (outcome !== 'running') {
        giveUp(terminal)
        return false
      }
    } catch (err) {
      // Other errors leave open whether the Orbiter lives, so the shell stays in `waiting` and is
      // tried again. With an unknown identity it leaves `waiting` but stays in the list, and its
      // stored rows are kept.
      if (!(err instanceof OrbiterHostError) || err.code !== 'orbiter-identity-unknown') {
        logger.warn('persistent shell liveness unknown; retrying later', { err, terminalId })
        return true
      }
      logger.warn('persistent shell orbiter identity unknown; not retrying until restart', { err, terminalId })
      waiting.delete(terminalId)
      return false
    }

    try {
      await terminal.start()
    } catch (err) {
      if (isOver()) return false
      // Read again after the failure, because without a readable record no new session can be made
      // for this id.
      const record = readRecord(terminalId)
      if (!record) {
        logger.warn('persistent shell can no longer be reattached under its tab', { err, terminalId })
        giveUp(terminal)
        return false
      }
      logger.warn('persistent shell reattach failed; retrying later', { err, terminalId })
      // A new session object takes over the id for the next attempt. The old one must leave first:
      // once replaced it no longer counts as live, and `leave` would return without clearing its
      // state.
      live.leave(terminal)
      adoptPersistentShell(record)
      return true
    }
    waiting.delete(terminalId)
    live.announceState(terminal)
    announceRecoveredCommandTerminal(terminal)
    return false
  }

  /** Marks a shell as ended. How it ended is known only if the last back end has stored that. */
  function giveUp(terminal: OrbiterPtySession): void {
    const { id: terminalId } = terminal
    waiting.delete(terminalId)
    // Must come before the restore, which enters another object under the same id.
    live.leave(terminal)
    const row = db.getTerminalMetadata(terminalId)
    const exit = db.listTerminalExitScreensNewestFirst().find((each) => each.terminalId === terminalId)
    const isRestored = row !== undefined && restoreExitedTerminal(row, exit)
    live.announceList()
    // Stored data is deleted only if no ended terminal could be shown from it. Nobody waits for
    // the deletion.
    if (!isRestored) void forgetShellOrbiterTerminal(terminalId)
  }

  async function reattachAll(): Promise<void> {
    // Works on a copy, because the attempts remove and replace entries of `waiting`. With ten
    // shells, four are tried at once and the others follow as places come free.
    const outcomes = await mapSettledWithConcurrency([...waiting.values()], concurrentReattaches, (terminal) =>
      reattachPersistentShell(terminal),
    )
    // One shell that asks for a retry is enough for a new round, which then covers whatever is
    // still in `waiting`. The pause starts when this round has finished, so rounds don't overlap.
    const again = outcomes.some((outcome) => outcome.status === 'fulfilled' && outcome.value)
    if (!again || isDisposed) return
    retryTimer = setTimeout(() => void reattachAll(), retryMs)
    retryTimer.unref()
  }

  function announceRecoveredCommandTerminal(terminal: OrbiterPtySession | ExitedTerminalSession): void {
    const { id: terminalId, taskId, worktreeId, repoId, worktreePath, commandId, commandLine, label } = terminal
    // Terminals without a task, command id or command line can't be matched to a task's command
    // and are passed over.
    if (terminal.kind !== 'command' || !taskId || !commandId || !commandLine) return
    const place = { taskId, worktreeId, repoId, worktreePath }
    const found = { terminalId, ...place, commandId, commandLine, label, createdAt: terminal.createdAt }
    const announced = { ...found, running: !terminal.exited }
    recovered.push(announced)
    for (const listener of listeners) tell(listener, announced)
  }

  function tell(listener: (terminal: RecoveredCommandTerminal) => void, terminal: RecoveredCommandTerminal): void {
    // Caught for each listener, so that one that throws neither keeps the others from being told
    // nor breaks off the recovery.
    try {
      listener(terminal)
    } catch (err) {
      logger.warn('recovered command terminal listener failed', { err, terminalId: terminal.terminalId })
    }
  }

  function restoreExitedTerminal(row: TerminalMetadata, exit: ExitedTerminalRecord | undefined): boolean {
    // A terminal without a task passes; one whose task is no longer in the database doesn't.
    const isOfTask = row.taskId === null || db.getTask(row.taskId) !== undefined
    // Nothing has been entered at this point, so on `false` the caller can delete what is stored.
    if (!exit || !isOfTask || wasDeleted(row.worktreePath)) return false
    const terminal = new ExitedTerminalSession(row, exit)
    live.enter(terminal)
    live.programs.restore(row.id, exit.programStatus)
    exitScreens.showStored(terminal)
    announceRecoveredCommandTerminal(terminal)
    return true
  }

  async function forgetShellOrbiterTerminal(terminalId: string): Promise<void> {
    try {
      // One that has died by itself is not noted as stopped yet.
      await orbiters.retireIfDead(terminalId)
      await orbiters.removeStoppedArtifacts(terminalId, { sessionDirectory: true })
    } catch (err) {
      logger.warn('stopped shell orbiter cleanup failed', { err, terminalId })
    }
    // The database may have been closed during the waits above.
    if (db.isClosed()) return
    const record = orbiters.getExisting(terminalId)
    // The row goes only if the Orbiter is noted as stopped. The second lookup then decides about
    // the metadata: while a row remains, it is kept too, so that a shell that may still run isn't
    // lost.
    if (record && isStopped(record)) db.deleteOrbiterSession(terminalId, record.incarnationId)
    if (orbiters.getExisting(terminalId)) {
      return logger.warn('kept the row of a shell orbiter that may still be running', { terminalId })
    }
    try {
      db.deleteTerminalMetadata(terminalId)
    } catch (err) {
      logger.warn('deleteTerminalMetadata failed', { err, terminalId })
    }
  }

  return {
    async recover() {
      const exits = new Map(db.listTerminalExitScreensNewestFirst().map((exit) => [exit.terminalId, exit]))
      // Orbiters of other installations are left alone.
      const ownShells = db
        .listTerminalOwnedOrbiterSessions()
        .filter(({ installId }) => installId === orbiters.installId)
      for (const { terminalId, stopped } of ownShells) {
        // Stopped shells and those with an unreadable record aren't adopted. The loop over the
        // metadata below restores or forgets them.
        const record = stopped ? undefined : readRecord(terminalId)
        if (record) adoptPersistentShell(record)
      }
      const ofAgents = new Set(db.listTerminalsOfAgents())
      for (const row of db.getAllTerminalMetadata()) {
        // The order matters: adopted shells and agents' terminals are skipped before a restore is
        // tried, and what remains is forgotten.
        if (live.find(row.id) || ofAgents.has(row.id) || restoreExitedTerminal(row, exits.get(row.id))) continue
        void forgetShellOrbiterTerminal(row.id)
      }
      // Announced before connecting, so that views needn't wait for slow Orbiters to see the list.
      if (live.all().length > 0) live.announceList()
      await reattachAll()
    },
    onCommandTerminalRecovered(listener) {
      listeners.add(listener)
      // Earlier finds are passed on at once, before the caller has received the function that
      // unsubscribes.
      for (const terminal of recovered) tell(listener, terminal)
      return () => void listeners.delete(listener)
    },
    listAgentTerminals: () => new Set(db.listTerminalsOfAgents()),
    forgetShellOrbiterTerminal,
    cancelReattach: (terminalId) => void waiting.delete(terminalId),
    dispose() {
      // Set before the timer is cleared, so that a round still under way doesn't set a new one
      // when it finishes.
      isDisposed = true
      clearTimeout(retryTimer)
      waiting.clear()
    },
  }
}
