/*
 * Decides which actions a run offers and wires them to the backend, the pins and the navigation.
 * The hook collects what the actions need once and returns a plain function, so a component can
 * call it for a row while rendering, where hooks would not be allowed. The choice itself is made
 * in runActionsOf from the row and its pin state.
 */
import { useQueryClient } from '@tanstack/react-query'
import type { Translator } from '#contract/messages/translator.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { useClearRuns, usePinnedRuns } from '../runs/kept-runs.ts'
import type { AutomationRunRow } from '../runs/run-sections.ts'

export interface RunAction {
  id: 'pin' | 'unread' | 'open' | 'clear' | 'stop'
  label: string
  run: () => void
}

/** What can be done with a run. */
export function useRunActions(): (row: AutomationRunRow) => RunAction[] {
  const t = useTranslation()
  const { agent, aiTriggers } = useBackendClient()
  const queryClient = useQueryClient()
  const showTask = useShowTask()
  const pins = usePinnedRuns()
  const clearRuns = useClearRuns()

  // Sessions are looked up in the query cache, not fetched. If none belongs to the task, nothing
  // is sent and nothing is reported.
  function markUnread(taskId: string): void {
    const sessions = cachedSessions(queryClient)
    const session = sessions.find((each) => each.taskId === taskId)
    if (session)
      agent.markSessionUnread(session.id).catch((err) => reportTaskFailure('automations.actions.failed', err))
  }
  const stopRun = (runId: string) =>
    void aiTriggers.stopRun(runId).catch((err) => reportTaskFailure('automations.actions.failed', err))
  return (row) =>
    runActionsOf(t, row, { pins, clearRuns, markUnread, stopRun, openTask: (taskId) => showTask({ taskId }) })
}

interface RunWays {
  pins: ReturnType<typeof usePinnedRuns>
  clearRuns: (runIds: readonly string[]) => void
  markUnread: (taskId: string) => void
  openTask: (taskId: string) => void
  stopRun: (runId: string) => void
}

/**
 * The order of the spreads is the order of the list. Pinning is offered for any row, the others
 * depend on its fields: a row with a task that is already unread, no waitsFor and no reason gives
 * pin and open. Clearing covers all runIds of a grouped row, or just the entry's own run when
 * there are none.
 */
function runActionsOf(t: Translator, { entry, reason, unread, runIds }: AutomationRunRow, ways: RunWays): RunAction[] {
  const { taskId, runId, waitsFor } = entry
  const isPinned = ways.pins.isPinned(entry)
  return [
    {
      id: 'pin',
      label: t(isPinned ? 'automations.run.unpin' : 'automations.run.pin'),
      // Sets the opposite of the state read when the list was built, so that the action does what
      // its label said.
      run: () => ways.pins.setPinned(entry, !isPinned),
    },
    ...(taskId && !unread
      ? [{ id: 'unread' as const, label: t('task.actions.markUnread'), run: () => ways.markUnread(taskId) }]
      : []),
    ...(taskId
      ? [{ id: 'open' as const, label: t('automations.run.openTask'), run: () => ways.openTask(taskId) }]
      : []),
    ...(waitsFor ? [{ id: 'stop' as const, label: t('automations.run.stop'), run: () => ways.stopRun(runId) }] : []),
    ...(reason && reason !== 'waiting'
      ? [{ id: 'clear' as const, label: t('automations.run.clear'), run: () => ways.clearRuns(runIds ?? [runId]) }]
      : []),
  ]
}
