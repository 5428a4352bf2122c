import type { HoldHandle, HoldOptions, LookupHolds } from './lookup-holds.ts'

const maxLookupsPerRequest = 100

interface TargetedLookup {
  target: { owner: string; repo: string; project?: string; branch: string }
}

/**
 * Divides lookups into batches. Those of one branch in one repository stay together, unless they alone are too many for
 * a batch.
 */
export function batchLookupsByTarget<Lookup extends TargetedLookup>(lookups: readonly Lookup[]): Lookup[][] {
  const groups = Map.groupBy(lookups, ({ target: { owner, repo, project = '', branch } }) =>
    [owner.toLowerCase(), repo.toLowerCase(), project.toLowerCase(), branch].join('\0'),
  )
  const batches: Lookup[][] = []
  let current: Lookup[] = []
  function close() {
    if (current.length > 0) batches.push(current)
    current = []
  }
  for (const group of groups.values()) {
    if (current.length + group.length > maxLookupsPerRequest) close()
    for (const lookup of group) {
      if (current.length === maxLookupsPerRequest) close()
      current.push(lookup)
    }
  }
  close()
  return batches
}

export interface ChunkAnswer<Answer> {
  supported: boolean
  /** The answers, each with the key of the coordinate that was sent. */
  lookups: (Answer & { key: string })[]
}

export interface ChunkedResolution<Coordinate, Answer, Value, Reply extends ChunkAnswer<Answer>> {
  entries: readonly (readonly [memoKey: string, coordinate: Coordinate])[]
  holds: LookupHolds<Value>
  ttlMs: number
  options: HoldOptions
  send: (coordinates: (Coordinate & { key: string })[]) => Promise<Reply>
  toValue: (answer: Answer) => Value
  /**
   * Called once for a batch that left entries without an answer. What it throws becomes the failure of those entries.
   */
  onMissing: (reply: Reply) => void
  onRegistered: (coordinate: Coordinate, memoKey: string, handle: HoldHandle) => void
  /** A promise for which the first batch waits. */
  after?: Promise<unknown>
}

/** Sends one batch after another to a host, and makes all answers available to other callers at once. Never fails. */
export function resolveInChunks<Coordinate, Answer, Value, Reply extends ChunkAnswer<Answer>>(
  resolution: ChunkedResolution<Coordinate, Answer, Value, Reply>,
): Promise<unknown> {
  const { entries, holds, ttlMs, options, send, toValue, onMissing, onRegistered } = resolution
  const generation = holds.generation()

  async function ask(chunk: typeof entries): Promise<{ answers: Map<string, Answer>; failure?: unknown }> {
    // What was wanted before a reset must not refill the holds.
    if (holds.generation() !== generation) return { answers: new Map() }
    const reply = await send(chunk.map(([, coordinate], index) => ({ ...coordinate, key: String(index) })))
    const answers = new Map(reply.supported ? reply.lookups.map((lookup) => [lookup.key, lookup]) : [])
    try {
      if (answers.size < chunk.length) onMissing(reply)
      return { answers }
    } catch (failure) {
      return { answers, failure }
    }
  }

  let previous: Promise<unknown> = Promise.allSettled([resolution.after])
  for (let start = 0; start < entries.length; start += maxLookupsPerRequest) {
    const chunk = entries.slice(start, start + maxLookupsPerRequest)
    const asked = previous.then(() => ask(chunk))
    for (const [index, [memoKey, coordinate]] of chunk.entries()) {
      const result = asked.then(({ answers, failure }) => {
        const answer = answers.get(String(index))
        if (answer === undefined && failure) throw failure
        return answer && toValue(answer)
      })
      onRegistered(coordinate, memoKey, holds.register(memoKey, result, ttlMs, options))
    }
    previous = Promise.allSettled([asked])
  }
  return previous
}
