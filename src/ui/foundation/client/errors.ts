import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'

/** A request got no answer from the back end, so nobody knows whether it was carried out. */
export class ConnectionLostError extends Error {
  override readonly name = 'ConnectionLostError'

  constructor(cause?: unknown) {
    super('Orvane did not answer. Check the connection to it and try again.', { cause })
  }
}

/** Something between the page and the back end lets no request of that size through. */
export const blockedUploadCode = 'blocked_upload'

/** Whether the back end itself refused a request: it was not carried out, and there is nothing to look up. */
export const isDefiniteRefusal = (error: unknown): boolean =>
  error instanceof Error && !(error instanceof ConnectionLostError) && error.name !== 'AbortError'

/** What the back end calls the reason of its refusal. */
export const errorCodeOf = (error: unknown): string | undefined =>
  error instanceof CodedError ? error.code : undefined

/** What the back end tells of its refusal beside the message. */
export const errorDataOf = (error: unknown): JsonRecord =>
  (error instanceof CodedError ? recordOf(error.data) : undefined) ?? {}

/** What git wrote when it failed: also the words of a hook or a remote that refused something. */
export const gitOutputOf = (error: unknown): string | undefined => textOf(errorDataOf(error).stderr)?.trim()

/** The back end is older than the page, or lacks the part that would answer. */
export const isMethodNotOffered = (error: unknown): boolean => errorCodeOf(error) === 'method_not_found'

/** A paired device may not ask for that. */
export const isOwnerOnly = (error: unknown): boolean => errorCodeOf(error) === 'owner_only'
