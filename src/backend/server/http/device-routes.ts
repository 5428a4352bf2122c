/*
 * Answers callers that have no session token yet. Sign-in codes and pairing tokens are checked
 * first, and `letIn` then issues a session token, as owner for the former and as client for the
 * latter. Answers to push messages carry a key and get an outcome, but no token.
 */
import type { IncomingMessage } from 'node:http'
import { recordOf, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { serverPaths } from '#common/server/http.ts'
import { parseRequestBody } from '#contract/requests/http.ts'
import type { BackendRoot } from '../backend-root.ts'
import { isOwnOrigin } from './own-origin.ts'
import { maxAnonymousBodyBytes, readBody } from './read-body.ts'
import { issueRemoteSessionToken, type RemoteSessionRequest } from './remote-session-token.ts'
import type { SignInCodes } from './sign-in-codes.ts'

const codeRefusal = (message: string) => new CodedError('code_refused', message, { kind: 'unauthenticated' })

/**
 * Checks the origin before it reads anything, and reads no more than the limit for anonymous
 * callers. A body that is no object becomes an empty one, so its members are undefined and the
 * routes refuse them in their usual way.
 */
async function readAnonymousBody(request: IncomingMessage) {
  if (!isOwnOrigin(request)) {
    throw new CodedError('foreign_origin', 'Only Orvane’s own pages may sign in here.', { kind: 'forbidden' })
  }
  return recordOf(parseRequestBody(await readBody(request, maxAnonymousBodyBytes))) ?? {}
}

/**
 * The address of a caller behind the relay. Everything from the tunnel seems to come from this machine, and the relay
 * adds the real address to a header.
 */
const relayedAddressOf = ({ headers, socket }: IncomingMessage) =>
  textOf(headers['x-forwarded-for'])?.split(',').at(-1)?.trim().slice(0, 64) || socket.remoteAddress

/** Routes that browsers and phones may use without a session token. Each takes a code or a key of its own. */
export function createDeviceRoutes(
  { db, events, tunnel, push }: Pick<BackendRoot, 'db' | 'events' | 'tunnel' | 'push'>,
  codes: SignInCodes,
) {
  // Must be called only after the code or pairing token was accepted, because it checks nothing
  // itself. The event follows the new session, so listeners that read the devices then find it.
  function letIn({ headers }: IncomingMessage, label: unknown, session: RemoteSessionRequest) {
    const device = { label: textOf(label)?.slice(0, 500), userAgent: headers['user-agent'] }
    const { token } = issueRemoteSessionToken(db, { ...session, ...device })
    events.emit('tunnel-devices-changed', {})
    return { token }
  }

  return {
    async [`POST ${serverPaths.exchange}`](request: IncomingMessage) {
      const { bootstrap, label } = await readAnonymousBody(request)
      // Using a code also spends it: a second exchange with the same one is refused.
      if (typeof bootstrap !== 'string' || !codes.use(bootstrap)) {
        throw codeRefusal('This address was used already. Orvane has printed a new one where it was started.')
      }
      return letIn(request, label, { role: 'owner', ipAddress: request.socket.remoteAddress })
    },
    async [`POST ${serverPaths.connect}`](request: IncomingMessage) {
      const { connectToken, label } = await readAnonymousBody(request)
      // With `a, b` in the forwarding header this is `b`. Without the header it is the address of
      // the socket.
      const ipAddress = relayedAddressOf(request)
      const userAgent = request.headers['user-agent']
      const verdict = await tunnel.validateConnectToken(textOf(connectToken) ?? '', ipAddress, userAgent)
      if (verdict.status === 'ok') return letIn(request, label, { role: 'client', userId: verdict.userId, ipAddress })
      // Only this verdict means that the link is spent. Any verdict besides the two named ones
      // says that the check itself failed, so the person may try the same link again.
      if (verdict.status === 'invalid') throw codeRefusal('This pairing link does not work any more. Get a new one.')
      throw new CodedError('pairing_unavailable', 'The pairing link could not be checked. Try it again in a moment.', {
        kind: 'unavailable',
      })
    },
    async [`POST ${serverPaths.pushAnswer}`](request: IncomingMessage) {
      const { key, action } = await readAnonymousBody(request)
      // A malformed answer gets the outcome `refused` instead of an error, and never reaches
      // `push`.
      const isWellFormed = typeof key === 'string' && (action === 'approve' || action === 'deny')
      return { outcome: isWellFormed ? await push.answer(key, action) : 'refused' }
    },
  }
}
