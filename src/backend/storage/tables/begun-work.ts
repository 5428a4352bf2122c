import type { TableContext } from '../table-context.ts'
import { createRecordTable, jsonRecord, oneOf, text, type Column } from './record-table.ts'

/** Kinds of work. Whoever does a kind also knows what its details mean. */
const kinds = [
  'launch',
  'clean-up',
  'deletion',
  'repository-removal',
  'import',
  'import-run',
  'prompt',
  'setup',
  'account-move',
  'deferred-move',
  'agent-install',
  'approved-action',
  'woken-turn',
  'worktree-return',
  'clone',
] as const
export type BegunWorkKind = (typeof kinds)[number]

interface BegunWork<Details extends object = object> {
  id: string
  kind: BegunWorkKind
  details: Details
  begunAt: string
}

/** Long work that was promised to the person. When a crash has interrupted it, it continues at the next start. */
export interface BegunWorkStore {
  /** Notes that the work has begun, or how far it is. */
  noteBegunWork(kind: BegunWorkKind, id: string, details: object): void
  endBegunWork(id: string): void
  /** The work of a kind that isn't over, the oldest first. */
  listBegunWork<Details extends object>(kind: BegunWorkKind): BegunWork<Details>[]
  /** The work that an earlier back end had begun and not ended. */
  listCutOffWork<Details extends object>(kind: BegunWorkKind): BegunWork<Details>[]
}

export function createBegunWorkStore(context: TableContext): BegunWorkStore {
  const work = createRecordTable<BegunWork>(
    context,
    'begun_work',
    {
      id: text,
      kind: oneOf(...kinds),
      details: jsonRecord as Column<object>,
      begunAt: text,
    },
    ['id'],
  )
  const selectKind = work.select('WHERE kind = ? ORDER BY rowid')
  const remove = context.db.prepare('DELETE FROM begun_work WHERE id = ?')
  const own = new Set<string>()
  const listBegunWork = <Details extends object>(kind: BegunWorkKind) => selectKind.all(kind) as BegunWork<Details>[]
  return {
    noteBegunWork(kind, id, details) {
      if (work.update({ id }, { details })) return
      work.insert({ id, kind, details, begunAt: new Date().toISOString() })
      own.add(id)
    },
    endBegunWork(id) {
      remove.run(id)
      own.delete(id)
    },
    listBegunWork,
    listCutOffWork: <Details extends object>(kind: BegunWorkKind) =>
      listBegunWork<Details>(kind).filter(({ id }) => !own.has(id)),
  }
}
