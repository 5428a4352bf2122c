/*
 * Finds out from OpenCode's store why a session's last turn failed. The `session_message` table is
 * asked first, and `message` only when the first gives undefined. Both readers return the same
 * three fields, which the sign-in check then narrows to a 401 from one of OpenCode's own
 * providers.
 */
import { parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { readStore, type Store } from './store.ts'

const refusalStatus = 401
/** Providers whose login is OpenCode's own: when they refuse, no key that the person entered is to blame. */
const ownProviders: unknown[] = ['opencode', 'opencode-go']

const dataOf = (row: JsonRecord | undefined) => recordOf(parseJson(textOf(row?.data) ?? '')) ?? {}

/** What the provider said when it refused the session's last turn, if that ended at `sinceMs` or later. */
export function readSignInFailure(path: string, sessionId: string, sinceMs: number): string | null {
  const found = readFailure(path, sessionId, sinceMs)
  const refusal = found?.status === refusalStatus && ownProviders.includes(found.provider) && textOf(found.message)
  return refusal && refusal.trim() ? refusal : null
}

export const readFailure = (path: string, sessionId: string, sinceMs: number) =>
  readStore(
    path,
    (store) => readIdleFailure(store, sessionId, sinceMs) ?? readMessageFailure(store, sessionId, sinceMs),
  )

function readIdleFailure(store: Store, sessionId: string, sinceMs: number) {
  if (!store.has('session_message', 'session_id', 'seq', 'type', 'time_created', 'data')) return undefined
  const newest = `SELECT seq, time_created, data FROM session_message
    WHERE session_id = ? AND type = ? AND seq < ? ORDER BY seq DESC LIMIT 1`
  // The largest integer stands for no upper bound, so the same query can serve below with the
  // `seq` of the idle row as its bound.
  const [idle] = store.all(newest, sessionId, 'idle', Number.MAX_SAFE_INTEGER)
  if (typeof idle?.seq !== 'number' || typeof idle.time_created !== 'number' || idle.time_created < sinceMs)
    return undefined
  const { outcome, error } = dataOf(idle)
  const { type, status, message } = recordOf(error) ?? {}
  if (outcome !== 'failed') return undefined
  // The idle row names no provider, so it comes from the nearest assistant message before it. It
  // is passed on only for a `provider.auth` error; any other failure keeps its status and message
  // but cannot count as a sign-in failure.
  const { model } = dataOf(store.all(newest, sessionId, 'assistant', idle.seq)[0])
  return { status, message, provider: type === 'provider.auth' ? recordOf(model)?.providerID : undefined }
}

function readMessageFailure(store: Store, sessionId: string, sinceMs: number) {
  if (!store.has('message', 'id', 'session_id', 'time_created', 'data')) return undefined
  const newest = `SELECT data FROM message WHERE session_id = ? AND time_created >= ? ORDER BY time_created DESC, id DESC LIMIT 1`
  // Only the newest message counts, so an older error is not reported once another message
  // follows. Without a row the result is an object with undefined fields, not undefined.
  const { error, providerID } = dataOf(store.all(newest, sessionId, sinceMs)[0])
  const { statusCode, message } = recordOf(recordOf(error)?.data) ?? {}
  return { status: statusCode, message, provider: providerID }
}
