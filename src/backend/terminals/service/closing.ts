/*
 * Ends terminals and passes the outcome to everyone who waits for it. A close enters the terminal
 * in `closing`, asks its program to end, and removes it through `finish`; a local program that
 * still runs is removed later, when `noteExit` reports its exit. Waiters are answered by
 * `noteExit`, `settleUnconfirmedClose` or `dispose`, not by `finish`. Outcomes also go into
 * `results`, so that callers who ask after the terminal has gone still get an answer.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { LruCache } from '#common/collections/lru-cache.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import type { LiveTerminal, TerminalExit } from './live-terminal.ts'
import type { LiveTerminals } from './live-terminals.ts'
import { isPersistentShell } from './persistent-shells.ts'

export type TerminalCloseResult =
  | ({ status: 'exited' } & TerminalExit)
  /** The close was given up. The program may still run. */
  | { status: 'abandoned' }
  | { status: 'already_absent' }

export interface CloseOptions {
  /**
   * Kills instead of asking the program to end. It is also what makes `closeTerminalAndWait` try
   * again on a terminal whose close was given up.
   */
  force?: boolean
}

/** Ends terminals, and tells callers how they ended. */
export interface TerminalClosing {
  /** Ends a terminal. Completes once the close was carried out; a local program may take a moment longer to end. */
  closeTerminal(terminalId: string, options?: CloseOptions): Promise<void>
  closeTerminalAndWait(terminalId: string, options?: CloseOptions): Promise<TerminalCloseResult>
  /** Ends the program. The terminal stays, and shows its last screen. */
  endTerminalProcess(terminalId: string): Promise<void>
  /**
   * Only waits, and ends nothing. Code and signal are null when the outcome isn't known.
   */
  waitForTerminalExit(terminalId: string): Promise<TerminalExit & { stopped: boolean }>
  closeTerminalsForWorktree(worktreePath: string, origin: string): Promise<void>
  closeTerminalsForRepo(repoId: string): Promise<void>

  /** Whether the terminal will be removed as soon as its program has ended. */
  isClosing(terminalId: string): boolean
  /**
   * To be called once the terminal holds its exit code and signal, because the outcome is read
   * from there.
   */
  noteExit(terminal: LiveTerminal): void
  settleUnconfirmedClose(terminal: LiveTerminal, err?: unknown): void
  /** Ends all waits for closing terminals. `detachedIds` are those whose shells continue. */
  dispose(detachedIds: ReadonlySet<string>): void
}

export interface TerminalClosingOptions {
  db: AppDatabase
  events: BackendEventEmitter
  live: LiveTerminals
  logger: ScopedLogger
  /** Cancels what the service still wanted to do with the terminal, such as typing a command. */
  cancelPendingWork: (terminalId: string) => void
  /** Stores a persistent shell whose program is about to be ended. Never fails. */
  keepBeforeStop: (terminal: LiveTerminal) => Promise<void>
  /** Deletes all that is left of a closed terminal. */
  forget: (terminalId: string) => Promise<void>
}

/**
 * Once an outcome has been dropped, `closeTerminalAndWait` answers `already_absent` for that
 * terminal, and `waitForTerminalExit` answers with nulls.
 */
const keptResults = 200
const unknownExit: TerminalExit = { exitCode: null, signal: null }

