import { useMutation, useMutationState, useQuery, useQueryClient, type UseMutationResult } from '@tanstack/react-query'
import { useCallback, useEffect } from 'react'
import type { CommandRunRequest } from '#common/repositories/commands.ts'
import type { ListedTerminal, PageTerminalStart } from '#common/terminal/calls.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { newTerminalOf, passEarlyWords, takeEarlyWords } from '#ui/session/composer/early-words.ts'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'
import { groupTaskTerminalsByWorktree } from '#ui/session/workspace/terminals/task-terminals.ts'
import { showTerminalStartFailure } from '../notices/terminal-start-failure.ts'
import { markTerminalFocusIntent } from '../parking/focus-intent.ts'

/** All terminals of the back end. */
export const useTerminals = () => useQuery(terminalsQuery(useBackendClient()))

/** The terminals of a task, grouped by worktree. */
export const useTaskTerminals = (taskId: string) =>
  useQuery({
    ...terminalsQuery(useBackendClient()),
    select: useCallback(
      (terminals: readonly ListedTerminal[]) => [...groupTaskTerminalsByWorktree(terminals, taskId).values()].flat(),
      [taskId],
    ),
  })

/**
 * Opens a terminal, whose view takes the focus. That also holds when the first try fails and the person tries again.
 */
export function useStartTerminal(
  onStarted: (terminalId: string) => void,
): UseMutationResult<{ terminalId: string }, Error, PageTerminalStart> {
  const { terminal } = useBackendClient()
  const queryClient = useQueryClient()
  const mutation: ReturnType<typeof useStartTerminal> = useMutation({
    mutationFn: (request: PageTerminalStart) => terminal.start(request),
    async onSuccess({ terminalId }, { taskId }) {
      markTerminalFocusIntent(terminalId)
      passEarlyWords(newTerminalOf(taskId), terminalId)
      await queryClient.invalidateQueries({ queryKey: queryKeys.terminals() })
      onStarted(terminalId)
    },
    onError(error, request) {
      // Words that were typed early are dropped, so that no other terminal gets them.
      takeEarlyWords(newTerminalOf(request.taskId))
      showTerminalStartFailure(error, () => mutation.mutate(request))
    },
  })
  return mutation
}

/** Closes a terminal: asks its program to end, or kills it with `force`. */
export function useCloseTerminal() {
  const { terminal } = useBackendClient()
  return useMutation({
    mutationFn: ({ terminalId, force = false }: { terminalId: string; force?: boolean }) =>
      terminal.close(terminalId, { force }),
    onError(error, { terminalId }) {
      if (isQuiet(error)) return
      toast.error({
        id: `terminal-close-failed:${terminalId}`,
        title: translate('terminal.closeFailed'),
        cause: error,
      })
    },
  })
}

const runCommandKey = ['runRepoCommand']

/** Runs a repository's command in a new terminal. The caller reports a failure. */
export function useRunRepoCommand() {
  const { app } = useBackendClient()
  return useMutation({
    mutationKey: runCommandKey,
    mutationFn: (request: CommandRunRequest) => app.runRepoCommand(request),
  })
}

/** Runs a repository's command, and shows a failure with a button to try again. */
export function useStartRepoCommand(onStarted: (terminalId: string) => void) {
  const { mutateAsync, isPending } = useRunRepoCommand()
  const start = (request: CommandRunRequest): Promise<void> =>
    mutateAsync(request).then(
      ({ terminalId }) => onStarted(terminalId),
      (error: Error) => showTerminalStartFailure(error, () => start(request), 'command'),
    )
  return { start, isPending }
}

/** Whether a run of this command in this worktree is being started, by any part of the page. */
export function useIsCommandStarting(): (request: Pick<CommandRunRequest, 'worktreePath' | 'commandId'>) => boolean {
  const starting = useMutationState({
    filters: { mutationKey: runCommandKey, status: 'pending' },
    select: ({ state }) => state.variables as CommandRunRequest,
  })
  return ({ worktreePath, commandId }) =>
    starting.some((request) => request.worktreePath === worktreePath && request.commandId === commandId)
}

/** The running commands of repositories. */
export function useActiveCommandRuns() {
  const { app, events } = useBackendClient()
  const queryClient = useQueryClient()
  const queryKey = queryKeys.activeCommandRuns()
  useEffect(() => {
    const readAgain = () => void queryClient.invalidateQueries({ queryKey: queryKeys.activeCommandRuns() })
    const stops = [events.onCommandStarted(readAgain), events.onCommandsExecuted(readAgain)]
    return () => stops.forEach((stop) => stop())
  }, [events, queryClient])
  return useQuery({ queryKey, queryFn: () => app.listActiveCommandRuns() })
}

export function useStopRepoCommand() {
  const { app } = useBackendClient()
  return useMutation({
    mutationFn: (runId: string) => app.stopRepoCommand(runId),
    onError: (cause) => toast.error({ title: translate('terminal.stopFailed'), cause }),
  })
}
