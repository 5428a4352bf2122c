export interface PathProbe {
  path: string
  exists: boolean
  /** The absolute path, for a path that was given relative to a folder. */
  resolvedPath?: string
  kind?: string
}

export type ProbePaths = (paths: readonly string[]) => Promise<PathProbe[]>

const pathsPerRequest = 64
/** How long an answer is reused. It is short, because programs create the files that they name. */
const freshMs = 10_000
const maxProbes = 2000

const caches = new Map<string, Map<string, { probe: PathProbe; at: number }>>()

/** Asks whether files exist, and remembers the answers for a while. All callers with the same `key` share them. */
export function createPathProbeCache(key: string, ask: ProbePaths): ProbePaths {
  const known = caches.getOrInsertComputed(key, () => new Map())
  return async (paths) => {
    const now = Date.now()
    const unknown = [...new Set(paths)].filter((path) => now - (known.get(path)?.at ?? -Infinity) >= freshMs)
    const chunks = Array.from({ length: Math.ceil(unknown.length / pathsPerRequest) }, (_, index) =>
      unknown.slice(index * pathsPerRequest, (index + 1) * pathsPerRequest),
    )
    const found = new Map((await Promise.all(chunks.map(ask))).flat().map((probe) => [probe.path, probe]))
    const answers = new Map(paths.map((path) => [path, known.get(path)?.probe ?? { path, exists: false }]))
    if (known.size + unknown.length > maxProbes) known.clear()
    for (const path of unknown) {
      const probe = found.get(path) ?? { path, exists: false }
      answers.set(path, probe)
      known.set(path, { probe, at: now })
    }
    return paths.map((path) => answers.get(path)!)
  }
}
