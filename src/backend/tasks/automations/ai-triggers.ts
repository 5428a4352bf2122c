import type { AiTrigger, AiTriggerInput, LaunchedTaskEntry } from '#common/automations/automation.ts'
import type { AutomationRunEntry, TriggerRunPage } from '#common/automations/run.ts'

/** What pages and agents do with automations. Refusals are `CodedError`s whose sentence says what to change. */
export interface AiTriggers {
  list(): Promise<AiTrigger[]>
  create(input: AiTriggerInput): Promise<AiTrigger>
  /** Replaces the whole automation. */
  update(id: string, input: AiTriggerInput): Promise<AiTrigger>
  enable(id: string): Promise<AiTrigger>
  disable(id: string): Promise<AiTrigger>
  /** Checks its query, or fires its schedule, also while it is switched off. It doesn't wait for the runs. */
  runNow(id: string): Promise<AiTrigger>
  remove(id: string): Promise<void>
  listRuns(id: string, before: string | null, limit: number): Promise<TriggerRunPage>
  /** The newest runs of all automations, and beyond the limit the newest run of each of the tasks. */
  listAutomationRuns(limit: number, waitingTaskIds: string[]): Promise<AutomationRunEntry[]>
  listLaunchedTasks(): LaunchedTaskEntry[]
}
