/*
 * Decides which rows the palette offers for a pasted link or path, and which status it shows when
 * there are none. The caller passes the classified target together with what its lookups have
 * found so far, and asks again as more becomes known; nothing is stored or fetched here. A
 * provider link may pass from a loading status to a to-do, while a path yields no rows and no
 * status until its kind is known.
 */
import { baseName } from '#common/text/base-name.ts'
import { shortReference } from '#ui/work/rows/resource-label.ts'
import type { TodoEntry } from '../ranking/rank-todos.ts'
import type { PaletteLinkTarget } from './classify-link.ts'

export type PaletteLinkRow =
  | { id: 'open'; url: string }
  | { id: 'todo'; entry: TodoEntry }
  | { id: 'start-task'; ref: string; entry: TodoEntry }
  | { id: 'path'; path: string; line?: number; column?: number; folder: boolean }
  | { id: 'add-location'; path: string; name: string }

export type LinkStatus = 'loading' | 'failed' | { kind: 'not-found'; ref: string; provider: string }

/** What is known of the target by now. */
export type ResolvedLinkTarget =
  | Extract<PaletteLinkTarget, { kind: 'orvane' }>
  | (Extract<PaletteLinkTarget, { kind: 'provider' }> & {
      cached?: TodoEntry
      lookup?: { status: 'loading' | 'failed' } | { status: 'resolved'; item: TodoEntry | null }
    })
  | (Extract<PaletteLinkTarget, { kind: 'path' }> & {
      status: 'file' | 'folder' | 'unknown'
      resolvedPath?: string
      insideKnownRoot: boolean
    })

interface LinkFacts {
  /** A listed task matches the link. */
  hasLocalTask: boolean
  /** A task links the item already. */
  linkedTask: boolean
}

export interface PaletteLinkRows {
  rows: PaletteLinkRow[]
  status?: LinkStatus
}

export function paletteLinkRows(
  target: ResolvedLinkTarget | undefined,
  { hasLocalTask, linkedTask }: LinkFacts,
): PaletteLinkRows {
  switch (target?.kind) {
    case undefined:
      return { rows: [] }
    case 'orvane':
      // Both conditions must hold to drop the row: a matching local task doesn't remove it when
      // taskOrSession is falsy.
      return { rows: target.taskOrSession && hasLocalTask ? [] : [{ id: 'open', url: target.url }] }
    case 'provider': {
      const { cached, lookup, identifier, provider } = target
      // A cached entry wins over the lookup. A finished lookup whose item is null leaves entry
      // null and ends in not-found below.
      const entry = cached ?? (lookup?.status === 'resolved' ? lookup.item : null)
      if (entry) {
        const start = { id: 'start-task', ref: entry.ref, entry } as const
        return { rows: [{ id: 'todo', entry }, ...(linkedTask ? [] : [start])] }
      }
      // Nobody was asked, so no status is given: not-found would claim an answer that never came.
      if (!lookup) return { rows: [] }
      if (lookup.status !== 'resolved') return { rows: [], status: lookup.status }
      return { rows: [], status: { kind: 'not-found', ref: shortReference(identifier), provider } }
    }
    case 'path': {
      const { status, path, line, column, resolvedPath = path, insideKnownRoot } = target
      if (status === 'unknown') return { rows: [] }
      const folder = status === 'folder'
      // Compared with undefined so that a 0 is kept, and a missing position adds no key to the
      // row.
      const place = { ...(line !== undefined && { line }), ...(column !== undefined && { column }) }
      const rows: PaletteLinkRow[] = [{ id: 'path', path: resolvedPath, ...place, folder }]
      if (folder && !insideKnownRoot) {
        rows.push({ id: 'add-location', path: resolvedPath, name: baseName(resolvedPath) })
      }
      return { rows }
    }
  }
}
