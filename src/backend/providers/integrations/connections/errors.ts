/*
 * Turns the ways a registration can fail into one `RegistrationReason`, and defines the errors
 * that carry such failures between the modules. A failed response goes through `toCloudError`,
 * which keeps its reason in the error, so a later call of `registrationFailureReason` returns it
 * unchanged.
 */
import { isRecord, recordOf } from '#common/json/read.ts'
import type { RegistrationReason } from '#common/providers/provider-summary.ts'

export class RegistrationCloudError extends Error {
  override readonly name = 'RegistrationCloudError'
  readonly reason: RegistrationReason

  constructor(reason: RegistrationReason) {
    super(`The account cloud did not take the request: ${reason}`)
    this.reason = reason
  }
}

export class PendingRegistrationStorageError extends Error {
  override readonly name = 'PendingRegistrationStorageError'

  constructor(cause: unknown) {
    super('The stored provider tokens are unavailable. Unlock the keyring and start Orvane again.', { cause })
  }
}

export class RegistrationAccountChangedError extends Error {
  override readonly name = 'RegistrationAccountChangedError'

  constructor() {
    super('The signed-in account changed')
  }
}

/** Why a registration has failed. Takes an error, or the status and parsed body of a failed response. */
export function registrationFailureReason(failure: unknown): RegistrationReason {
  if (failure instanceof RegistrationCloudError) return failure.reason
  if (!isRecord(failure)) return 'unreachable'
  // A thrown failure may hold its status directly or under `data`. Without a numeric status there
  // was no usable answer, which counts as unreachable.
  const status = failure.status ?? recordOf(failure.data)?.status
  if (typeof status !== 'number') return 'unreachable'
  const { code, message } = recordOf(recordOf(failure.body)?.error) ?? {}
  // Checked before the status, because a 400 would otherwise end as `cloud-refused`. `String` lets
  // the code match as a number or as text.
  if (String(code) === '400.1' && String(message).startsWith('User already has a connection for this domain')) {
    return 'domain-taken-by-oauth'
  }
  if (status === 401 || status === 403) return 'account-rejected'
  // So 404 gives `cloud-refused`, and 503 gives `unreachable`.
  return status >= 400 && status < 500 ? 'cloud-refused' : 'unreachable'
}

export async function toCloudError(response: Response): Promise<RegistrationCloudError> {
  // A body that isn't JSON leaves the status to decide.
  const body: unknown = await response.json().catch(() => undefined)
  return new RegistrationCloudError(registrationFailureReason({ status: response.status, body }))
}
