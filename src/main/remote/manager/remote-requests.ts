/*
 * Sends HTTP requests to a connected server and reads its answers into typed values. All of them
 * go through remoteRequest, which adds the token and a time limit; the plain reads share
 * readAnswer, which turns an unsuccessful status into an error. Callers differ in how they treat
 * failure: the version read rejects, restart cost and session list become null, and the drain
 * request reports it as an answer.
 */
import { recordOf } from '#common/json/read.ts'
import type { HostLiveStatus } from '#common/remote/remote-bridge.ts'
import { serverDrainMs, type RestartCost } from '#common/remote/restart-cost.ts'
import { parseServerVersion, serverPaths, type ServerVersion } from '#common/server/http.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import type { DrainAnswer } from '../../windows/remote/recovery-log.ts'
import { requestLimitMs } from '../windows/health-probe.ts'
import type { ConnectionManager } from './connection-manager.ts'

export interface RemoteRequest {
  method?: 'GET' | 'POST'
  body?: unknown
  signal?: AbortSignal
  /** How long to wait. By default as long as a small answer takes from so far away. */
  limitMs?: number
}

/** Asks a server with its own token. Also answers what is no success. */
export function remoteRequest(
  { baseUrl, token, roundTripMs }: Pick<RemoteBinding, 'baseUrl' | 'token' | 'roundTripMs'>,
  path: string,
  { method = 'GET', body, signal, limitMs = requestLimitMs(roundTripMs) }: RemoteRequest = {},
): Promise<Response> {
  // The limit runs from here and, as fetch's signal, also covers reading the body. With a caller's
  // signal too, whichever fires first ends the request.
  const limit = AbortSignal.timeout(limitMs)
  return fetch(baseUrl + path, {
    method,
    headers: {
      Authorization: `Bearer ${token}`,
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  })
}

async function readAnswer(binding: RemoteBinding, path: string): Promise<unknown> {
  const response = await remoteRequest(binding, path)
  if (response.ok) return response.json()
  // Drops the unread body so that its connection is released.
  await response.body?.cancel()
  throw new Error(`HTTP ${response.status}`)
}

/**
 * Rejects on an unsuccessful status as well as on an answer that can't be parsed, so callers have
 * to handle both.
 */
export async function readServerVersion(binding: RemoteBinding): Promise<ServerVersion> {
  const version = parseServerVersion(await readAnswer(binding, serverPaths.version))
  if (!version) throw new Error('unreadable version answer')
  return version
}

/** Null when the server can't say. */
export const readRestartCost = (binding: RemoteBinding): Promise<RestartCost | null> =>
  readAnswer(binding, serverPaths.restartCost).then(
    (answer) => (Array.isArray(recordOf(answer)?.stops) ? (answer as RestartCost) : null),
    () => null,
  )

/** What runs on a host now; undefined without a live connection. */
export async function readLiveStatus(
  manager: ConnectionManager,
  configId: string,
): Promise<HostLiveStatus | undefined> {
  // Taken before the request, so rtt and build ids are those known when the call began.
  const live = manager.getLiveStatusForConfig(configId)
  if (!live) return undefined
  const { binding, ...status } = live
  // Null means the list couldn't be read, while an empty array means the server answered and has
  // no sessions to show. A failure here doesn't discard the rest of the status.
  const sessions = await readAnswer(binding, sessionsPath).then(
    (answer) => (Array.isArray(answer) ? answer.flatMap(readSession) : null),
    () => null,
  )
  return { ...status, sessions }
}

const sessionsPath = '/agent/sessions'

/**
 * Gives an array of one or none, for flatMap to drop what doesn't fit. From ids 'a', 'b' marked
 * external, and the number 7, only 'a' remains.
 */
function readSession(value: unknown): { id: string }[] {
  const session = recordOf(value)
  return typeof session?.id === 'string' && session.external !== true ? [{ ...session, id: session.id }] : []
}

/**
 * Added to the server's own drain time, so that the request isn't given up just as the drain ends.
 */
const drainMarginMs = 5_000

/** Lets agents' tool calls end before the server is replaced. */
export async function requestServerDrain(baseUrl: string, token: string, signal: AbortSignal): Promise<DrainAnswer> {
  try {
    const response = await remoteRequest({ baseUrl, token }, serverPaths.drain, {
      method: 'POST',
      signal,
      limitMs: serverDrainMs + drainMarginMs,
    })
    // Checked before the general failure, since 404 is unsuccessful too and would otherwise be
    // reported as failed.
    if (response.status === 404) return { kind: 'unsupported' }
    if (!response.ok) return { kind: 'failed', reason: `HTTP ${response.status}` }
    // A body that isn't JSON becomes undefined and ends as an unreadable answer on the next line.
    const result = recordOf(await response.json().catch(() => undefined))
    if (typeof result?.outcome !== 'string') return { kind: 'failed', reason: 'unreadable drain answer' }
    // The server's outcome string becomes the kind unchanged, with the full answer beside it.
    return { kind: result.outcome, result }
  } catch (err) {
    return { kind: 'failed', reason: errorMessage(err) }
  }
}
