import { CancellationError, isCancellation, throwIfCancelled } from '#common/async/cancellation.ts'
import { isTransientProviderFailure } from '#backend/providers/clients/core/classify-failure.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  LookupBackedOffError,
  ProviderRateLimitError,
  ProviderReadUnsupportedError,
} from '#backend/providers/clients/core/errors.ts'
import type { FanOutGate } from './hook-types.ts'

export interface CommitLookupBackoff {
  scope: 'repository' | 'commit'
  /** Until when to wait, in milliseconds since the epoch. */
  until?: number
}

const refusesCredential = (error: unknown) =>
  AuthenticationError.is(error) && error.reason !== AuthenticationErrorReason.noAccess

/**
 * Which lookups must wait after a failed one. A refused credential delays none, because a new one must work at once.
 */
export function getCommitLookupBackoff(error: unknown): CommitLookupBackoff | undefined {
  if (isCancellation(error)) {
    return error instanceof CancellationError && error.reason === 'timeout' ? { scope: 'repository' } : undefined
  }
  if (refusesCredential(error)) return undefined
  if (error instanceof LookupBackedOffError) return { scope: 'repository', until: error.until }
  if (ProviderRateLimitError.is(error) && error.resetAt !== null)
    return { scope: 'repository', until: error.resetAt * 1000 }
  const concernsRepository =
    error instanceof ProviderReadUnsupportedError ||
    ProviderRateLimitError.is(error) ||
    isTransientProviderFailure(error)
  return { scope: concernsRepository ? 'repository' : 'commit' }
}

export function createFanOutGate(signal: AbortSignal | undefined): FanOutGate {
  let tripped: { error: unknown } | undefined
  let hasSucceeded = false
  // A host that has answered once is up, and one failure of it says nothing about the other commits.
  const tripsByDefault = (error: unknown) =>
    refusesCredential(error) ||
    ProviderRateLimitError.is(error) ||
    (!hasSucceeded && getCommitLookupBackoff(error)?.scope === 'repository')

  return async (operation, trips = tripsByDefault) => {
    if (tripped) throw tripped.error
    throwIfCancelled(signal)
    try {
      const answer = await operation()
      hasSucceeded = true
      return answer
    } catch (error) {
      if (!tripped && trips(error)) tripped = { error }
      throw error
    }
  }
}
