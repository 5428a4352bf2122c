/** How long a page shows what was asked for while nobody answers, and how long after the answer while no news come. */
const unansweredMs = 60_000
const answeredMs = 5_000

interface PendingEntry<Value> {
  value: Value
  token: symbol
  /** The entry goes as soon as the tasks themselves say the same. */
  selfClearing: boolean
  timer: ReturnType<typeof setTimeout> | undefined
}

export interface PendingEntries<Value> {
  /**
   * Takes the place of what the task had before, and answers the token of the drop that asks. `expires`: false while a
   * person has a question to answer first.
   */
  hold: (taskId: string, value: Value, expires: boolean) => symbol
  /** The change was made: the tasks will say it, or the entry was wrong. */
  settle: (taskId: string, token: symbol) => void
  rollBack: (taskId: string, token: symbol) => void
  clear: (taskId: string) => void
  isCurrent: (taskId: string, token: symbol) => boolean
  /** Drops the entries that nobody needs any more. */
  clearConfirmed: (isConfirmed: (taskId: string, value: Value) => boolean) => void
  dispose: () => void
}

/** What a page shows of its tasks before the back end tells it. Only the last drop of a task has a say. */
export function createPendingEntries<Value>(
  onChange: (values: ReadonlyMap<string, Value>) => void,
): PendingEntries<Value> {
  const entries = new Map<string, PendingEntry<Value>>()
  const publish = () => onChange(new Map([...entries].map(([taskId, { value }]) => [taskId, value])))
  const isCurrent = (taskId: string, token: symbol) => entries.get(taskId)?.token === token

  function clear(taskId: string): void {
    clearTimeout(entries.get(taskId)?.timer)
    if (entries.delete(taskId)) publish()
  }
  const clearAfter = (taskId: string, token: symbol, ms: number) =>
    setTimeout(() => isCurrent(taskId, token) && clear(taskId), ms)

  return {
    hold(taskId, value, expires) {
      clearTimeout(entries.get(taskId)?.timer)
      const token = Symbol(taskId)
      const timer = expires ? clearAfter(taskId, token, unansweredMs) : undefined
      // The tasks may say the same by chance: an earlier drop of this one may still be on its way.
      entries.set(taskId, { value, token, selfClearing: false, timer })
      publish()
      return token
    },
    settle(taskId, token) {
      const entry = entries.get(taskId)
      if (entry?.token !== token) return
      clearTimeout(entry.timer)
      entry.selfClearing = true
      entry.timer = clearAfter(taskId, token, answeredMs)
    },
    rollBack(taskId, token) {
      if (isCurrent(taskId, token)) clear(taskId)
    },
    clear,
    isCurrent,
    clearConfirmed(isConfirmed) {
      for (const [taskId, { selfClearing, value }] of entries) {
        if (selfClearing && isConfirmed(taskId, value)) clear(taskId)
      }
    },
    dispose() {
      for (const { timer } of entries.values()) clearTimeout(timer)
      entries.clear()
      publish()
    },
  }
}
