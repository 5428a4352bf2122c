/*
 * Derives what a window says of updates from the restart, the finished download, the running one
 * and the last check, and holds no state. Two answers come from these facts in the same order of
 * precedence: a row with its button, and a shorter phase for an indicator. The check has its say
 * when there is no restart and no download, finished or running.
 */
import type { RestartPhase, UpdateDownloadProgress, UpdateStatus } from '#contract/desktop-channels/updates.ts'

/** How the last check went. */
export type CheckPhase = 'idle' | 'checking' | 'found' | 'up-to-date' | 'ready-is-latest' | 'failed' | 'download-failed'

export interface UpdateRow {
  row: 'waiting' | 'restarting' | 'ready' | 'downloading' | Exclude<CheckPhase, 'ready-is-latest'>
  /**
   * The last check found nothing newer than the version that is ready to install.
   */
  readyIsLatest: boolean
  button: { busy: true } | { busy: false; label: 'checkForUpdates' | 'checkAgain'; disabled: boolean }
}

/** What to say of updates in one line, and what its button for a check does. */
export function updateRowModel(
  restart: RestartPhase,
  isReady: boolean,
  download: UpdateDownloadProgress | null,
  check: CheckPhase,
): UpdateRow {
  const row = findRow(restart, isReady, download, check)
  return { row, readyIsLatest: row === 'ready' && check === 'ready-is-latest', button: findButton(row, check) }
}

function findRow(
  restart: RestartPhase,
  isReady: boolean,
  download: UpdateDownloadProgress | null,
  check: CheckPhase,
): UpdateRow['row'] {
  if (restart !== 'idle') return restart === 'waiting' ? 'waiting' : 'restarting'
  if (isReady) return 'ready'
  if (download) return 'downloading'
  // Without a ready version there is nothing for 'ready-is-latest' to refer to, so it reads as
  // plain 'up-to-date'.
  return check === 'ready-is-latest' ? 'up-to-date' : check
}

function findButton(row: UpdateRow['row'], check: CheckPhase): UpdateRow['button'] {
  // Comes before the test for a running check: during a download the button is disabled, not busy,
  // even if `check` is still 'checking'.
  if (row === 'downloading') return { busy: false, label: 'checkForUpdates', disabled: true }
  // Goes before the restart, so a check that runs while a restart waits shows as busy.
  if (check === 'checking') return { busy: true }
  const isRestarting = row === 'waiting' || row === 'restarting'
  return {
    busy: false,
    label: isRestarting || row === 'ready' ? 'checkAgain' : 'checkForUpdates',
    disabled: isRestarting,
  }
}

/** What stands beside the other controls of a window: nothing for a check that found no way through. */
export function updateIndicatorPhase(
  { restart, downloaded, download }: Pick<UpdateStatus, 'restart' | 'downloaded' | 'download'>,
  check: CheckPhase,
): 'update' | 'downloading' | CheckPhase {
  if (restart.phase !== 'idle' || downloaded) return 'update'
  if (download) return 'downloading'
  // Between the find and the first report of its download, 'found' reads as 'checking', so the
  // indicator doesn't go blank in between.
  return check === 'found' ? 'checking' : check
}

export function restartButtonLabel({ restart, requiresAdminInstall }: UpdateStatus) {
  if (restart.phase === 'waiting') return 'update.restart'
  if (restart.phase === 'idle') return 'update.installAndRestart'
  return requiresAdminInstall ? 'update.installing' : 'update.restarting'
}
