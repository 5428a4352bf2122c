/** Runs the jobs of one key one after the other, in the order in which they came; other keys go on meanwhile. */
export interface KeyedRunQueue<Kind extends string> {
  run<T>(key: string, kind: Kind, job: () => Promise<T>): Promise<T>
  /** Whether a job of that kind waits or runs. */
  has(key: string, kind: Kind): boolean
  busy(key: string): boolean
  /** Resolves when no job of that kind is left; undefined when there is none now. @uncalled */
  whenClear(key: string, kind: Kind): Promise<void> | undefined
}

export function createKeyedRunQueue<Kind extends string>(): KeyedRunQueue<Kind> {
  /** The jobs by key. `ended` never fails: what goes wrong in a job is its caller's alone. */
  const jobs = new Map<string, { kind: Kind; ended: Promise<void> }[]>()

  const ofKind = (key: string, kind: Kind) => jobs.get(key)?.filter((job) => job.kind === kind) ?? []

  async function waitUntilClear(key: string, kind: Kind): Promise<void> {
    for (let waiting = ofKind(key, kind); waiting.length > 0; waiting = ofKind(key, kind)) {
      await Promise.all(waiting.map(({ ended }) => ended))
    }
  }

  return {
    async run(key, kind, job) {
      const queue = jobs.get(key) ?? []
      jobs.set(key, queue)
      const before = queue.at(-1)?.ended
      const { promise: ended, resolve } = Promise.withResolvers<void>()
      const entry = { kind, ended }
      queue.push(entry)
      try {
        if (before) await before
        return await job()
      } finally {
        queue.splice(queue.indexOf(entry), 1)
        if (queue.length === 0) jobs.delete(key)
        resolve()
      }
    },
    has: (key, kind) => ofKind(key, kind).length > 0,
    busy: (key) => jobs.has(key),
    whenClear: (key, kind) => (ofKind(key, kind).length > 0 ? waitUntilClear(key, kind) : undefined),
  }
}
