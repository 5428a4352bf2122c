/*
 * Runs a repository's command again for a terminal and stops one that is running. A request is
 * reduced to a key that is held while its start is under way, which blocks a second start and
 * feeds the busy state of the button. A new terminal's id goes to the caller; a failure goes to a
 * notice that offers the same request again.
 */
import { useRef, useState } from 'react'
import {
  useActiveCommandRuns,
  useIsCommandStarting,
  useRunRepoCommand,
  useStopRepoCommand,
} from '#ui/session/terminal/list/terminal-actions.ts'
import { showTerminalStartFailure } from '#ui/session/terminal/notices/terminal-start-failure.ts'
import { markTerminalFocusIntent } from '#ui/session/terminal/parking/focus-intent.ts'

export interface TerminalRerunRequest {
  taskId: string | null
  worktreeId: string
  repoId: string
  worktreePath: string
  commandId: string | undefined
}

/**
 * JSON keeps the parts apart, which plain joining wouldn't: task t, path /w and command c give
 * ["t","/w","c"].
 */
const keyOf = ({ taskId, worktreePath, commandId }: TerminalRerunRequest) =>
  JSON.stringify([taskId, worktreePath, commandId])

/** Starts and stops the repositories' commands that run in terminals. */
export function useTerminalCommandRerun(onStarted: (terminalId: string) => void) {
  const running = useRunRepoCommand()
  const stopping = useStopRepoCommand()
  const { data: activeRuns = [] } = useActiveCommandRuns()
  const isCommandStarting = useIsCommandStarting()
  // A ref, because a second click may come before the first one is drawn.
  const starting = useRef(new Set<string>())
  // The drawn copy of the ref, since changing a ref doesn't render anything.
  const [startingKeys, setStartingKeys] = useState<ReadonlySet<string>>(new Set())

  function mark(key: string, isStarting: boolean) {
    if (isStarting) starting.current.add(key)
    else starting.current.delete(key)
    // Copies into a new set, because React skips the update when it gets the same object.
    setStartingKeys(new Set(starting.current))
  }
  const isRunningAgain = (request: TerminalRerunRequest) => {
    const { worktreePath, commandId } = request
    return (
      startingKeys.has(keyOf(request)) || (commandId !== undefined && isCommandStarting({ worktreePath, commandId }))
    )
  }

  async function runAgain(request: TerminalRerunRequest): Promise<void> {
    const { taskId, worktreeId, repoId, worktreePath, commandId } = request
    const key = keyOf(request)
    // The ref catches a repeated click at once; isRunningAgain also covers starts of this command
    // made elsewhere.
    if (!commandId || taskId === null || starting.current.has(key) || isRunningAgain(request)) return
    mark(key, true)
    try {
      const { terminalId } = await running.mutateAsync({ taskId, worktreeId, repoId, worktreePath, commandId })
      // Marked before onStarted, so the intent is already there when the caller reacts to the new
      // terminal.
      markTerminalFocusIntent(terminalId)
      onStarted(terminalId)
    } catch (err) {
      showTerminalStartFailure(err as Error, () => void runAgain(request), 'command')
    } finally {
      // Runs after success and failure alike. A key left behind would block this command for good.
      mark(key, false)
    }
  }
  return {
    onRunTerminalCommandAgain: (request: TerminalRerunRequest) => void runAgain(request),
    onStopTerminalCommand: (terminalId: string) => {
      // Stopping needs the run's id, so it is looked up by terminal. Without a listed run nothing
      // happens.
      const run = activeRuns.find((active) => active.terminalId === terminalId)
      if (run) stopping.mutate(run.runId)
    },
    isRunningAgain,
  }
}
