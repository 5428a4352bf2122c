/** Without ids, of every repository. Those in `unthrottled` must be read afresh. */
export type Sweep = (repoIds: ReadonlySet<string> | undefined, unthrottled: ReadonlySet<string>) => Promise<void>

/** Runs sweeps one at a time; what is asked for meanwhile runs once, afterwards. */
export function createSweepCoalescer({ sweep, onError }: { sweep: Sweep; onError: (err: unknown) => void }) {
  const nothing = () => ({ all: false, repoIds: new Set<string>(), unthrottled: new Set<string>() })
  let pending = nothing()
  let inFlight = false

  async function run(repoIds: ReadonlySet<string> | undefined, unthrottled: ReadonlySet<string>): Promise<void> {
    if (repoIds?.size === 0) return
    if (inFlight) {
      pending.all ||= !repoIds
      repoIds?.forEach((id) => pending.repoIds.add(id))
      unthrottled.forEach((id) => pending.unthrottled.add(id))
      return
    }
    inFlight = true
    try {
      await sweep(repoIds, unthrottled)
    } finally {
      const next = pending
      pending = nothing()
      inFlight = false
      if (next.all) run(undefined, new Set()).catch(onError)
      run(next.repoIds, next.unthrottled).catch(onError)
    }
  }

  return {
    request: (repoIds?: readonly string[], { throttled = false } = {}): Promise<void> =>
      run(repoIds && new Set(repoIds), new Set(throttled ? [] : repoIds)),
    isInFlight: (): boolean => inFlight,
  }
}
