/*
 * Gives agent tools their access to task terminals and to the Run commands of repositories.
 * `resolveRun` turns the caller's words into one `RunTarget`, which `startRun`, `findRunning` and
 * `allowCommand` then take. The database tells which places and commands exist, the terminal
 * service what runs at the moment. Within this port only `find` applies `maySee`; the methods that
 * list, read, wait or stop take ids as given, so access has to be settled before they are called.
 */
import type { CommandRunRequest, RepoCommand } from '#common/repositories/commands.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import { listTaskPlaces } from '#backend/tasks/places/task-places.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { FamilyPort } from '#backend/tools/family/family.ts'
import { ambiguousName, notAttached } from '#backend/tools/server/refusals.ts'
import { typedId } from '#backend/tools/text/tool-ids.ts'
import { findPlace, placeId, placeName, readRepoNames } from '../creation/place-names.ts'

interface TerminalServices {
  db: AppDatabase
  events: BackendEventEmitter
  family: Pick<FamilyPort, 'resolve'>
  settingsWriter: Pick<SettingsWriter, 'update'>
  terminal: TerminalService
  repoCommands: {
    runRepoCommand(request: CommandRunRequest, options: { openedBySessionId: string }): Promise<{ terminalId: string }>
  }
}

/** A Run command in one worktree of the caller's task. */
export interface RunTarget {
  taskId: string
  repoId: string
  worktreeId: string
  worktreePath: string
  /** The worktree's typed id. */
  place: string
  placeName: string
  /**
   * The command as it was when the target was listed. `startRun` compares its text with the stored
   * one before it runs anything.
   */
  command: RepoCommand
}

/**
 * `no-place` means that the named place is missing or gone, `no-command` that no command there
 * fits. Several fits are no result but an error.
 */
export type RunResolution = { kind: 'found'; target: RunTarget } | { kind: 'no-place' | 'no-command' }

/**
 * With `still-stopping` the old process outlived the wait and no new one was started, so
 * `terminalId` is still the old terminal.
 */
export type RunStart =
  | { kind: 'started' | 'already-running' | 'still-stopping'; terminalId: string; name: string }
  /** The command that was asked for is no longer on the task. */
  | { kind: 'gone' }

export type TerminalToolsPort = ReturnType<typeof createTerminalToolsPort>

/**
 * How long a restart waits for the old process to end: 10 seconds.
 */
const stopPatienceMs = 10_000

