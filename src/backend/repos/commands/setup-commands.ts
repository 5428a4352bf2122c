import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { CommandResult, RepoCommand } from '#common/repositories/commands.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { checkProcessLiveness, probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { killProcessTreeByPid } from '#backend/foundation/processes/kill.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { defaultShellPath } from '#backend/terminals/pty/terminal-launch.ts'
import type { CatalogParts } from '../catalog/catalog-parts.ts'
import { canonicalKey } from '../worktrees/worktree-entry.ts'
import { fillPlaceholders, type PlaceholderValues } from './placeholders.ts'
import { keepOutputEnd, runInShell, type ShellRunOptions } from './shell-run.ts'

interface SetupParts extends Pick<CatalogParts, 'placeTrust'> {
  db: AppDatabase
  events: BackendEventEmitter
  getEnvironment: () => Promise<NodeJS.ProcessEnv>
  /** Stops what is running. */
  aborted: AbortSignal
}

/** What is stored of a setup until it is over. */
interface BegunSetup {
  repoId: string
  sourcePath: string
  worktreePath: string
  /** The one that runs, and those after it. */
  commandIds: string[]
  /** The shell that runs it, which a back end that is killed leaves behind. */
  shell?: ProcessIdentity
}

export const placeholderValues = (repo: RepoRecord, source: string, worktree: string): PlaceholderValues => ({
  repo: repo.path,
  repoName: basename(repo.path),
  source,
  worktree,
})

/** The commands that prepare a new worktree, such as installing its dependencies. */
export function createSetupCommands({ db, events, placeTrust, getEnvironment, aborted }: SetupParts) {
  const running = new Set<{ worktreePath: string; stop: AbortController; ended: Promise<void> }>()

  async function run(
    stored: RepoCommand,
    values: PlaceholderValues,
    { signal, onStart }: Pick<ShellRunOptions, 'signal' | 'onStart'>,
  ): Promise<CommandResult> {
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
        onStart,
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

  /** One after another, until one fails. What became of them is told by `commands-executed`. */
  async function runAll(
    commands: readonly RepoCommand[],
    repo: RepoRecord,
    sourcePath: string,
    worktreePath: string,
    noteLeft: (commands: readonly RepoCommand[], shell?: ProcessIdentity) => void,
  ): Promise<void> {
    if (commands.length === 0) return
    const ended = Promise.withResolvers<void>()
    const mark = { worktreePath, stop: new AbortController(), ended: ended.promise }
    const signal = AbortSignal.any([aborted, mark.stop.signal])
    const results: CommandResult[] = []
    running.add(mark)
    try {
      for (const [at, command] of commands.entries()) {
        const left = commands.slice(at)
        noteLeft(left)
        const onStart = async (pid: number) => {
          const probe = await probeProcessIdentity(pid)
          if (probe.status === 'found' && results.length === at && !signal.aborted) noteLeft(left, probe.identity)
        }
        const result = await run(command, placeholderValues(repo, sourcePath, worktreePath), { signal, onStart })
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

  /** False when the back end ends first, or the worktree goes. */
  async function untilTrusted(worktreePath: string): Promise<boolean> {
    while (!aborted.aborted && isFolder(worktreePath)) {
      const changed = Promise.withResolvers<void>()
      const stopListening = placeTrust.onTrusted(changed.resolve)
      aborted.addEventListener('abort', () => changed.resolve(), { once: true })
      try {
        if (await placeTrust.mayRunCodeOf(worktreePath)) return !aborted.aborted
        await changed.promise
      } finally {
        stopListening()
      }
    }
    return false
  }

  return {
    /**
     * What a quit or a crash cuts off is run by the next back end. The commands start scripts of the worktree, so those in a
     * stranger's code wait until the person trusts it.
     */
    async runCreatedWorktreeCommands(repo: RepoRecord, sourcePath: string, worktreePath: string): Promise<void> {
      const id = randomUUID()
      const listed = listSetupCommands(repo)
      if (listed.length === 0) return
      const note = (commands: readonly RepoCommand[], shell?: ProcessIdentity) => {
        const commandIds = commands.map((command) => command.id)
        const begun: BegunSetup = { repoId: repo.id, sourcePath, worktreePath, commandIds, shell }
        if (!db.isClosed()) db.noteBegunWork('setup', id, begun)
      }
      note(listed)
      if (await untilTrusted(worktreePath)) await runAll(listed, repo, sourcePath, worktreePath, note)
      if (!aborted.aborted) db.endBegunWork(id)
    },

    /** Once for each: a command may be a server, which is not to come back with every start. */
    async resumeSetupCommands(): Promise<void> {
      const resume = async ({ id, details }: { id: string; details: BegunSetup }) => {
        const { repoId, sourcePath, worktreePath, commandIds, shell } = details
        if (shell && (await checkProcessLiveness(shell)).liveness === 'alive') {
          killProcessTreeByPid(shell.pid, 'SIGKILL')
        }
        // Nobody waits for what the person may never trust.
        void untilTrusted(worktreePath).then((isTrusted) => {
          if (aborted.aborted) return undefined
          db.endBegunWork(id)
          const repo = db.getRepos().find((each) => each.id === repoId)
          if (!repo || !isTrusted) return undefined
          const commands = listSetupCommands(repo).filter((command) => commandIds.includes(command.id))
          return runAll(commands, repo, sourcePath, worktreePath, () => {})
        })
      }
      await Promise.all(db.listCutOffWork<BegunSetup>('setup').map(resume))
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
