import { errorMessage } from '#common/text/error-message.ts'
import type {
  CheckOutcome,
  UpdateDownloadProgress,
  UpdaterOperation,
  UpdateStatus,
} from '#contract/desktop-channels/updates.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { Events } from '#platform/events.ts'
import { NoRoomError } from '#platform/updater/room.ts'
import type { DownloadedUpdate, Updater } from '#platform/updater/updater.ts'
import { createInstaller, type InstallerOptions } from './install-request.ts'
import type { UpdateStager } from './update-stager.ts'

/** What pages hear, by the names of the host bridge. */
export interface AppUpdaterEvents {
  'status-changed': [status: UpdateStatus]
  'update-available': [version: string]
  'update-downloaded': [update: { version: string; requiresAdminInstall: boolean }]
  'update-not-available': []
  'download-progress': [download: UpdateDownloadProgress]
  error: [message: string, operation: UpdaterOperation]
}

/** What the menu says of updates. */
export type UpdateState = 'idle' | 'checking' | 'downloading' | 'ready'

/** Follows an update from its announcement to the restart. */
export interface AppUpdater {
  state: () => UpdateState
  status: () => UpdateStatus
  /**
   * Looks for an update. With `isQuiet` nobody waits for the answer, so pages hear neither of a failure nor that there
   * is nothing new.
   */
  check: (options?: { isQuiet?: boolean }) => Promise<{ outcome: CheckOutcome }>
  /** Installs the update that is ready, once the tool calls that run have ended. */
  install: () => Promise<void>
  /** Ends that wait. */
  skipWait: () => void
  on: <Name extends keyof AppUpdaterEvents>(
    event: Name,
    listener: (...args: AppUpdaterEvents[Name]) => void,
  ) => () => void
}

export interface AppUpdaterOptions extends Omit<InstallerOptions, 'onProgress' | 'reportError' | 'updateStager'> {
  updater: Updater
  updateStager: UpdateStager
  logger: ScopedLogger
}

interface StagingWait extends DownloadedUpdate {
  token: number
}

export function createAppUpdater(options: AppUpdaterOptions): AppUpdater {
  const { updater, updateStager, logger } = options
  const events = new Events<AppUpdaterEvents>()
  let ready: DownloadedUpdate | null = null
  let download: UpdateDownloadProgress | null = null
  let wait: StagingWait | null = null
  let lastToken = 0
  let isChecking = false
  /** Somebody waits for the outcome of the check, and of the download that follows it. */
  let isAsked = false
  let hasToldOfRoom = false

  const status = (): UpdateStatus => ({
    version: ready?.version ?? null,
    downloaded: ready !== null,
    // An installation that this person can't write to takes no updates at all.
    requiresAdminInstall: false,
    download,
    restart: installer.progress(),
  })
  const announce = () => events.emit('status-changed', status())
  const reportError = (message: string, operation: UpdaterOperation) => events.emit('error', message, operation)
  const installer = createInstaller({ ...options, onProgress: announce, reportError })

  const showDownload = (version: string, phase: UpdateDownloadProgress['phase']) => {
    download = { version, phase, progress: null }
  }
  const fail = (err: unknown, operation: UpdaterOperation) => {
    if (operation === 'download') download = null
    // Nobody would hear of any update while the disk is full. Once says it.
    const isNews = err instanceof NoRoomError && !hasToldOfRoom
    hasToldOfRoom ||= isNews
    if (isAsked || isNews) reportError(errorMessage(err), operation)
    isAsked = false
    announce()
  }
  const becomeReady = (update: DownloadedUpdate) => {
    ready = update
    download = null
    isAsked = false
    events.emit('update-downloaded', { version: update.version, requiresAdminInstall: false })
    announce()
  }

  updater.on('available', ({ version }) => {
    logger.info('update available', { version })
    if (installer.isBusy()) return
    if (wait && wait.version !== version) {
      wait = null
      download = null
      announce()
    }
    updateStager.stop('newer download', version)
    // Its download ends at once.
    if (ready?.version === version || wait) return
    ready = null
    events.emit('update-available', version)
    showDownload(version, 'downloading')
    announce()
  })
  updater.on('progress', (progress) => {
    if (!download) return
    download = { ...download, progress }
    events.emit('download-progress', download)
  })
  updater.on('verifying', () => {
    if (!download) return
    download = { ...download, phase: 'verifying', progress: null }
    events.emit('download-progress', download)
  })
  updater.on('none', () => {
    if (isAsked) events.emit('update-not-available')
  })
  updater.on('error', (err, operation) => {
    fail(err, operation)
  })

  updater.on('downloaded', (update) => {
    const { version, downloadedFile } = update
    logger.info('downloaded', { version, downloadedFile })
    if (ready?.version === version) {
      ready = update
      return
    }
    // Who can't write to the installation hears how to update it when they ask for the restart.
    if (!downloadedFile || updater.findObstacle()) return becomeReady(update)
    if (wait?.version === version && wait.downloadedFile === downloadedFile) return
    const token = ++lastToken
    const startedAt = performance.now()
    const settle = (outcome: 'staged' | 'stopped' | Error) => {
      // An answer that comes late is of an update that nobody waits for any more.
      if (wait?.token !== token || outcome === 'stopped') return
      wait = null
      // What could not be unpacked and started here must not be offered: a restart would end the work for nothing.
      if (outcome !== 'staged') return fail(outcome, 'download')
      const waitedMs = Math.round(performance.now() - startedAt)
      logger.info('update ready', { version, staged: true, waitedMs })
      becomeReady(update)
    }
    wait = { ...update, token }
    showDownload(version, 'preparing')
    announce()
    void updateStager.stage(downloadedFile, version).then(settle)
  })

  return {
    status,
    state() {
      if (ready) return 'ready'
      if (download) return 'downloading'
      return isChecking ? 'checking' : 'idle'
    },
    async check({ isQuiet = false } = {}) {
      isAsked ||= !isQuiet
      isChecking = true
      announce()
      try {
        const found = await updater.check()
        if (!found) isAsked = false
        return { outcome: found ? 'update-found' : 'up-to-date' }
      } catch {
        // Its listeners have heard of it.
        return { outcome: 'failed' }
      } finally {
        isChecking = false
        announce()
      }
    },
    async install() {
      if (ready) await installer.install()
    },
    skipWait: installer.skipWait,
    on: (event, listener) => events.on(event, listener),
  }
}
