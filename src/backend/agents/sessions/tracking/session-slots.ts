/** One kind of value that is kept for some sessions. */
export interface SessionSlot<Value> {
  get(sessionId: string): Value | undefined
  has(sessionId: string): boolean
  set(sessionId: string, value: Value): void
  /** False when the session had no value. */
  delete(sessionId: string): boolean
  /** In the order in which the sessions got their first value. */
  entries(): [sessionId: string, value: Value][]
  clear(): void
}

export interface SessionFlag {
  has(sessionId: string): boolean
  add(sessionId: string): void
  delete(sessionId: string): boolean
}

/**
 * What is known of sessions beside their own objects. Everything of a session can be forgotten at once, so a new slot
 * needs no clean-up of its own.
 */
export interface SessionSlots<Slots extends object> {
  slot<Name extends keyof Slots>(name: Name): SessionSlot<Slots[Name]>
  flag(name: FlagName<Slots>): SessionFlag
  /** Forgets what belongs to the session's current process. */
  forgetRun(sessionId: string): void
  forget(sessionId: string): void
  holds(sessionId: string): boolean
}

type FlagName<Slots> = { [Name in keyof Slots]: Slots[Name] extends true ? Name : never }[keyof Slots]

export function createSessionSlots<Slots extends object>({
  runScoped = [],
}: { runScoped?: readonly (keyof Slots)[] } = {}): SessionSlots<Slots> {
  const sessions = new Map<string, Map<keyof Slots, unknown>>()

  function remove(sessionId: string, name: keyof Slots): boolean {
    const values = sessions.get(sessionId)
    const removed = values?.delete(name) ?? false
    if (values?.size === 0) sessions.delete(sessionId)
    return removed
  }

  function slot<Name extends keyof Slots>(name: Name): SessionSlot<Slots[Name]> {
    const has = (sessionId: string) => sessions.get(sessionId)?.has(name) ?? false
    const get = (sessionId: string) => sessions.get(sessionId)?.get(name) as Slots[Name] | undefined
    return {
      get,
      has,
      set: (sessionId, value) => void sessions.getOrInsertComputed(sessionId, () => new Map()).set(name, value),
      delete: (sessionId) => remove(sessionId, name),
      entries: () => [...sessions.keys()].filter(has).map((sessionId) => [sessionId, get(sessionId)!]),
      clear: () => [...sessions.keys()].forEach((sessionId) => remove(sessionId, name)),
    }
  }

  return {
    slot,
    flag(name) {
      const values = slot(name)
      return {
        has: (sessionId) => values.has(sessionId),
        add: (sessionId) => values.set(sessionId, true as Slots[typeof name]),
        delete: (sessionId) => values.delete(sessionId),
      }
    },
    forgetRun: (sessionId) => runScoped.forEach((name) => remove(sessionId, name)),
    forget: (sessionId) => void sessions.delete(sessionId),
    holds: (sessionId) => sessions.has(sessionId),
  }
}
