/*
 * Merges a newly read list of terminals into the held one. Program status and foreground each
 * carry their own version, so either can stay as held while the rest comes from the new list.
 */
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { shareById } from '../cache/query-client.ts'

/** A list that was read before an event came must not undo what the event said. */
export function mergeTerminal(held: ListedTerminal | undefined, fresh: ListedTerminal): ListedTerminal {
  if (!held) return fresh
  // Held 5 against fresh 4 keeps the held part; equal versions, or a fresh one without a version,
  // let the fresh part win.
  const isOlder = (name: 'programStatusVersion' | 'foregroundVersion') => (held[name] ?? 0) > (fresh[name] ?? Infinity)
  const merged = { ...fresh }
  if (isOlder('programStatusVersion')) {
    const { programStatus, programStatusVersion } = held
    Object.assign(merged, { programStatus, programStatusVersion })
  }
  if (isOlder('foregroundVersion')) {
    const { foreground, foregroundVersion } = held
    // Without this, a held terminal that has no foreground would take on the outdated one.
    delete merged.foreground
    Object.assign(merged, { ...(foreground !== undefined && { foreground }), foregroundVersion })
  }
  return merged
}

export function mergeTerminals(held: unknown, fresh: unknown): unknown {
  if (!Array.isArray(held) || !Array.isArray(fresh)) return fresh
  const known = new Map((held as ListedTerminal[]).map((terminal) => [terminal.id, terminal]))
  return shareById(
    held,
    (fresh as ListedTerminal[]).map((terminal) => mergeTerminal(known.get(terminal.id), terminal)),
  )
}
