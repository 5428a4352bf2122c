import { recordOf, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'

/**
 * Kinds of failures by the service's codes. None is `unauthenticated`, because a page would take that for the end of
 * its own session.
 */
const kindsByCode = {
  'too-large': 'too-large',
  unavailable: 'unavailable',
  'signed-out': 'forbidden',
  denied: 'forbidden',
  'not-found': 'not-found',
  rejected: 'invalid',
} as const

/** A failure of sharing. Pages choose their message by the code. */
export class TaskShareError extends CodedError {
  override name = 'TaskShareError'

  constructor(message: string, code: keyof typeof kindsByCode, detail?: string) {
    super(code, message, { kind: kindsByCode[code], data: detail === undefined ? undefined : { detail } })
  }
}

/** The failure for a damaged shared task. It comes from a stranger, so whatever is wrong with it isn't our fault. */
export const damagedShare = (message: string) =>
  new CodedError('share_damaged', message, { kind: 'invalid', data: { detail: 'Ask the sender for a new link.' } })

const codesByStatus: Record<number, keyof typeof kindsByCode> = {
  400: 'rejected',
  401: 'signed-out',
  403: 'denied',
  404: 'not-found',
  409: 'rejected',
  422: 'rejected',
}

/** Makes a `TaskShareError` of a failure with an HTTP `status`, whose `body` is the parsed answer. */
export function toDraftsError(error: unknown): unknown {
  if (error instanceof TaskShareError || !(error instanceof Error)) return error
  if (/(?:Timeout|Abort)Error$/.test(error.name)) return new TaskShareError('Drafts request timed out', 'unavailable')
  const { status, body } = error as { status?: unknown; body?: unknown }
  if (typeof status !== 'number') return error
  const code = codesByStatus[status] ?? 'unavailable'
  const detail = code === 'rejected' ? textOf(recordOf(body)?.message) : undefined
  return new TaskShareError(`Drafts request failed (${status})`, code, detail)
}
