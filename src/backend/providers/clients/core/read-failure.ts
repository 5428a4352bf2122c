import { isCancellation } from '#common/async/cancellation.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { decodeSegment } from '#common/providers/addresses/base-urls.ts'
import type {
  AuthFailureDetails,
  CollectionScope,
  ProviderReadFailure,
  ProviderReadMetadata,
} from '#common/providers/reads/read-metadata.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { classifyProviderFailure } from './classify-failure.ts'
import { AuthenticationError, ProviderRateLimitError } from './errors.ts'
import { readProviderErrorMessage } from './response.ts'

/** Describes a failed part of a read for its metadata. A cancellation is thrown on, because it is no failure. */
export function readFailureEntry(scope: CollectionScope, error: unknown): ProviderReadFailure {
  if (isCancellation(error)) throw error
  const refusal = authFailureDetails(error)
  return {
    ...(refusal && { refusal }),
    ...(ProviderRateLimitError.is(error) && error.resetAt !== null && { resetAt: error.resetAt }),
    scope,
    kind: classifyProviderFailure(error),
    message: errorMessage(error),
  }
}

/** The metadata of a read in which `scope` has failed. */
export const failedReadMetadata = (scope: CollectionScope, error: unknown): ProviderReadMetadata => ({
  completeness: 'partial',
  failures: [readFailureEntry(scope, error)],
})

/** What the host said when it refused a credential. */
export function authFailureDetails(error: unknown): AuthFailureDetails | undefined {
  const response = AuthenticationError.is(error) ? recordOf(recordOf(error.original)?.response) : undefined
  if (typeof response?.status !== 'number') return undefined
  const body = recordOf(response.body ?? response.data)
  const header = (name: string) => textOf(recordOf(response.headers)?.[name])
  const serviceError = header('x-tfs-serviceerror')
  return {
    status: response.status,
    detail: serviceError ? (decodeSegment(serviceError) ?? serviceError) : readProviderErrorMessage(body),
    typeKey: textOf(body?.typeKey),
    oauthClientId: header('x-oauth-client-id'),
  }
}
