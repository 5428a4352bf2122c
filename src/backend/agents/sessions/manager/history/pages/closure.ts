import { countUpTo, type SessionHistoryIndex } from './history-index.ts'
import { openRequestsAt, queuedPromptsAt } from './open-entries.ts'
import type { PagedLog } from './paged-log.ts'

const closeKeys = ['close:complete', 'close:turn', 'close:process']

/** The rows up to `base` without which the later ones can't be understood, and all that is still open there. */
export function findClosure(log: Pick<PagedLog, 'index' | 'read'>, base: number, keys: Iterable<string>): number[] {
  const { plans, approves, byKey } = log.index
  const last = (rows: readonly number[] = []) => rows[countUpTo(rows, base) - 1] ?? []
  const chosen = [
    ...plans.slice(0, countUpTo(plans, base)),
    ...[approves, ...closeKeys.map((key) => byKey.get(key))].flatMap(last),
  ]
  const open = [...openRequestsAt(log, base), ...queuedPromptsAt(log, base)].map(({ key }) => key)
  return followKeys(log.index, base, [...keys, ...open], chosen)
}

/**
 * Every row up to `limit` that the keys lead to, directly or by way of other rows, with the ends of the turns that
 * those rows were in.
 */
export function followKeys(
  index: SessionHistoryIndex,
  limit: number,
  keys: Iterable<string>,
  chosen: Iterable<number> = [],
): number[] {
  const rows = new Set<number>()
  const followed = new Set<string>()
  const waiting = [...chosen]

  const follow = (key: string) => {
    const target = followedKey(index, key)
    if (!target || followed.has(target)) return
    followed.add(target)
    const found = index.byKey.get(target) ?? []
    waiting.push(...found.slice(0, countUpTo(found, limit)))
  }
  for (const key of keys) follow(key)

  for (let row = waiting.pop(); row !== undefined; row = waiting.pop()) {
    if (rows.has(row)) continue
    rows.add(row)
    const { refs } = index.rows[row - 1]!
    for (const key of refs) follow(key)
    if (refs.some((key) => closeKeys.includes(key))) continue
    for (const key of closeKeys) {
      const closes = index.byKey.get(key) ?? []
      const next = closes[countUpTo(closes, row)]
      if (next !== undefined && next <= limit) waiting.push(next)
    }
  }
  return [...rows].toSorted((a, b) => a - b)
}

/** The key to follow from a row. A step of a subagent leads to the card that shows it, not to all the other steps. */
function followedKey(index: SessionHistoryIndex, key: string): string | undefined {
  if (key.startsWith('p:')) return `tc:${key.slice('p:'.length)}`
  if (key.startsWith('cx:')) return index.cards.get(key)
  return /^(tc|req|q):/.test(key) ? key : undefined
}
