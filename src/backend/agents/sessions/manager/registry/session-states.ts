/** One fact that a room remembers of each session. It reads like a `Map` by session id. */
export interface SessionField<Value> extends Iterable<[string, Value]> {
  get(id: string): Value | undefined
  has(id: string): boolean
  set(id: string, value: Value): void
  delete(id: string): boolean
}

/** A yes or no that a room remembers of each session. It reads like a `Set` of session ids. */
export interface SessionFlag {
  has(id: string): boolean
  add(id: string): void
  delete(id: string): boolean
}

/**
 * All that the manager remembers of a session and doesn't store, in one record per session. A room takes a field of the
 * record for each of its facts; nobody else can reach that field, and nobody has to remember to clear it.
 */
export interface SessionStates {
  field<Value>(name: string): SessionField<Value>
  flag(name: string): SessionFlag
  /** A copy of the session's whole record, by the names of its fields. */
  read(id: string): Record<string, unknown>
  /** Forgets the session in every room. */
  drop(id: string): void
  clear(): void
}

export function createSessionStates(): SessionStates {
  const records = new Map<string, Map<symbol, unknown>>()

  function field<Value>(name: string): SessionField<Value> {
    const key = Symbol(name)
    return {
      get: (id) => records.get(id)?.get(key) as Value | undefined,
      has: (id) => records.get(id)?.has(key) ?? false,
      set: (id, value) => void records.getOrInsertComputed(id, () => new Map()).set(key, value),
      delete(id) {
        const record = records.get(id)
        if (!record?.delete(key)) return false
        if (record.size === 0) records.delete(id)
        return true
      },
      *[Symbol.iterator]() {
        for (const [id, record] of records) if (record.has(key)) yield [id, record.get(key) as Value]
      },
    }
  }

  return {
    field,
    flag(name) {
      const marks = field<true>(name)
      return { has: (id) => marks.has(id), add: (id) => marks.set(id, true), delete: (id) => marks.delete(id) }
    },
    read: (id) => Object.fromEntries([...(records.get(id) ?? [])].map(([key, value]) => [key.description, value])),
    drop: (id) => void records.delete(id),
    clear: () => records.clear(),
  }
}
