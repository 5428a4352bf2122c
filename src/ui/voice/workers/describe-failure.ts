import { ModelDownloadError } from '../models/download-files.ts'
import { errorMessage } from '#common/text/error-message.ts'

/** The reply to a request that failed. Only the worker's console gets the whole error. */
export function describeFailure(requestId: string, err: unknown) {
  console.error(err)
  const message = errorMessage(err)
  return {
    type: 'error',
    requestId,
    message,
    ...(err instanceof ModelDownloadError && { reason: err.reason }),
  } as const
}
