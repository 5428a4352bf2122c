/*
 * Turns what a handler returns or throws into one JSON answer. A route's outcome is settled first,
 * as a value or as a described failure with its status, and then sent through the same function.
 * Compression is decided there, by size and by what the client accepts.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import {
  errorMarker,
  errorStatuses,
  isCodedError,
  isConflict,
  plainCodedErrorStatus,
} from '#common/server/coded-error.ts'
import { InvalidRequestJsonError } from '#contract/requests/http.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import { acceptsGzip } from './gzip.ts'

/** Shorter answers aren't compressed, since that would gain nothing. */
const compressedFromBytes = 1024
const compress = promisify(gzip)

export async function sendJson(
  response: ServerResponse,
  value: unknown,
  request: IncomingMessage,
  status = 200,
): Promise<void> {
  // A handler that answers nothing still answers JSON.
  const body = Buffer.from(JSON.stringify(value) ?? 'null')
  const headers = { 'Content-Type': 'application/json', Vary: 'Accept-Encoding', 'Cache-Control': 'no-store' }
  // A failed compression falls back to the plain body, so it costs size but not the answer.
  // Content-Length below must count the bytes of whichever body is sent.
  const compressed =
    body.length >= compressedFromBytes && acceptsGzip(request) ? await compress(body).catch(() => null) : null
  response
    .writeHead(status, {
      ...headers,
      ...(compressed && { 'Content-Encoding': 'gzip' }),
      'Content-Length': (compressed ?? body).length,
    })
    .end(compressed ?? body)
}

/** Sends the answer of `handle`, or its failure. */
export async function runJsonRoute(
  handle: () => unknown,
  { request, response, logger }: { request: IncomingMessage; response: ServerResponse; logger: ScopedLogger },
): Promise<void> {
  // Without a status, sendJson falls back to 200. Sending stays outside the try, so a failure to
  // send rejects to the caller instead of starting a second answer.
  let outcome: [value: unknown, status?: number]
  try {
    outcome = [await handle()]
  } catch (err) {
    // A storage failure is replaced by its explanation for the client, while the log keeps the
    // original error.
    outcome = describeFailure(explainUnsaved(err) ?? err)
    // Not as an error: that would go to the crash reporter, which has heard of it from the handler's binder.
    if (outcome[1] === 500) logger.warn('request failed', { path: request.url?.split('?', 1)[0], err })
  }
  await sendJson(response, outcome[0], request, outcome[1])
}

function describeFailure(err: unknown): [answer: Record<string, unknown>, status: number] {
  if (err instanceof InvalidRequestJsonError) return [{ error: err.message }, 400]
  if (isCodedError(err)) {
    const { message, code, data } = err.toWire()
    return [
      { error: message, code, data, [errorMarker]: true },
      err.kind ? errorStatuses[err.kind] : plainCodedErrorStatus,
    ]
  }
  // Something thrown that is no Error gets a general message. A conflict answers 409, which also
  // keeps it out of the log above.
  return [{ error: err instanceof Error ? err.message : 'Internal Server Error' }, isConflict(err) ? 409 : 500]
}
