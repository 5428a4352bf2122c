import { homedir } from 'node:os'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { PtySession, TerminalStartupUnconfirmedError, type PtySessionOptions } from '../pty/pty-session.ts'
import type { ExtraEnv } from '../pty/terminal-launch.ts'
import type { QueryResponderOptions } from '../pty/query-responder.ts'
import { environmentForContext } from './environment.ts'
import type { TerminalExit } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'

/** A program that another service runs in a terminal, in the home folder and not in a worktree. */
export interface ProgramTerminalOptions {
  label: string
  command: string
  args?: readonly string[]
  env?: ExtraEnv
  cols?: number
  rows?: number
  /** The scope of the log lines about it. */
  logScope?: string
}

export interface PrivatePtyHandle {
  write(data: string): void
  close(): void
  readonly exited: Promise<TerminalExit>
}

export interface StandaloneCallbacks {
  onOutput: (data: string) => void
  /**
   * Called when the terminal has ended. `exited`: its program has ended; `closed`: the terminal was removed for another
   * reason.
   */
  onEnd: (reason: 'exited' | 'closed') => void
  onDispose: () => void
}

/** Terminals whose programs are children of the back end and end with it. */
export interface LocalTerminals {
  create(options: PtySessionOptions): PtySession
  /**
   * Starts a terminal that is in the list already. When that fails, the terminal is removed from the list, unless its
   * program may run.
   */
  start(terminal: PtySession): Promise<void>
  /** Runs a program in a terminal that nobody sees. */
  spawnPrivatePty(options: ProgramTerminalOptions, onData: (data: string) => void): PrivatePtyHandle
  /** Shows a program in a terminal of its own. */
  startStandaloneTerminal(
    options: ProgramTerminalOptions & { filterOutput?: (data: string) => string },
    callbacks: StandaloneCallbacks,
  ): Promise<{ terminalId: string }>
  killPrivate(): void
}

/**
 * The place of programs that other services run. It is no real worktree, repository or task, so that no other terminal
 * seems to belong there.
 */
const privatePlace = { worktreeId: 'private', repoId: 'private', taskId: null }

/**
 * Notes the programs of terminals that run as our children, so that the next start can end those which a crash has left
 * running.
 */
export interface LocalTerminalProcesses {
  onSpawned(terminal: PtySession, pid: number): void
  onTerminated(pid: number): void
}

export function createLocalTerminals({
  live,
  logger,
  onExit,
  onKillStalled,
  processes,
  colours,
}: {
  live: LiveTerminals
  logger: ScopedLogger
  onExit: (terminal: PtySession) => void
  onKillStalled: (terminal: PtySession) => void
  processes: LocalTerminalProcesses
  colours: QueryResponderOptions['colours']
}): LocalTerminals {
  const privateTerminals = new Set<PtySession>()
  const describeLaunch = () => ({ environment: environmentForContext('shell') })

  function create(options: PtySessionOptions, filterOutput = (data: string) => data, terminalLogger = logger) {
    const terminal: PtySession = new PtySession(options, {
      logger: terminalLogger,
      colours,
      launch: describeLaunch(),
      callbacks: {
        onData: (terminalId, data) => live.takeOutput(terminalId, filterOutput(data)),
        onExit: () => onExit(terminal),
        onKillStalled: () => onKillStalled(terminal),
        onProcessSpawned: (pid) => processes.onSpawned(terminal, pid),
        onProcessTerminated: (pid) => processes.onTerminated(pid),
      },
    })
    return terminal
  }

  async function start(terminal: PtySession) {
    try {
      await terminal.start()
    } catch (err) {
      if (err instanceof TerminalStartupUnconfirmedError && !terminal.exited) {
        logger.warn('terminal startup unconfirmed; retaining process ownership', { err, terminalId: terminal.id })
        live.announceState(terminal)
      } else {
        live.leave(terminal)
      }
      throw err
    }
  }

  return {
    create,
    start,

    spawnPrivatePty({ label, command, args, env, cols, rows, logScope }, onData) {
      const scoped = logScope ? logger.child(logScope) : logger
      const { promise: exited, resolve } = Promise.withResolvers<TerminalExit>()
      const terminal: PtySession = new PtySession(
        { ...privatePlace, worktreePath: homedir(), label, command, args, extraEnv: env, cols, rows, hidden: true },
        {
          logger: scoped,
          launch: describeLaunch(),
          callbacks: {
            onData(_, data) {
              try {
                onData(data)
              } catch (err) {
                scoped.warn('private PTY onData callback failed', { err })
              }
            },
            onExit(_, exitCode, signal) {
              privateTerminals.delete(terminal)
              resolve({ exitCode, signal })
            },
            onKillStalled: () => resolve({ exitCode: null, signal: null }),
            onProcessSpawned: (pid) => processes.onSpawned(terminal, pid),
            onProcessTerminated: (pid) => processes.onTerminated(pid),
          },
        },
      )
      privateTerminals.add(terminal)
      try {
        terminal
          .start()
          ?.catch((err: unknown) =>
            scoped.warn('private PTY startup did not complete; retaining process ownership', { err }),
          )
      } catch (err) {
        privateTerminals.delete(terminal)
        throw err
      }
      return {
        write: (data) => terminal.write(data),
        close() {
          if (terminal.exited) return
          try {
            terminal.closeGracefully()
          } catch (err) {
            scoped.warn('graceful private PTY close failed', { err })
            terminal.kill('SIGHUP')
          }
        },
        exited,
      }
    },

    async startStandaloneTerminal(options, { onOutput, onEnd, onDispose }) {
      const { label, command, args, env, cols, rows, logScope, filterOutput } = options
      const place = { worktreePath: homedir(), worktreeId: '', repoId: '', taskId: null }
      const scoped = logScope ? logger.child(logScope) : logger
      const terminal = create({ ...place, label, command, args, extraEnv: env, cols, rows }, filterOutput, scoped)
      live.enter(terminal)
      const stopOutput = live.output.on(terminal.id, onOutput)
      let hasEnded = false
      const stopEnds = live.ends.on(terminal.id, () => {
        if (!hasEnded) onEnd(terminal.exited ? 'exited' : 'closed')
        hasEnded = true
        if (live.isLive(terminal)) return
        stopOutput()
        stopEnds()
        onDispose()
      })
      await start(terminal)
      live.announceList()
      return { terminalId: terminal.id }
    },

    killPrivate() {
      for (const terminal of privateTerminals) terminal.kill('SIGKILL', true)
      privateTerminals.clear()
    },
  }
}
