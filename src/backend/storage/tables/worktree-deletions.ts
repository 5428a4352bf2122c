import { z } from 'zod'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, flag, json, orElse, text } from './record-table.ts'
import { worktreeBindingSchema, type WorktreeBinding } from './task-worktrees.ts'

/** A worktree whose deletion has begun. With this record, an interrupted deletion is finished or rolled back. */
export interface PendingWorktreeDeletion {
  worktreeId: string
  repoId: string
  /** The bindings that the deletion removed. */
  bindings: WorktreeBinding[]
  /** Whether this deletion has marked the worktree as gone. */
  weTombstoned: boolean
  startedAt: string
}

export interface PendingWorktreeDeletionStore {
  /** Notes a deletion that begins. It replaces a former record of the same worktree. */
  recordPendingWorktreeDeletion(deletion: Omit<PendingWorktreeDeletion, 'startedAt'>): void
  clearPendingWorktreeDeletion(worktreeId: string): void
  /** The records, the oldest first. */
  listPendingWorktreeDeletions(): PendingWorktreeDeletion[]
}

const bindingsSchema = z
  .array(z.unknown())
  .transform((items) => items.flatMap((item) => worktreeBindingSchema.safeParse(item).data ?? []))

export function createPendingWorktreeDeletionsStore(context: TableContext): PendingWorktreeDeletionStore {
  const deletions = createRecordTable<PendingWorktreeDeletion>(
    context,
    'pending_worktree_deletions',
    {
      worktreeId: text,
      repoId: text,
      bindings: orElse(
        json((value) => bindingsSchema.safeParse(value).data),
        () => [],
      ),
      weTombstoned: flag,
      startedAt: text,
    },
    ['worktreeId'],
  )
  const selectAll = deletions.select('ORDER BY started_at, worktree_id')
  const remove = context.db.prepare('DELETE FROM pending_worktree_deletions WHERE worktree_id = ?')

  return {
    recordPendingWorktreeDeletion: (deletion) => deletions.save({ ...deletion, startedAt: new Date().toISOString() }),
    clearPendingWorktreeDeletion: (worktreeId) => void remove.run(worktreeId),
    listPendingWorktreeDeletions: () => selectAll.all(),
  }
}
