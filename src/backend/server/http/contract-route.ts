/*
 * Turns an HTTP exchange for a contract method into a call of its handler, and the result into
 * JSON or raw bytes. Each call takes the same steps in order: session token, role, request
 * context, arguments, and then the handler or the kept answer of an earlier request with the same
 * id. The method's entry decides between three forms: JSON both ways, an upload whose body is the
 * file, and a download.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { recordOf } from '#common/json/read.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import { mayCall } from '#common/server/access.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { clientIdHeader, isClientId, repeatableMs, requestIdHeader } from '#common/server/http.ts'
import { handleRequest, type RequestHandlers, type RequestMethod } from '#contract/requests/calls.ts'
import { encodeFileDescription, fileDescriptionHeader, type FileWindow } from '#contract/requests/file-bytes.ts'
import { decodeRequestArguments } from '#contract/requests/http.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { runInRequestContext } from '../request-context.ts'
import { contextOf } from './caller.ts'
import { runJsonRoute } from './json-answers.ts'
import { readBody } from './read-body.ts'
import { verifyRemoteSessionToken, type VerifiedRemoteSession } from './remote-session-token.ts'

export interface ContractRouteOptions {
  db: AppDatabase
  logger: ScopedLogger
  handlers: RequestHandlers
  connectedSessionIds: () => ReadonlySet<string>
}

/** Answers one request of the contract, for anybody with a valid session token. */
export function createContractRoute({ db, logger, handlers, connectedSessionIds }: ContractRouteOptions) {
  /**
   * Recent answers by session and request id, so that a repeated request gets the same one. Failures are answers, too.
   */
  const answers = new PromiseCache<string, unknown>({ createTTL: repeatableMs, expireOnError: false })

  return async (
    method: RequestMethod,
    query: URLSearchParams,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> => {
    const exchange = { request, response, logger }
    // Arguments come as a function, so that the body isn't read before the token and the role have
    // been accepted.
    const call = async (args: () => Promise<unknown[]>) => {
      const session = authenticate(db, request)
      if (!mayCall(session.role, method.name)) {
        throw new CodedError('owner_only', 'Only the owner of this Orvane may do this.', { kind: 'forbidden' })
      }
      const context = contextOf(session, request.headers[clientIdHeader], connectedSessionIds)
      // Stays undefined if the Origin header is missing or is no address, such as `null`.
      context.pageOrigin = URL.parse(request.headers.origin ?? '')?.origin
      const given = await args()
      const handle = () => runInRequestContext(context, () => handleRequest(handlers, method, given))
      const requestId = request.headers[requestIdHeader]
      // Only methods that change something are kept. Reads run anew each time, and so does a call
      // without a well-formed request id.
      const isKept = isClientId(requestId) && !method.entry.reads
      return isKept ? answers.getOrCreate(`${session.sessionId} ${requestId}`, handle) : handle()
    }
    const readArguments = async () => decodeRequestArguments(method.entry, query, await readBody(request))

    if (!method.entry.ownHandler?.includes('http')) return runJsonRoute(() => call(readArguments), exchange)
    // An upload: the query tells about the file, the body is the file.
    if (method.entry.query) {
      // The body must stay unread here, because the handler takes the request itself as the stream
      // of bytes.
      const readUpload = async () => [
        { ...recordOf(decodeRequestArguments(method.entry, query, '')[0]), bytes: request },
      ]
      return runJsonRoute(() => call(readUpload), exchange)
    }
    // The handler's result is awaited before any header is written, so a failure can still become
    // an ordinary JSON error.
    let file: FileWindow
    try {
      file = (await call(readArguments)) as FileWindow
    } catch (err) {
      return runJsonRoute(() => Promise.reject(err), exchange)
    }
    const { bytes, ...description } = file
    response
      .writeHead(200, {
        'Content-Type': 'application/octet-stream',
        'Cache-Control': 'no-store',
        [fileDescriptionHeader]: encodeFileDescription(description),
      })
      .end(bytes)
  }
}

export function authenticate(db: AppDatabase, { headers }: IncomingMessage): VerifiedRemoteSession {
  // A missing or malformed header gives an empty token, which goes through the same check and ends
  // in the same error.
  const [, token = ''] = /^Bearer (\S+)$/i.exec(headers.authorization ?? '') ?? []
  const session = verifyRemoteSessionToken(db, token)
  if (session) return session
  throw new CodedError('unauthenticated', 'This page is not signed in any more. Open the address that Orvane prints.', {
    kind: 'unauthenticated',
  })
}
