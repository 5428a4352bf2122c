import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

/** What an operation is to bring about, until the view has seen it happen. */
export interface ExpectedOutcome {
  id: number
  /** Absent when only a failure is known. */
  expected?: string
  inFlight: boolean
  failure: string | null
}

export interface Scheduler {
  /** Answers the function that cancels it. */
  after: (action: () => void, delayMs: number) => () => void
}

const timers: Scheduler = {
  after(action, delayMs) {
    const timer = setTimeout(action, delayMs)
    return () => clearTimeout(timer)
  },
}

/** Whoever still hasn't seen the outcome then shows what is there. */
const timeLimitMs = 30_000

export function createExpectedOutcomeStore({ after }: Scheduler = timers) {
  const entries = new Map<string, ExpectedOutcome & { cancelExpiry: () => void }>()
  const changes = new ListenerSet<void>()
  let lastId = 0

  function remove(key: string) {
    const entry = entries.get(key)
    if (!entry) return
    entry.cancelExpiry()
    entries.delete(key)
    changes.call()
  }

  return {
    read: (key: string): ExpectedOutcome | undefined => entries.get(key),
    subscribe: changes.add,

    /** Answers the id of the operation; nothing while another one runs. */
    begin(key: string, expected: string): number | undefined {
      const before = entries.get(key)
      if (before?.inFlight) return undefined
      before?.cancelExpiry()
      const id = ++lastId
      const cancelExpiry = after(() => entries.get(key)?.id === id && remove(key), timeLimitMs)
      entries.set(key, { id, expected, inFlight: true, failure: null, cancelExpiry })
      changes.call()
      return id
    },
    landed(key: string, id: number): void {
      const entry = entries.get(key)
      if (entry?.id !== id || !entry.inFlight) return
      entries.set(key, { ...entry, inFlight: false })
      changes.call()
    },
    fail(key: string, id: number, failure: string): void {
      const entry = entries.get(key)
      if (entry && entry.id !== id) return
      entry?.cancelExpiry()
      entries.set(key, { id, expected: entry?.expected, inFlight: false, failure, cancelExpiry: () => {} })
      changes.call()
    },
    dismissFailure(key: string): void {
      if (entries.get(key)?.failure != null) remove(key)
    },
    /** What the view sees now. A failure stays until it is dismissed, unless what was wanted is there after all. */
    settle(key: string, observed: string | undefined): void {
      const entry = entries.get(key)
      if (entry?.expected !== undefined && entry.expected === observed) remove(key)
    },
  }
}
