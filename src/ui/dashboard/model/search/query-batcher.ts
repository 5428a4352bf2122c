/**
 * Collects queries that are asked singly and sends them in batches. ask queues an entry and calls
 * kick, which schedules a flush unless one is due or something holds the queue. flush takes one
 * batch out, sends it and holds the queue until the answer has settled or the longest hold is
 * over; the release then kicks again, until the queue is empty. Entries with equal keys share one
 * query and its answer.
 */
export interface QueryBatcher<Query, Answer> {
  ask: (query: Query, signal: AbortSignal) => Promise<Answer>
  /** Goes before all others, from now on. @uncalled */
  prefer: (key: string) => void
  /** Sends nothing until the promise has settled. */
  hold: (until: Promise<unknown>) => void
}

interface QueryBatcherOptions<Query, Answer> {
  /** Answers in the order of the queries. */
  send: (queries: Query[]) => Promise<readonly Answer[]>
  keyOf: (query: Query) => string
  /** The most keys in one batch. */
  max: number
  schedule?: (flush: () => void) => void
}

interface Entry<Query, Answer> {
  query: Query
  key: string
  resolve: (answer: Answer) => void
  reject: (reason: unknown) => void
}

/** A batch that never ends must not keep the others waiting. */
const longestHoldMs = 10_000

/** Sends questions that are asked one by one together, one batch at a time. */
export function createQueryBatcher<Query, Answer>({
  send,
  keyOf,
  max,
  schedule = queueMicrotask,
}: QueryBatcherOptions<Query, Answer>): QueryBatcher<Query, Answer> {
  let queue: Entry<Query, Answer>[] = []
  let preferred: string | undefined
  let current: Promise<unknown> | undefined
  let isScheduled = false

  function kick(): void {
    if (current || isScheduled || queue.length === 0) return
    isScheduled = true
    schedule(flush)
  }
  function hold(until: Promise<unknown>): void {
    // The new hold includes the current one, so neither is cut short by the other. A rejection
    // releases it like a success.
    const own = Promise.allSettled([current, until])
    current = own
    const release = () => {
      clearTimeout(timer)
      // A later hold has taken over, or the timer has already released this one.
      if (current !== own) return
      current = undefined
      kick()
    }
    const timer = setTimeout(release, longestHoldMs)
    void own.then(release)
  }
  function pickBatch(): Map<string, Query> {
    // The preferred query travels alone, so its answer waits for no other query.
    const first = queue.find(({ key }) => key === preferred)
    if (first) return new Map([[first.key, first.query]])
    const batch = new Map<string, Query>()
    for (const { key, query } of queue) if (batch.size < max && !batch.has(key)) batch.set(key, query)
    return batch
  }
  function flush(): void {
    isScheduled = false
    if (current || queue.length === 0) return
    const batch = pickBatch()
    const keys = [...batch.keys()]
    // max limits keys, not entries: with max 2, the queue a, b, a, c sends the batch a, b and
    // settles three entries.
    const sent = queue.filter(({ key }) => batch.has(key))
    queue = queue.filter(({ key }) => !batch.has(key))
    const answering = Promise.try(send, [...batch.values()])
    answering.then(
      (answers) => {
        for (const { key, resolve, reject } of sent) {
          const answer = answers[keys.indexOf(key)]
          if (answer === undefined) reject(new Error('No answer for a batched query'))
          else resolve(answer)
        }
      },
      (err: unknown) => sent.forEach(({ reject }) => reject(err)),
    )
    hold(answering)
  }

  return {
    hold,
    prefer(key) {
      preferred = key
    },
    ask: (query, signal) =>
      new Promise((resolve, reject) => {
        signal.throwIfAborted()
        const entry: Entry<Query, Answer> = { query, key: keyOf(query), resolve, reject }
        queue.push(entry)
        signal.addEventListener(
          'abort',
          () => {
            // An entry that has been sent can't be withdrawn and settles with its batch.
            if (!queue.includes(entry)) return
            queue = queue.filter((other) => other !== entry)
            reject(signal.reason)
          },
          { once: true },
        )
        kick()
      }),
  }
}
