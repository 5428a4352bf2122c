import { recordOf } from '#common/json/read.ts'

/** A notice that is kept with its error, so that a batch of fifty failures shows only one. */
export interface DeferredFailureNotice {
  connectionId: string | undefined
  show(): void
}

const deferredNotices = new WeakMap<object, DeferredFailureNotice>()

/** Shows the notice, or leaves it with the error for the caller to take. */
export function reportRequestFailure(
  error: Error,
  show: () => void,
  deferFailure: boolean | undefined,
  connectionId: string | undefined,
): void {
  if (deferFailure) deferredNotices.set(error, { connectionId, show })
  else show()
}

/**
 * Takes a deferred notice from an error, also from a typed error that wraps the original one. Each notice can be taken
 * once.
 */
export function takeDeferredFailureNotice(error: unknown): DeferredFailureNotice | undefined {
  const failure = recordOf(error)
  if (!failure) return undefined
  const notice = deferredNotices.get(failure)
  deferredNotices.delete(failure)
  return notice ?? takeDeferredFailureNotice(failure.original)
}
