import { randomUUID } from 'node:crypto'
import type { SessionRecord } from '#common/session/record.ts'
import type { SnippetRun } from '#common/session/snippet-run.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { WorktreePathMissingError } from '#backend/agents/launch/launch-errors.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import { isFolder } from '#backend/foundation/files/is-folder.ts'
import { isAtOrBelow } from '#backend/git/paths.ts'
import { keepOutputEnd, runInShell, type CommandEnd } from '#backend/repos/commands/shell-run.ts'
import { defaultShellPath } from '#backend/terminals/pty/terminal-launch.ts'

interface SnippetRunParts {
  events: BackendEventEmitter
  findSession: (sessionId: string) => SessionRecord | undefined
  getEnvironment: () => Promise<NodeJS.ProcessEnv>
  /** Aborted when everything that runs must end. */
  aborted: AbortSignal
}

interface KeptRun {
  /** The run as pages see it. Each change makes a new object. */
  shown: SnippetRun
  cwd: string
  stop: AbortController
  ended: Promise<void>
  announcing?: NodeJS.Timeout
}

const keptRunsPerSession = 50
/** How often output is announced while it flows. */
const outputPaceMs = 200

/** Runs the commands that people take out of a conversation. They are known as long as the back end lives. */
export function createSnippetRuns({ events, findSession, getEnvironment, aborted }: SnippetRunParts) {
  const runs = new Map<string, KeptRun>()
  const listRuns = (sessionId: string) => [...runs.values()].filter(({ shown }) => shown.sessionId === sessionId)

  function announce(run: KeptRun): void {
    clearTimeout(run.announcing)
    delete run.announcing
    if (runs.has(run.shown.id)) events.emit('snippet-run-changed', run.shown)
  }

  async function execute(run: KeptRun): Promise<CommandEnd> {
    const env = await getEnvironment()
    return runInShell(defaultShellPath(env), run.shown.command, {
      cwd: run.cwd,
      env,
      signal: AbortSignal.any([aborted, run.stop.signal]),
      onStart() {},
      onOutput(_stream, text) {
        // What it has left in the background may go on writing.
        if (run.shown.end) return
        run.shown = { ...run.shown, output: keepOutputEnd(run.shown.output + text) }
        run.announcing ??= setTimeout(() => announce(run), outputPaceMs).unref()
      },
    })
  }

  async function follow(run: KeptRun): Promise<void> {
    const failed = (err: unknown): CommandEnd => ({ exitCode: -1, error: errorMessage(err) })
    const { exitCode, error, stopped } = await execute(run).catch(failed)
    run.shown = {
      ...run.shown,
      end: { at: Date.now(), exitCode, ...(error !== undefined && { error }), ...(stopped && { stopped }) },
    }
    announce(run)
  }

  function forgetOldRuns(sessionId: string): void {
    const ended = listRuns(sessionId).filter(({ shown }) => shown.end)
    for (const { shown } of ended.slice(0, -keptRunsPerSession)) runs.delete(shown.id)
  }

  const stopListening = listen(events, {
    'sessions-changed'(sessions) {
      const open = new Set(sessions.flatMap(({ id, archived }) => (archived ? [] : id)))
      for (const { shown, stop } of runs.values()) {
        if (open.has(shown.sessionId)) continue
        runs.delete(shown.id)
        stop.abort()
      }
    },
  })

  return {
    /** Runs a command in the session's folder. One that already runs there is not started a second time. */
    run: (sessionId: string, command: string): SnippetRun => {
      const session = findSession(sessionId)
      if (!session) throw new CodedError('session_not_found', 'This session no longer exists.', { kind: 'not-found' })
      const { worktreePath: cwd, worktreeId, repoId } = session
      if (!isFolder(cwd)) throw new WorktreePathMissingError(cwd, worktreeId, repoId)
      const running = listRuns(sessionId).find(({ shown }) => shown.command === command && !shown.end)
      if (running) return running.shown

      const shown = { id: randomUUID(), sessionId, command, output: '', startedAt: Date.now() }
      const run: KeptRun = { shown, cwd, stop: new AbortController(), ended: Promise.resolve() }
      runs.set(shown.id, run)
      run.ended = follow(run)
      forgetOldRuns(sessionId)
      announce(run)
      return shown
    },

    /** Stops a run. Nothing happens for one that has ended, or that nobody knows any more. */
    stop: (runId: string): void => runs.get(runId)?.stop.abort(),

    /** The runs of a session, the oldest first. */
    list: (sessionId: string): SnippetRun[] => listRuns(sessionId).map(({ shown }) => shown),

    /** Stops the runs in a folder, before a worktree is deleted. */
    async stopRunsIn(folder: string): Promise<void> {
      const there = [...runs.values()].filter(({ cwd, shown }) => !shown.end && isAtOrBelow(cwd, folder))
      for (const { stop } of there) stop.abort()
      await Promise.all(there.map(({ ended }) => ended))
    },

    dispose: stopListening,
  }
}
