import { CodedError } from '#common/server/coded-error.ts'

/** A request got no answer from the back end, so nobody knows whether it was carried out. */
export class ConnectionLostError extends Error {
  override readonly name = 'ConnectionLostError'

  constructor(cause?: unknown) {
    super('Orvane did not answer. Check the connection to it and try again.', { cause })
  }
}

/** Whether the back end itself refused a request: it was not carried out, and there is nothing to look up. */
export const isDefiniteRefusal = (error: unknown): boolean =>
  error instanceof Error && !(error instanceof ConnectionLostError) && error.name !== 'AbortError'

const hasCode = (error: unknown, code: string) => error instanceof CodedError && error.code === code

/** The back end is older than the page, or lacks the part that would answer. */
export const isMethodNotOffered = (error: unknown): boolean => hasCode(error, 'method_not_found')

/** A paired device may not ask for that. */
export const isOwnerOnly = (error: unknown): boolean => hasCode(error, 'owner_only')
