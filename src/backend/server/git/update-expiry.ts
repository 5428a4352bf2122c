/*
 * Sweeps the trusted repositories one after another for expired refs of branch updates. The timers
 * are set only once the back end has started, and cleared on release. A failure in one repository
 * is logged, and the sweep goes on with the next.
 */
import { createSyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import { removeExpiredUpdates } from '#backend/sync/engine/expired-updates.ts'
import type { ServiceContext } from '../services.ts'

/** How long after a start the first clean-up runs. */
const firstAfterMs = 5 * 60_000
const everyMs = 24 * 60 * 60_000

/** Regularly deletes the refs of old branch updates that nobody will undo any more. */
export function installUpdateExpiry(
  { db, background, logger, onRelease, started }: ServiceContext,
  lib: GitLibrary,
): void {
  async function sweep() {
    for (const { path } of db.getRepos().filter(({ trusted }) => trusted)) {
      if (background.aborted) return
      try {
        const count = await removeExpiredUpdates(createSyncGitPort(lib, path), Date.now())
        if (count > 0) logger.info('refs of old branch updates were removed', { path, count })
      } catch (err) {
        logger.debug('old branch updates could not be removed', { path, err })
      }
    }
  }

  const timers: NodeJS.Timeout[] = []
  void started.then(() => {
    // The shutdown may have begun before the start was complete; then no timer is set.
    if (background.aborted) return
    // Sweeps run 5 minutes, 24 hours and 48 hours after the start, and so on. `unref` lets the
    // process end while they wait.
    timers.push(setTimeout(() => void sweep(), firstAfterMs).unref(), setInterval(() => void sweep(), everyMs).unref())
  })
  onRelease(() => timers.forEach(clearTimeout))
}
