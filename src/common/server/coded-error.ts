import { isRecord, parseJson } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'

/** What sort of refusal it is; over HTTP it decides the status. */
export type ErrorKind =
  | 'invalid'
  | 'unauthenticated'
  | 'forbidden'
  | 'not-found'
  | 'conflict'
  | 'too-large'
  | 'unavailable'

/** An error on its way to a page: the page chooses its words and its next step by the code. */
export interface ErrorWire {
  message: string
  code: string
  data?: unknown
}

/** An error that pages can tell from others. Every error with a `toWire` like this one counts, whatever its class. */
export class CodedError extends Error {
  override name = 'CodedError'
  readonly code: string
  readonly kind?: ErrorKind
  readonly data?: unknown

  constructor(
    code: string,
    message: string,
    { kind, data, cause }: { kind?: ErrorKind; data?: unknown; cause?: unknown } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause })
    this.code = code
    if (kind) this.kind = kind
    if (data !== undefined) this.data = data
  }

  toWire(): ErrorWire {
    const { message, code, data } = this
    return { message, code, ...(data !== undefined && { data }) }
  }
}

/** Refuses what no version of the caller should have sent. */
export const invalidRequest = (message: string): CodedError =>
  new CodedError('invalid_request', message, { kind: 'invalid' })

export function isCodedError(error: unknown): error is Error & { kind?: ErrorKind; toWire(): ErrorWire } {
  return error instanceof Error && 'toWire' in error && typeof error.toWire === 'function'
}

// Over HTTP

/** The member that tells an error answer of ours from one of a proxy on the way. */
export const errorMarker = 'orvaneError'

export const errorStatuses = {
  invalid: 400,
  unauthenticated: 401,
  forbidden: 403,
  'not-found': 404,
  conflict: 409,
  'too-large': 413,
  unavailable: 503,
} as const satisfies Record<ErrorKind, number>

/** A conflict may also come from an error without a code, such as one of the storage. */
export const isConflict = (error: unknown): boolean => isRecord(error) && error.kind === 'conflict'

/** A refusal for a known reason that is of no particular kind. */
export const plainCodedErrorStatus = 422

/** Turns the answer of a failed request into the error that the back end threw. */
export function readErrorAnswer(status: number, body: string): Error {
  const answer = parseJson(body)
  if (!isRecord(answer) || typeof answer.error !== 'string')
    return new Error(`The server answered with HTTP ${status}.`)
  const { error: message, code, data } = answer
  if (answer[errorMarker] !== true || typeof code !== 'string') return new Error(message)
  return new CodedError(code, message, { data })
}

// Over the desktop's invoke channel and in terminal replies, which carry nothing but a message

const codedTextStart = 'orvane-error:'

/** The text that carries the error; that of a plain error is its message. */
export function encodeErrorText(error: unknown): string {
  if (isCodedError(error)) return codedTextStart + JSON.stringify(error.toWire())
  return errorMessage(error)
}

export function decodeErrorText(text: string): Error {
  const wire = text.startsWith(codedTextStart) ? parseJson(text.slice(codedTextStart.length)) : undefined
  if (!isRecord(wire) || typeof wire.message !== 'string' || typeof wire.code !== 'string') return new Error(text)
  return new CodedError(wire.code, wire.message, { data: wire.data })
}
