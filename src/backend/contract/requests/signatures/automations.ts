import type { AiTrigger, AiTriggerInput, LaunchedTaskEntry } from '#common/automations/automation.ts'
import type { AutomationRunEntry, TriggerRunPage } from '#common/automations/run.ts'

export interface AutomationSignatures {
  'aiTriggers.listTriggers': () => AiTrigger[]
  'aiTriggers.createTrigger': (input: AiTriggerInput) => AiTrigger
  'aiTriggers.updateTrigger': (id: string, input: AiTriggerInput) => AiTrigger
  'aiTriggers.enableTrigger': (id: string) => AiTrigger
  'aiTriggers.disableTrigger': (id: string) => AiTrigger
  'aiTriggers.runTriggerNow': (id: string) => AiTrigger
  'aiTriggers.deleteTrigger': (id: string) => void
  /** `before` is null for the newest runs. */
  'aiTriggers.listTriggerRuns': (id: string, before: string | null, limit: number | string | null) => TriggerRunPage
  /** `waitingTaskIds` holds the ids joined by commas. */
  'aiTriggers.listAutomationRuns': (
    limit: number | string | null,
    waitingTaskIds?: string | null,
  ) => AutomationRunEntry[]
  /** Stops a run whose agent has not begun. */
  'aiTriggers.stopRun': (runId: string) => void
  'aiTriggers.listLaunchedTasks': () => LaunchedTaskEntry[]
}
