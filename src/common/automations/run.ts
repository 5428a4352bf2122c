import type { LaunchObstacle } from '#common/agents/launch-wait.ts'

export const runStatuses = [
  'queued',
  'claimed',
  'running',
  'done',
  'failed',
  'dismissed',
  'expired',
  'skipped',
] as const
export type RunStatus = (typeof runStatuses)[number]

/** Why a machine could not act on a run. */
export const runSkipCodes = [
  'repo-not-cloned',
  'no-local-clone',
  'root-folder-missing',
  'action-deleted',
  'unsafe-prompt',
  'no-agent',
  'unsupported-provider',
  'error',
] as const
export type RunSkipCode = (typeof runSkipCodes)[number]

export const expiredCauses = ['superseded', 'disabled'] as const

export type AutomationSourceKind = 'issue' | 'pr' | 'schedule'

/** One firing of an automation. Times are ISO 8601. */
export interface AutomationRun {
  runId: string
  triggerId?: string
  actionId?: string
  status: RunStatus | 'unknown'
  sourceKind: AutomationSourceKind
  /** `owner/name#12`, a tracker's key, or the id of a scheduled automation. */
  sourceRef: string
  sourceUrl?: string
  /** Absent when a person has asked for the run of a scheduled automation. */
  sourceEventAt?: string
  claimedAt?: string
  startedAt?: string
  finishedAt?: string
  failureReason?: string
  createdAt: string
  onThisMachine: boolean
  failureCode?: RunSkipCode
  /** The run was dismissed unclaimed, because its item fired too often. */
  stoppedByLimit?: true
  expiredCause?: (typeof expiredCauses)[number]
}

/** A run as the inbox shows it. */
export interface AutomationRunEntry extends AutomationRun {
  /** The task that it launched or followed up on this machine. */
  taskId?: string
  skippedHere?: RunSkipCode
  /** What has to come before the run's agent can start on this machine. */
  waitsFor?: readonly LaunchObstacle[]
}

/** The newest first. An `id` is the `before` of the next page. */
export interface TriggerRunPage {
  runs: (AutomationRunEntry & { id: string })[]
}

export const skippedTriggerNoticesKey = 'automationRuns.skippedTriggerNotices'

export interface SkippedTriggerNotice {
  id: string
  message: string
  createdAt: string
  acknowledged: boolean
}
