import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { CommandResult, RepoCommand } from '#common/repositories/commands.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { defaultShellPath } from '#backend/terminals/pty/terminal-launch.ts'
import { canonicalKey } from '../worktrees/worktree-entry.ts'
import { fillPlaceholders, type PlaceholderValues } from './placeholders.ts'
import { keepOutputEnd, runInShell } from './shell-run.ts'

interface SetupParts {
  db: AppDatabase
  events: BackendEventEmitter
  getEnvironment: () => Promise<NodeJS.ProcessEnv>
  /** Stops what is running. */
  aborted: AbortSignal
}

/** What is stored of a setup that the end of the back end has stopped. */
interface StoppedSetup {
  repoId: string
  sourcePath: string
  worktreePath: string
  /** The one that was stopped, and those after it. */
  commandIds: string[]
}

export const placeholderValues = (repo: RepoRecord, source: string, worktree: string): PlaceholderValues => ({
  repo: repo.path,
  repoName: basename(repo.path),
  source,
  worktree,
})

/** The commands that prepare a new worktree, such as installing its dependencies. */
export function createSetupCommands({ db, events, getEnvironment, aborted }: SetupParts) {
  const running = new Set<{ worktreePath: string; stop: AbortController; ended: Promise<void> }>()

  async function run(stored: RepoCommand, values: PlaceholderValues, signal: AbortSignal): Promise<CommandResult> {
    const { id: commandId, name } = stored
    const startedAt = Date.now()
    try {
      const env = await getEnvironment()
      const shell = defaultShellPath(env)
      const command = fillPlaceholders(stored.command, values, shell)
      const output = { stdout: '', stderr: '' }
      const end = await runInShell(shell, command, {
        cwd: values.worktree,
        env,
        signal,
        onOutput: (stream, text) => void (output[stream] = keepOutputEnd(output[stream] + text)),
      })
      return { commandId, name, command, ...end, ...output, durationMs: Date.now() - startedAt }
    } catch (err) {
      const failure = { exitCode: -1, stdout: '', stderr: '', durationMs: 0, error: errorMessage(err) }
      return { commandId, name, command: stored.command, ...failure }
    }
  }

  const listSetupCommands = ({ id, trusted }: RepoRecord) =>
    trusted ? db.listRepoCommands(id).filter(({ trigger }) => trigger === 'copy-created') : []

  /** One after another, until one fails. What became of them is told by `commands-executed`, and is in `results`. */
  async function runAll(
    commands: readonly RepoCommand[],
    repo: RepoRecord,
    sourcePath: string,
    worktreePath: string,
    results: CommandResult[] = [],
  ): Promise<void> {
    if (commands.length === 0) return
    const ended = Promise.withResolvers<void>()
    const mark = { worktreePath, stop: new AbortController(), ended: ended.promise }
    const signal = AbortSignal.any([aborted, mark.stop.signal])
    running.add(mark)
    try {
      for (const command of commands) {
        const result = await run(command, placeholderValues(repo, sourcePath, worktreePath), signal)
        results.push(result)
        if (result.exitCode !== 0 || result.stopped) break
      }
    } finally {
      running.delete(mark)
      ended.resolve()
    }
    const skipped = commands.length - results.length
    events.emit('commands-executed', {
      repoId: repo.id,
      worktreePath,
      invocation: 'onWorktreeCreate',
      results,
      skipped,
    })
  }

  return {
    async runCreatedWorktreeCommands(repo: RepoRecord, sourcePath: string, worktreePath: string): Promise<void> {
      const commands = listSetupCommands(repo)
      const results: CommandResult[] = []
      const noteStopped = () => {
        const commandIds = commands.slice(results.length).map(({ id }) => id)
        if (commandIds.length === 0 || db.isClosed()) return
        const stopped: StoppedSetup = { repoId: repo.id, sourcePath, worktreePath, commandIds }
        db.noteBegunWork('setup', randomUUID(), stopped)
      }
      if (aborted.aborted) return noteStopped()
      aborted.addEventListener('abort', noteStopped)
      try {
        await runAll(commands, repo, sourcePath, worktreePath, results)
      } finally {
        aborted.removeEventListener('abort', noteStopped)
      }
    },

    /** Once for each: a command may be a server, which is not to come back with every start. */
    resumeSetupCommands(): void {
      for (const { id, details } of db.listBegunWork<StoppedSetup>('setup')) {
        db.endBegunWork(id)
        const { repoId, sourcePath, worktreePath, commandIds } = details
        const repo = db.getRepos().find((each) => each.id === repoId)
        if (!repo || !isFolder(worktreePath)) continue
        const commands = listSetupCommands(repo).filter((command) => commandIds.includes(command.id))
        void runAll(commands, repo, sourcePath, worktreePath)
      }
    },

    /** Before a worktree is deleted: an installation would fill its folder again. */
    async stopSetupCommands(worktreePath: string): Promise<void> {
      for (const mark of running) {
        if ((await canonicalKey(mark.worktreePath)) !== (await canonicalKey(worktreePath))) continue
        mark.stop.abort()
        await mark.ended
      }
    },
  }
}
