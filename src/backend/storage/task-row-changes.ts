import type { SqliteConnection } from './sqlite.ts'

/** Describes which changes of a table's rows count as changes of the tasks that they belong to. */
export interface TaskRowTriggers {
  table: string
  /** The columns whose change counts; all when absent. */
  watched?: string[]
  /** Columns whose change doesn't count. Not together with `watched`. */
  ignored?: string[]
  /** A further SQL condition on `OLD` and `NEW` under which an update counts. */
  alsoChangedWhen?: string
  /** A query for the ids of the tasks that a row belongs to, such as `SELECT ${row}.task_id`. */
  taskIds: (row: 'OLD' | 'NEW') => string
  /** Whether only updates count, and not inserted or deleted rows. */
  updatesOnly?: boolean
  /** A condition that an inserted or deleted row must meet to count. */
  presentWhen?: (row: 'OLD' | 'NEW') => string
}

export type TaskIdsListener = (taskIds: string[]) => void

/** What a caller can do while it holds back reports of changed tasks. */
export interface HeldTaskRowChanges {
  flush(): void
}

/** Collects the tasks whose rows change, which triggers notice, and reports them after the commit. */
export interface TaskRowChanges {
  watch: (triggers: TaskRowTriggers) => void
  quietly: <T>(fn: () => T) => T
  recordFolded: (taskId: string) => void
  noteResourcesAnnounced: (taskId: string) => void
  setListener: (listener: TaskIdsListener | null) => void
  setFoldListener: (listener: TaskIdsListener | null) => void
  defer: <T>(fn: (held: HeldTaskRowChanges) => Promise<T>) => Promise<T>
  flush: () => void
  /** To be called after a commit, before another transaction can begin: the collected changes are final. */
  settle: () => void
  report: () => void
  /** To be called after a rollback: forgets the changes that it undid. */
  discard: () => void
}

const reportFunction = 'orvane_task_row_changed'

/** The script that creates the triggers of one table. They exist in this connection only. */
export function installTaskRowTriggers(db: SqliteConnection, triggers: TaskRowTriggers): string {
  const { table, watched, ignored = [], alsoChangedWhen, taskIds, updatesOnly, presentWhen } = triggers
  const columns = db
    .prepare<{ name: string }>(`PRAGMA main.table_info(${quoted(table)})`)
    .all()
    .map(({ name }) => name)
    .filter((name) => (watched ? watched.includes(name) : !ignored.includes(name)))
  const values = (row: 'OLD' | 'NEW') => `(${columns.map((name) => `${row}.${quoted(name)}`).join(', ')})`
  const changed = `${values('OLD')} IS NOT ${values('NEW')}${alsoChangedWhen ? ` OR (${alsoChangedWhen})` : ''}`
  const report = (row: 'OLD' | 'NEW') =>
    `SELECT ${reportFunction}(id) FROM (SELECT NULL AS id WHERE 0 UNION ALL ${taskIds(row)});`
  const trigger = (event: 'update' | 'insert' | 'delete', condition: string | undefined, body: string) =>
    `CREATE TEMP TRIGGER IF NOT EXISTS ${quoted(`orvane_task_rows_${table}_${pastTense[event]}`)}
     AFTER ${event} ON main.${quoted(table)} ${condition ? `WHEN ${condition}` : ''} BEGIN ${body} END;`

  const scripts = [trigger('update', changed, report('OLD') + report('NEW'))]
  if (!updatesOnly) {
    scripts.push(trigger('insert', presentWhen?.('NEW'), report('NEW')))
    scripts.push(trigger('delete', presentWhen?.('OLD'), report('OLD')))
  }
  return scripts.join('\n')
}

const pastTense = { update: 'updated', insert: 'inserted', delete: 'deleted' }

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`

export function createTaskRowChanges({
  db,
  warn,
}: {
  db: SqliteConnection
  warn: (message: string) => void
}): TaskRowChanges {
  const changed = createCommittedIds(db)
  const folded = createCommittedIds(db)
  let listener: TaskIdsListener | null = null
  let foldListener: TaskIdsListener | null = null
  let quietRuns = 0
  let deferrals = 0
  let reportQueued = false

  db.function(reportFunction, (taskId) => {
    if (quietRuns === 0 && typeof taskId === 'string') note(changed, taskId)
    return null
  })

  function note(ids: CommittedIds, taskId: string) {
    ids.add(taskId)
    // A statement outside of any transaction has no commit that would report it.
    if (db.isTransaction || reportQueued) return
    reportQueued = true
    queueMicrotask(() => {
      reportQueued = false
      report()
    })
  }

  function report() {
    if (deferrals === 0) flush()
  }

  function flush() {
    tell(listener, changed.take())
    tell(foldListener, folded.take())
  }

  function tell(target: TaskIdsListener | null, taskIds: string[]) {
    if (!target || taskIds.length === 0 || !db.isOpen) return
    try {
      target(taskIds)
    } catch (err) {
      // The transaction has committed: its caller must not take it for failed.
      warn(`Changed tasks were not announced: ${String(err)}`)
    }
  }

  return {
    watch: (triggers) => db.exec(installTaskRowTriggers(db, triggers)),
    quietly(fn) {
      quietRuns += 1
      try {
        return fn()
      } finally {
        quietRuns -= 1
      }
    },
    recordFolded: (taskId) => note(folded, taskId),
    noteResourcesAnnounced: (taskId) => folded.forget(taskId),
    setListener(next) {
      listener = next
    },
    setFoldListener(next) {
      foldListener = next
    },
    async defer(fn) {
      deferrals += 1
      try {
        return await fn({ flush })
      } finally {
        deferrals -= 1
        report()
      }
    },
    flush,
    settle() {
      changed.settle()
      folded.settle()
    },
    report,
    discard() {
      changed.discard()
      folded.discard()
    },
  }
}

type CommittedIds = ReturnType<typeof createCommittedIds>

/** Ids that count once their transaction has committed. Those of earlier transactions stay until they are taken. */
function createCommittedIds(db: SqliteConnection) {
  const committed = new Set<string>()
  const uncommitted = new Set<string>()

  return {
    add: (id: string) => void (db.isTransaction ? uncommitted : committed).add(id),
    settle() {
      for (const id of uncommitted) committed.add(id)
      uncommitted.clear()
    },
    discard: () => uncommitted.clear(),
    forget: (id: string) => void committed.delete(id),
    take(): string[] {
      const ids = [...committed]
      committed.clear()
      return ids
    },
  }
}
