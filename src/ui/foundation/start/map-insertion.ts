interface Entries {
  has(key: unknown): boolean
  get(key: unknown): unknown
  set(key: unknown, value: unknown): unknown
}

function getOrInsertComputed(this: Entries, key: unknown, compute: (key: unknown) => unknown): unknown {
  if (!this.has(key)) this.set(key, compute(key))
  return this.get(key)
}

function getOrInsert(this: Entries, key: unknown, value: unknown): unknown {
  return getOrInsertComputed.call(this, key, () => value)
}

/** A phone has the browser of its system, which may be a year older than that of a computer. */
for (const { prototype } of [Map, WeakMap]) {
  if (!('getOrInsertComputed' in prototype)) Object.assign(prototype, { getOrInsert, getOrInsertComputed })
}
