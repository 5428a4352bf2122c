import { isCancellation } from '#common/async/cancellation.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { RestartPhase, UpdaterOperation } from '#contract/desktop-channels/updates.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { RestartDrain, RestartDrainCoordinator } from '#backend/tools/server/restart-drain.ts'
import type { ShellDialogs } from '#platform/dialogs.ts'
import type { Updater } from '#platform/updater/updater.ts'
import type { UpdateStager } from './update-stager.ts'

export interface InstallProgress {
  phase: RestartPhase
  activeToolCalls: number
}

export interface McpRestartDrain {
  drain: Pick<RestartDrain, 'begin' | 'end'>
  coordinator: Pick<RestartDrainCoordinator, 'activeCount' | 'subscribeActiveCount'>
}

export interface InstallerOptions {
  updater: Pick<Updater, 'autoDownload' | 'findObstacle' | 'install' | 'root'>
  updateStager: Pick<UpdateStager, 'stop'>
  /** Other profiles end first; fails when one stays, or when the person wants to go on. */
  onQuitForUpdate: () => Promise<void>
  /** Starts the other profiles again, because the update is off. */
  onInstallFailed: () => Promise<void>
  flushWindowState: () => void
  /** Ends this program without asking anybody. */
  exitForUpdate: () => Promise<unknown>
  /** Ends this program at once, for when `exitForUpdate` doesn't come to its end. */
  exitNow: () => void
  getMcpRestartDrain: () => McpRestartDrain | null
  translate: () => Translator
  dialog: Pick<ShellDialogs, 'message'>
  env: NodeJS.ProcessEnv
  exitLimitMs?: number
  /** The arguments with which the new version starts. */
  startArguments: readonly string[]
  onProgress: () => void
  reportError: (message: string, operation: UpdaterOperation) => void
  logger: ScopedLogger
}

interface InstallRequest {
  /** Ends the wait for tool calls. */
  skip: AbortController
  promise: Promise<void>
}

/** Longer than all that an orderly end waits for. */
const defaultExitLimitMs = 45_000
const idle: InstallProgress = { phase: 'idle', activeToolCalls: 0 }

/** Installs the update that is ready, at most one at a time. */
export function createInstaller(options: InstallerOptions) {
  const { updater, updateStager, getMcpRestartDrain, translate, dialog, onProgress, reportError, logger } = options
  let progress = idle
  let request: InstallRequest | null = null

  const show = (phase: RestartPhase, activeToolCalls: number) => {
    progress = { phase, activeToolCalls }
    onProgress()
  }

  /** Tool calls that are cut off would leave agents with half of their work. */
  async function drainToolCalls({ drain, coordinator }: McpRestartDrain, skip: AbortSignal): Promise<number> {
    const showWait = (count: number) => {
      if (count > 0) show('waiting', count)
    }
    const unsubscribe = coordinator.subscribeActiveCount(showWait)
    showWait(coordinator.activeCount)
    const skipped = new Promise<null>((resolve) => skip.addEventListener('abort', () => resolve(null), { once: true }))
    try {
      const drained = await Promise.race([drain.begin(), skipped])
      const { outcome, activeToolCalls, heldSessions, refusedSessions } = drained ?? {
        outcome: 'aborted',
        activeToolCalls: coordinator.activeCount,
      }
      if (outcome !== 'drained') {
        const counts = { outcome, activeToolCalls, heldSessions, refusedSessions }
        logger.warn('starting update install without a full tool-call drain', counts)
      }
      return activeToolCalls
    } finally {
      unsubscribe()
    }
  }

  async function dispatch(activeToolCalls: number, drainStartedAt: number | null): Promise<void> {
    show('installing', activeToolCalls)
    const sinceDrainStartMs = drainStartedAt === null ? undefined : Math.round(performance.now() - drainStartedAt)
    logger.info('quitAndInstall requested', { sinceDrainStartMs })
    await options.onQuitForUpdate()
    options.flushWindowState()
    updateStager.stop('install')
    try {
      await updater.install(options.startArguments)
    } catch (err) {
      logger.error('quitAndInstall threw', { err })
      throw err
    }
    // What hangs now is the old version, and the new one waits for its end.
    const limit = setTimeout(() => {
      logger.warn('still running after the update was installed; ending at once')
      options.exitNow()
    }, options.exitLimitMs ?? defaultExitLimitMs)
    await options.exitForUpdate()
    clearTimeout(limit)
  }

  async function run(skip: AbortSignal): Promise<void> {
    const restart = getMcpRestartDrain()
    updater.autoDownload = false
    try {
      const drainStartedAt = restart && performance.now()
      await dispatch(restart ? await drainToolCalls(restart, skip) : 0, drainStartedAt)
    } catch (err) {
      // Agents and the next update must not wait for a restart that doesn't come.
      updater.autoDownload = true
      await Promise.allSettled([restart?.drain.end(), options.onInstallFailed()])
      if (!isCancellation(err)) reportError(errorMessage(err), 'install')
    } finally {
      request = null
      show('idle', 0)
    }
  }

  async function explainObstacle(): Promise<void> {
    const t = translate()
    const title = t('updater.relocate.title')
    reportError(title, 'install')
    try {
      await dialog.message(null, {
        type: 'warning',
        title,
        message: title,
        detail: t('updater.relocate.detail', { folder: updater.root }),
        buttons: [t('updater.relocate.dismiss')],
      })
    } catch (err) {
      logger.error('relocation dialog failed', { err })
      reportError('', 'install')
    }
  }

  return {
    progress: () => progress,
    isBusy: () => request !== null,
    skipWait: () => request?.skip.abort(),
    async install(): Promise<void> {
      if (request) return request.promise
      if (options.env.SNAP && holdsPath(options.env.SNAP, updater.root)) {
        logger.info('ignoring install request under snap runtime; snapd manages updates')
        return
      }
      const reason = updater.findObstacle()
      if (reason) {
        logger.warn('install refused: bundle cannot be replaced in place', { reason, appBundlePath: updater.root })
        return explainObstacle()
      }
      const skip = new AbortController()
      request = { skip, promise: run(skip.signal) }
      return request.promise
    },
  }
}
