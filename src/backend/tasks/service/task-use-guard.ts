import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Keeps a task from being archived or deleted while work is done for it. */
export function createTaskUseGuard(db: AppDatabase) {
  const uses = new Set<{ taskId: string; ended: Promise<void> }>()
  const retirements = new Set<readonly string[]>()
  const starts = new Set<{ taskId: string; start: Promise<unknown> }>()

  function hasLeft(taskId: string): boolean {
    const status = db.getTaskSummary(taskId)?.status
    return !status || status === 'archived' || retirements.values().some((ids) => ids.includes(taskId))
  }

  return {
    hasLeft,
    followStart(this: void, taskId: string, start: Promise<unknown>): void {
      const followed = { taskId, start }
      starts.add(followed)
      const forget = () => starts.delete(followed)
      start.then(forget, forget)
    },
    /** Settles when no session of the task is being started. */
    async startsOf(taskId: string): Promise<void> {
      await Promise.allSettled([...starts].flatMap((each) => (each.taskId === taskId ? each.start : [])))
    },

    holdTask(this: void, taskId: string): Disposable | undefined {
      if (hasLeft(taskId)) return undefined
      const { promise: ended, resolve } = Promise.withResolvers<void>()
      const use = { taskId, ended }
      uses.add(use)
      return {
        [Symbol.dispose]() {
          uses.delete(use)
          resolve()
        },
      }
    },

    /** Settles when nobody holds the tasks any more. From now until the result is disposed, nobody can. */
    async beginRetiring(taskIds: readonly string[]): Promise<Disposable> {
      const ids = [...taskIds]
      retirements.add(ids)
      await Promise.all([...uses].filter(({ taskId }) => ids.includes(taskId)).map(({ ended }) => ended))
      return { [Symbol.dispose]: () => void retirements.delete(ids) }
    },
  }
}

export type TaskUseGuard = ReturnType<typeof createTaskUseGuard>