export function createTerminalClosing(options: TerminalClosingOptions): TerminalClosing {
  const { db, events, live, logger, cancelPendingWork, keepBeforeStop, forget } = options
  /** Terminals that were asked to end, also those that are no longer listed. */
  const closing = new Map<string, LiveTerminal>()
  const results = new LruCache<string, TerminalCloseResult>({ maxEntries: keptResults })
  // Several callers may wait for the same terminal, so each id has a list.
  const closeWaiters = new Map<string, ((result: TerminalCloseResult) => void)[]>()
  const exitWaiters = new Map<string, ((exit: TerminalExit & { stopped: boolean }) => void)[]>()

  const exitOf = ({ exitCode, exitSignal }: LiveTerminal): TerminalExit => ({ exitCode, signal: exitSignal })

  function settle(terminalId: string, result: TerminalCloseResult) {
    for (const resolve of closeWaiters.get(terminalId) ?? []) resolve(result)
    closeWaiters.delete(terminalId)
  }

  function settleExit(terminalId: string, exit: TerminalExit, stopped = false) {
    for (const resolve of exitWaiters.get(terminalId) ?? []) resolve({ ...exit, stopped })
    exitWaiters.delete(terminalId)
  }

  const awaitClose = (terminalId: string) =>
    new Promise<TerminalCloseResult>((resolve) => {
      closeWaiters.set(terminalId, [...(closeWaiters.get(terminalId) ?? []), resolve])
    })

  /** Removes a terminal for good. */
  function finish(terminal: LiveTerminal) {
    // Must be read before `leave`, which takes the terminal off the list.
    const wasLive = live.isLive(terminal)
    // A hosted terminal can get here twice, from `noteExit` and again when its kill completes. The
    // second call finds it neither closing nor live, and stops, so `forget` runs once. A terminal
    // that was let go earlier is still in `closing`, and passes.
    if (!closing.delete(terminal.id) && !wasLive) return
    live.leave(terminal)
    if (wasLive) live.announceList()
    void forget(terminal.id)
  }

  /** Gives up on a terminal whose program may still run. Its Orbiter becomes free, so that the next start finds it. */
  async function letGo(terminal: LiveTerminal) {
    live.leave(terminal)
    live.announceList()
    if (terminal instanceof OrbiterPtySession) await terminal.requestClose('detach').catch(() => {})
  }

  // Unlike `finish`, this doesn't call `forget`, so what is stored about the terminal stays.
  async function detach(terminal: LiveTerminal) {
    closing.delete(terminal.id)
    await letGo(terminal)
  }

  function begin(terminal: LiveTerminal) {
    closing.set(terminal.id, terminal)
    // A program that had already ended by itself must not count as stopped.
    if (!terminal.exited) terminal.stopped = true
  }

  const signalOf = (force: boolean) => (force ? 'SIGKILL' : 'SIGTERM')

  /** Fails when the end of the shell could not be confirmed. */
  async function endPersistentShell(terminal: LiveTerminal, force: boolean) {
    const ended = force || terminal.exited ? terminal.kill('SIGKILL') : terminal.closeGracefully()
    // Announced before the wait, so that the change shows while the shell is still ending.
    live.announceState(terminal)
    await ended
  }

  function closeLocal(terminal: LiveTerminal, force: boolean) {
    // No further exit will be reported for this one, so it is removed here. Otherwise `noteExit`
    // does it.
    if (terminal.exited) return finish(terminal)
    if (force) {
      void terminal.kill('SIGKILL')
    } else {
      try {
        void terminal.closeGracefully()
      } catch (err) {
        logger.warn('graceful terminal close failed', { err, terminalId: terminal.id })
        void terminal.kill('SIGHUP')
      }
    }
    live.announceState(terminal)
  }

  async function closeTerminal(terminalId: string, { force = false }: CloseOptions = {}): Promise<void> {
    cancelPendingWork(terminalId)
    const terminal = live.find(terminalId)
    // A terminal that was let go is no longer found here, even if it is still in `closing`.
    if (!terminal) return
    begin(terminal)
    if (isPersistentShell(terminal)) {
      try {
        await endPersistentShell(terminal, force)
        finish(terminal)
      } catch (err) {
        logger.warn('closing a persistent shell failed; detached instead', { err, terminalId })
        await detach(terminal)
      }
    } else if (terminal.persistent && !terminal.exited) {
      // `kill` may return no promise, hence the wrapping. A failure is only logged, and the
      // terminal is removed all the same; a persistent shell is detached instead.
      await Promise.resolve(terminal.kill(signalOf(force))).catch((err: unknown) =>
        logger.warn('closing a hosted terminal failed', { err, terminalId }),
      )
      finish(terminal)
    } else {
      closeLocal(terminal, force)
    }
  }

  function settleUnconfirmedClose(terminal: LiveTerminal, err?: unknown) {
    const { id: terminalId, taskId, label } = terminal
    const fields = { err, terminalId }
    // The exit may have come while the close was failing. It is the better answer, so it wins over
    // the error.
    if (terminal.exited) {
      const result = { status: 'exited', ...exitOf(terminal) } as const
      results.set(terminalId, result)
      return settle(terminalId, result)
    }
    const known = results.get(terminalId)
    // An exit that is already known must not be replaced by `abandoned`.
    if (known?.status === 'exited') return
    const abandoned = { status: 'abandoned' } as const
    // This is a repeated attempt on a terminal that was given up before: still in `closing`, but
    // not live. Its exit waiters were answered and the event was sent the first time, so only the
    // new close waiters need an answer.
    if (closing.get(terminalId) === terminal && !live.isLive(terminal)) {
      if (err !== undefined) logger.warn('terminal close remained unconfirmed', fields)
      return settle(terminalId, abandoned)
    }
    results.set(terminalId, abandoned)
    settle(terminalId, abandoned)
    settleExit(terminalId, unknownExit)
    if (err !== undefined) logger.warn('terminal close could not be confirmed', fields)
    events.emit('terminal-close-abandoned', { terminalId, taskId, label, pid: terminal.getPid() })
    // It can still be killed by whoever insists.
    closing.set(terminalId, terminal)
    // `letGo` takes the terminal off the list before its first wait. From then on, `live.find`
    // misses it, and a forced `closeTerminalAndWait` finds it in `closing`.
    void letGo(terminal)
  }

  /** Ends all terminals of a place that was removed. */
  async function endAll(terminals: LiveTerminal[], failure: string): Promise<void> {
    // All are ended at the same time. Each catches its own failure, so one that can't be ended
    // doesn't keep the others from being removed.
    const ends = terminals.map(async (terminal) => {
      const { id: terminalId } = terminal
      cancelPendingWork(terminalId)
      begin(terminal)
      try {
        const killed = terminal.kill('SIGTERM')
        // A local shell ends by itself from here on.
        if (killed) await killed
        finish(terminal)
      } catch (err) {
        logger.warn(failure, { err, terminalId })
        // A persistent shell may still run, so its stored data has to stay. Others are removed
        // regardless.
        if (isPersistentShell(terminal)) await detach(terminal)
        else finish(terminal)
      }
    })
    await Promise.all(ends)
  }

  // Terminals that belong to an agent session are left alone when a worktree or repo goes.
  const withoutAgent = (isMeant: (terminal: LiveTerminal) => boolean) =>
    live.all().filter((terminal) => terminal.agentSessionId === undefined && isMeant(terminal))

  return {
    closeTerminal,
    isClosing: (terminalId) => closing.has(terminalId),
    settleUnconfirmedClose,

    async closeTerminalAndWait(terminalId, { force = false } = {}) {
      cancelPendingWork(terminalId)
      const terminal = live.find(terminalId)
      if (!terminal) {
        const leaving = closing.get(terminalId)
        if (!leaving) return results.get(terminalId) ?? { status: 'already_absent' }
        // The earlier close was already given up, so without force there is nothing new to wait
        // for.
        if (!force) return { status: 'abandoned' }
        // The waiter is registered before the kill, because an exit reported during the kill would
        // otherwise be missed.
        const closed = awaitClose(terminalId)
        // Not awaited: the exit may answer `closed` before the kill completes. Terminals other
        // than persistent shells are removed by `noteExit`.
        Promise.resolve(leaving.kill('SIGKILL')).then(
          () => isPersistentShell(leaving) && finish(leaving),
          (err: unknown) => settleUnconfirmedClose(leaving, err),
        )
        return closed
      }
      if (terminal.exited) {
        const result = { status: 'exited', ...exitOf(terminal) } as const
        // Stored before the close, which removes the terminal, so that later callers still learn
        // the exit.
        results.set(terminalId, result)
        await closeTerminal(terminalId, { force })
        return result
      }
      const closed = awaitClose(terminalId)
      begin(terminal)
      try {
        if (isPersistentShell(terminal)) {
          await endPersistentShell(terminal, force)
          finish(terminal)
        } else if (terminal.persistent) await terminal.kill(signalOf(force))
        else await closeTerminal(terminalId, { force })
      } catch (err) {
        settleUnconfirmedClose(terminal, err)
      }
      return closed
    },

    async endTerminalProcess(terminalId) {
      const terminal = live.find(terminalId)
      if (!terminal || terminal.exited) return
      // Set before `keepBeforeStop`, since the stored record includes this flag. The terminal
      // isn't put into `closing`, which is why it stays after its exit.
      terminal.stopped = true
      if (isPersistentShell(terminal)) await keepBeforeStop(terminal)
      // The program may have ended by itself while the screen was being stored.
      if (!terminal.exited) await terminal.kill('SIGTERM')
    },

    waitForTerminalExit(terminalId) {
      const terminal = live.find(terminalId) ?? closing.get(terminalId)
      if (!terminal) {
        const known = results.get(terminalId)
        const { exitCode, signal } = known?.status === 'exited' ? known : unknownExit
        // Stored outcomes don't include whether the program was stopped, so this is false even for
        // one that was.
        return Promise.resolve({ exitCode, signal, stopped: false })
      }
      if (terminal.exited) return Promise.resolve({ ...exitOf(terminal), stopped: terminal.stopped })
      return new Promise((resolve) => {
        exitWaiters.set(terminalId, [...(exitWaiters.get(terminalId) ?? []), resolve])
      })
    },

    async closeTerminalsForWorktree(worktreePath, origin) {
      const terminals = withoutAgent((terminal) => terminal.worktreePath === worktreePath)
      if (terminals.length === 0) return
      await endAll(terminals, 'ending a terminal of a gone worktree failed')
      const terminatedTerminals = terminals.length
      logger.info('terminated terminals for gone worktree', { worktreePath, origin, terminatedTerminals })
    },

    async closeTerminalsForRepo(repoId) {
      const terminals = withoutAgent((terminal) => terminal.repoId === repoId)
      await endAll(terminals, 'shell orbiter stop failed during repo removal; detached instead')
      // Terminals that could not be ended keep their rows, and are found again.
      const mayRun = new Set(
        db.listTerminalOwnedOrbiterSessions().flatMap((each) => (each.stopped ? [] : each.terminalId)),
      )
      // Rows come from the database and not from `terminals`, so those without a live terminal are
      // deleted too.
      const rows = db.getAllTerminalMetadata().filter((row) => row.repoId === repoId && !mayRun.has(row.id))
      await Promise.all(rows.map(({ id }) => forget(id)))
      if (rows.length > 0) live.announceList()
    },

    noteExit(terminal) {
      const { id: terminalId } = terminal
      const result = { status: 'exited', ...exitOf(terminal) } as const
      // Stored first, then both kinds of waiters are answered. Without an entry in `closing`, the
      // terminal stays listed with its exit.
      results.set(terminalId, result)
      settle(terminalId, result)
      settleExit(terminalId, exitOf(terminal), terminal.stopped)
      // Whoever closes a persistent shell also learns whether that worked.
      if (closing.get(terminalId) === terminal && !isPersistentShell(terminal)) finish(terminal)
    },

    dispose(detachedIds) {
      // `settle` deletes the current key during the loop, which a Map allows.
      for (const terminalId of closeWaiters.keys()) settle(terminalId, { status: 'abandoned' })
      for (const terminalId of exitWaiters.keys()) {
        if (!detachedIds.has(terminalId)) settleExit(terminalId, unknownExit)
      }
      exitWaiters.clear()
      closing.clear()
    },
  }
}
