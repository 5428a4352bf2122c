interface Keyed {
  key: string
}

export interface BatchAnswer<Lookup extends Keyed, Warning> {
  supported: boolean
  lookups: Lookup[]
  /** The keys of targets that have not changed at the host. */
  unchanged?: string[]
  warnings: Warning[]
  failure?: unknown
  targetFailures?: (Keyed & { error: unknown })[]
}

type Send<Target, Answer> = (targets: Target[]) => Promise<Answer>

/** Joins the requests that several callers make to one connection within a turn of the event loop. */
export function createBatchJoiner<Target extends Keyed, Lookup extends Keyed, Warning>({
  schedule,
  cap,
}: {
  schedule: (flush: () => void) => void
  /** The most targets of one request. Only a single caller with more targets exceeds it. */
  cap: number
}) {
  type Answer = BatchAnswer<Lookup, Warning>
  interface Batch {
    targets: Target[]
    joiners: number
    send: Send<Target, Answer>
    answer: PromiseWithResolvers<Answer>
  }
  const open = new Map<string, Batch>()

  function flush(key: string, batch: Batch): void {
    if (open.get(key) !== batch) return
    open.delete(key)
    batch.answer.resolve(Promise.try(batch.send, batch.targets))
  }

  return {
    /** Joins a batch, or opens one. Only the `send` of the caller that opens it is used. */
    async join(key: string, targets: readonly Target[], send: Send<Target, Answer>): Promise<Answer> {
      const waiting = open.get(key)
      if (waiting && waiting.targets.length + targets.length > cap) flush(key, waiting)
      const batch = open.get(key) ?? { targets: [], joiners: 0, send, answer: Promise.withResolvers<Answer>() }
      open.set(key, batch)
      // Two callers may use the same key.
      const prefix = `${batch.joiners++}:`
      batch.targets.push(...targets.map((target) => ({ ...target, key: prefix + target.key })))
      if (batch.targets.length >= cap) flush(key, batch)
      else if (batch.joiners === 1) schedule(() => flush(key, batch))

      const { lookups, unchanged, targetFailures = [], ...shared } = await batch.answer.promise
      const ownKey = (joined: string) => (joined.startsWith(prefix) ? [joined.slice(prefix.length)] : [])
      const own = <Item extends Keyed>(items: Item[]) =>
        items.flatMap((item) => ownKey(item.key).map((key) => ({ ...item, key })))
      const failures = own(targetFailures)
      return {
        ...shared,
        lookups: own(lookups),
        ...(unchanged && { unchanged: unchanged.flatMap(ownKey) }),
        ...(failures.length > 0 && { targetFailures: failures }),
      }
    },
  }
}
