import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

export interface RefreshContext {
  disposed(): boolean
  isSignedIn(): boolean
  /** Set when nobody uses the data, and the job runs only because of `standing`. */
  standingOnly: boolean
}

export interface RefreshJob {
  name: string
  intervalMs: number
  run(context: RefreshContext): Promise<void>
  /** Whether the job must run even when nobody uses the data. */
  standing?(): boolean
}

export interface Refresher {
  /** Runs every job now, as if its interval were over. */
  tick(): Promise<void>
  dispose(): void
}

/** Runs jobs that ask git hosts and trackers. Each runs at its interval, and only while somebody needs it. */
export function createRefresher({
  jobs,
  logger,
  isSignedIn,
  hasLiveSessions,
  lastProviderServedAt,
  now = Date.now,
}: {
  jobs: readonly RefreshJob[]
  logger: ScopedLogger
  isSignedIn: () => boolean
  hasLiveSessions: () => boolean
  lastProviderServedAt: () => number | undefined
  now?: () => number
}): Refresher {
  const running = new Set<RefreshJob>()
  let isDisposed = false

  async function tickJob(job: RefreshJob): Promise<void> {
    if (isDisposed || running.has(job)) return
    running.add(job)
    try {
      if (!isSignedIn()) return
      const isInUse = hasLiveSessions() || now() - (lastProviderServedAt() ?? -Infinity) < job.intervalMs
      if (isInUse || job.standing?.()) await job.run({ disposed: () => isDisposed, isSignedIn, standingOnly: !isInUse })
    } catch (err) {
      logger.child(job.name).warn('refresh tick failed', { err })
    } finally {
      running.delete(job)
    }
  }

  const timers = jobs.map((job) => setInterval(() => void tickJob(job), job.intervalMs).unref())
  return {
    async tick() {
      await Promise.all(jobs.map(tickJob))
    },
    dispose() {
      isDisposed = true
      for (const timer of timers) clearInterval(timer)
    },
  }
}
