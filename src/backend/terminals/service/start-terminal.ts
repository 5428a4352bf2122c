/*
 * Starts a terminal from one request, either in an Orbiter that can outlive the back end or, where
 * `hosted` is absent, in the back end itself. The request is first turned into a folder, a shell
 * and its arguments. The terminal is then created, entered in `live` and started, and only a start
 * that succeeds is announced and given its first command. Terminals in Orbiters also get a
 * database row before the start, which is rolled back if the start fails. A map of commands still
 * to be typed is shared by the typing and the cancelling.
 */
import { randomUUID } from 'node:crypto'
import type { TrackUsage } from '#contract/usage-events.ts'
import { describeStartFailure } from '../orbiter-host/start-failure.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { interpreterArguments } from '#backend/foundation/processes/windows-command-line.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { PageTerminalStart } from '#common/terminal/calls.ts'
import type { HostedAgentOptions, HostedTerminalOptions } from '../hosted/hosted-terminal.ts'
import type { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import type { OrbiterLifecycle } from '../orbiter-host/orbiter-lifecycle.ts'
import { TerminalStartupUnconfirmedError } from '../pty/pty-session.ts'
import { parseOrbiterTerminalRecord } from '../pty/stored-record.ts'
import { defaultShellPath, type ExtraEnv } from '../pty/terminal-launch.ts'
import { createStepTimer } from '../runtimes/timed-step.ts'
import type { HostedTerminals } from './hosted-terminals.ts'
import type { LiveTerminal } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'
import type { LocalTerminals } from './local-terminals.ts'
import { isPersistentShell } from './persistent-shells.ts'
import { shellNameOf } from './shell-quoting.ts'
import { resolveTerminalFolder, type FolderSources } from './terminal-folder.ts'

/**
 * A start of a terminal. `PageTerminalStart` is the part that pages may ask for; only the back end sets the members
 * below.
 */
export interface StartTerminalRequest extends PageTerminalStart {
  openedBySessionId?: string
  extraEnv?: ExtraEnv
  /** The program to run in place of the user's shell. */
  command?: string
  /**
   * Ignored when both `commandId` and `initialCommand` are given, since the arguments are then
   * built from the command.
   */
  args?: readonly string[]
  /** The session whose agent runs in the terminal. */
  agentSessionId?: string
  /**
   * Handed on only to terminals in Orbiters; the local branch does not pass it.
   */
  agent?: HostedAgentOptions
  /** The working folder, in place of the one that belongs to the terminal's place. */
  worktreePath?: string
  /** Whether the start must find the agent's running program, and not start a new one. */
  requireOrbiterReattach?: boolean
}

export interface TerminalStarting {
  startTerminal(request: StartTerminalRequest): Promise<{ terminalId: string }>
  /** Drops the command that is still to be typed into a new terminal. */
  cancelPendingInput(terminalId: string): void
}

export interface TerminalStartingOptions {
  db: AppDatabase
  live: LiveTerminals
  local: LocalTerminals
  /** Terminals in Orbiters; absent where all terminals end with the back end. */
  hosted?: HostedTerminals
  /**
   * Needed only to find the running agent of a session when a start must reattach.
   */
  orbiters?: OrbiterLifecycle
  logger: ScopedLogger
  places: FolderSources['places']
  track: TrackUsage | undefined
  /**
   * Called after a successful start, for terminals of kind 'user' that belong to no agent session.
   */
  watch: (terminal: LiveTerminal) => void
  /**
   * Undoes a failed start of a persistent shell that had no row before it.
   */
  forgetShellOrbiterTerminal: (terminalId: string) => Promise<void>
}

/**
 * Each side falls back by itself, so a request with 120 columns and no rows gives 120 by 24.
 */
const defaultSize = { cols: 80, rows: 24 }
/** How long to wait for a shell's first output before its first command is typed anyway. */
const firstOutputMs = 1000

export function createTerminalStarting(options: TerminalStartingOptions): TerminalStarting {
  const { db, live, local, hosted, orbiters, logger, track, watch } = options
  const timeStep = createStepTimer(logger)
  // Holds an entry for each terminal whose first command is still untyped; calling the value takes
  // away both the output listener and the timer.
  const pendingInputs = new Map<string, () => void>()

  /** Types a command once the shell shows its prompt. */
  function typeLater(terminal: LiveTerminal, command: string) {
    const { id } = terminal
    // Runs on the first output or on the timer, whichever comes first. It cancels the other before
    // writing, so the command is typed once.
    const type = () => {
      cancelPendingInput(id)
      terminal.write(`${command}\r`)
    }
    const stopOutput = live.output.on(id, type)
    // Without `unref` the waiting timer would keep the Node process alive.
    const timer = setTimeout(type, firstOutputMs).unref()
    pendingInputs.set(id, () => {
      stopOutput()
      clearTimeout(timer)
    })
  }

  function cancelPendingInput(terminalId: string) {
    // Does nothing for an unknown id or for a command that has already been typed.
    pendingInputs.get(terminalId)?.()
    pendingInputs.delete(terminalId)
  }

  const saveRow = ({
    id,
    worktreePath,
    worktreeId,
    repoId,
    taskId,
    label,
    shell,
    createdAt,
    lastActiveAt,
  }: LiveTerminal) =>
    db.saveTerminalMetadata({ id, worktreePath, worktreeId, repoId, taskId, label, shell, createdAt, lastActiveAt })

  // Resolves once the program is started. On failure the caller gets the original error, and the
  // terminal is taken out of `live` unless its program may still be running.
  async function startOrbiterTerminal(terminal: OrbiterPtySession): Promise<void> {
    const { id: terminalId, kind: terminalKind, worktreePath } = terminal
    // Must be read before `saveRow` overwrites it. A reattached terminal keeps its stored id and
    // so may have a row already, which a failed start has to put back.
    const rowBefore = db.getTerminalMetadata(terminalId)
    live.enter(terminal)
    try {
      saveRow(terminal)
    } catch (err) {
      // Nothing has been started yet, so leaving `live` is all there is to undo.
      live.leave(terminal)
      logger.error('failed to stage terminal metadata', { err, terminalId })
      throw err
    }
    try {
      await timeStep('terminal.orbiter-start', () => terminal.start())
    } catch (err) {
      // The program may be running although nobody could confirm it. The terminal and its row
      // therefore stay, so that it can still be reached and closed, while the caller learns of the
      // error. One that has exited is rolled back like other failures.
      if (err instanceof TerminalStartupUnconfirmedError && !terminal.exited) {
        logger.warn('terminal startup unconfirmed; retaining process ownership', { err, terminalId })
        live.announceState(terminal)
        throw err
      }
      live.leave(terminal)
      // A start that failed because the terminal was already being closed is not counted as a
      // failure.
      if (track && !terminal.closing) {
        const { code, orbiter } = describeStartFailure(err)
        const { stage, cause } = recordOf(orbiter) ?? {}
        const fields = { code, stage: textOf(stage) ?? null, cause: textOf(cause) ?? null }
        track('terminalStartFailed', { terminalKind, orbiter: true, ...fields })
      }
      try {
        // An earlier row is restored; without one, a persistent shell is forgotten through its own
        // routine and other terminals just lose the new row.
        if (rowBefore) db.saveTerminalMetadata(rowBefore)
        else if (isPersistentShell(terminal)) await options.forgetShellOrbiterTerminal(terminalId)
        else db.deleteTerminalMetadata(terminalId)
      } catch (failure) {
        // Only logged, so that the error of the start itself is the one thrown below.
        logger.warn('failed to roll back terminal metadata', { err: failure, terminalId })
      }
      if (!isPersistentShell(terminal)) logger.error('agent terminal start failed', { err, worktreePath })
      throw err
    }
    try {
      // Saves again because the start may have changed the terminal's fields. The program runs by
      // now, so a failure here must not fail the start.
      saveRow(terminal)
    } catch (err) {
      logger.warn('saveTerminalMetadata failed', { err, terminalId })
    }
  }

  /** What is stored about the terminal of an agent that outlived the last back end. */
  function findAgentTerminal(agentSessionId: string): Partial<HostedTerminalOptions> {
    // Throwing here keeps a required reattach from quietly starting a second program.
    const record = parseOrbiterTerminalRecord(orbiters?.getExisting(agentSessionId)?.recovery.state)
    if (!record) throw new Error(`The agent of session ${agentSessionId} does not run in a terminal`)
    // A record without an incarnation takes the terminal's id for it.
    const { terminalId, incarnation = terminalId, cols, rows, createdAt, lastActiveAt, shell, label } = record
    return { id: terminalId, incarnation, cols, rows, createdAt, lastActiveAt, shell, label, attachExisting: true }
  }

  return {
    cancelPendingInput,
    async startTerminal(request) {
      const { agentSessionId, agent, commandId, initialCommand, openedBySessionId, extraEnv, taskId = null } = request
      const { worktreeId = '', repoId = '', label = 'Terminal' } = request
      const worktreePath = request.worktreePath ?? resolveTerminalFolder({ db, places: options.places }, request)
      const shell = request.command ?? defaultShellPath()
      // Both are needed. With a `commandId`, 'ls' becomes `sh -i -c ls` in a terminal of kind
      // 'command'; without one, a plain shell starts and 'ls' is typed into it.
      const runsCommand = commandId !== undefined && initialCommand !== undefined
      const args = runsCommand ? commandArgs(shell, initialCommand) : (request.args ?? [])
      const common = {
        id: randomUUID(),
        incarnation: randomUUID(),
        worktreePath,
        worktreeId,
        repoId,
        taskId,
        label,
        cols: request.cols ?? defaultSize.cols,
        rows: request.rows ?? defaultSize.rows,
        kind: runsCommand ? ('command' as const) : ('user' as const),
        ...(runsCommand && { commandId }),
        ...(openedBySessionId !== undefined && { openedBySessionId }),
        ...(extraEnv && { extraEnv }),
      }

      let terminal: LiveTerminal
      if (hosted) {
        // The order of the spreads matters: the stored id, incarnation, size, shell and label of a
        // reattached agent come last and replace the fresh ones. `freeTextArgs` names the position
        // of the command, which is 2 in ['-i', '-c', command].
        const created = hosted.create({
          ...common,
          owner: agentSessionId ? { kind: 'agent', agentSessionId } : { kind: 'terminal', terminalId: common.id },
          shell,
          shellArgs: args,
          ...(runsCommand && { freeTextArgs: [args.length - 1] }),
          ...(runsCommand && { commandLine: initialCommand }),
          ...(agent && { agent }),
          ...(agentSessionId && request.requireOrbiterReattach && findAgentTerminal(agentSessionId)),
        })
        terminal = created
        await startOrbiterTerminal(created)
      } else {
        const created = local.create({ ...common, command: shell, args, ...(agentSessionId && { agentSessionId }) })
        terminal = created
        live.enter(created)
        await local.start(created)
      }
      if (terminal.kind === 'user' && agentSessionId === undefined) watch(terminal)
      live.announceList()
      // An empty command is not typed, as that would only press Enter.
      if (initialCommand && !runsCommand) typeLater(terminal, initialCommand)
      // Not `common.id`, which a reattach replaces with the stored id.
      return { terminalId: terminal.id }
    },
  }
}

/** Arguments with which a shell runs one command as if it had been typed, and then ends. */
function commandArgs(shell: string, command: string): string[] {
  // Lower case lets 'C:\Windows\System32\CMD.EXE' match: the base name without its extension is
  // 'CMD', which becomes 'cmd'.
  const name = shellNameOf(shell).toLowerCase()
  if (name === 'cmd') return interpreterArguments(command)
  if (name === 'powershell' || name === 'pwsh') return ['-NoLogo', '-Command', command]
  // Only interactive shells read what the user has set up for typing.
  return ['-i', '-c', command]
}
