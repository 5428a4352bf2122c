/*
 * Each reason for which a token isn't taken is matched with a message and, where possible, with
 * the form field to correct. The form looks up both after a failed submission.
 */
import type { RegistrationRefusal } from '#common/providers/registration.ts'
import type { MessageKey } from '#contract/messages/english.ts'

/**
 * The two added reasons arise in the form itself: a prefix left blank, and a request that threw
 * instead of answering. `satisfies` below makes a reason without a message a type error.
 */
export type ConnectFailure = RegistrationRefusal['reason'] | 'missing-prefix' | 'request-failed'

/** What to do about a token that was not taken. */
export const registrationFailures = {
  'invalid-provider': 'settings.providers.native.failed',
  'invalid-url': 'providers.connect.failure.invalidUrl',
  'missing-prefix': 'providers.connect.failure.missingPrefix',
  'missing-pat': 'providers.connect.failure.missingToken',
  'invalid-pat': 'providers.connect.failure.invalidToken',
  'token-rejected': 'providers.connect.failure.tokenRejected',
  unreachable: 'providers.connect.failure.unreachable',
  'unexpected-response': 'providers.connect.failure.unexpectedResponse',
  'account-changed': 'settings.providers.native.failed',
  'not-signed-in': 'settings.providers.native.failed',
  'account-unavailable': 'providers.connect.failure.accountUnavailable',
  'storage-unavailable': 'providers.connect.failure.storageUnavailable',
  'not-offered': 'settings.providers.native.failed',
  'not-found': 'settings.providers.native.failed',
  'cloud-conflict': 'providers.connect.failure.cloudConflict',
  'cloud-copy-replaced': 'providers.connect.failure.cloudConflict',
  'cloud-removal-unconfirmed': 'providers.connect.failure.cloudConflict',
  'request-failed': 'settings.providers.native.failed',
} as const satisfies Record<ConnectFailure, MessageKey>

/** The field in which the trouble lies. */
export const fieldOfFailure = (reason: ConnectFailure): 'address' | 'prefix' | 'token' | undefined => {
  if (reason === 'missing-prefix') return 'prefix'
  // The address is blamed also when the server can't be reached or answers oddly.
  if (reason === 'invalid-url' || reason === 'unreachable' || reason === 'unexpected-response') return 'address'
  // Undefined means that no field is at fault, as with 'storage-unavailable'. The form then shows
  // the message at the token.
  return reason === 'missing-pat' || reason === 'invalid-pat' || reason === 'token-rejected' ? 'token' : undefined
}
