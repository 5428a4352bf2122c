/** What a value belongs to: the pair of an agent and its account, and a folder. */
export interface CachePlace {
  pair: string
  cwd: string | null
}

export interface TargetCache<Value> {
  get(place: CachePlace, subKey?: string): Value | undefined
  /** Call it before the read. The result stores the value, unless something was dropped in between. */
  beginRead(place: CachePlace, subKey?: string): (value: Value) => void
  /** Drops the values of a folder; with a `cwd` of null, those of all folders of the pair. */
  drop(place: CachePlace): void
}

const pruneAbove = 200

export const cacheKeyOf = ({ pair, cwd }: CachePlace, subKey = '') => `${pair}\0${cwd ?? ''}\0${subKey}`

export function createTargetCache<Value>(lifetimeMs: number): TargetCache<Value> {
  const entries = new Map<string, CachePlace & { at: number; value: Value }>()
  const isExpired = ({ at }: { at: number }) => Date.now() - at >= lifetimeMs
  let generation = 0

  return {
    get(place, subKey) {
      const entry = entries.get(cacheKeyOf(place, subKey))
      return entry && !isExpired(entry) ? entry.value : undefined
    },
    beginRead({ pair, cwd }, subKey) {
      const began = generation
      return (value) => {
        if (began !== generation) return
        if (entries.size > pruneAbove) for (const [key, entry] of entries) if (isExpired(entry)) entries.delete(key)
        entries.set(cacheKeyOf({ pair, cwd }, subKey), { pair, cwd, at: Date.now(), value })
      }
    },
    drop({ pair, cwd }) {
      generation++
      for (const [key, entry] of entries) {
        if (entry.pair === pair && (cwd === null || entry.cwd === cwd)) entries.delete(key)
      }
    },
  }
}
