import type { SessionRecord } from '#common/session/record.ts'
import { isRecord } from '#common/json/read.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

/** Announces which sessions there are, and not more often than it helps. */
export interface SessionRosterBroadcaster {
  emitSessionsChanged(): void
  /** Asks for an announcement. Many requests within a short time give one. */
  requestSessionsChanged(): void
  /** Runs a job, and announces all changes of its synchronous part at once. */
  withRosterHeld<T>(job: () => T): T
  isTaskArchived(taskId: string): boolean
  dispose(): void
}

export interface SessionRosterOptions {
  events: BackendEventEmitter
  logger: ScopedLogger
  listSessions: () => SessionRecord[]
  archivedTaskIds: Iterable<string>
  onTasksArchived: (taskIds: string[]) => unknown
  delayMs: number
}

export function createSessionRoster(options: SessionRosterOptions): SessionRosterBroadcaster {
  const { events, logger, listSessions, onTasksArchived, delayMs } = options
  const archived = new Set(options.archivedTaskIds)
  let revision = 0
  let holds = 0
  let isOwed = false
  let timer: NodeJS.Timeout | undefined

  function cancelTimer(): void {
    clearTimeout(timer)
    timer = undefined
  }

  function emitSessionsChanged(): void {
    if (holds > 0) {
      isOwed = true
      return
    }
    cancelTimer()
    revision++
    events.emit('sessions-changed', listSessions())
  }

  /** Announces the sessions where no caller could be told of a failure, which is only logged. */
  function tryEmit(): void {
    try {
      emitSessionsChanged()
    } catch (err) {
      logger.warn('coalesced roster broadcast failed', { err })
    }
  }

  function requestSessionsChanged(): void {
    timer ??= setTimeout(() => {
      timer = undefined
      tryEmit()
    }, delayMs).unref()
  }

  /** Follows tasks that were archived or brought back, because the list hides the sessions of archived ones. */
  function followArchive(newlyArchived: string[], hasUnarchived: boolean): void {
    if (newlyArchived.length > 0) {
      void followUp(() => onTasksArchived(newlyArchived), newlyArchived)
    }
    if (hasUnarchived) emitSessionsChanged()
    else if (newlyArchived.length > 0) {
      const before = revision
      queueMicrotask(() => {
        if (revision === before) tryEmit()
      })
    }
  }

  async function followUp(work: () => unknown, taskIds: string[]): Promise<void> {
    try {
      await work()
    } catch (err) {
      logger.warn('task archive follow-up failed', { err, taskIds })
    }
  }

  const onTasks = (rows: readonly unknown[]) => {
    const changed = rows.filter(isTask).filter(({ id, status }) => (status === 'archived') !== archived.has(id))
    const newlyArchived = changed.flatMap(({ id, status }) => (status === 'archived' ? [id] : []))
    for (const { id, status } of changed) {
      if (status === 'archived') archived.add(id)
      else archived.delete(id)
    }
    followArchive(newlyArchived, changed.length > newlyArchived.length)
  }
  events.on('tasks-changed', onTasks)
  events.on('task-rows-changed', onTasks)

  return {
    emitSessionsChanged,
    requestSessionsChanged,
    withRosterHeld(job) {
      holds++
      try {
        return job()
      } finally {
        holds--
        if (holds === 0 && isOwed) {
          isOwed = false
          emitSessionsChanged()
        }
      }
    },
    isTaskArchived: (taskId) => archived.has(taskId),
    dispose() {
      cancelTimer()
      events.off('tasks-changed', onTasks)
      events.off('task-rows-changed', onTasks)
    },
  }
}

const isTask = (task: unknown): task is { id: string; status: unknown } => isRecord(task) && typeof task.id === 'string'
