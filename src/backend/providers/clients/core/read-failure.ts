import { isCancellation } from '#common/async/cancellation.ts'
import type {
  CollectionScope,
  ProviderReadFailure,
  ProviderReadMetadata,
} from '#common/providers/reads/read-metadata.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { classifyProviderFailure } from './classify-failure.ts'

/** A failed part of a read, as its metadata tells it. A cancellation is no failure: it is thrown on. */
export function readFailureEntry(scope: CollectionScope, error: unknown): ProviderReadFailure {
  if (isCancellation(error)) throw error
  return { scope, kind: classifyProviderFailure(error), message: errorMessage(error) }
}

/** The metadata of a read that lost `scope` to an error. */
export const failedReadMetadata = (scope: CollectionScope, error: unknown): ProviderReadMetadata => ({
  completeness: 'partial',
  failures: [readFailureEntry(scope, error)],
})
