import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { ActionableEvent } from '../records.ts'

/**
 * Why a launch was stopped. `error`: it could not be recorded. `person`: somebody has stopped the run while it waited.
 */
export type AbortCause = 'shutdown' | 'account-changed' | 'error' | 'person'

export type SkippedOutcome = { event: ActionableEvent } & (
  | { result: 'skipped-no-local-clone' | 'skipped-root-folder-missing' | 'skipped-missing-action' }
  | { result: 'skipped-unsafe-prompt' | 'skipped-unsupported-provider' }
  /** The run wasn't touched, and is left for another machine or a later pass. */
  | { result: 'skipped-passive' | 'skipped-automation-unreadable' }
  | { result: 'skipped-no-agent'; reason?: string }
  | { result: 'skipped-signed-out'; agentLabel: string }
  /** The run's agent can't start yet. The run waits, and is checked again when that changes. */
  | { result: 'waiting'; obstacles: readonly LaunchObstacle[] }
  | { result: 'skipped-error'; error: unknown }
)

/** What happened with an event on this machine. */
export type AutomationLaunchResult =
  | SkippedOutcome
  | ({ event: ActionableEvent } & (
      | { result: 'launched' | 'prior-still-running' }
      | { result: 'launch-failed'; error: unknown }
      | { result: 'aborted'; cause: AbortCause }
      | { result: 'claim-lost'; claim: string }
    ))
