/*
 * Starts a repository's command in a terminal, follows it until that terminal ends, and tells of
 * each stage by events: `command-started`, `command-ready`, then `commands-executed`. A start
 * checks the repository, the command, the worktree, its trust and the task before a terminal
 * opens. Terminals recovered from an earlier back end enter the same tracking. Two maps carry the
 * state: the runs in progress, and the latest terminal of each command, place and task.
 */
import { randomUUID } from 'node:crypto'
import type { CommandRunRequest, StartedCommandRun } from '#common/repositories/commands.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import { defaultShellPath, type ExtraEnv } from '#backend/terminals/pty/terminal-launch.ts'
import type { RecoveredCommandTerminal } from '#backend/terminals/service/persistent-shells.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { CatalogParts } from '../catalog/catalog-parts.ts'
import { requireRepo } from '../catalog/registry.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import { requireCommand } from './edits.ts'
import { fillPlaceholders } from './placeholders.ts'
import { placeholderValues } from './setup-commands.ts'
import { describeEnd } from './shell-run.ts'

interface ManualRunParts extends Pick<CatalogParts, 'db' | 'git' | 'events' | 'placeTrust'> {
  terminal: TerminalService
}

/** A command that still runs after this long, such as a development server, counts as started. */
const readyDelayMs = 2000

/**
 * The same command in the same worktree has a key of its own for each task, and one more for runs
 * without a task.
 */
const runKeyOf = ({ repoId, commandId, worktreePath, taskId }: CommandRunRequest) =>
  [repoId, commandId, locationKey(worktreePath), taskId ?? ''].join('\0')

/** Commands that somebody runs by hand, each in a terminal of its own. */
export function createManualRuns({ db, git, events, placeTrust, terminal }: ManualRunParts) {
  const runs = new Map<string, { started: StartedCommandRun; readyTimer: NodeJS.Timeout | undefined }>()
  // Outlives the entry in `runs`, so that the next start of the same command can close the
  // terminal that the last one left.
  const lastTerminalForRun = new Map<string, { terminalId: string; openedAt: number }>()

  async function trackCommandRun(
    run: Omit<StartedCommandRun, 'runId'>,
    { taskId, startedAt, ready }: { taskId: string | null | undefined; startedAt: number; ready: boolean },
  ): Promise<void> {
    const runId = randomUUID()
    const started = { runId, ...run }
    const announceReady = () => events.emit('command-ready', { runId })
    // The timer doesn't keep the process alive. A command that ends after 500 ms has it cleared
    // below and gets no `command-ready`.
    const readyTimer = ready ? undefined : setTimeout(announceReady, readyDelayMs).unref()
    runs.set(runId, { started, readyTimer })
    events.emit('command-started', started)
    if (ready) announceReady()

    const { exitCode, signal, stopped } = await terminal.waitForTerminalExit(run.terminalId)
    clearTimeout(readyTimer)
    // `dispose` empties the map, so a wait that ends after it reports nothing.
    if (!runs.delete(runId)) return
    const { repoId, worktreePath, commandId, name, command } = run
    const result = { commandId, name, command, stdout: '', stderr: '', durationMs: Date.now() - startedAt }
    events.emit('commands-executed', {
      repoId,
      worktreePath,
      invocation: 'manual',
      runId,
      ...(taskId && { taskId }),
      results: [{ ...result, ...describeEnd(exitCode, signal, stopped) }],
      skipped: 0,
    })
  }

  function adoptCommandTerminal(record: RecoveredCommandTerminal): void {
    const { terminalId, repoId, worktreePath, commandId, commandLine: command, taskId } = record
    const openedAt = Date.parse(record.createdAt) || 0
    // A date that can't be read counts as 0, which still beats the -1 of a key without a terminal.
    // Recovered terminals may come in any order: only a newer one replaces what is noted.
    if ((lastTerminalForRun.get(runKeyOf(record))?.openedAt ?? -1) < openedAt)
      lastTerminalForRun.set(runKeyOf(record), { terminalId, openedAt })
    // An ended terminal is noted above but not followed. One that is already tracked isn't
    // followed twice, or its end would be reported twice.
    if (!record.running || runs.values().some(({ started }) => started.terminalId === terminalId)) return
    const name = db.listRepoCommands(repoId).find(({ id }) => id === commandId)?.name ?? record.label
    const run = { repoId, worktreePath, commandId, name, command, terminalId }
    void trackCommandRun(run, { taskId, startedAt: openedAt || Date.now(), ready: true })
  }

  const stopAdopting = terminal.onCommandTerminalRecovered(adoptCommandTerminal)

  return {
    async runRepoCommand(
      request: CommandRunRequest,
      options: { openedBySessionId?: string; extraEnv?: ExtraEnv } = {},
    ) {
      const { repoId, commandId, taskId } = request
      const repo = requireRepo(db, repoId)
      const { name, command: line } = requireCommand(db.listRepoCommands(repoId), commandId)
      // Also refuses a repository that is not trusted, whose own scripts the command would run.
      const worktree = await findAtPath(await git.worktreeDiscover(repo.path, repoId), request.worktreePath)
      if (!worktree) throw invalidRequest(`${request.worktreePath} is not a worktree of ${repo.name}.`)
      await placeTrust.assertMayRun([request.worktreePath])
      // Compared by the id of the worktree that was found, not by the requested path.
      if (taskId && !db.boundTaskIds(worktree.id).includes(taskId))
        throw invalidRequest(`Worktree ${worktree.id} (repo ${repoId}) does not belong to task ${taskId}`)

      const { worktreePath } = request
      // A manual run has no separate source folder, so `{{source}}` and `{{worktree}}` both give
      // this worktree.
      const command = fillPlaceholders(line, placeholderValues(repo, worktreePath, worktreePath), defaultShellPath())
      const startedAt = Date.now()
      const place = { taskId, repoId, worktreeId: worktree.id, worktreePath }
      const start = { ...place, ...options, commandId, initialCommand: command, label: name || command }
      const { terminalId } = await terminal.startTerminal(start)

      // Read before the next line overwrites it, or the new terminal would be taken for the
      // previous one.
      const previous = lastTerminalForRun.get(runKeyOf(request))
      lastTerminalForRun.set(runKeyOf(request), { terminalId, openedAt: startedAt })
      const run = { repoId, worktreePath, commandId, name, command, terminalId }
      // Not awaited, since it lasts as long as the command. It still registers the run and emits
      // `command-started` before its first wait, so both precede the return.
      void trackCommandRun(run, { taskId, startedAt, ready: false })
      if (previous) await terminal.closeTerminalIfExited(previous.terminalId)
      return { terminalId }
    },

    async stopRepoCommand(runId: string): Promise<void> {
      const run = runs.get(runId)
      // An unknown or finished run is ignored. The entry stays until the terminal's exit is seen,
      // which also emits the result.
      if (run) await terminal.endTerminalProcess(run.started.terminalId)
    },

    listActiveCommandRuns: (): StartedCommandRun[] => Array.from(runs.values(), ({ started }) => started),

    /** The commands go on, and the next back end adopts them. */
    dispose: (): void => {
      // Comes first, so that no recovered terminal adds a run after the map is cleared.
      stopAdopting()
      for (const { readyTimer } of runs.values()) clearTimeout(readyTimer)
      runs.clear()
    },
  }
}