export function createTerminalToolsPort({
  db,
  events,
  family,
  repoCommands,
  settingsWriter,
  terminal,
}: TerminalServices) {
  // Null both for an unknown session and for one that is on no task.
  const callerTask = (requester: string) => db.getSessionMetadata(requester)?.taskId ?? null

  /**
   * Whether a session may see a task's terminals. What they show is often secret, so an agent sees those of its family,
   * and only the person's assistant sees those of all tasks.
   */
  const maySee = (requester: string, taskId: string) =>
    db.getSessionMetadata(requester)?.scope === 'panel' || family.resolve(requester).taskIds.has(taskId)

  // Gives one target for each pair of worktree and command: two worktrees of a repository with
  // three commands make six.
  function listRunTargets(taskId: string): RunTarget[] {
    const repoNames = readRepoNames(db)
    return listTaskPlaces(db, taskId).flatMap((place) => {
      // A command needs a directory to run in, so places without a path are left out, as are those
      // that are gone or no repository.
      if (place.kind !== 'repo' || place.gone || !place.path) return []
      const { repoId, worktreeId, path: worktreePath } = place
      const at = {
        taskId,
        repoId,
        worktreeId,
        worktreePath,
        place: placeId(place),
        placeName: placeName(place, repoNames),
      }
      return db.listRepoCommands(repoId).map((command) => ({ ...at, command }))
    })
  }

  // A terminal that is closing still counts as running here; `startRun` tells the two apart. The
  // same command in another worktree doesn't match.
  const findRunning = ({ taskId, worktreeId, command }: RunTarget) =>
    terminal
      .listTerminals()
      .find(
        (one) => !one.exited && one.commandId === command.id && one.worktreeId === worktreeId && one.taskId === taskId,
      )

  async function hasExited(terminalId: string): Promise<boolean> {
    // A terminal that has left the list has nothing to wait for, so it counts as exited.
    if (!terminal.listTerminals().some(({ id }) => id === terminalId)) return true
    return (await terminal.waitForTerminal(terminalId, { until: 'exit', timeoutMs: stopPatienceMs })) === 'exited'
  }

  return {
    callerTask,
    maySee,
    listRunTargets,
    findRunning,
    list: (taskId: string) => terminal.listTerminals().filter((one) => one.taskId === taskId),

    find(requester: string, terminalId: string): (ListedTerminal & { incarnation: string }) | undefined {
      const found = terminal.listTerminals().find(({ id }) => id === terminalId)
      // Unknown, on no task and not visible all give the same undefined, so the answer doesn't
      // reveal that a hidden terminal exists.
      if (!found?.taskId || !maySee(requester, found.taskId)) return undefined
      // Joins creation time and process id, so a new process under the same terminal id gives
      // another incarnation.
      return { ...found, incarnation: `${found.createdAt}/${terminal.getTerminalPid(terminalId)}` }
    },
    read: (...asked: Parameters<TerminalService['readTerminalLines']>) => terminal.readTerminalLines(...asked),
    wait: (...asked: Parameters<TerminalService['waitForTerminal']>) => terminal.waitForTerminal(...asked),

    /** Finds a Run command by its id or name. Without a place, the one in which the requester works is preferred. */
    resolveRun(requester: string, { runCommand, place }: { runCommand: string; place?: string }): RunResolution {
      const { taskId, worktreeId: ownWorktreeId } = db.getSessionMetadata(requester) ?? {}
      if (!taskId) throw notAttached()
      const named = place === undefined ? undefined : findPlace(db, taskId, place, 'place')
      if (place !== undefined && (!named || named.gone)) return { kind: 'no-place' }
      const text = runCommand.trim()
      const here = listRunTargets(taskId).filter((target) => !named || target.place === placeId(named))
      // An id wins over a name: a command that happens to be named like another's id is considered
      // only when no id fits.
      const byId = here.filter(({ command: { id } }) => text === id || text === typedId('command', id))
      const meant =
        byId.length > 0 ? byId : here.filter(({ command }) => command.name.toLowerCase() === text.toLowerCase())
      // The preference only narrows. If the command isn't in the requester's own worktree, the
      // matches elsewhere stay.
      const own = meant.filter(({ worktreeId }) => worktreeId === ownWorktreeId)
      const found = own.length > 0 ? own : meant
      if (found.length <= 1) return found[0] ? { kind: 'found', target: found[0] } : { kind: 'no-command' }
      // Say `test` fits in two worktrees and neither is the requester's: guessing could run it in
      // the wrong one, so both are offered with their place names.
      const candidates = found.map(({ command, placeName }) => ({
        id: typedId('command', command.id),
        detail: placeName,
      }))
      throw ambiguousName('Run commands', text, candidates, 'runCommand, and its place in place')
    },

    async startRun(requester: string, target: RunTarget, { restart }: { restart: boolean }): Promise<RunStart> {
      const { taskId, repoId, worktreePath, command } = target
      const name = command.name || command.command
      const running = findRunning(target)
      if (running) {
        const old = { terminalId: running.id, name }
        // A closing terminal is not reported as running even without `restart`. It is on its way
        // out, so the start waits for its end and then goes on.
        if (!restart && !running.closing) return { kind: 'already-running', ...old }
        await terminal.endTerminalProcess(running.id)
        // Starting now would put two copies of the command in one worktree.
        if (!(await hasExited(running.id))) return { kind: 'still-stopping', ...old }
      }
      // No wait lies between this look and the start, so only the text that was allowed can run.
      if (db.listRepoCommands(repoId).find(({ id }) => id === command.id)?.command !== command.command)
        return { kind: 'gone' }
      const request = { repoId, commandId: command.id, worktreePath, taskId }
      return {
        kind: 'started',
        name,
        ...(await repoCommands.runRepoCommand(request, { openedBySessionId: requester })),
      }
    },

    async stop(terminalId: string, close: boolean): Promise<void> {
      // Closing takes the terminal itself away and waits for that; otherwise only its process is
      // ended.
      if (close) await terminal.closeTerminalAndWait(terminalId)
      else await terminal.endTerminalProcess(terminalId)
    },

    reveal: (taskId: string, terminalId: string) =>
      void events.emit('terminal-reveal-requested', { taskId, terminalId }),

    allowCommand({ repoId, command: { id } }: RunTarget): void {
      const allow = (one: RepoCommand) => (one.id === id ? { ...one, agentsStartWithoutAsking: true } : one)
      // The stored list is replaced as a whole, so it is read again inside the update and the
      // other commands are carried over as they are.
      settingsWriter.update(() => db.setRepoCommands(repoId, db.listRepoCommands(repoId).map(allow)))
    },
  }
}
