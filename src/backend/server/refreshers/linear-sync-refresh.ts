/*
 * Reads a limited number of due Linear links per run, one after another, and announces the tasks
 * that were touched. `attempts` puts the links first that were left alone for longest. A run ends
 * early if the job is disposed, the sign-in or its epoch changes, or Linear limits the rate; what
 * was touched until then is still announced, except after disposal.
 */
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import type { LinkReader } from '#backend/tasks/links/refresh/link-reader.ts'
import { createLinkAttempts } from './link-attempts.ts'
import type { RefreshJob } from './refresher.ts'

const minAgeMs = 15 * 60_000
/**
 * At the default interval of 5 minutes, three runs fit into `minAgeMs`, so about 30 links are read
 * in that time. If there are more, they wait longer.
 */
const linksPerRun = 10

/** Reads linked Linear issues again, by which their state and their synchronised copies become known. */
export function createLinearSyncRefreshJob({
  logger,
  now = Date.now,
  listLinks,
  refreshLinks,
  authEpoch,
  isLinearConnected,
  announce,
  intervalMs = 300_000,
}: {
  logger: ScopedLogger
  now?: () => number
  listLinks: () => LinkRecord[]
  refreshLinks: LinkReader['readLinks']
  authEpoch: () => unknown
  isLinearConnected: () => Promise<boolean>
  announce: (taskIds: string[]) => void
  intervalMs?: number
}): RefreshJob {
  const attempts = createLinkAttempts(now)
  const select = () =>
    attempts.selectDue(
      listLinks(),
      (link) => (resolveLinkProvider(link) === 'linear' ? minAgeMs : Infinity),
      linksPerRun,
    )

  return {
    name: 'linear-sync-refresh',
    intervalMs,
    async run(context) {
      if (select().length === 0) return
      const epoch = authEpoch()
      if (!(await isLinearConnected()) || context.disposed()) return
      const touched = new Set<string>()

      async function refreshEach(): Promise<void> {
        // Chooses again, because time has passed while the connection was checked.
        for (const link of select()) {
          if (context.disposed() || !context.isSignedIn() || authEpoch() !== epoch) return
          const read = await refreshLinks([link], 'full').catch((err: unknown) => {
            logger.warn('Linear sync link refresh failed', { err })
          })
          for (const taskId of read?.touchedTaskIds ?? []) touched.add(taskId)
          // Returns before the attempt is recorded, so a link that met the rate limit doesn't
          // count as tried. A failed read gives undefined, passes this line and does count.
          if (read?.rateLimitedProviderIds.includes('linear')) return
          if (authEpoch() === epoch) attempts.record(link.id)
        }
      }
      try {
        // Not inside `deferTaskRowChanges`: a slow Linear would hold back the news of every task.
        await refreshEach()
      } finally {
        if (touched.size > 0 && !context.disposed()) announce([...touched])
      }
    },
  }
}
