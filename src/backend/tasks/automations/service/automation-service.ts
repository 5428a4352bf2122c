import type { AiTriggerInput } from '#common/automations/automation.ts'
import type { RunSkipCode } from '#common/automations/run.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { AutomationRunVerdict } from '#backend/storage/tables/automation-runs.ts'

/** Why a machine can't act on a run. */
export interface RunFailure {
  code: RunSkipCode
  message: string
}

/** The requests of the automation service, both of the one in this process and of the account's. */
export interface AutomationRequests {
  listTriggers: object
  createTrigger: { input: AiTriggerInput }
  updateTrigger: { id: string; input: AiTriggerInput }
  setEnabled: { id: string; enabled: boolean }
  runNow: { id: string }
  deleteTrigger: { id: string }
  listRuns: { triggerId: string | null; before: string | null; limit: number }
  getRun: { runId: string }
  listEvents: object
  claimRun: { runId: string }
  reportRun: { runId: string; verdict: AutomationRunVerdict; reason: string | null }
  skipRun: { runId: string; failure: RunFailure }
}

export type AutomationRequest<Name extends keyof AutomationRequests> = AutomationRequests[Name] & { machineId: string }

/** Sends a request. Answers JSON, and fails with an `AutomationServiceError`. */
export type AutomationService = <Name extends keyof AutomationRequests>(
  name: Name,
  request: AutomationRequest<Name>,
) => Promise<unknown>

/**
 * Why the service refused. `elsewhere`: the run belongs to another machine. `permanent`: asking again would not help.
 */
type Refusal = 'auth' | 'elsewhere' | 'permanent'

export class AutomationServiceError extends CodedError {
  override name = 'AutomationServiceError'
  readonly refusal: Refusal | undefined

  constructor(status: number, message: string) {
    // Never `unauthenticated`, which a page takes for the end of its own session.
    const kinds = { 400: 'invalid', 401: 'forbidden', 403: 'forbidden', 404: 'not-found', 409: 'conflict' } as const
    const kind = status in kinds ? kinds[status as keyof typeof kinds] : 'unavailable'
    super(`automation_${kind.replace('-', '_')}`, message, { kind })
    if (kind !== 'unavailable') this.refusal = status === 401 ? 'auth' : status === 409 ? 'elsewhere' : 'permanent'
  }
}

export const refusalOf = (err: unknown): Refusal | undefined =>
  err instanceof AutomationServiceError ? err.refusal : undefined
