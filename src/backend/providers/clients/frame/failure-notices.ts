import { recordOf } from '#common/json/read.ts'

/** A notice that waits with its error, so that a batch of fifty failures makes one. */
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

/** A notice is taken once, also out of a typed error that wraps the one it was attached to. */
export function takeDeferredFailureNotice(error: unknown): DeferredFailureNotice | undefined {
  const failure = recordOf(error)
  if (!failure) return undefined
  const notice = deferredNotices.get(failure)
  deferredNotices.delete(failure)
  return notice ?? takeDeferredFailureNotice(failure.original)
}
