import type { UntrustedLocation } from '#common/git/error-codes.ts'
import type { NewTaskSeed } from '#ui/work/composer/staged-resources.ts'

export type PendingLaunchPhase =
  | { kind: 'preparing' }
  /** `label` names the links that are being read. */
  | { kind: 'reading-link'; label: string }
  | { kind: 'cloning'; repoLabel: string }
  | { kind: 'creating' }
  | {
      kind: 'failed'
      /** Empty when it was cancelled. */
      message: string
      cancelled: boolean
      untrusted?: true
      untrustedLocations?: readonly UntrustedLocation[]
    }

/** How the person gets what they wrote back when a launch fails. */
export type LaunchRetry = { kind: 'launcher'; seed: NewTaskSeed } | { kind: 'action'; run: () => void }

/** A task that is on its way from the start button to the back end. */
export interface PendingLaunch {
  taskId: string
  taskName: string
  repoIds: readonly string[]
  phase: PendingLaunchPhase
  retry: LaunchRetry
  /** Starts the same request again, once it has failed. */
  relaunch: () => void
  /** Gives the launch up, and goes back to what the person wrote. */
  dismiss: () => void
}
