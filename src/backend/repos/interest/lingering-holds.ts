import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'

/** Checkouts that somebody holds, or held a moment ago: a watch is dear to start, and people come back. */
export interface LingeringHolds {
  /** Answers the release. */
  hold(path: string): () => void
  /** @uncalled */
  isHot(key: string): boolean
  hot(): { key: string; paths: readonly string[] }[]
  dispose(): void
}

interface Entry {
  key: string
  paths: string[]
  holds: number
  timer?: NodeJS.Timeout
}

/** Names a checkout, alike for every spelling of its path. */
export const checkoutKey = (path: string): string => locationKey(realPathSoFar(path))

export function createLingeringHolds({
  lingerMs = 120_000,
  maxLingering = 16,
  onChange,
}: {
  lingerMs?: number
  maxLingering?: number
  onChange: () => void
}): LingeringHolds {
  const entries = new Map<string, Entry>()
  /** The one that began to linger first comes first. */
  const lingering = new Set<Entry>()
  let disposed = false

  function stopLingering(entry: Entry) {
    clearTimeout(entry.timer)
    lingering.delete(entry)
  }

  function drop(entry: Entry) {
    stopLingering(entry)
    entries.delete(entry.key)
    onChange()
  }

  return {
    hold(path) {
      if (disposed) return () => {}
      const key = checkoutKey(path)
      const entry = entries.getOrInsert(key, { key, paths: [], holds: 0 })
      entry.holds++
      stopLingering(entry)
      if (!entry.paths.includes(path)) {
        entry.paths.push(path)
        onChange()
      }
      let released = false
      return () => {
        if (released || disposed) return
        released = true
        if (--entry.holds > 0) return
        entry.timer = setTimeout(drop, lingerMs, entry).unref()
        lingering.add(entry)
        for (const oldest of lingering) if (lingering.size > maxLingering) drop(oldest)
      }
    },
    isHot: (key) => entries.has(key),
    hot: () => Array.from(entries.values(), ({ key, paths }) => ({ key, paths: [...paths] })),
    dispose() {
      disposed = true
      lingering.forEach(stopLingering)
      entries.clear()
    },
  }
}
