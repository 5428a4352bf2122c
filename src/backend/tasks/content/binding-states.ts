/*
 * Moves what belongs to a task between binding states and carries out removals whose undo period
 * has passed. Requests pass through `select`, which splits the ids into records to act on and ids
 * to skip with a reason. State changes are then written in one transaction, while removals go to
 * `remove`, which hands each kind of record to the store or service in charge. Setting `removing`
 * arms a timer that leads to `sweep`, and the sweep arms it again while holds are left. The timer
 * lives only in memory, so after a restart the stored holds wait for the next sweep.
 */
import type { ResourceSkipReason, ResourceStateOutcome } from '#common/tasks/resource-changes.ts'
import type { BindingState, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { requireTask } from '../service/task-errors.ts'
import type { TaskService } from '../service/task-service.ts'
import { userChange, type ChangeSource, type ContentParts } from './content-parts.ts'
import type { LinkAttachments } from './link-attachments.ts'
import type { TaskNoteWriter } from './note-writer.ts'

/**
 * Archives, restores and removes what belongs to a task. Something that is `removing` stays complete until its hold
 * ends or the removal is confirmed. The hold is stored, so a restart neither ends nor forgets it.
 */
export interface BindingStateService {
  setState(taskId: string, ids: readonly string[], state: BindingState, source: ChangeSource): ResourceStateOutcome
  removeNow(taskId: string, ids: readonly string[]): Promise<ResourceStateOutcome>
  renewHolds(taskId: string, ids: readonly string[]): ResourceStateOutcome
  finalizeRemovals(taskId: string, ids: readonly string[]): Promise<ResourceStateOutcome>
  /** Removes everything whose hold has ended, and looks again for as long as holds are left. Never fails. */
  sweep(): Promise<void>
  dispose(): void
}

/** How long a removal can be undone. A page renews this while it offers to undo; a closed page doesn't. */
export const removalHoldMs = 2 * 60_000
/**
 * A hold of 120 seconds is looked at every 30 seconds, so a removal is usually carried out up to
 * 30 seconds after its hold has ended.
 */
const sweepIntervalMs = 30_000

export function createBindingStateService({
  db,
  events,
  logger,
  listTaskResources,
  tasks,
  notes,
  links,
}: Omit<ContentParts, 'telemetry'> & {
  logger: ScopedLogger
  listTaskResources: (taskId: string) => TaskResourceRecord[]
  tasks: Pick<TaskService, 'unbindTaskFsResource' | 'removeTaskWorktree'>
  notes: Pick<TaskNoteWriter, 'remove'>
  links: Pick<LinkAttachments, 'detach'>
}): BindingStateService {
  let timer: NodeJS.Timeout | undefined
  let isDisposed = false

  // A `refuse` that returns false accepts the record; otherwise it gives the reason to skip it. It
  // isn't asked about ids that the task doesn't have or about protected records. An id given twice
  // counts once.
  function select(
    taskId: string,
    ids: readonly string[],
    refuse: (record: TaskResourceRecord) => ResourceSkipReason | false,
  ): { records: TaskResourceRecord[]; outcome: ResourceStateOutcome } {
    const { folderPath } = requireTask(db, taskId)
    const listed = new Map(listTaskResources(taskId).map((record) => [record.id, record]))
    // The prompt's note and the task's own folder are kept from every method here, `removeNow`
    // included.
    const isProtected = (record: TaskResourceRecord) =>
      (record.kind === 'note' && record.origin === 'prompt') || (record.kind === 'folder' && record.path === folderPath)
    const records: TaskResourceRecord[] = []
    const skipped = [...new Set(ids)].flatMap((id) => {
      const record = listed.get(id)
      const reason = !record ? 'not-found' : isProtected(record) ? 'protected' : refuse(record)
      if (!reason) records.push(record!)
      return reason ? [{ id, reason }] : []
    })
    return { records, outcome: { applied: records.map(({ id }) => id), skipped } }
  }

  // A record that was restored in the meantime is no longer `removing`, so a late confirmation
  // skips it instead of deleting it.
  const unlessHeld = ({ bindingState }: TaskResourceRecord) => bindingState !== 'removing' && 'not-held'

  // Only stores the state. Callers wrap it in a transaction, so a failure midway leaves none of
  // the records changed, and they announce the change themselves where one is due.
  function write(record: TaskResourceRecord, state: BindingState, source: ChangeSource): void {
    const { taskId, id } = record
    if (record.kind === 'note') db.setNoteBindingState(taskId, id, state)
    else if ('resourceId' in record) db.setFsBindingState(taskId, record.resourceId, state)
    else if (state !== 'live') db.setLinkBindingState(taskId, id, state)
    else db.restoreTaskLinkBindings(taskId, [id], source.addedBy === 'agent' ? undefined : source)
  }

  async function remove(record: TaskResourceRecord): Promise<void> {
    const { taskId, id } = record
    if (record.kind === 'note') notes.remove(taskId, id, userChange)
    else if (record.kind === 'link') links.detach(taskId, [id])
    else if (record.kind === 'worktree') await tasks.removeTaskWorktree(taskId, record.worktreeId)
    else await tasks.unbindTaskFsResource(taskId, record.resourceId, { deleteOwned: true })
  }

  /**
   * Removes several things. All removals begin at once, so that nothing can be restored between the check and its
   * removal.
   */
  async function removeAll({ records, outcome }: ReturnType<typeof select>): Promise<ResourceStateOutcome> {
    // `map` starts each removal without an await after `select`. If one fails, the returned
    // promise rejects with that error, but the others still run on.
    await Promise.all(records.map(remove))
    return outcome
  }

  const finalizeRemovals: BindingStateService['finalizeRemovals'] = async (taskId, ids) =>
    removeAll(select(taskId, ids, unlessHeld))

  function sweepLater(): void {
    if (isDisposed) return
    // `??=` keeps a timer that is already pending, so frequent removals can't push the sweep back.
    // The variable is emptied before the sweep, which could not arm the next timer otherwise.
    // `unref` lets the process exit while a timer waits.
    timer ??= setTimeout(() => {
      timer = undefined
      void sweep()
    }, sweepIntervalMs).unref()
  }

  async function sweep(): Promise<void> {
    if (isDisposed) return
    // At 12:05:00 the limit is 12:03:00, so a hold stored at 12:02:50 has ended and one stored at
    // 12:04:00 has not.
    const expired = db.listRemovingBindings(new Date(Date.now() - removalHoldMs).toISOString())
    // Each task gets its own call and its own `catch`, so a failure in one task is logged and the
    // others go on.
    const removing = [...Map.groupBy(expired, ({ taskId }) => taskId)].map(([taskId, held]) =>
      finalizeRemovals(
        taskId,
        held.map(({ id }) => id),
      ).catch((err: unknown) => logger.warn('held removals could not be carried out', { taskId, err })),
    )
    // Comes before the await, so that a slow removal doesn't delay the next look at the remaining
    // holds.
    if (db.listRemovingBindings().length > 0) sweepLater()
    await Promise.all(removing)
  }

  return {
    finalizeRemovals,
    sweep,
    removeNow: async (taskId, ids) => removeAll(select(taskId, ids, () => false)),
    setState(taskId, ids, state, source) {
      const { records, outcome } = select(taskId, ids, ({ kind }) => kind === 'worktree' && 'unsupported')
      // Records that are in the state already are neither written nor announced, though `applied`
      // still lists them. Setting `removing` twice therefore doesn't prolong a hold; that takes
      // `renewHolds`.
      const changing = records.filter(({ bindingState }) => bindingState !== state)
      db.transaction(() => changing.forEach((record) => write(record, state, source)))
      if (changing.some(({ kind }) => kind === 'note')) events.emit('task-context-changed', { taskId })
      if (changing.length > 0) events.emit('task-resources-changed', { taskId })
      if (state === 'removing') sweepLater()
      return outcome
    },
    renewHolds(taskId, ids) {
      const { records, outcome } = select(taskId, ids, unlessHeld)
      db.transaction(() => records.forEach((record) => write(record, 'removing', userChange)))
      return outcome
    },
    dispose() {
      // The flag stops later calls from arming a new timer. Removals that have begun are not
      // cancelled.
      isDisposed = true
      clearTimeout(timer)
    },
  }
}
