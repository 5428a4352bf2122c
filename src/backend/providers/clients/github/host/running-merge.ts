import { recordOf } from '#common/json/read.ts'
import { ProviderClientError, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'

export interface RunningMerge {
  status: 'pending'
  details: { uuid?: string; expected_head_sha?: string }
}

/** The merge that is already running. GitHub refuses a second one meanwhile, and names the first in its error. */
export function runningMergeOf(error: unknown): RunningMerge | undefined {
  const refusal = ProviderClientError.is(error) ? error.original : error
  const body = refusal instanceof ProviderFetchError && refusal.status === 409 ? recordOf(refusal.response.body) : {}
  return body?.status === 'pending' ? { status: 'pending', details: recordOf(body.details) ?? {} } : undefined
}
