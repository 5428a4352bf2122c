interface Keyed {
  key: string
}

export interface BatchAnswer<Lookup extends Keyed, Warning> {
  supported: boolean
  lookups: Lookup[]
  /** The keys of the targets that the host found as they were. */
  unchanged?: string[]
  warnings: Warning[]
  failure?: unknown
  targetFailures?: (Keyed & { error: unknown })[]
}

type Send<Target, Answer> = (targets: Target[]) => Promise<Answer>

/** Merges what several callers ask of one connection within a turn of the event loop into one send. */
export function createBatchJoiner<Target extends Keyed, Lookup extends Keyed, Warning>({
  schedule,
  cap,
}: {
  schedule: (flush: () => void) => void
  /** Only a caller that has more targets by itself exceeds it. */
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
    /** Only the `send` of the caller that opens a batch is used. */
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
