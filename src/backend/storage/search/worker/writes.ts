import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SqliteDatabase } from '#backend/storage/sqlite.ts'
import type { TranscriptIndexStore } from '../index/index-store.ts'
import type { SourceDocsWriter } from '../index/source-docs.ts'
import { startOfLogPosition } from '../index/sources.ts'
import type { HeldReadRegistry } from './held-reads.ts'
import type { IndexOperation, RequestHandlers, SearchWrites } from './protocol.ts'

/** The longest part of a commit. Queries wait no longer than this. */
const commitSliceMs = 10
/** How long deletions are remembered. Any read that was running when a session was deleted has long ended by then. */
const tombstoneLifeMs = 7 * 24 * 60 * 60_000

export interface WriteContext {
  database: SqliteDatabase
  store: TranscriptIndexStore
  heldReads: HeldReadRegistry
}

export function createWriteHandlers({ database, store, heldReads }: WriteContext): RequestHandlers<SearchWrites> {
  const { transaction } = database

  /**
   * Writes a plan in steps, each a transaction of its own. A process that is killed in between leaves the source's old
   * position behind, so the next read plans anew against what was written.
   */
  async function writeAll(writer: SourceDocsWriter) {
    while (!writer.step(untilSpent(commitSliceMs))) await nextTurn()
  }

  function apply(operation: IndexOperation) {
    if (operation.kind === 'tombstone') store.tombstone(operation.sessionIds, operation.at)
    else store.setMeta(operation.key, operation.value)
  }

  /** Answers the messages of a held read; none for a session that was deleted meanwhile. */
  function takeRead(readId: number, sessionId: string) {
    const docs = heldReads.take(readId, sessionId)
    return store.isTombstoned(sessionId) ? undefined : docs
  }

  return {
    'set-meta': ({ key, value }) => store.setMeta(key, value),
    batch: ({ operations }) => transaction(() => operations.forEach(apply)),
    'purge-slice'({ budgetMs }) {
      const answer = store.purgeSlice(untilSpent(budgetMs))
      if (!answer.remaining) store.pruneTombstones(Date.now() - tombstoneLifeMs)
      return answer
    },
    'merge-slice': ({ budgetMs }) => store.mergeSlice(untilSpent(budgetMs)),
    'file-bind': ({ keys, boundAt }) => transaction(() => keys.forEach((key) => store.bindFileSource(key, boundAt))),
    'file-save': ({ sourceId, patch }) => store.saveFileSource(sourceId, patch),
    async 'file-commit'({ sessionId, sourceId, from, docs: { readId }, patch }) {
      const docs = takeRead(readId, sessionId)
      if (!docs) return false
      await writeAll(store.createSourceDocsWriter(sessionId, sourceId, docs, from))
      store.saveFileSource(sourceId, patch)
      return true
    },
    async 'log-commit'({ sessionId, from, docs: { readId }, position }) {
      const docs = takeRead(readId, sessionId)
      if (!docs) return false
      const known = store.findAcpSource(sessionId)
      const sourceId = known?.id ?? store.saveAcpSource(sessionId, { ...startOfLogPosition, status: 'pending' })
      await writeAll(store.createSourceDocsWriter(sessionId, sourceId, docs, from))
      store.saveAcpSource(sessionId, { ...position, status: 'ok' })
      return true
    },
    'source-failed': ({ of, message }) => store.failSources(of, message),
  }
}

function untilSpent(budgetMs: number): () => boolean {
  const end = performance.now() + budgetMs
  return () => performance.now() >= end
}
