/*
 * Turns the tool call updates of sessions into records of which session touched which path and
 * when, and answers lookups from the recent ones. A call's paths are also kept until it ends,
 * because a later update may report completion or failure without naming them. Records and pending
 * calls live in memory only, in maps whose insertion order decides what is dropped first.
 */
import { resolve } from 'node:path'
import { isRecord } from '#common/json/read.ts'
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'

/** Remembers which session's tool call wrote a file last, for the event of the file's change. */
export interface WriteAttribution {
  /** `entry` is one of a session's update log. */
  noteUpdate(sessionId: string, entry: { type: string; update?: unknown }, at: string | undefined): void
  /** The session that wrote to a real path last. */
  lastWriter(path: string): string | null
}

interface WriteAttributionOptions {
  cwdOf: (sessionId: string) => string | null | undefined
  now?: () => number
  canonicalize?: (path: string) => string
  maxEntries?: number
}

const maxRecordAgeMs = 60_000
const attributedForMs = 10_000
const writingKinds = new Set<unknown>(['edit', 'delete', 'move'])

/**
 * Windows paths are compared without regard to case, so recording and lookup must both go through
 * here.
 */
const keyOf = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path)

function pathsNamedBy({ locations, content }: Record<string, unknown>): string[] {
  const named: unknown[] = [locations, content].flatMap((list) => (Array.isArray(list) ? list : []))
  return named.flatMap((item) => (isRecord(item) && typeof item.path === 'string' && item.path ? [item.path] : []))
}

export function createWriteAttribution({
  cwdOf,
  now = Date.now,
  canonicalize = realPathSoFar,
  maxEntries = 2000,
}: WriteAttributionOptions): WriteAttribution {
  // Both with the oldest entry first.
  const records = new Map<string, { sessionId: string; at: number }>()
  const pendingCalls = new Map<string, string[]>()

  function record(paths: readonly string[], sessionId: string, at: number): void {
    for (const path of paths) {
      // Setting a key that exists would leave it in its old place. Deleting it first moves it to
      // the end, which pruning relies on.
      records.delete(path)
      records.set(path, { sessionId, at })
    }
  }

  function prune(): void {
    // Stops at the first record that is young enough once the map is within its limit, so the rest
    // is not walked.
    for (const [path, { at }] of records) {
      if (now() - at <= maxRecordAgeMs && records.size <= maxEntries) break
      records.delete(path)
    }
    for (const call of pendingCalls.keys()) {
      if (pendingCalls.size <= maxEntries) break
      pendingCalls.delete(call)
    }
  }

  return {
    noteUpdate(sessionId, { type, update }, atText) {
      if (!atText || type !== 'session_update' || !isRecord(update)) return
      if (update.sessionUpdate !== 'tool_call' && update.sessionUpdate !== 'tool_call_update') return
      const { status, kind } = update
      const call = JSON.stringify([sessionId, update.toolCallId])
      const pending = pendingCalls.get(call) ?? []
      // Comes before the age check, so a late failure still withdraws the write. A record that
      // another session has since replaced stays.
      if (status === 'failed') {
        pendingCalls.delete(call)
        for (const path of pending) if (records.get(path)?.sessionId === sessionId) records.delete(path)
        return
      }

      const at = Date.parse(atText)
      // Negated so that an unreadable date is refused too: its NaN makes the comparison false.
      if (!(now() - at <= maxRecordAgeMs)) return
      const writes = writingKinds.has(kind)
      // An update without a kind belongs to the earlier call and renews the time of its paths; one
      // with a non-writing kind leaves them alone.
      if (writes || !kind) {
        record(pending, sessionId, at)
        if (status === 'completed') pendingCalls.delete(call)
      }
      if (!writes) return prune()

      const named = pathsNamedBy(update)
      const cwd = named.length > 0 ? cwdOf(sessionId) : undefined
      if (!cwd) return
      const paths = named.map((path) => keyOf(canonicalize(resolve(cwd, path))))
      record(paths, sessionId, at)
      // A call may name further paths as it goes on, so they are merged, and the call moves to the
      // end as the newest.
      if (status !== 'completed') {
        pendingCalls.delete(call)
        pendingCalls.set(call, [...new Set([...pending, ...paths])])
      }
      prune()
    },

    lastWriter(path) {
      const found = records.get(keyOf(path))
      return found && now() - found.at <= attributedForMs ? found.sessionId : null
    },
  }
}
