import type { MessageRole } from '#common/transcript-search/records.ts'
import { toSearchableText } from '#common/transcript-search/query.ts'
import type { SqliteDatabase } from '#backend/storage/sqlite.ts'
import type { IndexMeta } from './index-meta.ts'

/** One message of a conversation, as it is searched. */
export interface TranscriptDoc {
  role: MessageRole
  /** Where the message begins in its source: a byte offset in a file, or a sequence number in a stored log. */
  ordinal: number
  /** The row of the stored log in which the message begins. */
  rowId: number | null
  /** Milliseconds. */
  at: number | null
  body: string
}

export type DocChange =
  | { kind: 'delete'; id: number }
  | { kind: 'move'; id: number; doc: TranscriptDoc }
  | { kind: 'insert'; doc: TranscriptDoc }

export interface SourceDocsWriter {
  /** Writes changes until `shouldYield`. True once everything is written. */
  step(shouldYield: () => boolean): boolean
}

/** The messages that the index holds of each source. */
export interface SourceDocs {
  /**
   * Plans the changes that turn the stored messages of a source into these; with `from`, only messages that begin there
   * or later. A message that merely moved keeps its row, which spares work in the full-text index.
   * @uncalled
   */
  planSourceDocs(sourceId: number, docs: readonly TranscriptDoc[], from: number | null): DocChange[]
  createSourceDocsWriter(
    sessionId: string,
    sourceId: number,
    docs: readonly TranscriptDoc[],
    from: number | null,
  ): SourceDocsWriter
}

/** A plan with up to this many changes is written at once. */
const undividedChanges = 64

export function createSourceDocs({ db, transaction }: SqliteDatabase, meta: IndexMeta): SourceDocs {
  const selectStored = db.prepare<TranscriptDoc & { id: number }>(`
    SELECT id, role, ordinal, row_id AS rowId, at, body FROM docs
    WHERE source_id = ? AND ordinal >= ? ORDER BY ordinal, id`)
  const insertDoc = db.prepare(`
    INSERT INTO docs (session_id, source_id, role, ordinal, row_id, at, body) VALUES (?, ?, ?, ?, ?, ?, ?)`)
  const moveDoc = db.prepare('UPDATE docs SET ordinal = ?, row_id = ?, at = ? WHERE id = ?')
  const deleteDoc = db.prepare('DELETE FROM docs WHERE id = ?')

  function planSourceDocs(sourceId: number, docs: readonly TranscriptDoc[], from: number | null): DocChange[] {
    const stored = selectStored.all(sourceId, from ?? Number.MIN_SAFE_INTEGER)
    const wanted = docs.map((doc) => ({ ...doc, body: toSearchableText(doc.body) }))
    const isSame = (storedIndex: number, wantedIndex: number) => {
      const [a, b] = [stored[storedIndex]!, wanted[wantedIndex]!]
      return a.role === b.role && a.body === b.body
    }
    const shorter = Math.min(stored.length, wanted.length)
    let prefix = 0
    while (prefix < shorter && isSame(prefix, prefix)) prefix += 1
    let suffix = 0
    while (suffix < shorter - prefix && isSame(stored.length - 1 - suffix, wanted.length - 1 - suffix)) suffix += 1

    const kept = [
      ...Array.from({ length: prefix }, (_, index) => [stored[index]!, wanted[index]!] as const),
      ...Array.from({ length: suffix }, (_, index) => [stored.at(-1 - index)!, wanted.at(-1 - index)!] as const),
    ]
    return [
      ...stored.slice(prefix, stored.length - suffix).map(({ id }) => ({ kind: 'delete' as const, id })),
      ...kept
        .filter(([before, doc]) => hasMoved(before, doc))
        .map(([{ id }, doc]) => ({ kind: 'move' as const, id, doc })),
      ...wanted.slice(prefix, wanted.length - suffix).map((doc) => ({ kind: 'insert' as const, doc })),
    ]
  }

  return {
    planSourceDocs,
    createSourceDocsWriter(sessionId, sourceId, docs, from) {
      let plan: DocChange[] | undefined
      let next = 0

      function apply(change: DocChange) {
        if (change.kind === 'delete') {
          deleteDoc.run(change.id)
          return
        }
        const { role, ordinal, rowId, at, body } = change.doc
        if (change.kind === 'move') moveDoc.run(ordinal, rowId, at, change.id)
        else insertDoc.run(sessionId, sourceId, role, ordinal, rowId, at, body)
      }

      return {
        step: (shouldYield) =>
          transaction(() => {
            plan ??= planSourceDocs(sourceId, docs, from)
            const isDivided = plan.length > undividedChanges
            const first = next
            while (next < plan.length) {
              apply(plan[next]!)
              next += 1
              if (isDivided && next < plan.length && shouldYield()) break
            }
            meta.addDeletions(plan.slice(first, next).filter(({ kind }) => kind === 'delete').length)
            return next === plan.length
          }),
      }
    },
  }
}

const hasMoved = (before: TranscriptDoc, after: TranscriptDoc) =>
  before.ordinal !== after.ordinal || before.rowId !== after.rowId || before.at !== after.at
