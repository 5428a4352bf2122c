import type { JsonRecord } from '#common/json/read.ts'

export const automationProviders = ['github', 'jira', 'schedule'] as const
export type AutomationProvider = (typeof automationProviders)[number]

/** GitHub refuses a longer search. */
export const longestGitHubSearch = 256

/** An automation: what fires it, and what its runs do. An optional text is never empty. */
export interface AiTrigger {
  id: string
  name?: string
  provider: AutomationProvider
  /** A GitHub search or a JQL query. */
  query: string
  /** The saved Action that a run uses; empty with a prompt. */
  actionId: string
  prompt?: string
  scheduleRRule?: string
  scheduleTimezone?: string
  scheduleStartDate?: string
  enabled: boolean
  /** How the last check of the query or firing of the schedule went: `success` or `failed`. */
  lastRunStatus?: string
  /** Why its last check failed. */
  lastRunError?: string
  lastRun?: string
  /** The repository, or folder of repositories, in which the runs of a schedule or a tracker work. */
  rootFolder?: string
  baseBranch?: string
  /** An item that has had its run gets no other when it changes. */
  runOnce?: true
  /** Absent means true: the person's own changes to an item give no run. */
  ignoreOwnActivity?: false
  /** The only machine that runs it. */
  machineId?: string
  onThisMachine?: boolean
  /** The name of the group that its tasks join. */
  taskGroup?: string
  /** An agent selection; only with a prompt. */
  agentConfig?: JsonRecord
  /** The Jira site. */
  domain?: string
  createdAt: string
  updatedAt: string
}

/** A whole automation, also for an update: what is left out is cleared, except `enabled` and the machine. */
export interface AiTriggerInput extends Partial<Pick<AiTrigger, InputText | 'agentConfig' | 'enabled'>> {
  name: string
  provider: AutomationProvider
  runOnce?: boolean
  ignoreOwnActivity?: boolean
  /** Binds it to this machine. An empty `machineId` unbinds it. */
  runHere?: boolean
}

type InputText =
  | 'query'
  | 'actionId'
  | 'prompt'
  | 'rootFolder'
  | 'baseBranch'
  | 'machineId'
  | 'taskGroup'
  | 'domain'
  | 'scheduleRRule'
  | 'scheduleTimezone'
  | 'scheduleStartDate'

/** A task that a run launched. */
export interface LaunchedTaskEntry {
  taskId: string
  triggerId?: string
}
